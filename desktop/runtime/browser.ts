// One Chromium of our own: started on its debugging pipe with a profile of its own, and ended with the host.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import { type BrowserPipe, type BrowserSession, createBrowserPipe } from './browser-pipe.ts';
import { readableLetters } from './system/text-locale.ts';

export interface BrowserOptions {
  executable: string;
  profile: string;
  /** The window class by which desktops group the windows. */
  name: string;
  gpu: boolean;
  remoteDebuggingPort?: string;
  /** Told once its program runs, long before it answers. */
  begun?: () => void;
}

export interface BrowserEnd {
  exitCode: number | null;
  signal: string | null;
}

export interface OpenedTarget {
  id: Protocol.Target.TargetID;
  session: BrowserSession;
  /** Settles when the page is closed, or its browser gone. */
  detached: Promise<void>;
}

export interface Browser {
  pipe: BrowserPipe;
  exited: Promise<BrowserEnd>;
  /** Files that its pages are lent lie here, and go with the next start. */
  lendingFolder: string;
  /** Opens an app window that waits, before its first document, for `Runtime.runIfWaitingForDebugger`. */
  openWindow(): Promise<OpenedTarget>;
  stop(): Promise<void>;
}

/** The small page that every window starts with. */
export const BLANK_PAGE = pathToFileURL(`${import.meta.dirname}/blank-window.html`).href;

const PROCESS_OPTIONS = {
  stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  windowsHide: true,
  // Ctrl+C in a terminal reaches all of its process group: the host has to hear it, not the pages that are to save.
  detached: process.platform !== 'win32',
} satisfies SpawnOptions;
const OPEN_TIMEOUT_MS = 20_000;
/** Only then does it write down what pages have stored last: where one was on a canvas, settings, drafts. */
const STOP_GRACE_MS = 10_000;
/** How long a browser that an ended host left behind may still hold the profile. */
const PROFILE_WAIT_MS = 8000;
/** Chromium's own code for it, where that browser answers nobody any more. */
const PROFILE_IN_USE = 21;

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  // Without a session there is nobody to ask, and nothing to load for it.
  const keepsOwnKeys =
    process.env.DBUS_SESSION_BUS_ADDRESS !== undefined &&
    (await (await import('./system/keyring-presence.ts')).lacksKeyring());
  const deadline = Date.now() + PROFILE_WAIT_MS;
  for (;;) {
    withoutHints(join(options.profile, 'Default'));
    const browser = launch({ ...options, keepsOwnKeys });
    options.begun?.();
    const first = await Promise.race([
      browser.pipe.send('Target.setDiscoverTargets', { discover: true }).then(() => null),
      browser.exited,
    ]);
    if (!first) {
      const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
      await browser.pipe.send('Target.setAutoAttach', attach);
      return browser;
    }
    // It handed over to another browser on this profile, which is about to end, and left without an error.
    const hasMetAnother = first.exitCode === 0 || first.exitCode === PROFILE_IN_USE;
    if (!hasMetAnother || Date.now() > deadline) {
      const display = process.env.DISPLAY ? `, on display ${process.env.DISPLAY}` : '';
      throw new Error(
        `The browser ended at once (${first.signal ?? first.exitCode}): ${options.executable}${display}`,
      );
    }
    await sleep(200);
  }
}

/**
 * Only so can the browser be told: at a word of any web page it would knock at programs of this machine and its network, and it
 * would offer to translate the application, which has its own languages.
 */
function withoutHints(folder: string): void {
  mkdirSync(folder, { recursive: true });
  const file = join(folder, 'Preferences');
  const NEVER = 2;
  const { net, translate, ...others } = preferencesIn(file);
  if (net?.network_prediction_options === NEVER && translate?.enabled === false) return;
  const wanted = {
    net: { ...net, network_prediction_options: NEVER },
    translate: { ...translate, enabled: false },
  };
  writeFileSync(file, JSON.stringify({ ...others, ...wanted }));
}

/** The browser begins anew with a damaged file, too. */
function preferencesIn(file: string): Partial<Record<'net' | 'translate', Record<string, unknown>>> {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) ?? {};
  } catch {
    return {};
  }
}

interface LaunchOptions extends BrowserOptions {
  /** No keyring of the desktop keeps them for it. */
  keepsOwnKeys: boolean;
}

