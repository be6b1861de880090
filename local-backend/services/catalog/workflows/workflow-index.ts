// Remembers what each folder and file of workflows looked like, so that a listing opens only what changed.
import type { BigIntStats } from 'node:fs';
import { lstat, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { atomicFile, readJson } from '../../../files/atomic-file.ts';
import { signedJson, writtenHere } from '../../../files/written-here.ts';

const NAME = 'index of workflows';
const VERSION = 1;
const DEEPEST_LEVEL = 10;

interface FolderEntry {
  name: string;
  kind: 'directory' | 'workflow';
}

interface IndexedFolder {
  signature: string;
  entries: FolderEntry[];
}

interface IndexedFile<Summary> {
  signature: string;
  /** Null for a file that is no workflow. */
  summary: Summary | null;
}

/** By the "/"-joined path from the root. */
export interface IndexedRoot<Summary> {
  /**
   * The root folder itself stands under the empty path.
   */
  directories: Record<string, IndexedFolder>;
  files: Record<string, IndexedFile<Summary>>;
}

export type WorkflowIndex<Summary> = Record<string, IndexedRoot<Summary>>;
export type Summarize<Summary> = (file: string, stats: BigIntStats) => Promise<Summary | null>;

export function createWorkflowCatalogIndex<Summary>(file: string, summarize: Summarize<Summary>) {
  let known: WorkflowIndex<Summary> | undefined;
  let running: { key: string; index: Promise<WorkflowIndex<Summary>> } | undefined;

  // Builds a new index beside the old one, taking over what is unchanged. `read` sees to it that
  // two of these don't overlap, since both would replace `known`.
  async function refresh(roots: readonly string[]): Promise<WorkflowIndex<Summary>> {
    known ??= await readIndex<Summary>(file);
    const previous = known;
    const next: WorkflowIndex<Summary> = {};
    // Shows a root that was dropped. Swapping one root for another leaves the count equal, but the
    // new one has no previous index, and `scanRoot` reports that as a change.
    let isChanged = roots.length !== Object.keys(previous).length;
    for (const root of roots) {
      const scanned = await scanRoot(root, previous[root], summarize);
      next[root] = scanned.index;
      isChanged ||= scanned.isChanged;
    }
    // Set before saving, so that a failed write still leaves the next call in this process with
    // the fresh index.
    known = next;
    // Only saves the next process some reading: the next change tries again.
    if (isChanged)
      await atomicFile(file, signedJson(NAME, { version: VERSION, roots: next })).catch(() => {});
    return next;
  }

  async function read(given: readonly string[]): Promise<WorkflowIndex<Summary>> {
    const roots = [...new Set(given)];
    // The order of the roots counts: the same folders in another order are another key and wait
    // for their own scan.
    const key = JSON.stringify(roots);
    // Asked again after each wait, because another waiter may have started a scan meanwhile.
    // Between the last check and setting `running` there is no await, so one scan runs at a time;
    // callers with the same key share its promise.
    while (running && running.key !== key) await running.index.catch(() => {});
    if (running) return running.index;
    const current = { key, index: refresh(roots) };
    running = current;
    try {
      return await current.index;
    } finally {
      if (running === current) running = undefined;
    }
  }

  return Object.freeze({ read });
}

async function scanRoot<Summary>(
  root: string,
  previous: IndexedRoot<Summary> | undefined,
  summarize: Summarize<Summary>,
): Promise<{ index: IndexedRoot<Summary>; isChanged: boolean }> {
  const index: IndexedRoot<Summary> = { directories: {}, files: {} };
  let isChanged = previous === undefined;

  async function visitFile(way: string, stats: BigIntStats | undefined): Promise<void> {
    // What has vanished or become a symbolic link since the folder was read stays out of the new
    // index.
    if (!stats?.isFile()) return;
    const signature = stampOf(stats);
    const before = previous?.files[way];
    // A null summary is kept too, so a file known to be no workflow isn't opened again. Undefined
    // means that the stored entry is incomplete, and the file is summarized anew.
    if (before?.signature === signature && before.summary !== undefined) {
      index.files[way] = before;
      return;
    }
    try {
      // When this throws, the file gets no entry, not even its old one; without a signature to
      // compare, the next scan has to try it again.
      index.files[way] = { signature, summary: await summarize(join(root, way), stats) };
      isChanged = true;
    } catch {
      // Locked, perhaps: the next listing tries again.
    }
  }

  async function visitFolder(way: string, level: number): Promise<void> {
    const path = join(root, way);
    // The root may be a symbolic link and is followed. Deeper folders are not, so a link back to a
    // parent can't send the walk in circles.
    const stats = await statsOf(path, level === 0 ? stat : lstat);
    if (!stats?.isDirectory()) return;
    const signature = stampOf(stats);
    const before = previous?.directories[way];
    let entries = before?.entries;
    // A matching signature spares reading the folder. The entries may come from the stored file,
    // so they are checked before their names become paths.
    if (before?.signature !== signature || !entries?.every(isEntry)) {
      entries = await entriesOf(path);
      // An unreadable folder is left out with all that lies below it, and is read again next time.
      if (!entries) return;
      isChanged = true;
    }
    index.directories[way] = { signature, entries };
    const paths = entries.map(({ name, kind }) => ({ kind, way: way ? `${way}/${name}` : name }));
    const files = paths.filter(({ kind }) => kind === 'workflow');
    // Needed even when the folder is unchanged: rewriting a file in place doesn't alter the
    // folder's own times.
    const stamps = await Promise.all(files.map((entry) => statsOf(join(root, entry.way), lstat)));
    // One after another: a new folder may hold more, and larger ones, than can be open at once.
    for (const [index, entry] of files.entries()) await visitFile(entry.way, stamps[index]);
    // The root is level 0, so workflows in a folder at level 10 are still indexed, but its
    // subfolders aren't entered.
    if (level >= DEEPEST_LEVEL) return;
    for (const entry of paths) if (entry.kind === 'directory') await visitFolder(entry.way, level + 1);
  }

  await visitFolder('', 0);
  // Notices what dropped out without setting `isChanged`, such as a folder that can't be read now:
  // 3/8 before, 2/5 after. `previous` is present whenever the counts are compared, because a
  // missing one has already set `isChanged`.
  const count = ({ directories, files }: IndexedRoot<Summary>) =>
    `${Object.keys(directories).length}/${Object.keys(files).length}`;
  return { index, isChanged: isChanged || count(index) !== count(previous!) };
}

async function entriesOf(folder: string): Promise<FolderEntry[] | undefined> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    return entries.flatMap((entry): FolderEntry[] => {
      if (!isName(entry.name)) return [];
      if (entry.isDirectory()) return [{ name: entry.name, kind: 'directory' }];
      return entry.isFile() && /\.json$/i.test(entry.name) ? [{ name: entry.name, kind: 'workflow' }] : [];
    });
  } catch {
    return undefined;
  }
}

