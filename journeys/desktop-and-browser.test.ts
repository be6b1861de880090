// One project in the desktop window and in a plain browser: each shows the other's edits as they are made.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { installedBrowser } from '../desktop/runtime/installed-browser.mjs';
import { buildPage } from '../scripts/build-page.ts';
import { openVirtualDisplay } from '../scripts/virtual-display.ts';
import { until } from './window-setup.ts';

const root = join(import.meta.dirname, '..');
const folder = mkdtempSync(join(tmpdir(), 'fabrio-two-places-'));
const debuggingPort = 20_000 + (process.pid % 20_000);
let display: Awaited<ReturnType<typeof openVirtualDisplay>>;
let host: ChildProcess | undefined;
let visitor: Browser | undefined;
let browser: Browser | undefined;
/** The page in the desktop window, and the one in the browser. */
let desktop: Page;
let web: Page;

before(async () => {
  await buildPage();
  display = await openVirtualDisplay();
  host = spawn(
    process.execPath,
    [
      'desktop/main.ts',
      `--user-data-dir=${join(folder, 'profile')}`,
      `--remote-debugging-port=${debuggingPort}`,
    ],
    {
      cwd: root,
      env: {
        ...process.env,
        ...display.env,
        HOME: folder,
        QUILLION_AGENT_PORT: String(40_000 + (process.pid % 20_000)),
        FABRIO_DEVELOPMENT: '1',
        FABRIO_RENDERER_URL: pathToFileURL(join(root, 'dist', 'page', 'index.html')).href,
      },
      stdio: ['ignore', 'inherit', 'inherit'],
    },
  );
  await until(async () => {
    const browserURL = `http://127.0.0.1:${debuggingPort}`;
    visitor = await puppeteer.connect({ browserURL, defaultViewport: null });
    desktop = (await visitor.pages()).find((each) => each.url().endsWith('/page/index.html'))!;
    return desktop;
  }, 'the window');
  await desktop.waitForSelector('.canvas-view');
  browser = await puppeteer.launch({ executablePath: installedBrowser()!, args: ['--no-sandbox'] });
  web = await openWeb();
});
after(async () => {
  await browser?.close();
  await visitor?.disconnect();
  host?.kill('SIGKILL');
  display?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const sessionAddress = async () =>
  String(
    await desktop.evaluate(`localBackend.getAgentBridgeSessionToken()
      .then((token) => localBackend.agentBridgeOrigin + '/#fabrio-session=' + token)`),
  );
const action = (id: string) => `[data-action-ui-id="${id}"]`;
const press = async (page: Page, selector: string) => {
  const element = await page.waitForSelector(selector);
  await element!.evaluate((found) => (found as HTMLElement).click());
};

async function openWeb(): Promise<Page> {
  // In a window of its own: a tab behind another one does not draw.
  const page = await (await browser!.createBrowserContext()).newPage();
  await page.setViewport({ width: 1280, height: 800 });
  await page.goto(await sessionAddress());
  await page.waitForSelector('.canvas-view');
  return page;
}

/** Types into the card that is open for writing. */
async function type(page: Page, text: string): Promise<void> {
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type(text);
  await page.keyboard.press('Escape');
}

async function append(page: Page, text: string): Promise<void> {
  await page.click('.canvas-node-type-text');
  await press(page, action('canvas.text-node.tool-edit'));
  await type(page, text);
}

const showsText = (text: string) => document.querySelector('.text-card-text')?.textContent === text;

async function assertSeen(text: string, from: Page, to: Page): Promise<void> {
  await from.waitForFunction(showsText, {}, text);
  const shown = performance.now();
  await to.waitForFunction(showsText, {}, text);
  const delay = performance.now() - shown;
  assert.ok(delay < 1000, `"${text}" came after ${delay} ms`);
}

test('each edit in the window is in the browser within a second, and the other way round', async () => {
  await press(desktop, '.canvas-empty button');
  await type(desktop, 'Dawn');
  await assertSeen('Dawn', desktop, web);
  await append(desktop, ', fog');
  await assertSeen('Dawn, fog', desktop, web);
  await append(desktop, ', gulls');
  await assertSeen('Dawn, fog, gulls', desktop, web);
  await append(web, ', rain');
  await assertSeen('Dawn, fog, gulls, rain', web, desktop);
});

test('a canvas stays live while another one is current, and new ones are listed', async () => {
  const canvases = (page: Page) => page.$$eval('[data-row="canvas"]', (all) => all.length);
  const known = await canvases(desktop);
  const other = await openWeb();
  await press(other, '[data-row="project"] [aria-label="新建创作页"]');
  await other.waitForSelector('.canvas-empty');
  await until(async () => (await canvases(desktop)) > known, 'the new canvas in the window');
  await append(desktop, ', noon');
  await assertSeen('Dawn, fog, gulls, rain, noon', desktop, web);
  await other.close();
  const before = await canvases(web);
  await press(desktop, '[data-row="project"] [aria-label="新建创作页"]');
  await until(async () => (await canvases(web)) > before, 'the newest canvas in the browser');
  await press(desktop, action('shell.sidebar.canvas.default'));
});

test('edits are seen again after the server has died', async () => {
  const origin = new URL(web.url()).origin;
  const { pid } = (await (await fetch(`${origin}/agent/health`)).json()) as { pid: number };
  const former = await sessionAddress();
  process.kill(pid, 'SIGKILL');
  let address = former;
  await until(async () => {
    address = await sessionAddress();
    return address !== former;
  }, 'the next server');
  // In an open tab this changes the fragment only.
  await web.goto(address);
  await append(desktop, ', dusk');
  await assertSeen('Dawn, fog, gulls, rain, noon, dusk', desktop, web);
});