function launch(options: LaunchOptions): Browser {
  const firstAddress = newAddress();
  const inReadableLetters = { ...PROCESS_OPTIONS, env: readableLetters() };
  const child = spawn(
    options.executable,
    [
      ...sharedArguments(options),
      '--remote-debugging-pipe',
      // A window costs a start of its own later on, so the first one comes with the browser.
      `--app=${firstAddress}`,
      // It lives on when the last window closes, so "closed" never looks like "died".
      '--keep-alive-for-test',
      // Until a new window has its place, as little of it as possible is to be seen. (It would not stay off the screen.)
      '--window-size=1,1',
      ...(options.remoteDebuggingPort ? [`--remote-debugging-port=${options.remoteDebuggingPort}`] : []),
    ],
    inReadableLetters,
  );
  const [, , , output, input] = child.stdio;
  const pipe = createBrowserPipe(output as NodeJS.WritableStream as never, input as never);
  const exited = new Promise<BrowserEnd>((resolve) => {
    const end = (exitCode: number | null, signal: string | null) => {
      // First the news, then the refusals that follow from it.
      resolve({ exitCode, signal });
      pipe.close();
    };
    child.once('exit', end);
    child.once('error', () => end(null, 'not started'));
  });
  const targets = watchTargets(pipe, Boolean(options.remoteDebuggingPort));
  let first: string | null = firstAddress;
  let opened = targets.expect(firstAddress);

  /** Another start hands the request to the running browser and ends. */
  function askForWindow(address: string): void {
    const other = spawn(
      options.executable,
      // Should that browser be gone by then, it would become one itself: its pipe ends it with the host.
      [...sharedArguments(options), '--remote-debugging-pipe', `--app=${address}`],
      inReadableLetters,
    );
    for (const stream of [other, ...other.stdio]) stream?.on('error', () => {});
    exited.then(() => other.kill('SIGKILL'));
  }

  const lendingFolder = join(options.profile, 'lent');
  try {
    rmSync(lendingFolder, { recursive: true, force: true });
  } catch {
    // The browser of a host that has died may still read in it: what it holds goes another time.
  }

  return Object.freeze({
    pipe,
    exited,
    lendingFolder,
    async openWindow() {
      const address = first ?? newAddress();
      if (!first) {
        opened = targets.expect(address);
        askForWindow(address);
      }
      first = null;
      const late = sleep(OPEN_TIMEOUT_MS, undefined, { ref: false }).then(() => {
        throw new Error('The browser opened no window');
      });
      const gone = exited.then(() => {
        throw new Error('The browser is gone');
      });
      late.catch(() => {});
      gone.catch(() => {});
      return Promise.race([opened, late, gone]).finally(() => targets.forget(address));
    },
    stop: () => stop(child, exited),
  });
}

const newAddress = (): string => `${BLANK_PAGE}?${randomUUID()}`;

function sharedArguments({ profile, name, gpu, keepsOwnKeys }: LaunchOptions): string[] {
  return [
    `--user-data-dir=${profile}`,
    `--class=${name}`,
    // It may have come without the words of the system's language, and would then tell its pages another one.
    `--accept-lang=${Intl.DateTimeFormat().resolvedOptions().locale}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    '--disable-breakpad',
    '--disable-session-crashed-bubble',
    // The application has its own languages. The process that the browser keeps ready stays: without it, a page that opens while
    // the machine is busy may not answer who looks at it from outside.
    '--disable-features=Translate',
    // A web page within a window could otherwise take the focus at any time, and get what is typed elsewhere.
    // Nor may it speak to other programs of this machine, by whatever protocol.
    '--enable-features=BlockingFocusWithoutUserActivation,LocalNetworkAccessChecksWebRTC',
    '--hide-crash-restore-bubble',
    // The page is loaded from a file and shows media by their file addresses.
    '--allow-file-access-from-files',
    ...(keepsOwnKeys ? ['--password-store=basic'] : []),
    ...(gpu ? [] : ['--disable-gpu']),
    // Models and panoramas are then drawn by the processor.
    ...(gpu && hasGraphicsCard() ? [] : ['--enable-unsafe-swiftshader']),
    // Placing windows needs X11; a Wayland session offers it beside its own protocol.
    ...(process.platform === 'linux' && process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
    // Chromium refuses to run as root with its sandbox; the second switch only hides the notice about the first.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ];
}

/** Windows brings a renderer of its own. The card of a Windows machine is "dxg" in the Linux on it. */
function hasGraphicsCard(): boolean {
  if (process.platform !== 'linux') return true;
  const cards = ['/dev/dri/renderD*', '/dev/nvidia[0-9]*', '/dev/dxg'];
  return globSync(cards).length > 0;
}

/** Hands each new target to the window that asked for it, and closes those that nobody asked for. */
function watchTargets(pipe: BrowserPipe, keepForeign: boolean) {
  const expected = new Map<string, (target: OpenedTarget) => void>();
  const detached = new Map<string, () => void>();

  pipe.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const session = pipe.session(sessionId);
    const wanted = expected.get(targetInfo.url);
    if (wanted) {
      expected.delete(targetInfo.url);
      wanted({
        id: targetInfo.targetId,
        session,
        detached: new Promise((resolve) => detached.set(sessionId, resolve)),
      });
      return;
    }
    const isPage = targetInfo.type === 'page' && !targetInfo.url.startsWith('devtools:');
    const isClosed = isPage && (targetInfo.openerId || !keepForeign);
    // A file that fell on a page, or that a link names, could read all others before it is closed: it runs nothing and gets nothing.
    // What a script sends as its page ends passes the second.
    if (isClosed) {
      session.send('Emulation.setScriptExecutionDisabled', { value: true });
      session.send('Fetch.enable', {});
    }
    // A paused popup that is closed hangs the page that opened it.
    session.send('Runtime.runIfWaitingForDebugger');
    if (isClosed) {
      pipe.send('Target.closeTarget', { targetId: targetInfo.targetId });
    } else {
      pipe.send('Target.detachFromTarget', { sessionId });
    }
  });
  pipe.on('Target.detachedFromTarget', ({ sessionId }) => {
    detached.get(sessionId)?.();
    detached.delete(sessionId);
    pipe.forget(sessionId);
  });

  return {
    expect: (address: string) =>
      new Promise<OpenedTarget>((resolve) => {
        expected.set(address, resolve);
      }),
    /** A window that comes too late for its caller is closed. */
    forget: (address: string) => void expected.delete(address),
  };
}

async function stop(child: ChildProcess, exited: Promise<BrowserEnd>): Promise<void> {
  // The browser ends in good order when its pipe does.
  (child.stdio[3] as NodeJS.WritableStream | null)?.end();
  const ended = await Promise.race([exited, sleep(STOP_GRACE_MS, null, { ref: false })]);
  if (!ended) child.kill('SIGKILL');
  await exited;
}
