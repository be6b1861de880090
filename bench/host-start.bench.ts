// How long the application takes from its start until its page is ready, on a profile that has been used before. The floor is
// the same browser with nothing but an empty window. By turns, so that whatever else the machine does meets both.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import puppeteer, { type JSHandle } from 'puppeteer-core';
import { installedBrowser } from '../desktop/runtime/installed-browser.mjs';
import { createHand } from '../journeys/hand.ts';
import { removeFolder } from '../journeys/remove-folder.ts';
import { until } from '../journeys/until.ts';
import { freePort } from '../local-backend/processes/free-port.ts';
import { openVirtualDisplay } from '../scripts/virtual-display.ts';
import { slowedBy } from './slowed.ts';

/**
 * Each run starts the application and then the bare browser window, both through start, which
 * launches a program with a debugging port, connects to it, waits for a condition in its page and
 * ends it again. Both keep their profile in the temporary folder from run to run, so later starts
 * find it filled. The medians of the counted runs are compared at the end.
 */
const RUNS = 9;

const root = join(import.meta.dirname, '..');
const folder = mkdtempSync(join(tmpdir(), 'fabrio-start-'));
const display = await openVirtualDisplay();
const hand = createHand(display.env);
const page = pathToFileURL(join(root, 'dist/page/index.html')).href;
/**
 * The later entries win over the inherited ones: HOME leads into the temporary folder, and the
 * display is the virtual one.
 */
const environment = {
  ...process.env,
  ...display.env,
  HOME: folder,
  LC_MESSAGES: 'en_US.UTF-8',
  FABRIO_DEVELOPMENT: '1',
  FABRIO_RENDERER_URL: page,
};

/** Answers the milliseconds until `isReady` holds in the page with this address. */
async function start(
  program: string,
  args: readonly string[],
  address: string,
  isReady: string,
  confirmEnd?: () => Promise<void>,
): Promise<number> {
  const port = await freePort();
  const env = { ...environment, QUILLION_AGENT_PORT: String(await freePort()) };
  // Taken after the ports are found, so that the search isn't part of the start.
  const began = Date.now();
  const child = spawn(program, [...args, `--remote-debugging-port=${port}`], {
    cwd: root,
    env,
    stdio: 'ignore',
  });
  // Listens before the signal is sent; an exit that came before the listener would never be seen.
  const end = once(child, 'exit');
  const browserURL = `http://127.0.0.1:${port}`;
  const browser = await until(() => puppeteer.connect({ browserURL, defaultViewport: null }), 'the browser');
  const target = await browser.waitForTarget((each) => each.url().startsWith(address), { timeout: 60_000 });
  const page = await target.page();
  await page!.emulateCPUThrottling(slowedBy);
  // The page itself reads the clock once the condition holds, so the way back to this process
  // doesn't count. Date.now is used on both sides because performance.now has another zero point
  // in each process. Polling every 5 ms bounds how finely the moment is met.
  const ready = (await page!.waitForFunction(`${isReady} && Date.now()`, { polling: 5 })) as JSHandle<number>;
  const time = (await ready.jsonValue()) - began;
  // Only lets go of the connection; the program runs on until the signal.
  await browser.disconnect();
  child.kill('SIGTERM');
  // Must come before the wait for the exit: the application asks whether to quit, and the hand
  // presses Return in that dialog. The bare window passes nothing here.
  await confirmEnd?.();
  await end;
  return time;
}

const startApplication = () =>
  start(
    process.execPath,
    ['dist/programs/desktop.js', `--user-data-dir=${join(folder, 'profile')}`],
    page,
    "document.querySelector('#root[data-app-startup-ready=true]')",
    () => hand.answer('Quit Fabrio', 'Return'),
  );

const blank = pathToFileURL(join(root, 'desktop/runtime/blank-window.html')).href;
/**
 * Chromium refuses to run as root with its sandbox, so root gets the extra switches.
 */
const startBareWindow = () =>
  start(
    installedBrowser()!,
    [
      `--user-data-dir=${join(folder, 'bare')}`,
      `--app=${blank}`,
      '--no-first-run',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ],
    blank,
    "document.readyState === 'complete'",
  );

const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;

const times: { application: number[]; bare: number[] } = { application: [], bare: [] };
// Counts from 0 up to and including RUNS: ten rounds, of which nine are kept, so the median is the
// fifth smallest.
for (let run = 0; run <= RUNS; run += 1) {
  const [application, bare] = [await startApplication(), await startBareWindow()];
  // The first time, both make their profiles.
  if (run === 0) continue;
  times.application.push(application);
  times.bare.push(bare);
}
const [application, bare] = [median(times.application), median(times.bare)];
console.log(
  `page ready after ${application.toFixed(0)} ms (at best ${Math.min(...times.application).toFixed(0)}), ` +
    `an empty window after ${bare.toFixed(0)} ms (${Math.min(...times.bare).toFixed(0)}): ${(application / bare).toFixed(1)} ×`,
);
display.close();
removeFolder(folder);
