// Windows are shown by a browser of this machine. Where there is none, nothing can be shown: not even that.
import { spawn } from 'node:child_process';
import type { Sentence } from '../../config/contracts/messages/message-table.ts';
import { installedBrowser, programOnPath } from '../runtime/installed-browser.mjs';
import { saidOver } from './dialog-texts.ts';
import type { UserLanguage } from './user-language.ts';

const WHAT_TO_INSTALL: Sentence = [
  'Fabrio 的窗口由 Chromium、Chrome 或 Edge 显示，而此电脑上没有其中任何一个。请安装 Chromium 后重试（Debian 或 Ubuntu：sudo apt install chromium）。',
  'Fabrio shows its windows in Chromium, Chrome or Edge, and this computer has none of them. Install Chromium and try again (on Debian or Ubuntu: sudo apt install chromium).',
];
/** What desktops bring to show a message. */
const SPEAKERS: readonly [program: string, ...args: string[]][] = [
  ['zenity', '--error', '--text'],
  ['kdialog', '--error'],
  ['xmessage', '-center'],
];

/** Tells the user what to install, and answers whether that was needed. */
export function sayMissingBrowser(createReader: () => UserLanguage): boolean {
  if (installedBrowser()) return false;
  const text = saidOver(createReader(), WHAT_TO_INSTALL);
  console.error(text);
  const [program, ...args] = SPEAKERS.find(([name]) => programOnPath(name)) ?? [];
  // Whoever started it in a terminal has read it there.
  if (program && !process.stderr.isTTY) {
    spawn(program, [...args, text], { detached: true, stdio: 'ignore' }).unref();
  }
  return true;
}
