// A build looks itself over: its pages, its server and what it ought to bring.
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import puppeteer from 'puppeteer-core';
import { freePort } from '../local-backend/processes/free-port.ts';
import { buildApplication } from '../scripts/build-application.ts';
import { openVirtualDisplay, type VirtualDisplay } from '../scripts/virtual-display.ts';
import { removeFolder } from './remove-folder.ts';
import { until } from './until.ts';

/**
 * Builds the application once, starts it with `--release-smoke` on a virtual display, and judges
 * it by its exit code and by the JSON report it leaves in its profile folder. `check` is the path
 * the first two tests share: it spawns the program, lets an optional callback work on the page
 * through remote debugging, waits for the end and then reads the report. The last test goes past
 * `check` and starts the program with a browser path that leads nowhere. Folder and display belong
 * to the whole run and are given up after it.
 */
const root = join(import.meta.dirname, '..');
const folder = mkdtempSync(join(tmpdir(), 'fabrio-check-'));
let display: VirtualDisplay;

before(async () => {
  await buildApplication();
  display = await openVirtualDisplay();
});
after(() => {
  display.close();
  removeFolder(folder);
});

/** `look` reaches its browser while it runs. */
async function check(look?: (browserURL: string) => Promise<void>) {
  const port = await freePort();
  const application = spawn(
    process.execPath,
    ['dist/programs/desktop.js', '--release-smoke', `--user-data-dir=${folder}`].concat(
      look ? `--remote-debugging-port=${port}` : [],
    ),
    {
      cwd: root,
      env: { ...process.env, ...display.env, HOME: folder, QUILLION_AGENT_PORT: String(await freePort()) },
      stdio: ['ignore', 'inherit', 'inherit'],
    },
  );
  // Listening begins before `look` runs: the program may end while the callback is still busy, and
  // an exit that came before the listener would leave the await below hanging.
  const ended = once(application, 'exit');
  await look?.(`http://127.0.0.1:${port}`);
  const [code] = await ended;
  // Read after the exit and whatever the code was, because the test with the broken page needs the
  // report of a failed run.
  return { code, report: JSON.parse(readFileSync(join(folder, 'release-smoke-report.json'), 'utf8')) };
}

test('every page is visited, and what is missing is named', async () => {
  const { code, report } = await check();
  assert.equal(code, 0, report.error);
  assert.equal(report.rendererSurfaces.surfaces.length, 19);
  assert.equal(report.rendererInteraction.projectCreated, true);
  assert.equal(report.bridge.status, 'ready');
  assert.equal(report.media.phonePhotos, 'shown');
  assert.deepEqual(report.missingFiles, []);
  assert.deepEqual(report.renderer.consoleErrors, []);
  assert.equal(existsSync(join(folder, 'Fabrio')), false, 'nothing is left among the user’s own');
  // Turned into a map from name to missing files, so the order of the plans does not matter in the
  // comparison.
  const missing = Object.fromEntries(
    report.plans.map(({ name, missing: names }: { name: string; missing: string[] }) => [name, names]),
  );
  assert.deepEqual(missing, {
    'agent-bridge': [],
    'director-compare': ['python'],
    'project-archive': ['manifest'],
  });
});

test('a page that is two pixels too wide ends the check', async () => {
  // The strip starts at the left edge and is as wide as the viewport plus 2px, so it sticks out by
  // two pixels at any window size. That is the 2 expected in `horizontalOverflow`.
  const wide =
    'html::after { content: ""; position: absolute; inset: 0 auto auto 0; width: calc(100vw + 2px); height: 1px }';
  const { code, report } = await check(async (browserURL) => {
    // The debugging port opens some time after the spawn, so a first attempt may come too early. A
    // null viewport keeps puppeteer from resizing the page whose layout is measured.
    const browser = await until(
      () => puppeteer.connect({ browserURL, defaultViewport: null }),
      'the browser',
    );
    const page = await until(
      async () => (await browser!.pages()).find((each) => each.url().endsWith('/page/index.html')),
      'the page',
    );
    await page!.addStyleTag({ content: wide });
    // Disconnecting leaves the browser running; closing it would end it in the middle of the
    // check.
    await browser!.disconnect();
  });
  assert.equal(code, 2);
  assert.equal(report.ok, false);
  assert.match(report.error, /^(?:Error: )?packaged surface style regression:.*"horizontalOverflow":2/);
});

test('without a browser the start names what to install', () => {
  const env = {
    ...process.env,
    ...display.env,
    HOME: folder,
    FABRIO_BROWSER: '/nowhere',
    LC_ALL: 'en_US.UTF-8',
  };
  const args = ['dist/programs/desktop.js', `--user-data-dir=${join(folder, 'other')}`];
  // A start that hangs is killed after 30 seconds. Its status is then null, so it cannot pass for
  // the expected 1.
  const { status, stderr } = spawnSync(process.execPath, args, {
    cwd: root,
    env,
    encoding: 'utf8',
    timeout: 30_000,
  });
  assert.equal(status, 1);
  assert.match(stderr, /Install Chromium/);
});
