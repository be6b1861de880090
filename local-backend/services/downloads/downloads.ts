// Fetches what a person has agreed to: one thing after another, each file in its turn. What was broken off goes on by itself,
// also after the program was closed. What can be fetched, and how, say the sources.
import { stat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  Download,
  DownloadOffer,
  OfferedFile,
} from '../../../config/contracts/downloads/download-offer.ts';
import { type Failure, failure, failureOf } from '../../../config/contracts/failure.ts';
import { count, list, loose, oneOf, optional, read, record, text } from '../../../config/contracts/schema.ts';
import { formatByteCount } from '../../../config/contracts/values/byte-count.ts';
import { atomicJson, readJson } from '../../files/atomic-file.ts';
import { openOwnValues } from '../../files/own-marks.ts';
import { readSettingsFile } from '../../files/settings-file.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';

/** One file, and how it comes to its place. */
export interface DownloadStep extends OfferedFile {
  /** What it takes on the disk, where that is more than comes. */
  readonly roomBytes?: number;
  /** What an earlier attempt has left of it on the disk. */
  readonly heldBytes?: number;
  /** Ends with the file whole, proven and in its place. */
  fetch(signal: AbortSignal, tell: (receivedBytes: number) => void): Promise<unknown>;
  /** Takes away what an earlier attempt has left. */
  discard?(): Promise<void>;
}

export interface DownloadPlan {
  readonly label: string;
  readonly folder: string;
  /** For what is still missing. */
  readonly steps: readonly DownloadStep[];
  /** Said before anybody agrees. */
  readonly notice?: Failure;
}

/** One kind of things that can be fetched. */
export interface DownloadSource {
  /** Nothing for a name that it doesn't know. */
  plan(name: string): Promise<DownloadPlan | undefined>;
  /** A file has come: whoever looks for it shall see it. */
  onArrived?(): unknown;
}

export interface DownloadOptions {
  /** By the first word of their ids. */
  readonly sources: Readonly<Record<string, DownloadSource>>;
  /** Remembers what was agreed to. */
  readonly dataRoot: string;
  /** Before each new attempt, in milliseconds. */
  readonly pauses?: readonly number[];
}

export type Downloads = ReturnType<typeof createDownloads>;

const PAUSES = [2000, 5000, 15_000, 30_000, 60_000, 120_000, 300_000];
/** Stays free, so that projects can be saved. */
const RESERVE_BYTES = 256 * 1024 ** 2;
const LOCK = 'downloads';
const LOCKED = 'project_write_lock_timeout';
/** These will be the same at the next attempt. */
const LASTING =
  /^MODEL_SOURCE_(?:(?:EXISTING_)?(?:HASH|FILE|RESUME)_|DOWNLOAD_FAILED_4|SEARCH_FAILED_4|GATED|TARGET|RESPONSE)|^download_|^(?:ENOSPC|EACCES|EPERM|EROFS|EDQUOT)$/;

const KEPT = record({
  downloads: list(
    record({
      id: text,
      label: text,
      state: oneOf('waiting', 'running', 'stopped', 'failed'),
      totalBytes: count,
      problem: optional(loose<Failure>()),
    }),
  ),
});

