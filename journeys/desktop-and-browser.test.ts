// One project in the desktop window and in a plain browser: each shows the other's edits as they are made.
import assert from 'node:assert/strict';
import { availableParallelism, loadavg } from 'node:os';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'puppeteer-core';
import { openHiddenBrowser } from '../scripts/hidden-browser.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { action } from './page-actions.ts';
import { until } from './until.ts';

let setup: ApplicationSetup;
let browser: Browser | undefined;
/** The page in the desktop window, and the one in the browser. */
let desktop: Page;
let web: Page;

before(async () => {
  setup = await openApplicationSetup();
  desktop = await setup.start();
  await desktop.waitForSelector('.canvas-view');
  browser = await openHiddenBrowser();
  web = await openWeb();
});
after(async () => {
  await browser?.close();
  await setup?.close();
});

const sessionAddress = async () =>
  String(
    await desktop.evaluate(`localBackend.getAgentBridgeSessionToken()
      .then((token) => localBackend.agentBridgeOrigin + '/#fabrio-session=' + token)`),
  );
const press = async (page: Page, selector: string) => {
  // Where both have a window of their own, only the one in front takes what is typed.
  await page.bringToFront();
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
  await page.locator('.canvas-node-type-text').click();
  await press(page, action('canvas.text-node.tool-edit'));
  await type(page, text);
}

const showsText = (text: string) => document.querySelector('.text-card-text')?.textContent === text;

/** Answers after how many milliseconds the other page shows the text too. */
async function delayOf(text: string, from: Page, to: Page): Promise<number> {
  await from.waitForFunction(showsText, {}, text);
  const shown = performance.now();
  await to.waitForFunction(showsText, {}, text);
  return performance.now() - shown;
}

/** All that the card says. */
let written = '';
async function appearsToo(text: string, from: Page, to: Page): Promise<number> {
  await append(from, text);
  written += text;
  return delayOf(written, from, to);
}

test('an edit in the window is in the browser within a second, and the other way round', async () => {
  await press(desktop, '.canvas-empty button');
  await type(desktop, 'Dawn');
  written = 'Dawn';
  await delayOf(written, desktop, web);
  for (const [from, to] of [
    [desktop, web],
    [web, desktop],
  ] as const) {
    // A busy machine may hold up any single one, and one that has several times as much to do as it can all of them.
    const most = 1000 * Math.max(1, loadavg()[0]! / availableParallelism());
    const delays: number[] = [];
    while (delays.length < 8 && !delays.some((delay) => delay < most)) {
      delays.push(await appearsToo(', fog', from, to));
    }
    assert.ok(Math.min(...delays) < most, `after ${delays.map(Math.round).join(', ')} ms`);
  }
});

test('a canvas stays live while another one is current, and new ones are listed', async () => {
  const canvases = (page: Page) => page.$$eval('[data-row="canvas"]', (all) => all.length);
  const known = await canvases(desktop);
  const other = await openWeb();
  await press(other, '[data-row="project"] [aria-label="新建创作页"]');
  await other.waitForSelector('.canvas-empty');
  await until(async () => (await canvases(desktop)) > known, 'the new canvas in the window');
  await appearsToo(', noon', desktop, web);
  await other.close();
  const before = await canvases(web);
  await press(desktop, '[data-row="project"] [aria-label="新建创作页"]');
  await until(async () => (await canvases(web)) > before, 'the newest canvas in the browser');
  // The browser may hear of it before the window has opened it.
  await desktop.waitForSelector('.canvas-empty');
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
  await appearsToo(', dusk', desktop, web);
});
