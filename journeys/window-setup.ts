// A desktop runtime on a display of its own, with a pair of hands.
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DIALOG_TEXTS } from '../desktop/app/dialog-texts.ts';
import { createDesktopRuntime, type DesktopRuntime } from '../desktop/runtime/desktop-runtime.ts';
import { openVirtualDisplay } from '../scripts/virtual-display.ts';
import { createHand, type Hand } from './hand.ts';
import { removeFolder } from './remove-folder.ts';

/**
 * Gives a test a running desktop runtime on its own virtual display, a temporary folder and the
 * methods of `createHand` in one object. The caller opens it once and must call `close` at the
 * end.
 */
export interface WindowSetup extends Hand {
  runtime: DesktopRuntime;
  /** For the files of the test; the user data lies in it. */
  folder: string;
  file(name: string, content: string): string;
  close(): Promise<void>;
}

const root = join(import.meta.dirname, '..');

export async function openWindowSetup(remoteDebuggingPort?: string): Promise<WindowSetup> {
  const display = await openVirtualDisplay();
  // Set in this process's environment before the runtime is created, so that programs started
  // later can inherit the display.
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
      texts: () => DIALOG_TEXTS.zh,
    },
  });
  return {
    runtime,
    folder,
    ...createHand(),
    file(name, content) {
      writeFileSync(join(folder, name), content);
      return join(folder, name);
    },
    async close() {
      // The runtime stops first, while the display and the folder with its user data are still
      // there.
      await runtime.stop();
      display.close();
      removeFolder(folder);
    },
  };
}
