// The workflows of the application, of the user, and of the folders that he added. A listing comes from the index; whoever
// reads or changes one workflow gets its file.
import type { BigIntStats } from 'node:fs';
import { lstat, mkdir, readFile, realpath, rm, stat, unlink, writeFile } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import type {
  GraphChange,
  WorkflowCatalogEntry,
  WorkflowDetail,
  WorkflowDirectoryStatus,
  WorkflowImport,
  WorkflowNaming,
  WorkflowSummary,
} from '../../../../config/contracts/agents/workflow-catalog.ts';
import { isNonBlank, textOf } from '../../../../config/contracts/json-values.ts';
import { catalogRelativePath } from '../../../../config/contracts/values/catalog-names.ts';
import { importedWorkflows } from '../../../comfy/imported-workflows.ts';
import { atomicFile, atomicJson, keepDamaged } from '../../../files/atomic-file.ts';
import { inside, sha256 } from '../../../files/catalog-files.ts';
import { isInside, passesLink } from '../../../files/contained-path.ts';
import { errorCode } from '../../../files/error-code.ts';
import { createSerialWork } from '../../../processes/serial-work.ts';
import { createTurns } from '../../../processes/turns.ts';
import { openOwnWorkflowFolders, openOwnWorkflows } from './own-workflows.ts';
import { SHIPPED_WORKFLOWS } from './shipped-workflows.ts';
import { inspectGraph, MAX_WORKFLOW_BYTES, parseGraph } from './workflow-graph.ts';
import { createWorkflowCatalogIndex } from './workflow-index.ts';
import {
  emptyState,
  readCatalogState,
  type WorkflowCatalogState,
  writeCatalogState,
} from './workflow-state.ts';

/** Of a write that waits for others of the same file. */
const MAX_WAIT_MS = 60_000;

/**
 * Source and key together pick out one root, and both are part of a workflow's id. The key is
 * empty for the shipped workflows and for the user's own folder.
 */
interface WorkflowRoot {
  root: string;
  source: 'bundled' | 'user';
  /** Of a folder that the user added. */
  key: string;
}

interface LocatedWorkflow extends WorkflowRoot {
  /** In its one form: by another spelling a workflow could pass for one that is open to agents. */
  id: string;
  file: string;
}

export type WorkflowCatalogRepository = ReturnType<typeof createWorkflowCatalogRepository>;

/**
 * Opens the marks of what the user wrote and added, and returns operations that share them. Ids
 * are resolved against the current roots on every call, so a folder that was taken off makes its
 * workflows unknown at once. Two kinds of queue keep changes apart: inTurn orders all changes of
 * the state file, turns orders graph changes for each workflow file. Files are marked as imported
 * or written by the digest of their bytes.
 */
