// The desktop runtime under this application's name, with its look and words.
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { createDesktopRuntime, type DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { releaseCheckFolder, userDataDirectory } from './application-folders.ts';
import { DIALOG_TEXTS, languageOf } from './dialog-texts.ts';
import { ownCommand, ownExecutable } from './own-program.ts';

/**
 * Two levels above this file; package.json, the style tokens and the icon are all read from here,
 * so moving this file means changing the path.
 */
const folder = resolve(import.meta.dirname, '..', '..');
/**
 * Ends in "=", so that cutting off its length leaves just the value:
 * "--remote-debugging-port=9222" gives the string "9222". Without the switch the port is
 * undefined.
 */
const DEBUGGING_SWITCH = '--remote-debugging-port=';

export function createFabrioRuntime(args: readonly string[]): DesktopRuntime {
  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as { version: string };
  return createDesktopRuntime({
    name: 'Fabrio',
    version,
    packaged: true,
    folder,
    executable: ownExecutable(),
    command: ownCommand(),
    userData: userDataDirectory(args),
    browserProfile: releaseCheckFolder(args),
    remoteDebuggingPort: args.find((arg) => arg.startsWith(DEBUGGING_SWITCH))?.slice(DEBUGGING_SWITCH.length),
    dialogs: {
      tokens: readFileSync(join(folder, 'renderer/styles/tokens.css'), 'utf8'),
      icon: `data:image/png;base64,${readFileSync(join(folder, 'renderer/public/favicon.png'), 'base64')}`,
      // Looked up for each owner, so the dialog speaks the language of the window it belongs to.
      texts: (owner) => DIALOG_TEXTS[languageOf(owner)],
    },
  });
}
