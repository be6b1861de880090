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

/** A text in JSON that may be a path or the address of a file. */
const PLACE = /(?<!\\)"(?:[/\\]|[a-z]:|file:)/gi;

/** The same for the bytes of a JSON file, which for a large one takes a tenth of the time; the very bytes when nothing changes. */
export function rewritePathsInJson(
  json: Buffer,
  oldDirectory: string,
  nextDirectory: string,
  oldProjectId: string,
  nextProjectId: string,
): Buffer {
  // A character for each byte: what isn't touched stays as it is.
  const before = json.toString('latin1');
  const parts: string[] = [];
  let end = 0;
  for (const { index: start } of before.matchAll(PLACE)) {
    const next = endOfText(before, start);
    // The name of a member is no place.
    if (before[next] === ':') continue;
    const text: string = JSON.parse(Buffer.from(before.slice(start, next), 'latin1').toString());
    const moved = movePath(text, oldDirectory, nextDirectory);
    if (moved === text) continue;
    parts.push(before.slice(end, start), Buffer.from(JSON.stringify(moved)).toString('latin1'));
    end = next;
  }
  let after = parts.length > 0 ? parts.join('') + before.slice(end) : before;
  if (oldProjectId !== nextProjectId) {
    const ids = new RegExp(`(?<!\\\\)("(?:${[...PROJECT_ID_MEMBERS].join('|')})":)"${oldProjectId}"`, 'g');
    after = after.replace(ids, `$1"${nextProjectId}"`);
  }
  return after === before ? json : Buffer.from(after, 'latin1');
}

/** Behind the quote that closes the text in JSON which begins there. */
function endOfText(json: string, start: number): number {
  for (let end = json.indexOf('"', start + 1); ; end = json.indexOf('"', end + 1)) {
    let slashes = end;
    while (json[slashes - 1] === '\\') slashes -= 1;
    if ((end - slashes) % 2 === 0) return end + 1;
  }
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