export function createWorkflowCatalogRepository(root: string, { bundledRoot }: { bundledRoot: string }) {
  const shipped: WorkflowRoot = { root: resolve(bundledRoot), source: 'bundled', key: '' };
  const own: WorkflowRoot = { root: resolve(root, '.quillion/workflows'), source: 'user', key: '' };
  /** What agents have changed, as it was before. */
  const earlier = resolve(root, '.quillion/earlier-workflows');
  const stateFile = resolve(root, '.quillion/catalogs/workflows.json');
  const index = createWorkflowCatalogIndex(
    resolve(root, '.quillion/catalogs/workflows-index.json'),
    summarize,
  );
  const written = openOwnWorkflows(own.root);
  const ownFolders = openOwnWorkflowFolders(stateFile);
  const inTurn = createSerialWork();
  const turns = createTurns();

  // A folder counts only if it is in the state and also in ownFolders, so a state file that came
  // from elsewhere opens no folders by itself. Without a readable state, the shipped and the own
  // root remain.
  function rootsOf(state: WorkflowCatalogState | undefined): WorkflowRoot[] {
    const added = (state?.directories ?? []).filter(ownFolders.has).map((path): WorkflowRoot => {
      const folder = resolve(path);
      return { root: folder, source: 'user', key: directoryKey(folder) };
    });
    return [shipped, own, ...added];
  }

  /** Whoever changes an unreadable state puts a fresh one in its place, and keeps the old text beside it. */
  const changeState = (change: (state: WorkflowCatalogState) => void, fresh = async () => emptyState()) =>
    inTurn(async () => {
      // Read within the turn: of two changes at once, the second starts from the result of the
      // first instead of overwriting it.
      const stored = await readCatalogState(stateFile);
      const state = stored ?? (await fresh());
      // May throw to refuse. Nothing has been put aside or written by then, so the stored state
      // stays as it was.
      change(state);
      // Has to come before the write, which replaces the damaged text.
      if (!stored) keepDamaged(stateFile);
      await writeCatalogState(stateFile, state);
    });

  async function list(agentOnly = false): Promise<WorkflowCatalogEntry[]> {
    const state = await readCatalogState(stateFile);
    const roots = rootsOf(state);
    const indexed = await index.read(roots.map(({ root }) => root));
    const entries = roots.flatMap((place) =>
      Object.entries(indexed[place.root]?.files ?? {}).flatMap(([path, { summary }]) => {
        // The index holds null for files that are too large or can't be parsed; they are left out
        // without an error.
        if (!summary) return [];
        const id = idOf(place, path);
        const facts = factsOf(id, place.source, path, state);
        // The copy shares no nested object with what the index returned. The facts come second, so
        // they win over fields of the same name.
        return [{ ...structuredClone(summary), ...facts, directory: place.root }];
      }),
    );
    const { compare } = new Intl.Collator();
    // With an unreadable state no entry is enabled, so a listing for agents is empty then.
    return entries
      .filter(({ agent_enabled }) => agent_enabled || !agentOnly)
      .sort((one, other) => compare(one.title, other.title));
  }

  // Gives undefined for whatever can't be served: a malformed id, an unknown folder, a missing
  // file, or one that links lead out of its root.
  async function locate(id: string): Promise<LocatedWorkflow | undefined> {
    const decoded = decodeId(id);
    if (!decoded) return undefined;
    const roots = rootsOf(await readCatalogState(stateFile));
    const place = roots.find(({ source, key }) => source === decoded.source && key === decoded.key);
    if (!place) return undefined;
    const file = inside(place.root, decoded.path);
    try {
      // Compares real paths, so a linked folder on the way can't lead out of the root. The lstat
      // below also refuses a file that is itself a link, wherever it points.
      const isOwn = isInside(await realpath(place.root), await realpath(file));
      return (await lstat(file)).isFile() && isOwn
        ? { ...place, id: idOf(place, decoded.path), file }
        : undefined;
    } catch {
      return undefined;
    }
  }

  async function required(id: string): Promise<LocatedWorkflow> {
    const found = await locate(id);
    if (!found) throw new Error('workflow_not_found');
    return found;
  }

  // An unknown id fails as not found before the source is looked at, so read-only is only said of
  // workflows that exist.
  async function ofUser(id: string): Promise<LocatedWorkflow> {
    const found = await required(id);
    if (found.source !== 'user') throw new Error('bundled_workflow_read_only');
    return found;
  }

  /** What lies in a folder may come from anybody, as a single file does: also what is saved there later. */
  function noteUnlessWritten(digest: string): void {
    if (!written.has(digest)) importedWorkflows.add(digest);
  }

  // Reads the file and not the index. The digest is that of the raw bytes, and a caller hands it
  // back to updateGraph to show which text it started from.
  async function detail(givenId: string, includeGraph = false): Promise<WorkflowDetail> {
    const { id, file, source } = await required(givenId);
    const bytes = await readFile(file);
    const graph = parseGraph(bytes);
    const digest = sha256(bytes);
    // Bundled workflows are never marked as imported.
    if (source === 'user') noteUnlessWritten(digest);
    const state = await readCatalogState(stateFile);
    return {
      ...factsOf(id, source, file, state),
      source_sha256: digest,
      ...inspectGraph(graph),
      ...(includeGraph && { graph }),
    };
  }

  /** `keptAt`: where the graph stands that it had before. */
  async function updateGraph({ id, graph, expectedSourceSha256: expected }: GraphChange, keeps = false) {
    // The id and the new graph are checked before waiting, so a hopeless change fails at once.
    const { file } = await ofUser(id);
    const text = graph === undefined ? '' : `${JSON.stringify(graph, null, 2)}\n`;
    const checked = parseGraph(Buffer.from(text));
    // Between reading the old bytes and replacing them no other change of this file may come.
    // Whoever gets no turn within the limit is told of a conflict.
    const turn = await turns.take(file, MAX_WAIT_MS);
    if (!turn) throw new Error('workflow_source_conflict');
    let keptAt: string | undefined;
    try {
      // Looked up again, since the file may have been removed or its folder taken off during the
      // wait.
      const current = await locate(id);
      if (current?.file !== file || current.source !== 'user') throw new Error('workflow_not_found');
      const before = await readFile(file);
      // Two callers may start from the same digest: the first one writes, and the second finds
      // other bytes here and is refused instead of undoing that change.
      if (sha256(before) !== expected) throw new Error('workflow_source_conflict');
      if (keeps) {
        // Windows allows no colon in file names: 03:04:05.678Z becomes 03-04-05.678Z.
        const time = new Date().toISOString().replaceAll(':', '-');
        keptAt = join(earlier, `${time} ${basename(file)}`);
        // Kept before the file is replaced, so if this fails the workflow is still as it was.
        await atomicFile(keptAt, before);
      }
      await atomicJson(file, checked);
      // Must precede the question below: a file that was never looked at has no mark yet and would
      // pass for read.
      noteUnlessWritten(expected);
      // Who moves a node hasn't read the others.
      const isRead = !importedWorkflows.has(expected);
      // The new digest inherits the standing of the old one. It is taken from the file, because
      // atomicJson decides on the final bytes.
      (isRead ? written : importedWorkflows).add(sha256(await readFile(file)));
    } finally {
      turn.end();
    }
    return { ok: true as const, workflow: await detail(id, true), ...(keptAt && { keptAt }) };
  }

  async function setAgentEnabled(givenId: string, enabled: boolean) {
    // Bundled workflows can be switched too, so this doesn't ask for one of the user.
    const { id } = await required(givenId);
    // Nobody knows what was closed to agents: everything stays closed but this one.
    const closed = async () => ({ ...emptyState(), disabled: (await list()).map((entry) => entry.id) });
    await changeState((state) => {
      // Taken out first in either case, so closing a workflow twice doesn't list it twice.
      state.disabled = state.disabled.filter((other) => other !== id);
      // Anything but true closes.
      if (enabled !== true) state.disabled.push(id);
    }, closed);
    return { workflow_id: id, agent_enabled: enabled === true };
  }

  async function updateMetadata(naming: WorkflowNaming) {
    const { id } = await ofUser(naming.id);
    const title = naming.title.trim();
    const description = textOf(naming.description).trim();
    // Measured after trimming: a title of 80 characters passes, one of 81 doesn't.
    if (!title || title.length > 80 || description.length > 500) throw new Error('invalid_workflow_metadata');
    await changeState((state) => {
      // Replaces both texts, so leaving out the description clears the one stored before; factsOf
      // then shows the usual one.
      state.metadata[id] = { title, description };
    });
    return detail(id);
  }

  async function importWorkflow(payload: WorkflowImport) {
    const directory = textOf(payload.directory).trim();
    const roots = rootsOf(await readCatalogState(stateFile));
    // Without a directory the file goes to the user's own folder. A given one must be among the
    // known roots of the user, so shipped workflows can't be added to.
    const place = directory
      ? roots.find(({ root, source }) => source === 'user' && root === resolve(directory))
      : own;
    if (!place) throw new Error('workflow_directory_not_found');
    const filename = catalogRelativePath(payload.filename);
    if (!/\.json$/i.test(filename)) throw new Error('invalid_workflow_filename');
    const bytes = Buffer.from(textOf(payload.dataBase64), 'base64');
    // Parsed before anything touches the disk, so an invalid graph leaves no file behind.
    const inspection = inspectGraph(parseGraph(bytes));
    // Marked before the file exists, so nobody can come upon it unmarked.
    importedWorkflows.add(sha256(bytes));
    const target = inside(place.root, filename);
    // Has to come before mkdir, which would otherwise create folders beyond a link.
    if (passesLink(place.root, dirname(target))) throw new Error('path_outside_catalog');
    // lstat also finds a link that leads nowhere, so such a name counts as taken.
    if (await lstat(target).catch(() => undefined)) throw new Error('workflow_conflict');
    await mkdir(dirname(target), { recursive: true });
    // The flag wx refuses an existing file, which covers one that appears after the check above.
    await writeFile(target, bytes, { flag: 'wx', flush: true }).catch(async (error) => {
      // Half a file would only stand in the way of the next attempt.
      if (errorCode(error) !== 'EEXIST') await rm(target, { force: true });
      throw error;
    });
    return { ok: true as const, workflow: await detail(idOf(place, filename), true), inspection };
  }

  async function remove(givenId: string) {
    const { id, file } = await ofUser(givenId);
    await unlink(file);
    // An unreadable state is left alone: changeState would put a fresh one in its place, and with
    // that the knowledge of what is closed to agents would be lost.
    if (await readCatalogState(stateFile)) {
      await changeState((state) => {
        // Without this, a later workflow with the same id would inherit the switch and the naming
        // of the deleted one.
        state.disabled = state.disabled.filter((other) => other !== id);
        delete state.metadata[id];
      });
    }
    return { workflow_id: id, deleted: true as const };
  }

  async function directories(): Promise<{ directories: WorkflowDirectoryStatus[] }> {
    const places = rootsOf(await readCatalogState(stateFile)).filter(({ source }) => source === 'user');
    const workflows = await list();
    const statuses = places.map(async ({ root: directory, key }): Promise<WorkflowDirectoryStatus> => {
      const { exists, error } = await folderStatus(directory);
      // Counts what the listing shows, so files that can't be parsed aren't included.
      const own = workflows.filter((entry) => entry.source === 'user' && entry.directory === directory);
      return { directory, key, builtIn: key === '', exists, fileCount: exists ? own.length : 0, error };
    });
    return { directories: await Promise.all(statuses) };
  }

  async function addDirectory(path: string) {
    // A relative path would depend on the folder that the process happens to run in.
    if (!isAbsolute(path)) throw new Error('workflow_directory_invalid');
    const folder = resolve(path);
    const { exists, error } = await folderStatus(folder);
    // An error means that the folder is missing or can't be reached. A path that leads to a plain
    // file has no error but doesn't exist as a folder, and fails on the next line.
    if (error) throw new Error('workflow_directory_missing');
    if (!exists) throw new Error('workflow_directory_invalid');
    await changeState((state) => {
      // Asked within the change, so of two requests for the same folder at once the second is
      // refused.
      if ([own.root, ...state.directories].some((known) => isSameFolder(known, folder))) {
        throw new Error('workflow_directory_duplicate');
      }
      // Both are needed, since rootsOf leaves out a folder that is only in the state.
      ownFolders.add(folder);
      state.directories.push(folder);
    });
    return directories();
  }

  async function removeDirectory(path: string) {
    const folder = resolve(path);
    if (isSameFolder(folder, own.root)) throw new Error('workflow_directory_builtin');
    // Only the list forgets the folder; its files stay on the disk.
    await changeState((state) => {
      const others = state.directories.filter((known) => !isSameFolder(known, folder));
      // Thrown before the write, so an unknown folder leaves the state file untouched.
      if (others.length === state.directories.length) throw new Error('workflow_directory_not_found');
      state.directories = others;
    });
    return directories();
  }

  return Object.freeze({
    list,
    detail,
    updateGraph,
    setAgentEnabled,
    updateMetadata,
    importWorkflow,
    remove,
    directories,
    addDirectory,
    removeDirectory,
  });
}

