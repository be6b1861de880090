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
  let path = base;
  for (const component of relative(base, target).split(sep)) {
    path = join(path, component);
    if (path !== base && !checkComponent(path, unreadableCode)) break;
  }
  return target;
}

/** Whether an absolute path is the root or lies below it, by whole components. */
export function isInside(root: string, candidate: string): boolean {
  const way = relative(root, candidate);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Whether the component exists; a link is refused. */
function checkComponent(path: string, unreadableCode: string | undefined): boolean {
  let isLink: boolean;
  try {
    isLink = lstatSync(path).isSymbolicLink();
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT') return false;
    if (unreadableCode && (code === 'EACCES' || code === 'EPERM' || code === 'ENOTDIR')) {
      throw new Error(unreadableCode, { cause: error });
    }
    throw error;
  }
  if (isLink) throw new Error('file_reparse_point_denied');
  return true;
}
