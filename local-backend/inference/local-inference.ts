/*
 * What models on this machine are at work on. A task stays until its processes have really ended, so that the page neither
 * frees a card too early nor keeps it locked after a restart.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type {
  CancelInference,
  FinishedStatus,
  InferenceDetails,
  LocalInferenceSnapshot,
  LocalInferenceTask,
  OwnedProcess,
} from '../../config/contracts/models/inference-activity.ts';
import {
  isLoopbackDeserted,
  readLoopbackOwner,
  readProcessIdentity,
  stopOwnedProcess,
} from '../processes/process-identity.ts';
import { inferenceJournalFile, unfinishedInJournal, writeInferenceJournal } from './inference-journal.ts';
import { COMFY_ROUTE, hasOpenProcess, isFinishedStatus, isUnfinished } from './inference-task.ts';

export type LocalInferenceActivity = ReturnType<typeof createLocalInferenceActivity>;
export type CancelAnswer =
  | { ok: true; alreadySettled: true }
  | { ok: true; pending: boolean }
  | { ok: false; error: 'local_inference_cancel_unavailable' };
/** Makes room before work begins. */
export type PrepareDispatch = (context: unknown) => unknown;

/** A server of its own does the work. */
const HTTP_ROUTE = 'loopback-http';
const RECONCILE_MS = 2000;
const MAX_FINISHED = 32;
/** Progress may be told many times a second, and is of no use to the next process. */
const PROGRESS_MS = 1000;
const PROGRESS = ['executionTelemetry', 'executionDetails'];

