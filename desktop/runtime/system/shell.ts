// What the system opens for us: addresses, files and folders. Programs get argument lists; no shell reads them.
import { spawn } from 'node:child_process';
import { dirname, isAbsolute } from 'node:path';
import { pathToFileURL } from 'node:url';
import { windowsProgram } from './windows-program.ts';

export interface Shell {
  /** Web and mail addresses only. Rejects when the system can't open them. */
  openExternal(address: string): Promise<void>;
  openPath(path: string): Promise<void>;
  /** Shows the file selected in its folder. */
  revealFile(path: string): Promise<void>;
  /** False where the system has no address for them. */
  openNotificationSettings(): Promise<boolean>;
}

/** Some openers stay with the program they started. */
const PATIENCE_MS = 3000;

const ON_WINDOWS = process.platform === 'win32';

export function createShell(): Shell {
  return Object.freeze({
    async openExternal(address: string) {
      const url = new URL(address);
      if (!/^(https?|mailto):$/.test(url.protocol)) throw new Error(`Not a web or mail address: ${address}`);
      if (url.protocol === 'mailto:') url.search = withoutFiles(url.search);
      const { href } = url;
      await (ON_WINDOWS
        ? run(windowsProgram('rundll32'), ['url.dll,FileProtocolHandler', href])
        : run('xdg-open', [href]));
    },
    async openPath(path: string) {
      requireAbsolute(path);
      await (ON_WINDOWS ? explore([path]) : run('xdg-open', [path]));
    },
    async revealFile(path: string) {
      requireAbsolute(path);
      if (ON_WINDOWS) return explore(['/select,', path]);
      // The list separates its items by commas.
      const item = pathToFileURL(path).href.replaceAll(',', '%2C');
      const call = ['--session', '--print-reply', '--dest=org.freedesktop.FileManager1'];
      const method = ['/org/freedesktop/FileManager1', 'org.freedesktop.FileManager1.ShowItems'];
      await run('dbus-send', [...call, ...method, `array:string:${item}`, 'string:']).catch(() =>
        run('xdg-open', [dirname(path)]),
      );
    },
    async openNotificationSettings() {
      if (ON_WINDOWS) await explore(['ms-settings:notifications']);
      return ON_WINDOWS;
    },
  });
}

const OF_MAIL = /^(?:to|cc|bcc|subject|body|in-reply-to)=/i;

/** Some mail programs attach what an address tells them to. Whoever wrote it would choose among the files of this machine. */
const withoutFiles = (search: string): string =>
  search
    .slice(1)
    .split('&')
    .filter((field) => OF_MAIL.test(field))
    .join('&');

function requireAbsolute(path: string): void {
  if (!isAbsolute(path)) throw new Error(`Not an absolute path: ${path}`);
}

/** The file manager answers 1 for success. */
async function explore(args: string[]): Promise<void> {
  await run(windowsProgram('explorer'), args, [0, 1]);
}

function run(program: string, args: string[], good = [0]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: !ON_WINDOWS, windowsHide: true });
    const patience = setTimeout(resolve, PATIENCE_MS);
    patience.unref();
    child.once('error', reject);
    child.once('exit', (code) => {
      clearTimeout(patience);
      if (good.includes(code ?? -1)) resolve();
      else reject(new Error(`${program} ended with ${code}`));
    });
    child.unref();
  });
}
