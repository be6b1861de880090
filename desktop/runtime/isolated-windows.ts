// Windows for pages that are not the application's own. Each has a browser to itself, whose storage goes with the window.
// Its page is granted nothing, and of the host it reaches only what the window was opened with.
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppWindow } from './app-window.ts';
import type { Browser } from './browser.ts';
import { createIpcRegistry, type Sender } from './ipc.ts';
import { createWindows, type WindowOptions, type WindowsHost } from './windows.ts';

export interface IsolatedWindowOptions extends WindowOptions {
  /** By channel. */
  answers: Readonly<Record<string, (sender: Sender, ...args: unknown[]) => unknown>>;
}

export interface IsolatedWindows {
  create(options: IsolatedWindowOptions): Promise<AppWindow>;
}

export interface IsolatedWindowsHost extends IsolatedWindows {
  stop(): Promise<void>;
}

/** Each profile is a folder of its own below `profiles`. */
export function createIsolatedWindows(
  profiles: string,
  start: (profile: string) => Promise<Browser>,
): IsolatedWindowsHost {
  const open = new Map<WindowsHost, string>();

  async function close(host: WindowsHost): Promise<void> {
    const profile = open.get(host);
    if (profile === undefined) return;
    open.delete(host);
    await host.stop();
    await removed(profile);
  }

  return Object.freeze({
    async create({ answers, ...options }) {
      // A host that died could not clear them away.
      if (open.size === 0) await removed(profiles);
      const profile = join(profiles, randomUUID());
      const ipc = createIpcRegistry();
      for (const [channel, answer] of Object.entries(answers)) ipc.handle(channel, answer);
      const host = createWindows(() => start(profile), ipc, []);
      open.set(host, profile);
      try {
        const window = await host.create(options);
        window.on('closed', () => void close(host));
        return window;
      } catch (error) {
        await close(host);
        throw error;
      }
    },
    async stop() {
      await Promise.all([...open.keys()].map(close));
    },
  } satisfies IsolatedWindowsHost);
}

const removed = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
