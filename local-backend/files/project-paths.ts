// The paths that stored records hold, when a project gets another folder or id.
import { isAbsolute, join, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { isObject } from '../../config/contracts/json-values.ts';
import { isInside } from './contained-path.ts';

// A project's default canvas has the id of the project.
const PROJECT_ID_MEMBERS = new Set([
  'projectId',
  'canonicalCanvasId',
  'canvasId',
  'currentCanvasId',
  'previousCanvasId',
  'defaultCanvasId',
]);

/** A path inside a project archive, with forward slashes. */
export function safeRelativePath(value: unknown): string {
  const path = typeof value === 'string' ? value.replaceAll('\\', '/') : '';
  if (path.includes('\0') || path.split('/').some((segment) => ['', '.', '..'].includes(segment))) {
    throw new Error('project_archive_path_invalid');
  }
  return path;
}

/** A copy of any JSON value in which all that lay in the old folder lies in the new one. */
export function rewriteProjectPaths<T>(
  value: T,
  oldDirectory: string,
  nextDirectory: string,
  oldProjectId: string,
  nextProjectId: string,
): T {
  function rewrite(current: unknown): unknown {
    if (typeof current === 'string') return movePath(current, oldDirectory, nextDirectory);
    if (Array.isArray(current)) return current.map(rewrite);
    if (!isObject(current)) return current;
    return Object.fromEntries(
      Object.entries(current).map(([member, content]) => [
        member,
        PROJECT_ID_MEMBERS.has(member) && content === oldProjectId ? nextProjectId : rewrite(content),
      ]),
    );
  }
  return rewrite(value) as T;
}

function movePath(text: string, oldDirectory: string, nextDirectory: string): string {
  const url = /^file:/i.test(text) ? URL.parse(text) : null;
  const path = url ? pathOfUrl(url) : text;
  if (!isAbsolute(path) || !isInside(oldDirectory, path)) return text;
  const moved = join(nextDirectory, relative(oldDirectory, path));
  return url ? pathToFileURL(moved).href + url.search + url.hash : moved;
}

/** Empty for an address of another machine, which no folder of this one holds. */
function pathOfUrl(url: URL): string {
  try {
    return fileURLToPath(url);
  } catch {
    return '';
  }
}
