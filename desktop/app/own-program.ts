// What this process runs: the program of an installed application, or a script in Node.
import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { CURRENT, INSTALLER_NAME } from '../release/runtime-layout.ts';

/** An installed application names the Node that it brings along as the one that scripts run in, and is another program. */
export function ownExecutable(): string {
  return process.argv[0] ?? process.execPath;
}

/** Starts the application anew, by itself or by the system; arguments follow. */
export function ownCommand(): string[] {
  const program = ownExecutable();
  if (program === process.execPath) return [program, ...process.execArgv, process.argv[1] ?? ''];
  const folder = dirname(program);
  const launcher = join(dirname(folder), INSTALLER_NAME);
  return [basename(folder) === CURRENT && existsSync(launcher) ? launcher : program];
}

/** A browser hands over an address as the last word. What follows that came out of it, and could be a switch of the application. */
export function upToAddress(words: readonly string[]): string[] {
  const address = words.findIndex((word) => /^fabrio:/i.test(word));
  return address === -1 ? [...words] : words.slice(0, address + 1);
}
