// A desktop runtime on a display of its own, with a pair of hands.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { DIALOG_TEXTS } from '../desktop/app/dialog-texts.ts';
import { createDesktopRuntime, type DesktopRuntime } from '../desktop/runtime/desktop-runtime.ts';
import { openVirtualDisplay } from '../scripts/virtual-display.ts';

export interface WindowSetup {
  runtime: DesktopRuntime;
  /** For the files of the test; the user data lies in it. */
  folder: string;
  press(...keys: string[]): void;
  /** The title of the window that has the keyboard. */
  activeTitle(): string;
  file(name: string, content: string): string;
  close(): Promise<void>;
}

const root = join(import.meta.dirname, '..');

export async function openWindowSetup(remoteDebuggingPort?: string): Promise<WindowSetup> {
  const display = await openVirtualDisplay();
  Object.assign(process.env, display.env);
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-window-'));
  const runtime = createDesktopRuntime({
    name: 'Fabrio',
    version: '1.2.3',
    packaged: true,
    folder: root,
    userData: join(folder, 'user-data'),
    remoteDebuggingPort,
    dialogs: {
      tokens: readFileSync(join(root, 'renderer/styles/tokens.css'), 'utf8'),
      texts: DIALOG_TEXTS,
    },
  });
  const hand = (...args: string[]) => execFileSync('xdotool', args, { encoding: 'utf8', stdio: 'pipe' });
  return {
    runtime,
    folder,
    press: (...keys) => void hand('key', ...keys),
    activeTitle: () => hand('getactivewindow', 'getwindowname').trim(),
    file(name, content) {
      writeFileSync(join(folder, name), content);
      return join(folder, name);
    },
    async close() {
      await runtime.stop();
      display.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** A dialog takes no answer before one can have read it. */
export const READING_MS = 500;

/** Waits until the condition holds; answers what it found. */
export async function until<Found>(look: () => Found | Promise<Found>, what: string): Promise<Found> {
  const deadline = performance.now() + 10_000;
  for (;;) {
    const found = await Promise.resolve()
      .then(look)
      .catch(() => null as Found);
    if (found) return found;
    if (performance.now() > deadline) throw new Error(`Never came: ${what}`);
    await sleep(25);
  }
}
