// What lies at a path, for callers to whom a path that can't be looked at is as good as none.
import { lstatSync, readFileSync, realpathSync, statSync } from 'node:fs';

/** Follows links. */
export function isFile(path: string): boolean {
  return holds(() => statSync(path, { throwIfNoEntry: false })?.isFile() === true);
}

/** Follows links. */
export function isFolder(path: string): boolean {
  return holds(() => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true);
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
