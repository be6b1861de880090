/*
 * The desktop runtime: application windows over an installed Chromium, Chrome or Edge.
 *
 * The host starts one browser on its debugging pipe (browser.ts), with a profile of its own under the user data.
 * It lives as long as the host, also without a window, and ends with it, however the host ends. Each window
 * (windows.ts, app-window.ts) shows one page (page.ts). A script (page-script.ts) runs there before the page's own:
 * it takes the way to the host off the global object and gives it, as `desktopBridge`, to the bridge script that the
 * host handed in, in the top frame only. A call counts only when it comes from the top frame of a page that the host
 * itself has loaded (page-messages.ts, ipc.ts).
 *
 * The browser asks a page before it unloads it. That question is how the host hears of a closing window, and it is
 * always answered with "stay" first: closing is then up to the listeners of the window's "close" event.
 *
 * A hidden window is a minimised one whose page goes on painting. Dialogs (dialog-window.ts) are windows of the
 * host's own, out of reach of any page script.
 *
 * Every method that reaches a page may reject, because pages and browsers go at any moment. A rejection that nobody
 * waits for is dropped.
 */
import { join } from 'node:path';
import { type Application, createApp, type DesktopApp } from './app.ts';
import type { AppWindow, Rect } from './app-window.ts';
import { startBrowser } from './browser.ts';
import {
  askInWindow,
  type DialogLook,
  type DialogRequest,
  type WaitingWindows,
} from './dialogs/dialog-window.ts';
import { fileRequest, type OpenFilesOptions } from './dialogs/file-dialog.ts';
import type { FileDialogOptions } from './dialogs/file-dialog-page.ts';
import {
  type MessageOptions,
  messageRequest,
  type NoticeOptions,
  noticeRequest,
} from './dialogs/message-box.ts';
import type { Off } from './events.ts';
import { installedBrowser } from './installed-browser.mjs';
import { createIpcRegistry, type IpcRegistry } from './ipc.ts';
import { createIsolatedWindows, type IsolatedWindows } from './isolated-windows.ts';
import { createPower, type Power } from './system/power.ts';
import { createSecretStorage, type SecretStorage } from './system/secrets.ts';
import { createShell, type Shell } from './system/shell.ts';
import { createTray, type Tray } from './system/tray.ts';
import { createWindows, type SystemTheme, type Windows } from './windows.ts';

export type { AppWindow, Placement, Rect } from './app-window.ts';
export type { DialogTexts } from './dialogs/dialog-texts.ts';
export type { MessageOptions } from './dialogs/message-box.ts';
export type { Preventable } from './events.ts';
export type { IpcRegistry, Sender } from './ipc.ts';
export type { Page } from './page.ts';
export type { ConsoleEntry } from './page-console.ts';
export type { PageBridge } from './page-script.ts';

export interface Dialogs {
  /** Answers the index of the button; closing the box answers `cancelId`. */
  message(owner: AppWindow | null, options: MessageOptions): Promise<number>;
  /** Stands there until something is over. */
  notice(options: NoticeOptions, until: Promise<unknown>): Promise<void>;
  /** Answers nothing when cancelled. */
  openFiles(owner: AppWindow | null, options: OpenFilesOptions): Promise<string[]>;
  openFolder(owner: AppWindow | null, options: FileDialogOptions): Promise<string | null>;
  saveFile(owner: AppWindow | null, options: FileDialogOptions): Promise<string | null>;
}

export interface DesktopRuntime {
  app: DesktopApp;
  /** The program of the browser runs: it needs nobody for a while, so that the time is there for other work. */
  browserBegun: Promise<void>;
  ipc: IpcRegistry;
  windows: Windows;
  isolatedWindows: IsolatedWindows;
  dialogs: Dialogs;
  shell: Shell;
  theme: { current(): SystemTheme; onChange(listener: (theme: SystemTheme) => void): Off };
  /** Known from the first window on. */
  screen: { primaryWorkArea(): Rect; workAreaFor(bounds: Rect): Rect };
  /** Not available where the system has no keyring, or a locked one. */
  secrets: SecretStorage;
  tray: Tray;
  power: Power;
  /** Ends the browser with all its windows; `app.exit` does it too. */
  stop(): Promise<void>;
}

export interface RuntimeOptions extends Application {
  /** The window class, by which desktops group the windows. */
  name: string;
  dialogs: DialogLook;
  /** Lets other programs drive the windows; for tests. */
  remoteDebuggingPort?: string;
  /** In place of the installed one. */
  browser?: string;
  /** Where the browser keeps its data, when not among the user's. */
  browserProfile?: string | undefined;
}

export function createDesktopRuntime(options: RuntimeOptions): DesktopRuntime {
  const ipc = createIpcRegistry();
  const waiting: WaitingWindows = new Map();
  let gpu = true;
  const { promise: browserBegun, resolve: begun } = Promise.withResolvers<void>();
  async function startWith(profile: string, remoteDebuggingPort?: string) {
    const executable = options.browser ?? installedBrowser();
    if (!executable) throw new Error('No Chromium, Chrome or Edge was found');
    return startBrowser({ executable, profile, name: options.name, gpu, remoteDebuggingPort, begun });
  }
  const windows = createWindows(
    () =>
      startWith(join(options.browserProfile ?? options.userData, 'chromium'), options.remoteDebuggingPort),
    ipc,
  );
  const isolatedWindows = createIsolatedWindows(join(options.userData, 'isolated-windows'), startWith);
  const stop = async () => void (await Promise.all([windows.stop(), isolatedWindows.stop()]));
  const app = createApp(options, { ...windows, stop }, () => {
    gpu = false;
  });
  const ask = <Result>(owner: AppWindow | null, request: DialogRequest<Result>) =>
    askInWindow(windows, waiting, options.dialogs, owner, request);

  return Object.freeze({
    app,
    browserBegun,
    ipc,
    windows,
    isolatedWindows,
    dialogs: Object.freeze({
      message: (owner: AppWindow | null, message: MessageOptions) => ask(owner, messageRequest(message)),
      notice: (notice: NoticeOptions, until: Promise<unknown>) => ask(null, noticeRequest(notice, until)),
      openFiles: async (owner: AppWindow | null, files: OpenFilesOptions) =>
        ask(owner, await fileRequest(files.multiple ? 'files' : 'file', files)),
      openFolder: async (owner: AppWindow | null, folder: FileDialogOptions) =>
        (await ask(owner, await fileRequest('folder', folder)))[0] ?? null,
      saveFile: async (owner: AppWindow | null, file: FileDialogOptions) =>
        (await ask(owner, await fileRequest('save', file)))[0] ?? null,
    }),
    shell: createShell(),
    theme: { current: windows.theme, onChange: (listener) => windows.on('theme', listener) },
    screen: {
      primaryWorkArea: () => windows.workAreas()[0] as Rect,
      workAreaFor: (bounds) => bestMatch(windows.workAreas(), bounds),
    },
    tray: createTray(options.name),
    power: createPower(options.name),
    secrets: createSecretStorage(options.name),
    stop,
  } satisfies DesktopRuntime);
}

/** The work area that shows most of the rectangle. */
function bestMatch(areas: Rect[], { x, y, width, height }: Rect): Rect {
  const shared = (area: Rect) =>
    Math.max(0, Math.min(x + width, area.x + area.width) - Math.max(x, area.x)) *
    Math.max(0, Math.min(y + height, area.y + area.height) - Math.max(y, area.y));
  return areas.reduce((best, area) => (shared(area) > shared(best) ? area : best));
}
