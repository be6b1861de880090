// Looks for a text in the files of a folder, without keeping anybody else waiting.
import type { Dirent } from 'node:fs';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { setImmediate as othersFirst } from 'node:timers/promises';
import { failure } from '../../config/contracts/failure.ts';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { MAX_TEXT_BYTES } from './file-operations.ts';
import { statOf, type WorkspacePaths, type WorkspaceScope } from './workspace-paths.ts';

const MAX_QUERY = 300;
const RESULTS = { usual: 50, most: 100 };
const MAX_FILES = 2000;
const MAX_LINE = 500;
/** In milliseconds, of work at a stretch. */
const TURN_MS = 4;
const SKIPPED_FOLDERS = ['.git', 'node_modules', 'dist', 'release', 'test-results'];
const READ_TYPES = [
  ...['.cjs', '.css', '.csv', '.html', '.js', '.json', '.jsx', '.md', '.mjs', '.py', '.sh', '.svg'],
  ...['.toml', '.ts', '.tsx', '.txt', '.yaml', '.yml'],
];

interface FoundLine {
  path: string;
  line: number;
  text: string;
}

export async function searchText(
  paths: WorkspacePaths,
  scope: WorkspaceScope,
  { query: given, path: from = '', root = 'project', maxResults }: JsonObject,
) {
  const query = String(given ?? '');
  if (query.length < 1 || query.length > MAX_QUERY) throw failure('WORKSPACE_SEARCH_INVALID');
  const start = paths.target(scope, from, { root, allowRoot: true });
  statOf(start.path);
  const most = Math.min(Math.max(Math.trunc(Number(maxResults) || RESULTS.usual), 1), RESULTS.most);
  const wanted = query.toLocaleLowerCase();
  const results: FoundLine[] = [];
  const left = [{ path: start.path, shown: start.shown }];
  let scannedFiles = 0;
  let begun = performance.now();

  async function collect(text: string, shown: string): Promise<void> {
    for (const [index, line] of text.split(/\r?\n/).entries()) {
      if (performance.now() - begun > TURN_MS) {
        await othersFirst();
        begun = performance.now();
      }
      if (!line.toLocaleLowerCase().includes(wanted)) continue;
      results.push({ path: shown, line: index + 1, text: line.slice(0, MAX_LINE) });
      if (results.length === most) return;
    }
  }

  while (left.length > 0 && results.length < most && scannedFiles < MAX_FILES) {
    const { path, shown } = left.pop()!;
    if (paths.isProtected(path)) continue;
    // What has gone or has become a link meanwhile is passed over.
    const found = await lstat(path).catch(() => undefined);
    if (found?.isDirectory()) {
      const entries = await readdir(path, { withFileTypes: true }).catch((): Dirent[] => []);
      const open = entries
        .filter((entry) => !entry.isSymbolicLink() && !SKIPPED_FOLDERS.includes(entry.name))
        .sort((one, other) => (one.name < other.name ? 1 : -1));
      left.push(
        ...open.map(({ name }) => ({
          path: join(path, name),
          shown: shown === '' ? name : `${shown}/${name}`,
        })),
      );
    } else if (
      found?.isFile() &&
      found.size <= MAX_TEXT_BYTES &&
      READ_TYPES.includes(extname(path).toLowerCase())
    ) {
      scannedFiles += 1;
      await collect(await readFile(path, 'utf8').catch(() => ''), shown);
    }
  }
  const truncated = left.length > 0 || scannedFiles === MAX_FILES;
  return { root, path: start.shown, query, results, scannedFiles, truncated };
}