export function createLocalInferenceActivity(
  processes = { readIdentity: readProcessIdentity, stop: stopOwnedProcess, readOwner: readLoopbackOwner },
) {
  const instanceId = randomUUID();
  const tasks = new Map<string, LocalInferenceTask>();
  /** The task for which the code runs, however deep it is called. */
  const scope = new AsyncLocalStorage<string>();
  let journal: string | undefined;
  let progressTimer: NodeJS.Timeout | undefined;
  let prepareDispatch: PrepareDispatch = () => undefined;
  let reservations = 0;
  let reconciling: Promise<void> | undefined;
  let reconciledAt = Number.NEGATIVE_INFINITY;

  function write(): void {
    clearTimeout(progressTimer);
    progressTimer = undefined;
    if (journal) writeInferenceJournal(journal, instanceId, tasks.values());
  }

  /** For what counts whether or not it can be written down: on a full disk, work must still end and be ended. */
  function writeIfPossible(): void {
    try {
      write();
    } catch (error) {
      console.error('[local-inference] the list of running tasks can’t be written:', error);
    }
  }

  function begin(details: InferenceDetails, cancel?: CancelInference): string {
    const taskId = details.taskId || randomUUID();
    const known = tasks.get(taskId);
    if (isUnfinished(known)) {
      if (cancel) known.cancel = cancel;
      return taskId;
    }
    tasks.delete(taskId);
    tasks.set(taskId, { ...details, taskId, status: 'running', startedAt: Date.now(), cancel });
    writeIfPossible();
    return taskId;
  }

  function update(taskId: string, patch: Partial<LocalInferenceTask>): void {
    const task = tasks.get(taskId);
    if (!isUnfinished(task)) return;
    // Runs are told anew at each look at them.
    const news = Object.entries(patch).filter(
      ([name, value]) => !isDeepStrictEqual(task[name as keyof LocalInferenceTask], value),
    );
    if (news.length === 0) return;
    Object.assign(task, patch);
    if (news.every(([name]) => PROGRESS.includes(name))) {
      progressTimer ??= setTimeout(writeIfPossible, PROGRESS_MS).unref();
    } else writeIfPossible();
  }

  function finish(taskId: string, status: FinishedStatus = 'succeeded'): void {
    if (!isFinishedStatus(status)) throw new Error('local_inference_terminal_required');
    const task = tasks.get(taskId);
    if (!isUnfinished(task)) return;
    if (hasOpenProcess(task)) task.pendingTerminal = status;
    else settle(task, status);
    writeIfPossible();
  }

  function settle(task: LocalInferenceTask, status: FinishedStatus): void {
    Object.assign(task, { status, endedAt: Date.now() });
    const finished = [...tasks.values()].filter((each) => isFinishedStatus(each.status));
    for (const { taskId } of finished.slice(0, -MAX_FINISHED)) tasks.delete(taskId);
  }

  async function run<Result>(
    details: InferenceDetails,
    execute: (taskId: string) => Result | Promise<Result>,
    cancel?: CancelInference,
    context?: unknown,
  ): Promise<Result> {
    const isTaken = details.taskId !== undefined && isUnfinished(tasks.get(details.taskId));
    const taskId = begin(
      isTaken ? { ...details, taskId: `${details.taskId}:${randomUUID()}` } : details,
      cancel,
    );
    return scope.run(taskId, async () => {
      if (details.endpoint) void observeOwner(taskId, details.endpoint);
      try {
        await prepareDispatch(context);
        const result = await execute(taskId);
        const isRefused = (result as { ok?: unknown } | undefined)?.ok === false;
        finish(taskId, isRefused ? 'failed' : 'succeeded');
        return result;
      } catch (error) {
        const { name, message } = error instanceof Error ? error : new Error(String(error));
        const isAborted = name === 'AbortError';
        // A server that doesn't answer any more may still be at work.
        const isLost = isAborted || /fetch failed|timeout|network|econn/i.test(message);
        if (details.route === HTTP_ROUTE && isLost) {
          update(taskId, { status: 'outcome-unknown', observationLost: true, cancel: () => giveUp(taskId) });
          void settleWhenEnded(tasks.get(taskId)!);
        } else finish(taskId, isAborted || /cancelled/i.test(message) ? 'cancelled' : 'failed');
        throw error;
      }
    });
  }

  async function observeOwner(taskId: string, endpoint: string): Promise<void> {
    const owner = await processes.readOwner(endpoint).catch(() => null);
    if (owner) update(taskId, { observerProcess: owner });
  }

  function bindProcess(child: ChildProcess): void {
    const task = currentTask();
    const { pid } = child;
    if (!task || pid === undefined) return;
    const owned: OwnedProcess = { pid, ended: false };
    task.processes = [...(task.processes ?? []), owned];
    child.once('close', () => {
      owned.ended = true;
      if (task.pendingTerminal && !hasOpenProcess(task)) settle(task, task.pendingTerminal);
      writeIfPossible();
    });
    write();
    processes
      .readIdentity(pid)
      .then((identity) => {
        if (!identity || owned.ended) return;
        owned.creation = identity.creation;
        writeIfPossible();
      })
      .catch(() => {});
  }

  /** A process that serves the task, and others after it. */
  function bindObserverProcess(child: ChildProcess): void {
    const taskId = currentTask()?.taskId;
    const { pid } = child;
    if (taskId === undefined || pid === undefined) return;
    update(taskId, { observerProcess: { pid } });
    processes
      .readIdentity(pid)
      .then((identity) => identity && update(taskId, { observerProcess: identity }))
      .catch(() => {});
  }

  const currentTask = () => tasks.get(scope.getStore() ?? '');

  /** Whether it has surely ended; another process with its id is not it. */
  async function hasEnded({ pid, creation }: { pid: number; creation?: string }): Promise<boolean> {
    const identity = await processes.readIdentity(pid);
    return identity === null || (creation !== undefined && identity.creation !== creation);
  }

  function reconcile(): Promise<void> {
    if (reconciling) return reconciling;
    if (performance.now() - reconciledAt < RECONCILE_MS) return Promise.resolve();
    reconciledAt = performance.now();
    const uncertain = [...tasks.values()].filter(
      (task) =>
        isUnfinished(task) &&
        task.route !== COMFY_ROUTE &&
        (task.restored || task.status === 'outcome-unknown'),
    );
    reconciling = Promise.all(uncertain.map(settleWhenEnded)).then(() => {
      reconciling = undefined;
    });
    return reconciling;
  }

  /** In doubt it stays as it is. */
  async function settleWhenEnded(task: LocalInferenceTask): Promise<void> {
    const { processes: owned = [] } = task;
    const isGone = (process: { pid: number; creation?: string }) => hasEnded(process).catch(() => false);
    const open = owned.filter(({ ended }) => !ended);
    await Promise.all(
      open.map(async (process) => {
        if (await isGone(process)) process.ended = true;
      }),
    );
    const isOver = owned.length > 0 ? !hasOpenProcess(task) : await isForsaken(task);
    if (isOver && isUnfinished(task)) settle(task, 'failed');
    if (isOver || open.length > 0) writeIfPossible();
  }

  /** Whether nobody is left who could be at work on a task that started no process. */
  async function isForsaken({ observerProcess, endpoint, route, restored }: LocalInferenceTask) {
    if (observerProcess) return hasEnded(observerProcess).catch(() => false);
    if (route === HTTP_ROUTE) return isLoopbackDeserted(endpoint);
    // It ran inside the program that has ended.
    return restored === true;
  }

  /** The user doesn't want to hear any more of a task whose end nobody can tell. */
  function giveUp(taskId: string): void {
    const task = tasks.get(taskId);
    if (isUnfinished(task)) settle(task, 'cancelled');
    writeIfPossible();
  }

  async function cancel(taskId: string): Promise<CancelAnswer> {
    const task = tasks.get(taskId);
    if (!isUnfinished(task)) return { ok: true, alreadySettled: true };
    if (!task.cancel) return { ok: false, error: 'local_inference_cancel_unavailable' };
    if (task.status === 'cancelling') return { ok: true, pending: true };
    const before = task.restored ? task.status : 'running';
    update(taskId, { status: 'cancelling' });
    try {
      await task.cancel();
    } catch (error) {
      update(taskId, { status: before });
      throw error;
    }
    return { ok: true, pending: isUnfinished(tasks.get(taskId)) };
  }

  /** A process that may be somebody else's by now is left alone. */
  async function endRestored(task: LocalInferenceTask): Promise<void> {
    const isOwn = ({ ended, creation }: OwnedProcess) => !ended && creation !== undefined;
    for (const process of task.processes?.filter(isOwn) ?? []) {
      if (await hasEnded(process)) process.ended = true;
      else await processes.stop(process.pid);
    }
    await settleWhenEnded(task);
    if (!task.processes?.some(isOwn)) giveUp(task.taskId);
  }

  return Object.freeze({
    /** Takes up what an earlier process of this owner has left unfinished. */
    configure(root: string, owner: string): void {
      const file = inferenceJournalFile(root, owner);
      if (file === journal) return;
      journal = file;
      for (const saved of unfinishedInJournal(file)) {
        const task: LocalInferenceTask = {
          ...saved,
          status: 'outcome-unknown',
          restored: true,
          observationLost: true,
        };
        // Those on ComfyUI are followed, and ended, by their runs.
        if (task.route !== COMFY_ROUTE) task.cancel = () => endRestored(task);
        tasks.set(task.taskId, task);
      }
    },
    begin,
    update,
    finish,
    run,
    bindProcess,
    bindObserverProcess,
    /** Settles tasks whose processes are gone. */
    reconcile,
    cancel,
    snapshot: (): LocalInferenceSnapshot => ({
      instanceId,
      observedAt: Date.now(),
      tasks: [...tasks.values()]
        .filter(isUnfinished)
        .map((task) => ({ ...task, cancel: undefined, canCancel: task.cancel !== undefined })),
    }),
    /** Counts as work from now on, before there is a task. */
    reserveDispatch(context?: unknown) {
      reservations += 1;
      let isHeld = true;
      const ready = Promise.resolve().then(() => prepareDispatch(context));
      ready.catch(() => {});
      return {
        ready,
        release() {
          if (isHeld) reservations -= 1;
          isHeld = false;
        },
      };
    },
    hasForegroundWork: () => reservations > 0 || [...tasks.values()].some(isUnfinished),
    setDispatchPreparation(prepare: PrepareDispatch) {
      prepareDispatch = prepare;
    },
  });
}

/** Of this process: whoever runs a model on this machine tells it here. */
export const localInferenceActivity = createLocalInferenceActivity();
