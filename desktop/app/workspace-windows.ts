// The workspace windows: each opens unseen, is shown once the frame of its page stands, and outlives its page's crashes.

import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { Sentence } from '../../config/contracts/messages/message-table.ts';
import { isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';
import type { CrashRecoveryManager } from '../release/crashes/crash-recovery.ts';
import type { AppWindow, DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { type Speaking, saidOver } from './dialog-texts.ts';
import { attachRendererStartupGuard, type RendererStartup } from './startup-guard.ts';
import { attachWorkspaceAppearance } from './workspace-appearance.ts';
import {
  boundsBeside,
  boundsFile,
  createWorkspaceBoundsAuthority,
  WORKSPACE_WINDOW_CONTRACT,
} from './workspace-bounds.ts';

export interface WorkspaceWindow extends AppWindow {
  rendererStartup: Promise<RendererStartup>;
  /** Shows the window, or has it shown as soon as its page is ready. */
  requestWorkspaceShow(request?: { focus?: boolean }): void;
}

export interface WorkspaceWindowOptions {
  /** False: hidden until `requestWorkspaceShow`. */
  show?: boolean;
  /** False: a failed start neither shows the failure page nor the window. */
  showFallback?: boolean;
  /** False: the page keeps its full timer and frame rates while hidden, also after its start. */
  backgroundThrottling?: boolean;
}

export interface DesktopWorkspaceWindows {
  createWindow(options?: WorkspaceWindowOptions): Promise<WorkspaceWindow>;
  /** The open windows in the order of their creation. */
  windows: ReadonlySet<WorkspaceWindow>;
  getMainWindow(): WorkspaceWindow | undefined;
}

export interface WorkspaceWindowCollaborators {
  runtime: DesktopRuntime;
  /** The script that gives the page its backend. */
  bridgeScript: string;
  /** Who reads what stands over no window that speaks. */
  reader?: Speaking;
  getCrashRecovery(): CrashRecoveryManager | undefined;
  /** Asks whether a page that stopped answering is to be loaded anew. */
  offerReload(window: WorkspaceWindow): void;
  /** Starts the application anew once the window has saved. */
  requestRestart(window: WorkspaceWindow | undefined): void;
  /** The places where others join each new window: the save before closing, the browser import, update checks. */
  join?: readonly ((window: WorkspaceWindow) => void)[];
  platform?: string;
  environment?: NodeJS.ProcessEnv;
}

const BACKGROUND = '#0b0d13';

export function createDesktopWorkspaceWindows(
  collaborators: WorkspaceWindowCollaborators,
): DesktopWorkspaceWindows {
  const { runtime, reader, getCrashRecovery, platform = process.platform } = collaborators;
  const windows = new Set<WorkspaceWindow>();
  let mainWindow: WorkspaceWindow | undefined;

  async function createWindow(options: WorkspaceWindowOptions = {}): Promise<WorkspaceWindow> {
    const crashRecovery = getCrashRecovery();
    const bounds = createWorkspaceBoundsAuthority(
      boundsFile(join(runtime.app.path('userData'), 'workspace-window-bounds.json')),
    );
    const { minWidth, minHeight } = WORKSPACE_WINDOW_CONTRACT;
    const opened = await runtime.windows.create({
      place: (workArea) =>
        mainWindow?.visible ? boundsBeside(mainWindow.bounds(), workArea) : bounds.restore(workArea).bounds,
      minimum: { width: minWidth, height: minHeight },
      show: false,
      background: BACKGROUND,
      bridgeScript: collaborators.bridgeScript,
    });
    attachWorkspaceAppearance(opened, { theme: runtime.theme, platform });
    const { showFallback } = options;
    const rendererStartup = attachRendererStartupGuard(opened, {
      crashRecovery,
      showFallback,
      reader,
    });
    const requestWorkspaceShow = attachReveal(opened, rendererStartup, options);
    const window: WorkspaceWindow = Object.assign(opened, { rendererStartup, requestWorkspaceShow });

    const rememberPlace = () => {
      if (window.minimized || window.maximized || window.fullScreen) return;
      try {
        bounds.persist(window.bounds(), runtime.screen.workAreaFor(window.bounds()));
      } catch (error) {
        console.warn('[workspace-window] bounds persistence failed', (error as Error).message);
      }
    };
    window.on('close', rememberPlace);
    // Whoever quits by a menu closes no window by hand.
    window.on('closed', rememberPlace);
    for (const joinWindow of collaborators.join ?? []) joinWindow(window);
    const { address, file } = desktopRendererSource(runtime.app, collaborators.environment ?? process.env);
    window.page.load(address ?? pathToFileURL(file).href);

    window.page.on('open', (request) => {
      if (!opensInSystem(request.address)) return;
      runtime.shell.openExternal(request.address).catch((error: Error) => console.warn(error.message));
    });
    window.page.on('gone', (gone) => recoverPage(window, gone));
    window.page.on('unresponsive', () => {
      getCrashRecovery()?.record('E_DESKTOP_RENDERER_UNRESPONSIVE', {}, { action: 'wait-or-user-reload' });
      // Until the page answers, the browser says nothing of a click on the window's close button.
      collaborators.offerReload(window);
    });

    mainWindow = window;
    windows.add(window);
    window.on('closed', () => {
      windows.delete(window);
      if (mainWindow === window) [mainWindow] = windows;
    });
    return window;
  }

  function recoverPage(window: WorkspaceWindow, gone: { reason: string; exitCode: number }): void {
    const crashRecovery = getCrashRecovery();
    if (!crashRecovery || window.destroyed) return;
    const { action, incident } = crashRecovery.handleRendererGone(gone);
    if (action === 'reload-renderer') window.page.reload();
    else askForRestart(window, incident).catch((error: Error) => console.error(error.message));
  }

  async function askForRestart(
    window: WorkspaceWindow | undefined,
    incident: { code: string; message: string },
  ): Promise<void> {
    const said = (sentence: Sentence) => saidOver(window ?? reader, sentence);
    const answer = await runtime.dialogs.message(window ?? null, {
      type: 'error',
      title: said(['Fabrio需要恢复', 'Fabrio needs to recover']),
      message: said([`${incident.code}：${incident.message}`, incident.code]),
      detail: said([
        '界面在短时间内连续异常，已停止自动重载以避免恢复循环。重启后将恢复已保存的项目数据。',
        'The window failed several times in a short while, so it is not loaded again by itself. After a restart, all that was saved is there.',
      ]),
      buttons: [
        said(['重启应用', 'Restart']),
        said(['打开诊断目录', 'Open diagnostics folder']),
        said(['稍后', 'Later']),
      ],
      defaultId: 0,
      cancelId: 2,
    });
    if (answer === 0 && !window?.destroyed) collaborators.requestRestart(window);
    if (answer === 1) await runtime.shell.openPath(join(runtime.app.path('userData'), 'runtime-diagnostics'));
  }

  // The browser took its windows along when it died: they come back, within the bounds of crashing pages.
  runtime.app.on('windows-lost', ({ windows: lost }) => {
    const recovery = getCrashRecovery()?.handleRendererGone({ reason: 'browser-gone', exitCode: -1 });
    const reopened =
      recovery?.action === 'require-application-restart'
        ? askForRestart(undefined, recovery.incident).then(() => runtime.app.quit())
        : Promise.all(Array.from({ length: lost }, () => createWindow()));
    reopened.catch((error: Error) => {
      console.error(error.message);
      runtime.app.quit();
    });
  });

  return Object.freeze({ createWindow, windows, getMainWindow: () => mainWindow });
}

/**
 * Shows the window once it has painted, its page has a frame, be it the outlines of the last time, or its start is decided, and
 * somebody wants to see it. The project may still be read then.
 */
function attachReveal(
  window: AppWindow,
  startup: Promise<RendererStartup>,
  { show = true, showFallback = true, backgroundThrottling = true }: WorkspaceWindowOptions,
): WorkspaceWindow['requestWorkspaceShow'] {
  let painted = false;
  let ready = false;
  let wanted = show;
  // A new window takes the keyboard, or one could not type in it before a click.
  let focus = show;

  async function reveal(): Promise<void> {
    if (!painted || !ready || !wanted || window.destroyed) return;
    wanted = false;
    if (window.minimized) await window.restore();
    await window.show({ focus });
  }

  window.page.on('loaded', () => {
    painted = true;
    reveal();
  });
  const settled = async () => {
    ready = true;
    await reveal();
    if (backgroundThrottling) await window.page.setBackgroundThrottling(true);
  };
  if (showFallback) {
    window.page.on('dom-ready', () => {
      window.page.evaluate(FRAME_PROBE).then(
        () => {
          painted = true;
          ready = true;
          return reveal();
        },
        // Another page has taken its place, or tells of a failure.
        () => {},
      );
    });
  }
  startup
    .then(
      () => {
        painted = true;
        return settled();
      },
      () => (showFallback ? settled() : undefined),
    )
    // The page went while it was being shown; its own events tell of that.
    .catch(() => {});

  return ({ focus: takesFocus = true } = {}) => {
    wanted = true;
    focus = takesFocus;
    reveal();
  };
}

const FRAME_PROBE = `new Promise((resolve) => {
  const look = () => {
    if (!document.querySelector('#root[data-app-frame-ready], html[data-frame-remembered]')) return false;
    observer.disconnect();
    resolve();
    return true;
  };
  const observer = new MutationObserver(look);
  if (!look()) observer.observe(document, { childList: true, subtree: true, attributeFilter: ['data-app-frame-ready'] });
})`;

/** Where the page comes from: its built files, or in development the address that serves them. */
export function desktopRendererSource(
  app: Pick<DesktopRuntime['app'], 'isPackaged' | 'path'>,
  environment: NodeJS.ProcessEnv,
): { address: string | null; file: string } {
  const built = join(app.path('app'), 'dist', 'page', 'index.html');
  if (app.isPackaged && environment.FABRIO_DEVELOPMENT !== '1') return { address: null, file: built };
  const address = environment.FABRIO_RENDERER_URL || 'http://127.0.0.1:5173';
  return { address, file: address.startsWith('file:') ? fileURLToPath(address) : built };
}

/** Web and mail addresses, but not the local ComfyUI: its pages belong into the workspace. */
function opensInSystem(address: string): boolean {
  try {
    const { protocol, hostname, port } = new URL(address);
    return (
      /^(https?|mailto):$/.test(protocol) && !(isLoopbackHost(hostname) && ['18188', '8188'].includes(port))
    );
  } catch {
    return false;
  }
}