function isEntry(entry: unknown): boolean {
  const { name, kind } = objectOf(entry);
  return isName(name) && (kind === 'directory' || (kind === 'workflow' && /\.json$/i.test(textOf(name))));
}

/**
 * Bars a leading dot, which covers ".." and hidden folders, and separators, colons and NUL, so a
 * name joined to a folder stays directly inside it.
 */
const isName = (name: unknown) => typeof name === 'string' && /^[^./\\:\0][^/\\:\0]*$/.test(name);

async function statsOf(path: string, read: typeof stat | typeof lstat): Promise<BigIntStats | undefined> {
  try {
    return await (read as typeof stat)(path, { bigint: true });
  } catch {
    return undefined;
  }
}

/**
 * Nanoseconds tell apart two quick saves of equal size, and ctime gives away a change whose mtime
 * was set back.
 */
function stampOf({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs, ctimeNs].join(':');
}

/**
 * Any version but the current one counts as nothing known, and the roots are then scanned in full.
 * Single entries aren't checked here but when the scan uses them.
 */
async function readIndex<Summary>(file: string): Promise<WorkflowIndex<Summary>> {
  const stored = writtenHere(NAME, await readJson(file, undefined));
  if (stored?.version !== VERSION) return {};
  const roots = Object.entries(objectOf(stored.roots)).map(([root, value]) => {
    const { directories, files } = objectOf(value);
    return [root, { directories: objectOf(directories), files: objectOf(files) }];
  });
  return Object.fromEntries(roots);
}
