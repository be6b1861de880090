// Where the save before closing takes part in the host: its IPC, its windows and its quit.
import type { AppWindow, DesktopRuntime, IpcRegistry } from '../../runtime/desktop-runtime.ts';
import type { DesktopPersistenceLifecycle } from './save-handshake-types.ts';

/** Nothing until the host's services exist: until then calls run and windows close by themselves. */
type GetLifecycle = () => DesktopPersistenceLifecycle | undefined;

/** The registry through which every handler of a page's calls is registered. */
export function createPersistenceAwareIpc(registry: IpcRegistry, getLifecycle: GetLifecycle): IpcRegistry {
  return Object.freeze({
    ...registry,
    handle: (channel, handler) =>
      registry.handle(channel, (sender, ...args) => {
        const invocation = () => handler(sender, ...args);
        const lifecycle = getLifecycle();
        return lifecycle ? lifecycle.track(channel, invocation, sender.page) : invocation();
      }),
  } satisfies IpcRegistry);
}

export function attachPersistenceWindow(
  window: AppWindow,
  getLifecycle: GetLifecycle,
  onError: (error: unknown) => void,
): void {
  window.on('close', (event) => {
    const lifecycle = getLifecycle();
    if (!lifecycle || lifecycle.allowClose(window)) return;
    event.prevent();
    lifecycle.request(window).catch(onError);
  });
  window.on('closed', () => getLifecycle()?.forgetWindow(window));
}

export function installPersistenceQuit(
  app: Pick<DesktopRuntime['app'], 'on'>,
  getLifecycle: GetLifecycle,
  onError: (error: unknown) => void,
): void {
  app.on('quit-request', (event) => {
    const lifecycle = getLifecycle();
    if (!lifecycle || lifecycle.isCommitted()) return;
    event.prevent();
    const ended = event.isOrdered ? lifecycle.requestOrdered() : lifecycle.request(undefined, true);
    ended.catch(onError);
  });
  app.on('final-quit', () => {
    try {
      getLifecycle()?.finalizeQuit();
    } catch (error) {
      onError(error);
    }
  });
}
