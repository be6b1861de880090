/*
 * The record of each run on ComfyUI, written before its prompt leaves: what survives a lost answer, a crash and a restart.
 * Whoever changes the state of a run decides inside `update`, from the record as it is stored.
 */

import { existsSync } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  awaitsItsNode,
  type ComfyRunOutput,
  type ComfyRunReceipt,
  isForgottenRun,
  isTerminalRun,
  readComfyRun,
} from '../../../config/contracts/comfy/comfy-run.ts';
import { COMFY_RUN_ID } from '../../../config/contracts/comfy/run-requests.ts';
import { PROJECT_ID, requireProjectId } from '../../../config/contracts/identifiers.ts';
import {
  clone,
  isObject,
  isSameText,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { atomicFile, atomicJson, readJson, renameWithSharingRetry } from '../../files/atomic-file.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { errorCode } from '../../files/error-code.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { rewriteProjectPaths } from '../../files/project-paths.ts';
import { signedJson, writtenHere } from '../../files/written-here.ts';
import { DATABASE_NAME } from '../../repositories/database/database-image.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';
import { createProductUsageIndex, type ProductUsageCollaborators } from './product-usage-index.ts';
import type { ComfyRunTelemetry } from './run-telemetry.ts';

const LOCK_MS = 3000;
const MAX_TELEMETRY_BYTES = 32_768;
const TELEMETRY = '.telemetry.json';

const NAME = 'run with ComfyUI';

interface StoredRun {
  stored: JsonObject;
  /** Written on this machine, and by nobody else since. */
  isOwn: boolean;
}

function storedRun(found: unknown): StoredRun {
  const own = writtenHere(NAME, found);
  return { stored: own ?? objectOf(found), isOwn: own !== undefined };
}

/** What others have written stays theirs, whatever becomes of it. */
const writeStored = (path: string, { stored, isOwn }: StoredRun): Promise<void> =>
  isOwn ? atomicFile(path, signedJson(NAME, stored)) : atomicJson(path, stored);

export type ComfyRunRepository = ReturnType<typeof createComfyRunRepository>;
export type ChangeRun = (run: ComfyRunReceipt) => ComfyRunReceipt;

export interface RunRepositoryCollaborators extends Pick<ProductUsageCollaborators, 'readTemplate'> {
  projects?: {
    /** Under which the project was known, and no other is now; the last comes first. */
    listFormerProjectIds(projectId: string): Promise<string[]>;
    projectDirectory(projectId: string): string;
  };
}

export function createComfyRunRepository(
  dataRoot: string,
  { readTemplate, projects }: RunRepositoryCollaborators = {},
) {
  const root = join(dataRoot, '.quillion', 'comfy-runs');
  const lock = createProjectFileLock(root, undefined, { timeoutMs: LOCK_MS });
  const usage = createProductUsageIndex({
    root,
    lock,
    readTemplate,
    write: atomicJson,
    isRunId: (value) => COMFY_RUN_ID.test(value),
  });
  const writes = new Map<string, Promise<unknown>>();
  /** Finished runs never change their state again, so lists of the others needn't read them. */
  const finished = createSetsOfProjects();
  /** The same for those that no node waits for any more. */
  const settled = createSetsOfProjects();
  /** The graphs that brought something, by their digests. */
  const fruitful = createSetsOfProjects();
  /** The same for those that go to ComfyUI at this moment, and are on no record yet. */
  const leaving = createSetsOfProjects();
  /** By project without runs: among which runs left behind it has looked for its own. */
  const searched = new Map<string, string>();

  const folderOf = (projectId: string) => join(root, requireProjectId(projectId));
  function fileOf(projectId: string, runId: string, ending = '.json'): string {
    const folder = folderOf(projectId);
    if (typeof runId !== 'string' || !COMFY_RUN_ID.test(runId)) throw new Error('comfy_run_id_invalid');
    return join(folder, `${runId}${ending}`);
  }

  /** One after the other for each file. */
  function inTurn<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
    const turn = (writes.get(path) ?? Promise.resolve()).then(work, work);
    writes.set(path, turn);
    const end = () => {
      if (writes.get(path) === turn) writes.delete(path);
    };
    turn.then(end, end);
    return turn;
  }

  async function readStored(path: string): Promise<StoredRun & { run: ComfyRunReceipt }> {
    const text = await readFile(path, 'utf8').catch((error) => {
      if (errorCode(error) === 'ENOENT') throw new Error('comfy_run_not_found', { cause: error });
      throw error;
    });
    const value: unknown = JSON.parse(text);
    const found = storedRun(value);
    const run = isObject(value) && readComfyRun(found.stored);
    if (!run) throw new Error('comfy_run_record_invalid');
    return { ...found, run };
  }

  const read = async (path: string): Promise<ComfyRunReceipt> => (await readStored(path)).run;

  /** A project that got another id brings its runs along, when they are first asked for. */
  async function bringAlong(projectId: string): Promise<void> {
    const folder = folderOf(projectId);
    if (!projects || existsSync(folder)) return;
    // Running work is looked at every few seconds, and to ask for the ids opens the project.
    const leftBehind = optionalNames(root).filter(
      (id) => PROJECT_ID.test(id) && !existsSync(join(projects.projectDirectory(id), DATABASE_NAME)),
    );
    const found = leftBehind.join();
    if (found === (searched.get(projectId) ?? '')) return;
    // A project that can't be read has no runs to show either.
    const formerIds = await projects.listFormerProjectIds(projectId).catch(() => undefined);
    const formerId = formerIds?.find((id) => leftBehind.includes(id));
    if (formerIds && formerId === undefined) searched.set(projectId, found);
    if (formerId === undefined) return;
    await inTurn(folder, async () => {
      const former = folderOf(formerId);
      if (existsSync(folder)) return;
      const directories = [formerId, projectId].map(projects.projectDirectory) as [string, string];
      for (const name of await readdir(former)) {
        const path = join(former, name);
        const record = await readJson(path, undefined);
        if (!record) continue;
        const { stored, isOwn } = storedRun(record);
        const rewritten = rewriteProjectPaths(stored, ...directories, formerId, projectId);
        await writeStored(path, { stored: rewritten, isOwn });
      }
      // Last: whatever is cut short before is done again.
      await renameWithSharingRetry(former, folder);
      usage.forget();
    });
  }

  async function writeRun(path: string, run: ComfyRunReceipt, record: StoredRun, isNewUse: boolean) {
    if (isNewUse) await usage.settle(run, () => writeStored(path, record));
    else await writeStored(path, record);
    usage.forget();
  }

  async function readAll(
    projectId: string,
    wants: (name: string) => boolean,
    onlyOwn = false,
  ): Promise<ComfyRunReceipt[]> {
    const folder = folderOf(projectId);
    await bringAlong(projectId);
    const names = (await readdir(folder).catch(() => [])).filter(
      (name) => wants(name) && name.endsWith('.json') && COMFY_RUN_ID.test(name.slice(0, -'.json'.length)),
    );
    const runs = await Promise.all(
      names.map(async (name) => {
        const found = await readStored(join(folder, name)).catch(() => undefined);
        if (!found || (onlyOwn && !found.isOwn)) return undefined;
        const { run } = found;
        if (run.status === 'succeeded') fruitful(projectId).add(run.snapshotSha256 ?? '');
        if (isTerminalRun(run)) finished(projectId).add(name);
        if (isTerminalRun(run) && !awaitsItsNode(run)) settled(projectId).add(name);
        return run;
      }),
    );
    return runs
      .filter((run) => run !== undefined)
      .sort((one, other) => (other.createdAt ?? 0) - (one.createdAt ?? 0));
  }

  return Object.freeze({
    async create(projectId: string, record: ComfyRunReceipt): Promise<ComfyRunReceipt> {
      const path = fileOf(projectId, record.runId);
      await bringAlong(projectId);
      if (existsSync(path)) throw new Error('comfy_run_exists');
      await writeRun(path, record, { stored: { ...record }, isOwn: true }, usage.isUse(record));
      leaving(projectId).delete(record.snapshotSha256 ?? '');
      return clone(record);
    },
    async get(projectId: string, runId: string): Promise<ComfyRunReceipt> {
      const path = fileOf(projectId, runId);
      await bringAlong(projectId);
      return read(path);
    },
    async update(projectId: string, runId: string, change: ChangeRun): Promise<ComfyRunReceipt> {
      const path = fileOf(projectId, runId);
      return inTurn(path, async () => {
        const { stored, isOwn, run } = await readStored(path);
        const next = change(run);
        if (next.runId !== run.runId || next.projectId !== run.projectId) {
          throw new Error('comfy_run_identity_changed');
        }
        const isNewUse = run.status !== 'succeeded' && usage.isUse(next);
        const record = withUnread(stored, run, next) as JsonObject;
        if (!isSameText(record, stored)) await writeRun(path, next, { stored: record, isOwn }, isNewUse);
        return next;
      });
    },
    /** The newest first. */
    list: async (projectId: string) => readAll(projectId, () => true),
    async listUnfinished(projectId: string): Promise<ComfyRunReceipt[]> {
      const known = finished(projectId);
      const runs = await readAll(projectId, (name) => !known.has(name));
      return runs.filter((run) => !isTerminalRun(run));
    },
    /**
     * Their results come to their nodes by themselves. Whoever shares the folder of the projects could have any picture of his ComfyUI
     * put there, were it not for those that were begun here.
     */
    async listAwaited(projectId: string): Promise<ComfyRunReceipt[]> {
      const known = settled(projectId);
      return (await readAll(projectId, (name) => !known.has(name), true)).filter(awaitsItsNode);
    },
    /** Whether the graph, which goes to ComfyUI now, would only bring again what it has brought or is about to. */
    async isRepeated(projectId: string, snapshotSha256: string): Promise<boolean> {
      const known = finished(projectId);
      const open = (await readAll(projectId, (name) => !known.has(name))).filter(
        (run) => !isTerminalRun(run) && !isForgottenRun(run),
      );
      const isKnown =
        open.some((run) => run.snapshotSha256 === snapshotSha256) ||
        [fruitful, leaving].some((digests) => digests(projectId).has(snapshotSha256));
      if (!isKnown) leaving(projectId).add(snapshotSha256);
      return isKnown;
    },
    /** For a prompt that ComfyUI has surely not taken. */
    async discardRejectedSubmission(projectId: string, runId: string): Promise<void> {
      const path = fileOf(projectId, runId);
      await inTurn(path, async () => {
        const { submissionPhase, promptId } = await read(path);
        if (submissionPhase !== 'prepared' || promptId) throw new Error('comfy_run_already_accepted');
        await rm(path);
        usage.forget();
      });
    },
    /** Two submissions of one clip's task, also by two processes, come after one another. */
    async withClipSubmission<Result>(runId: string, submit: () => Promise<Result>): Promise<Result> {
      const release = await lock.acquire([`clip-submission:${runId}`]);
      try {
        return await submit();
      } finally {
        release();
      }
    },
    async writeTelemetry(
      projectId: string,
      runId: string,
      telemetry: ComfyRunTelemetry,
    ): Promise<ComfyRunTelemetry> {
      const path = fileOf(projectId, runId, TELEMETRY);
      const isValid = telemetry?.runId === runId && telemetry.projectId === projectId;
      if (!isValid || Buffer.byteLength(JSON.stringify(telemetry)) > MAX_TELEMETRY_BYTES) {
        throw new Error('comfy_telemetry_invalid');
      }
      await atomicJson(path, telemetry);
      return clone(telemetry);
    },
    async readTelemetry(projectId: string, runId: string): Promise<ComfyRunTelemetry | null> {
      try {
        return JSON.parse(await readFile(fileOf(projectId, runId, TELEMETRY), 'utf8')) as ComfyRunTelemetry;
      } catch (error) {
        if (errorCode(error) === 'ENOENT') return null;
        throw error;
      }
    },
    /** Where a result is kept that ComfyUI won't keep. */
    fileOfOutput({ projectId, runId }: ComfyRunReceipt, { filename, subfolder }: ComfyRunOutput): string {
      return fileOf(projectId, runId, `.${sha256(`${subfolder}/${filename}`).slice(0, 16)}.kept`);
    },
    recentProductUses: usage.recentProductUses,
    dispose: () => lock.dispose(),
  });
}

/** What was read, and changed since, as it is stored: whatever could not be read stays as it was. */
function withUnread(stored: unknown, read: unknown, next: unknown): unknown {
  if (Object.is(next, read)) return stored;
  if (stored === read || !isObject(stored) || !isObject(read) || !isObject(next)) return next;
  const names = [...new Set([...Object.keys(stored), ...Object.keys(next)])];
  return Object.fromEntries(names.map((name) => [name, withUnread(stored[name], read[name], next[name])]));
}

function createSetsOfProjects(): (projectId: string) => Set<string> {
  const projects = new Map<string, Set<string>>();
  return (projectId) => {
    const names = projects.get(projectId) ?? new Set();
    projects.set(projectId, names);
    return names;
  };
}