export function createDownloads({ sources, dataRoot, pauses = PAUSES }: DownloadOptions) {
  const stateFile = join(dataRoot, '.quillion', 'downloads.json');
  const lock = createProjectFileLock(dataRoot, undefined, { timeoutMs: 1000 });
  const known = new Map<string, Download>();
  let running: { id: string; stop: AbortController; done: Promise<void> } | undefined;
  let written: Promise<void> | undefined;
  let isClosed = false;
  /** What somebody else has agreed to, and came with his projects, waits until its user goes on with it. */
  const agreedHere = openOwnValues('own-downloads', stateFile, () => keptIn(stateFile));
  const opened = readJson(stateFile, undefined).then((kept) => {
    for (const { state, ...each } of read(KEPT, kept)?.downloads ?? []) {
      const now = !isToCome(state) ? state : agreedHere.has(each.id) ? 'waiting' : 'stopped';
      known.set(each.id, { ...each, receivedBytes: 0, state: now });
    }
    next();
  });

  function change(id: string, patch: Partial<Download>): Download {
    const download = { ...known.get(id)!, ...patch };
    known.set(id, download);
    if (patch.state) keep();
    // Whoever wants it once more agrees anew.
    if (patch.state && !isToCome(patch.state)) agreedHere.forget(id);
    return download;
  }

  function keep(): void {
    const downloads = [...known.values()].filter(({ state }) => state !== 'done');
    written = atomicJson(stateFile, { downloads }).catch((error) =>
      console.error('[downloads] what was agreed to can’t be remembered:', error),
    );
  }

  function sourceOf(id: string): { source: DownloadSource; name: string } {
    const colon = id.indexOf(':');
    const kind = id.slice(0, colon);
    if (!Object.hasOwn(sources, kind)) throw failure('download_unknown', { id });
    return { source: sources[kind]!, name: id.slice(colon + 1) };
  }

  async function planOf(id: string): Promise<DownloadPlan> {
    const { source, name } = sourceOf(id);
    const plan = await source.plan(name);
    if (!plan) throw failure('download_unknown', { id });
    return plan;
  }

  async function offer(id: string): Promise<DownloadOffer> {
    const { label, folder, steps, notice } = await planOf(id);
    const lackingBytes = await lackingRoom(folder, steps);
    return {
      id,
      label,
      folder,
      files: steps.map(({ name, bytes, license, page }) => ({
        name,
        bytes,
        ...(license && { license }),
        ...(page && { page }),
      })),
      totalBytes: sizeOf(steps),
      ...(lackingBytes > 0 && { lackingBytes }),
      ...(notice && { notice }),
    };
  }

  function next(): void {
    if (running || isClosed) return;
    const waiting = [...known.values()].find(({ state }) => state === 'waiting');
    if (!waiting) return;
    const { id } = waiting;
    const stop = new AbortController();
    change(id, { state: 'running', problem: undefined });
    const done = carryOut(id, stop.signal)
      .then(
        (): Partial<Download> => ({ state: 'done', receivedBytes: known.get(id)!.totalBytes }),
        (error): Partial<Download> =>
          stop.signal.aborted ? { state: 'stopped' } : { state: 'failed', problem: failureOf(error) },
      )
      .then((outcome) => {
        running = undefined;
        // What the end of the program has cut off goes on at its next start.
        if (isClosed) return;
        change(id, { file: undefined, problem: undefined, ...outcome });
        next();
      });
    running = { id, stop, done };
  }

  async function carryOut(id: string, signal: AbortSignal): Promise<void> {
    for (let attempt = 0; ; attempt += 1) {
      const before = known.get(id)!.receivedBytes;
      try {
        const release = await lock.acquire([LOCK]);
        try {
          return await fetchAll(id, signal);
        } finally {
          release();
        }
      } catch (error) {
        const problem = failureOf(error);
        const isLocked = problem.code === LOCKED;
        if (known.get(id)!.receivedBytes > before || isLocked) attempt = 0;
        const pause = pauses[attempt];
        if (signal.aborted || LASTING.test(problem.code) || pause === undefined) throw error;
        change(id, { problem: isLocked ? undefined : problem });
        await sleep(pause, undefined, { signal });
      }
    }
  }

  async function fetchAll(id: string, signal: AbortSignal): Promise<void> {
    const { folder, steps } = await planOf(id);
    await requireRoom(folder, steps);
    let left = sizeOf(steps);
    const totalBytes = Math.max(known.get(id)!.totalBytes, left);
    for (const step of steps) {
      signal.throwIfAborted();
      const here = totalBytes - left;
      change(id, { totalBytes, file: step.name, receivedBytes: here + (step.heldBytes ?? 0) });
      await step.fetch(signal, (received) =>
        change(id, { receivedBytes: here + received, problem: undefined }),
      );
      left -= step.bytes;
      await sourceOf(id).source.onArrived?.();
    }
  }

  /** What has come stays, and the next start goes on from there. */
  async function stop(id: string): Promise<{ stopped: boolean }> {
    await opened;
    const state = known.get(id)?.state;
    if (running?.id === id) {
      running.stop.abort();
      await running.done;
    } else if (state === 'waiting') change(id, { state: 'stopped' });
    return { stopped: state !== undefined && isToCome(state) };
  }

  /** Of the others that are still to come: two models may need one file. */
  async function wantedFiles(): Promise<ReadonlySet<string>> {
    const wanted = [...known.values()].filter(({ state }) => isToCome(state));
    const plans = await Promise.all(wanted.map(({ id }) => planOf(id).catch(() => undefined)));
    return new Set(plans.flatMap((plan) => plan?.steps.map(({ name }) => name) ?? []));
  }

  return Object.freeze({
    offer,
    stop,

    async start(request: { readonly id: string; readonly licenseAccepted?: boolean }): Promise<Download> {
      const { id } = request;
      await opened;
      const current = known.get(id);
      if (current && isToCome(current.state)) return current;
      if (request.licenseAccepted !== true) throw failure('MODEL_SOURCE_LICENSE_APPROVAL_REQUIRED');
      const { label, folder, steps } = await planOf(id);
      await requireRoom(folder, steps);
      const isGoingOn = current !== undefined && current.state !== 'done';
      const totalBytes = Math.max(isGoingOn ? current.totalBytes : 0, sizeOf(steps));
      agreedHere.add(id);
      // A new place at the end of the queue.
      known.delete(id);
      known.set(id, { id, label, state: 'waiting', receivedBytes: totalBytes - sizeOf(steps), totalBytes });
      keep();
      next();
      return known.get(id)!;
    },

    /** Nobody wants it any more: its half-made file goes, and whole ones stay. */
    async discard(id: string): Promise<{ discarded: boolean }> {
      await stop(id);
      const state = known.get(id)?.state;
      if (state !== 'stopped' && state !== 'failed') return { discarded: false };
      const plan = await planOf(id).catch(() => undefined);
      const wanted = await wantedFiles();
      for (const step of plan?.steps ?? []) if (!wanted.has(step.name)) await step.discard?.();
      known.delete(id);
      keep();
      return { discarded: true };
    },

    async list(): Promise<{ downloads: readonly Download[] }> {
      await opened;
      return { downloads: [...known.values()] };
    },

    async dispose(): Promise<void> {
      isClosed = true;
      running?.stop.abort();
      await running?.done;
      await written;
      lock.dispose();
    },
  });
}

