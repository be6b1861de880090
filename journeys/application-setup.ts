// The application in a process of its own, with its window on a display of its own, used from outside.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { constants, getPriority, setPriority, tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { freePort } from '../local-backend/processes/free-port.ts';
import { buildApplication } from '../scripts/build-application.ts';
import { openVirtualDisplay } from '../scripts/virtual-display.ts';
import { createHand, type Hand } from './hand.ts';
import { removeFolder } from './remove-folder.ts';
import { PATIENCE_MS, until } from './until.ts';
import { watchPage } from './watched-page.ts';

export interface ApplicationSetup extends Hand {
  /** The home of its user, with all that it writes. */
  folder: string;
  /** Of the next start. */
  environment: NodeJS.ProcessEnv;
  /** Starts the application; answers the page of its window once that is in sight. */
  start(): Promise<Page>;
  /** Starts it once more beside the running one; answers the code with which that start ends. */
  startAgain(...args: string[]): Promise<number | null>;
  /** Starts it and takes its process away, as a power cut would, in the very moment in which the condition holds. */
  startUntil(moment: () => boolean): Promise<void>;
  /** Waits until the application has ended by itself. */
  ended(): Promise<void>;
  /** The system asks it to end, as when the machine is turned off while the window is still in sight. */
  tellToEnd(): void;
  /** Its user logs out: the display goes away, and every program is asked to end. */
  endSession(): void;
  /** Takes the running one away, as a power cut would. */
  kill(): Promise<void>;
  close(): Promise<void>;
}

const root = join(import.meta.dirname, '..');

/** Nothing wakes who waits on it. */
const STILL = new Int32Array(new SharedArrayBuffer(4));
/** Short enough to miss nothing, long enough to leave the core to the application. */
const MOMENT_MS = 0.1;

/** Not everybody may go before others. */
function prefer(priority: number): void {
  try {
    setPriority(priority);
  } catch {
    // Then it takes more luck.
  }
}

export async function openApplicationSetup(): Promise<ApplicationSetup> {
  await buildApplication();
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-application-'));
  const display = await openVirtualDisplay();
  const environment: NodeJS.ProcessEnv = {
    ...process.env,
    ...display.env,
    HOME: folder,
    // That of its user's system, whatever that of the tester speaks.
    LC_ALL: undefined,
    LC_MESSAGES: 'zh_CN.UTF-8',
    QUILLION_AGENT_PORT: String(await freePort()),
    // Two journeys must not speak through one program.
    COSYVOICE_PORT: String(await freePort()),
    FABRIO_DEVELOPMENT: '1',
    // Nobody opens an address outside of the windows, and each home would be told anew.
    FABRIO_REGISTER_PROTOCOL: '0',
    FABRIO_RENDERER_URL: pathToFileURL(join(root, 'dist', 'page', 'index.html')).href,
  };
  let host: ChildProcess | undefined;
  let visitor: Browser | undefined;
  // A journey that fails before its first test closes nothing, and whoever runs the tests waits until all that writes has ended.
  process.once('exit', () => {
    host?.kill('SIGKILL');
    display.close();
  });
  // So does one that is ended with the run that it belongs to.
  process.once('SIGTERM', () => process.exit(1));
  const hand = createHand(display.env);
  const command = ['dist/programs/desktop.js', `--user-data-dir=${join(folder, 'profile')}`];

  return {
    ...hand,
    folder,
    environment,
    async start() {
      const port = await freePort();
      host = spawn(process.execPath, [...command, `--remote-debugging-port=${port}`], {
        cwd: root,
        env: environment,
        stdio: ['ignore', 'inherit', 'inherit'],
      });
      const browserURL = `http://127.0.0.1:${port}`;
      // A visitor who heard each request would cost the application as much as its page does.
      const options = { browserURL, defaultViewport: null, networkEnabled: false };
      visitor = await until(() => puppeteer.connect(options), 'the browser');
      const page = await until(
        async () => (await visitor!.pages()).find((each) => each.url().endsWith('/page/index.html')),
        'the page',
      );
      // The title names the canvas as soon as the page knows it, so both are asked anew.
      const titles = async () => [await hand.activeTitle(), await page!.title()] as const;
      await until(
        async () => {
          // The display is asked by a program of its own: not before there is something to see.
          if (!(await page!.$('[data-app-startup-ready="true"]'))) return false;
          const [active, own] = await titles();
          return active !== '' && active === own;
        },
        'the window in front',
        titles,
      );
      page!.setDefaultTimeout(PATIENCE_MS);
      // Its first page is an empty one, which may still answer when the other's address is known.
      await page!.waitForFunction(() => 'localBackend' in window);
      await watchPage(page!);
      return page!;
    },
    async startAgain(...args) {
      const second = spawn(process.execPath, [...command, ...args], {
        cwd: root,
        env: environment,
        stdio: ['ignore', 'inherit', 'inherit'],
      });
      const [code] = await once(second, 'exit');
      return code;
    },
    async startUntil(moment) {
      const begun = spawn(process.execPath, command, {
        cwd: root,
        env: environment,
        stdio: ['ignore', 'inherit', 'inherit'],
      });
      const end = once(begun, 'exit');
      // Before other programs, and not by turns of the event loop: the moment may last a millisecond.
      const usual = getPriority();
      prefer(constants.priority.PRIORITY_HIGHEST);
      const deadline = performance.now() + 60_000;
      while (!moment() && performance.now() < deadline) Atomics.wait(STILL, 0, 0, MOMENT_MS);
      begun.kill('SIGKILL');
      prefer(usual);
      await end;
    },
    ended: () => until(() => host?.exitCode !== null, 'the end of the host').then(() => {}),
    tellToEnd: () => void host?.kill('SIGTERM'),
    endSession() {
      display.close();
      host?.kill('SIGTERM');
    },
    async kill() {
      const end = once(host!, 'exit');
      host!.kill('SIGKILL');
      await end;
      await visitor?.disconnect();
    },
    async close() {
      await visitor?.disconnect();
      host?.kill('SIGKILL');
      display.close();
      removeFolder(folder);
    },
  };
}
