// What lies at a path, for callers to whom a path that can't be looked at is as good as none.
import { closeSync, lstatSync, openSync, readFileSync, readSync, realpathSync, statSync } from 'node:fs';

/** Follows links. */
export function isFile(path: string): boolean {
  return holds(() => statSync(path, { throwIfNoEntry: false })?.isFile() === true);
}

/** Follows links. */
export function isFolder(path: string): boolean {
  return holds(() => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true);
}

const RUN_ON_WINDOWS = /\.(?:exe|com|bat|cmd|ps1|vbs|wsf)$/i;

/** Its user, or a clock of his, may start it by its name: some disks call every file a program, so it has to begin like one. */
export function isProgram(path: string): boolean {
  if (!isFile(path)) return false;
  if (process.platform === 'win32') return RUN_ON_WINDOWS.test(path);
  return holds(() => {
    if ((statSync(path).mode & 0o111) === 0) return false;
    const [file, begin] = [openSync(path, 'r'), Buffer.alloc(4)];
    try {
      readSync(file, begin);
    } finally {
      closeSync(file);
    }
    return /^(?:#!|\x7fELF)/.test(begin.toString('latin1'));
  });
}

/** Where a path leads through all links. */
export function realPathOf(path: string): string | undefined {
  try {
    return path === '' ? undefined : realpathSync.native(path);
  } catch {
    return undefined;
  }
}

/** What changes with a file's content, as far as it can be told without reading it. */
export function stampOf(path: string): [size: number, modified: number] | null {
  try {
    const { size, mtimeMs } = statSync(path);
    return [size, mtimeMs];
  } catch {
    return null;
  }
}

/** The text of a file of so many bytes at the most; a link is no file. */
export function smallTextOf(file: string, maxBytes: number): string | undefined {
  const isSmall = holds(() => {
    const found = lstatSync(file);
    return found.isFile() && found.size <= maxBytes;
  });
  try {
    return isSmall ? readFileSync(file, 'utf8') : undefined;
  } catch {
    return undefined;
  }
}

/** What such a file holds as JSON. */
export function smallJsonOf(file: string, maxBytes: number): unknown {
  try {
    return JSON.parse(smallTextOf(file, maxBytes) ?? '');
  } catch {
    return undefined;
  }
}

function holds(look: () => boolean): boolean {
  try {
    return look();
  } catch {
    return false;
  }
}