/**
 * The size is checked before reading, so an oversized file is never loaded. Null stands for a file
 * that is too large or can't be parsed, whereas a failed read is thrown. The time arrives as a
 * bigint, which JSON can't hold, hence the Number.
 */
async function summarize(file: string, { size, mtimeMs }: BigIntStats): Promise<WorkflowSummary | null> {
  if (size > MAX_WORKFLOW_BYTES) return null;
  const bytes = await readFile(file);
  try {
    const graph = parseGraph(bytes);
    return { source_sha256: sha256(bytes), updatedAt: Number(mtimeMs), ...inspectGraph(graph) };
  } catch {
    return null;
  }
}

function idOf({ source, key }: WorkflowRoot, path: string): string {
  return `${source}:${key && `@${key}/`}${path}`;
}

function decodeId(id: unknown): { source: string; key: string; path: string } | undefined {
  const match = /^(bundled|user):(?:@([a-f0-9]{8})\/)?(.+\.json)$/is.exec(textOf(id));
  if (!match) return undefined;
  const [, source, key = '', path] = match;
  return { source: source!.toLowerCase(), key: key.toLowerCase(), path: catalogRelativePath(path) };
}

/**
 * Joins what the state says of a workflow with its defaults. A stored title or description goes
 * first, then the shipped naming, then the file name. Without a state the workflow is closed to
 * agents.
 */
