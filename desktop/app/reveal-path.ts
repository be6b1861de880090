// Shows a file or a folder of this machine in the system's file manager.
import { realpath, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { callerText, failureOf } from '../../config/contracts/failure.ts';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';

type Revealed = { ok: true } | { ok: false; error: string };

/** A drive, or a share of a server; neither a device nor the second content of a file, which follows a colon. */
const WINDOWS_PATH = /^(?:[a-z]:[\\/]|[\\/]{2}[^\\/.?:][^\\/:]*[\\/][^\\/:]+)[^:]*$/i;

const refused = (error: string): Revealed => ({ ok: false, error });

export async function revealPath(
  shell: Pick<DesktopRuntime['shell'], 'openPath' | 'revealFile'>,
  given: unknown,
): Promise<Revealed> {
  if (typeof given !== 'string' || given.trim() === '') return refused('empty_path');
  if (!isPlainPath(given)) return refused('path_reveal_invalid');
  try {
    const path = await realpath(given);
    if (!isPlainPath(path)) return refused('path_reveal_invalid');
    const found = await stat(path);
    if (!found.isFile() && !found.isDirectory()) return refused('path_reveal_unavailable');
    const show = found.isFile() ? shell.revealFile : shell.openPath;
    return await show(path).then(
      () => ({ ok: true }),
      (error) => refused(callerText(failureOf(error))),
    );
  } catch {
    return refused('path_reveal_unavailable');
  }
}

export function isPlainPath(path: string, onWindows = process.platform === 'win32'): boolean {
  return !path.includes('\0') && (onWindows ? WINDOWS_PATH.test(path) : isAbsolute(path));
}
