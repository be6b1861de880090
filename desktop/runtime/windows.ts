// All windows of the application, over the one browser that shows them; it is started with the first.

import type { Protocol } from 'devtools-protocol';
import { type AppWindow, createWindowFrame, type Placement, type Rect } from './app-window.ts';
import { BLANK_PAGE, type Browser, type BrowserEnd, type OpenedTarget } from './browser.ts';
import { createEvents, type Events } from './events.ts';
import type { IpcCalls } from './ipc.ts';
import { createPage, type Page } from './page.ts';
import { type EncodedPayload, encodedPayload, type Payload } from './page-messages.ts';
import type { PageState } from './page-script.ts';
import { createSavedFiles, type SavedFile } from './saved-files.ts';

export interface WindowOptions {
  /** Where the window stands, given the work area of the primary screen. */
  place(workArea: Rect): Placement;
  minimum?: { width: number; height: number };
  /** False: it stays unseen until `show`, while its page is laid out and painted. */
  show?: boolean;
  /** Shown where the page has painted nothing yet: "#rrggbb". */
  background?: string;
  /** Runs before the page's own scripts, in the top frame only, with `desktopBridge` (see `PageBridge`). */
  bridgeScript?: string;
}

export interface Windows {
  create(options: WindowOptions): Promise<AppWindow>;
  all(): AppWindow[];
  of(page: Page): AppWindow | undefined;
  /** To every page with a bridge. */
  broadcast(channel: string, payload: Payload): void;
  /** What has become of the file that a page has handed out from this address. */
  savedFile(address: string): Promise<SavedFile>;
}

export interface SystemTheme {
  dark: boolean;
  forcedColors: boolean;
  highContrast: boolean;
}

export interface WindowsEvents {
  'all-closed': undefined;
  /** The browser ended under its windows, which are gone with it. */
  died: BrowserEnd & { windows: number };
  theme: SystemTheme;
}

/** A window whose page is the blank one, filled by its bridge script over channels of its own. */
export interface OwnWindowOptions extends WindowOptions {
  channels: IpcCalls;
}

export interface WindowsHost extends Windows, Events<WindowsEvents> {
  createOwn(options: OwnWindowOptions): Promise<AppWindow>;
  theme(): SystemTheme;
  workAreas(): Rect[];
  browser(): Promise<Browser>;
  /** The browser's process, while it runs. */
  running(): Browser | null;
  stop(): Promise<void>;
}

interface WindowTarget {
  target: OpenedTarget;
  windowId: Protocol.Browser.WindowID;
}

interface Shown {
  window: AppWindow;
  own: boolean;
  sendEncoded(channel: string, payload: EncodedPayload): void;
  crash(gone: { reason: string; exitCode: number }): void;
  end(died: boolean): void;
}

/** An application's own pages need not ask for what a web site would. */
const PERMISSIONS: Protocol.Browser.PermissionType[] = [
  'audioCapture',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'localFonts',
  'notifications',
];
const NO_MINIMUM = { width: 0, height: 0 };
const USUAL_SCREEN: Rect = { x: 0, y: 0, width: 1920, height: 1080 };
/** On Linux it stands above the place that a window is given. Without it nobody could move or close one on a low screen. */
const TITLE_BAR = process.platform === 'linux' ? 28 : 0;

