// The calls that pages may make: one registry for all windows.
import type { AppWindow } from './app-window.ts';
import type { Off } from './events.ts';
import type { Page } from './page.ts';

/** Who calls: always the top frame of a page that the host opened itself. */
export interface Sender {
  page: Page;
  window: AppWindow;
}

export interface IpcRegistry {
  /** One handler a channel; what it answers (a `Payload`), or its error, goes back to the page. */
  handle(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown): Off;
  /** Messages without an answer. */
  on(channel: string, listener: (sender: Sender, ...args: unknown[]) => void): Off;
  /** A value that each page holds from its start, read when the page is loaded. */
  value(channel: string, read: () => unknown): Off;
}

/** What the pages' side of the runtime needs of it. */
export interface IpcCalls extends IpcRegistry {
  invoke(channel: string, sender: Sender, args: unknown[]): Promise<unknown>;
  send(channel: string, sender: Sender, args: unknown[]): void;
  values(): Record<string, unknown>;
}

export function createIpcRegistry(): IpcCalls {
  const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  const listeners = new Map<string, Set<(sender: Sender, ...args: unknown[]) => void>>();
  const values = new Map<string, () => unknown>();

  return Object.freeze({
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already`);
      handlers.set(channel, handler);
      return () => handlers.delete(channel);
    },
    on(channel, listener) {
      const those = listeners.get(channel) ?? new Set();
      listeners.set(channel, those);
      those.add(listener);
      return () => those.delete(listener);
    },
    value(channel, read) {
      values.set(channel, read);
      return () => values.delete(channel);
    },
    async invoke(channel, sender, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nobody answers ${channel}`);
      return handler(sender, ...args);
    },
    send(channel, sender, args) {
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(sender, ...args);
    },
    values: () => Object.fromEntries([...values].map(([channel, read]) => [channel, read()])),
  } satisfies IpcCalls);
}
