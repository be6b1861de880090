// The running application: how it starts, hears of other starts, and ends.
import { spawn } from 'node:child_process';
import { tmpdir } from 'node:os';
import { allowed, createEvents, type Events, type Preventable } from './events.ts';
import { type Claim, createSingleInstance } from './system/single-instance.ts';
import { userFolder } from './system/user-folders.ts';
import type { WindowsHost } from './windows.ts';

export interface ChildGone {
  /** "GPU" or "Browser". */
  type: string;
  reason: string;
  exitCode: number;
}

/** Another start of the application, which ends; `prevent` has it wait for the end of this one, and start then. */
export interface LaterStart extends Preventable {
  args: string[];
  /** Gives it something to say to its user. */
  answer(text: string): void;
}

export interface QuitRequest extends Preventable {
  /** The system ends the application, as at a log-out or when the machine is turned off: nobody may be there to answer. */
  isOrdered: boolean;
}

export interface AppEvents {
  'second-instance': LaterStart;
  'all-windows-closed': undefined;
  'quit-request': QuitRequest;
  /** Nothing holds the end any more; listeners finish what is left, at once. */
  'final-quit': undefined;
  'child-gone': ChildGone;
  /** The browser ended by itself, and this many windows with it. The next window starts a new one. */
  'windows-lost': { windows: number };
}

export interface Application {
  version: string;
  /** Runs as users have it, not from a developer's tools. */
  packaged: boolean;
  /** The folder of the program's own files. */
  folder: string;
  userData: string;
  /** The program that runs, where it isn't Node; and what starts it anew, its arguments apart. */
  executable?: string;
  command?: readonly string[];
}

export type AppFolder = 'userData' | 'documents' | 'temp' | 'app' | 'executable';

export interface DesktopApp extends Events<AppEvents> {
  readonly isPackaged: boolean;
  readonly version: string;
  readonly arch: string;
  /** Whether windows can be shown at all. */
  readonly hasDisplay: boolean;
  path(folder: AppFolder): string;
  /** Starts the browser, which the first window would do otherwise. */
  ready(): Promise<void>;
  /** Without graphics hardware; before the browser starts. */
  disableGpu(): void;
  /** When another instance runs, it has the arguments, and this one should end. */
  claimSingleInstance(args?: readonly string[]): Promise<Claim>;
  /** Asks the listeners of "quit-request" first. */
  quit(): void;
  /** Ends without asking. */
  exit(code: number): void;
  /** Starts a new instance once this one has ended; by default with the same arguments. */
  relaunch(args?: readonly string[]): void;
}

const GPU_CHECK_MS = 20_000;
/** More than its browser may take on a busy machine. */
const EXIT_BOUND_MS = 15_000;
const SAME_SIGNAL_MS = 500;
const INSISTING_MS = 10_000;

export function createApp(
  application: Application,
  windows: WindowsHost,
  disableGpu: () => void,
): DesktopApp {
  const events = createEvents<AppEvents>();
  const instance = createSingleInstance(application.userData, meet);
  let next: readonly string[] | null = null;
  let quitting = false;
  let exiting = false;

  windows.on('all-closed', () => events.emit('all-windows-closed', undefined));
  windows.on('died', (end) => {
    const reason = end.exitCode === 0 ? 'clean-exit' : end.signal ? 'killed' : 'crashed';
    events.emit('child-gone', { type: 'Browser', reason, exitCode: end.exitCode ?? -1 });
    if (end.windows) events.emit('windows-lost', { windows: end.windows });
  });
  watchGpu(windows, (gone) => events.emit('child-gone', gone));

  function meet(args: string[]): string | null {
    let said = '';
    const answer = (text: string) => {
      said = text;
    };
    const isMet =
      !exiting && allowed(({ prevent }) => events.emit('second-instance', { args, answer, prevent }));
    return isMet ? said : null;
  }

  async function exit(code: number): Promise<void> {
    if (exiting) return;
    exiting = true;
    setTimeout(() => process.exit(code), EXIT_BOUND_MS).unref();
    // The next instance needs the profile and the instance's address.
    await windows.stop().catch(() => {});
    instance.release();
    if (next) {
      const own = [process.execPath, ...process.execArgv, process.argv[1] ?? ''];
      const [program = '', ...given] = application.command ?? own;
      spawn(program, [...given, ...next], { detached: true, stdio: 'ignore' }).unref();
    }
    process.exit(code);
  }

  function quit(isOrdered = false): void {
    if (quitting || exiting) return;
    quitting = true;
    if (!allowed(({ prevent }) => events.emit('quit-request', { isOrdered, prevent }))) {
      quitting = false;
      return;
    }
    events.emit('final-quit', undefined);
    exit(0);
  }

  const meaningOf = createSignalReader();
  // Several of them come at a log-out, from the system and from parents that pass theirs on: each means the same end.
  process.on('SIGTERM', () => quit(true));
  for (const signal of ['SIGINT', 'SIGHUP'] as const) {
    process.on(signal, () => {
      const meaning = meaningOf(performance.now());
      if (meaning === 'insists') exit(1);
      else if (meaning === 'asks') quit();
    });
  }

  return Object.freeze({
    on: events.on,
    isPackaged: application.packaged,
    version: application.version,
    arch: process.arch,
    hasDisplay: process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY),
    path(folder: AppFolder) {
      const folders: Record<AppFolder, () => string> = {
        userData: () => application.userData,
        documents: () => userFolder('documents'),
        temp: tmpdir,
        app: () => application.folder,
        executable: () => application.executable ?? process.execPath,
      };
      return folders[folder]();
    },
    async ready() {
      await windows.browser();
    },
    disableGpu,
    claimSingleInstance: (args: readonly string[] = process.argv.slice(1)) => instance.claim(args),
    quit: () => quit(),
    exit: (code: number) => void exit(code),
    relaunch(args: readonly string[] = process.argv.slice(2)) {
      // What fails while it ends is no reason to begin anew.
      if (!exiting) next = args;
    },
  });
}

/**
 * A terminal's signal asks like a closing window does, and a second one soon after it insists. Later on the user may have answered, and
 * stayed. A terminal sends its own to every process in it, and the parents among them pass it on: what comes at once is one.
 */
export function createSignalReader() {
  let last = Number.NEGATIVE_INFINITY;
  return (now: number): 'asks' | 'insists' | 'repeats' => {
    const since = now - last;
    if (since <= SAME_SIGNAL_MS) return 'repeats';
    last = now;
    return since <= INSISTING_MS ? 'insists' : 'asks';
  };
}

/** The browser replaces a lost GPU process in silence; only its process number tells. */
function watchGpu(windows: WindowsHost, gone: (child: ChildGone) => void): void {
  let known: { browser: unknown; gpu: number | undefined } | null = null;
  setInterval(async () => {
    const browser = windows.running();
    const info = await browser?.pipe.send('SystemInfo.getProcessInfo').catch(() => null);
    if (!info) return;
    const gpu = info.processInfo.find((each) => each.type.toLowerCase() === 'gpu')?.id;
    if (known?.browser === browser && known.gpu && known.gpu !== gpu) {
      gone({ type: 'GPU', reason: 'crashed', exitCode: -1 });
    }
    known = { browser, gpu };
  }, GPU_CHECK_MS).unref();
}