/** What isn't among the permissions is denied without a question. */
export function createWindows(
  start: () => Promise<Browser>,
  ipc: IpcCalls,
  permissions = PERMISSIONS,
): WindowsHost {
  const events = createEvents<WindowsEvents>();
  const shown = new Map<string, Shown>();
  const savedFiles = createSavedFiles();
  let browser: Promise<Browser> | null = null;
  let running: Browser | null = null;
  let stopping = false;
  let lastId = 0;
  let theme: SystemTheme = { dark: false, forcedColors: false, highContrast: false };
  let workAreas: Rect[] = [];
  /** A hidden one that was opened before anybody asked for it. */
  let spare: Promise<WindowTarget> | null = null;

  function openBrowser(): Promise<Browser> {
    if (stopping) return Promise.reject(new Error('The application is ending'));
    browser ??= launch();
    return browser;
  }

  async function launch(): Promise<Browser> {
    try {
      const started = await start();
      running = started;
      started.pipe.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
        shown.get(targetId)?.crash({ reason: status, exitCode: errorCode }),
      );
      started.exited.then(ended);
      savedFiles.follow(started.pipe);
      started.pipe.send('Browser.grantPermissions', { origin: 'file:///', permissions });
      return started;
    } catch (error) {
      browser = null;
      throw error;
    }
  }

  /** With the browser comes the first window, which takes its time as well. */
  function getReady(): Promise<Browser> {
    const opened = openBrowser();
    if (!spare) {
      const early = opened.then((started) => openTarget(started, true));
      const forget = () => {
        if (spare === early) spare = null;
      };
      early.then(({ target }) => target.detached).then(forget, forget);
      spare = early;
    }
    return opened;
  }

  async function openTarget({ pipe, openWindow }: Browser, hidden: boolean): Promise<WindowTarget> {
    const target = await openWindow();
    const { windowId } = await pipe.send('Browser.getWindowForTarget', { targetId: target.id });
    // Minimised is the one way to hide a window everywhere: at once, before it can be seen.
    if (hidden) {
      await pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
    }
    return { target, windowId };
  }

  async function takeSpare(): Promise<WindowTarget | null> {
    const early = spare;
    spare = null;
    return early?.catch(() => null) ?? null;
  }

  function ended(end: BrowserEnd): void {
    browser = null;
    spare = null;
    running = null;
    const windows = [...shown.values()];
    shown.clear();
    for (const each of windows) each.end(!stopping);
    const lost = windows.filter((each) => !each.own).length;
    if (!stopping) events.emit('died', { ...end, windows: lost });
  }

  function themeChanged({ dark, forcedColors, highContrast }: PageState): void {
    const next = { dark, forcedColors, highContrast };
    if (JSON.stringify(next) === JSON.stringify(theme)) return;
    theme = next;
    events.emit('theme', next);
  }

  /** Once the application is ending, what still waits for a window ends with it. */
  function unlessStopping(window: Promise<AppWindow>): Promise<AppWindow> {
    return window.catch((error) => (stopping ? new Promise<never>(() => {}) : Promise.reject(error)));
  }

  async function open(options: WindowOptions, channels: IpcCalls, own: boolean): Promise<AppWindow> {
    const browser = await openBrowser();
    const { pipe } = browser;
    const hidden = options.show === false;
    const { target, windowId } = (hidden && (await takeSpare())) || (await openTarget(browser, hidden));
    const { session } = target;
    const screens = await session.send('Emulation.getScreenInfos').catch(() => ({ screenInfos: [] }));
    workAreas = screens.screenInfos
      .sort((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
      .map((each) => ({
        x: each.availLeft,
        y: each.availTop + TITLE_BAR,
        width: each.availWidth,
        height: each.availHeight - TITLE_BAR,
      }));

    const id = ++lastId;
    const frame = createWindowFrame(id, pipe, target, windowId, options.minimum ?? NO_MINIMUM);
    const page = createPage(id, session, target.id, {
      bridgeScript: options.bridgeScript ?? '',
      blankPage: BLANK_PAGE,
      usesBlankPage: own,
      lendingFolder: browser.lendingFolder,
      values: channels.values,
      invoke: (channel, args) => channels.invoke(channel, { page, window }, args),
      send: (channel, args) => channels.send(channel, { page, window }, args),
      closeRequested: frame.closeRequested,
      stateChanged(state) {
        frame.stateChanged(state);
        themeChanged(state);
      },
      hidden: frame.hidden,
    });
    const window: AppWindow = Object.assign(frame, { page });
    const end = (died: boolean) => {
      page.detached();
      frame.gone(died);
    };
    shown.set(target.id, { window, own, sendEncoded: page.sendEncoded, crash: page.crash, end });
    target.detached.then(() => {
      if (!shown.delete(target.id)) return;
      end(false);
      if (!own && !stopping && ![...shown.values()].some((each) => !each.own)) {
        events.emit('all-closed', undefined);
      }
    });

    await page.attach();
    await frame.place(centred(options.place(primaryWorkArea()), primaryWorkArea()), hidden);
    if (hidden) await page.setBackgroundThrottling(false);
    await page.start();
    if (options.background) {
      await session.send('Emulation.setDefaultBackgroundColorOverride', { color: rgb(options.background) });
    }
    return window;
  }

  const primaryWorkArea = () => workAreas[0] ?? USUAL_SCREEN;

  return Object.freeze({
    on: events.on,
    create: (options) => unlessStopping(open(options, ipc, false)),
    createOwn: (options) => unlessStopping(open(options, options.channels, true)),
    all: () => [...shown.values()].filter((each) => !each.own).map((each) => each.window),
    of: (page) => [...shown.values()].find((each) => each.window.page === page)?.window,
    broadcast(channel, payload) {
      const encoded = encodedPayload(payload);
      for (const each of shown.values()) if (!each.own) each.sendEncoded(channel, encoded);
    },
    savedFile: savedFiles.fileOf,
    theme: () => ({ ...theme }),
    workAreas: () => (workAreas.length ? workAreas : [USUAL_SCREEN]),
    browser: getReady,
    running: () => running,
    async stop() {
      stopping = true;
      const last = await browser?.catch(() => null);
      await last?.stop();
    },
  } satisfies WindowsHost);
}

/** A window that is larger than the screen still has its upper left corner there, or nobody could move or close it. */
export function centred({ width, height, x, y }: Placement, area: Rect): Rect {
  const middle = (start: number, room: number, size: number) =>
    start + Math.max(0, Math.round((room - size) / 2));
  return {
    x: x ?? middle(area.x, area.width, width),
    y: y ?? middle(area.y, area.height, height),
    width,
    height,
  };
}

function rgb(color: string) {
  const [r, g, b] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16));
  return { r: r ?? 0, g: g ?? 0, b: b ?? 0, a: 1 };
}
