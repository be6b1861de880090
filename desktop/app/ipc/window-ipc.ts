// The channels by which a page acts on its own window and on the application.
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { AppWindow, DesktopRuntime, IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';
import { revealPath } from '../reveal-path.ts';
import type { DesktopPersistenceLifecycle } from '../save-handshake/save-handshake-types.ts';

/**
 * Lets a page act on the window it sits in, open another one, quit the application or reveal a
 * path. The handlers that change the sender's window get it through `senderWindow`, which refuses
 * a destroyed one, and that function is also returned for use by the caller. Reloading goes
 * through the persistence lifecycle when there is one.
 */
export interface WindowIpcCollaborators {
  /** The persistence-aware one. */
  ipc: Pick<IpcRegistry, 'handle'>;
  app: Pick<DesktopRuntime['app'], 'quit'>;
  shell: Pick<DesktopRuntime['shell'], 'openPath' | 'revealFile'>;
  /** Opens another workspace window. */
  createWindow(): Promise<unknown>;
  windows: ReadonlySet<unknown>;
  getPersistenceLifecycle(): DesktopPersistenceLifecycle | undefined;
}

export function registerWindowIpc({
  ipc,
  app,
  shell,
  createWindow,
  windows,
  getPersistenceLifecycle,
}: WindowIpcCollaborators): { senderWindow(sender: Sender): AppWindow } {
  ipc.handle(CHANNELS.newWorkspaceWindow, async () => {
    await createWindow();
    // The set is read after the new window has been created, so the count is that of this moment.
    return { windowCount: windows.size };
  });
  ipc.handle(CHANNELS.minimizeWorkspaceWindow, async (sender) => {
    await senderWindow(sender).minimize();
    return { minimized: true };
  });
  ipc.handle(CHANNELS.toggleWorkspaceMaximized, async (sender) => {
    const window = senderWindow(sender);
    await (window.maximized ? window.restore() : window.maximize());
    // Read again after the change, so the page learns the state the window reports.
    return { maximized: window.maximized };
  });
  ipc.handle(CHANNELS.toggleWorkspaceFullscreen, async (sender) => {
    const window = senderWindow(sender);
    // The wanted state is fixed before the change, and the answer repeats it rather than asking
    // the window again.
    const fullscreen = !window.fullScreen;
    await window.setFullScreen(fullscreen);
    return { fullscreen };
  });
  // A destroyed window counts as not maximized; this question gives an answer where the actions
  // throw.
  ipc.handle(CHANNELS.isWorkspaceMaximized, ({ window }) => ({
    maximized: !window.destroyed && window.maximized,
  }));
  ipc.handle(CHANNELS.reloadWorkspaceWindow, async (sender) => {
    const window = senderWindow(sender);
    // Asked for at each reload, since there may be no lifecycle. With one, the reload can be
    // declined and `reloading` is then false; without one, the page reloads at once.
    const lifecycle = getPersistenceLifecycle();
    if (lifecycle) return { reloading: (await lifecycle.requestReload(window)).reloaded };
    window.page.reload();
    return { reloading: true };
  });
  ipc.handle(CHANNELS.closeWorkspaceWindow, (sender) => {
    senderWindow(sender).close();
    return { closing: true };
  });
  ipc.handle(CHANNELS.quitApplication, () => {
    app.quit();
    return { quitting: true };
  });
  ipc.handle(CHANNELS.revealPath, (_sender, payload) => revealPath(shell, objectOf(payload).path));
  return { senderWindow };
}

/**
 * The window can be gone by the time its message is handled, so this check comes before the window
 * is used.
 */
function senderWindow({ window }: Sender): AppWindow {
  if (window.destroyed) throw new Error('workspace_window_unavailable');
  return window;
}