function factsOf(
  id: string,
  source: WorkflowRoot['source'],
  path: string,
  state: WorkflowCatalogState | undefined,
) {
  const stored = state && Object.hasOwn(state.metadata, id) ? state.metadata[id] : undefined;
  // Splits at both kinds of slash, because list passes a path within the root and detail the full
  // path of the file.
  const fileName = path.split(/[/\\]/).at(-1)!;
  const shipped = source === 'bundled' ? SHIPPED_WORKFLOWS[fileName] : undefined;
  const [usual, makes = ''] = shipped ?? [fileName.replace(/\.json$/, '')];
  return {
    id,
    title: isNonBlank(stored?.title) ? stored.title.trim() : usual,
    description: textOf(stored?.description) || makes,
    source,
    agent_enabled: state !== undefined && !state.disabled.includes(id),
  };
}

/**
 * Eight hex digits, just what the pattern in decodeId accepts. Stored ids contain this key, so
 * another way to derive it would cut added workflows off from their settings.
 */
function directoryKey(folder: string): string {
  return sha256(folder.toLowerCase()).slice(0, 8);
}

/**
 * Ignores case as directoryKey does; two folders that differ only in case would otherwise share
 * one key.
 */
const isSameFolder = (one: string, other: string) =>
  resolve(one).toLowerCase() === resolve(other).toLowerCase();

/**
 * Follows links, so a linked folder exists. A plain file gives exists false with an empty error,
 * which addDirectory tells apart from a missing folder.
 */
async function folderStatus(folder: string): Promise<Pick<WorkflowDirectoryStatus, 'exists' | 'error'>> {
  try {
    return { exists: (await stat(folder)).isDirectory(), error: '' };
  } catch (error) {
    return {
      exists: false,
      error: errorCode(error) === 'ENOENT' ? 'directory_missing' : 'directory_unavailable',
    };
  }
}
