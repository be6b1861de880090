// Keeps a path that comes from a record or a request inside a folder.
import { lstatSync } from 'node:fs';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { errorCode } from './error-code.ts';

/**
 * The candidate as an absolute path, proven to lie inside the root without passing through a link. Components
 * that do not exist yet are accepted. `unreadableCode` stands for an error that would show a path of this machine.
 */
export function ensureContained(root: string, candidate: string, unreadableCode?: string): string {
  const base = resolve(root);
  const target = resolve(candidate);
  if (!isInside(base, target)) throw new Error('file_path_outside_project');
  let throughLink: boolean;
  try {
    throughLink = passesLink(base, target);
  } catch (error) {
    const code = errorCode(error);
    if (unreadableCode && (code === 'EACCES' || code === 'EPERM' || code === 'ENOTDIR')) {
      throw new Error(unreadableCode, { cause: error });
    }
    throw error;
  }
  if (throughLink) throw new Error('file_reparse_point_denied');
  return target;
}

/** Whether an absolute path is the root or lies below it, by whole components. */
export function isInside(root: string, candidate: string): boolean {
  const way = relative(root, candidate);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** One form for all spellings of a path that mean the same place to the system. */
export function comparablePath(path: string): string {
  const absolute = resolve(path);
  return process.platform === 'win32' ? absolute.toLowerCase() : absolute;
}

export function isSamePath(one: string, other: string): boolean {
  return comparablePath(one) === comparablePath(other);
}

/**
 * Windows tells whichever server a path names who is logged in here, with what his password can be guessed from. Only those of folders
 * that he has chosen himself may hear that.
 */
export function isOnOtherServer(
  path: string,
  own: readonly string[],
  platform: string = process.platform,
): boolean {
  const serverOf = (place: string) => /^[\\/]{2}([^\\/]+)/.exec(place.trim())?.[1]?.toLowerCase();
  const server = platform === 'win32' ? serverOf(path) : undefined;
  return server !== undefined && !own.some((folder) => serverOf(folder) === server);
}

/** Whether an existing component of the path, below the root, is a link. */
export function passesLink(root: string, target: string): boolean {
  const way = relative(root, target);
  let path = root;
  for (const component of way === '' ? [] : way.split(sep)) {
    path = join(path, component);
    const found = lstatSync(path, { throwIfNoEntry: false });
    // Nothing below a missing component can be a link.
    if (!found) return false;
    if (found.isSymbolicLink()) return true;
  }
  return false;
}
