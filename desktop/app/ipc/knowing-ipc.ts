/*
 * Wraps a registry so that it notes each channel given to `handle`. Later registrations can then
 * leave out what is taken; a handler set on the inner registry directly stays unknown here.
 */
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';

export interface KnowingIpc extends IpcRegistry {
  isHandled(channel: string): boolean;
}

/** The registry, which then knows its channels. */
export function createKnowingIpc(registry: IpcRegistry): KnowingIpc {
  const handled = new Set<string>();
  return Object.freeze({
    ...registry,
    handle(channel, handler) {
      handled.add(channel);
      return registry.handle(channel, handler);
    },
    isHandled: (channel) => handled.has(channel),
  } satisfies KnowingIpc);
}