const keptIn = (stateFile: string): string[] =>
  (read(KEPT, readSettingsFile(stateFile))?.downloads ?? []).map(({ id }) => id);

const isToCome = (state: Download['state']): boolean => state === 'waiting' || state === 'running';

const sizeOf = (steps: readonly DownloadStep[]): number => steps.reduce((sum, { bytes }) => sum + bytes, 0);

async function requireRoom(folder: string, steps: readonly DownloadStep[]): Promise<void> {
  const lacking = await lackingRoom(folder, steps);
  if (lacking > 0) throw failure('download_needs_room', { room: formatByteCount(lacking), folder });
}

async function lackingRoom(folder: string, steps: readonly DownloadStep[]): Promise<number> {
  if (steps.length === 0) return 0;
  const { bavail, bsize } = await statfs(await existingFolder(folder));
  const needed = steps.reduce(
    (sum, { bytes, roomBytes = bytes, heldBytes = 0 }) => sum + roomBytes - heldBytes,
    0,
  );
  return Math.max(0, needed + RESERVE_BYTES - bavail * bsize);
}

/** The one that will hold it, while it isn't there itself. */
async function existingFolder(folder: string): Promise<string> {
  const parent = dirname(folder);
  return parent === folder || (await stat(folder).catch(() => undefined)) ? folder : existingFolder(parent);
}
