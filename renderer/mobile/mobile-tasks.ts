// What works for the project at the moment, as the phone lists it.
import {
  isFiniteNumber,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';

export interface MobileTask {
  taskId: string;
  label: string;
  status: string;
  /** From 0 to 1. */
  progress?: number;
  kind: 'inference' | 'comfy';
  runId?: string;
}

const MOST_RUNS = 20;
/**
 * Compared in lower case. A task that is `cancelling` is not among them, so it offers no second
 * cancel.
 */
const AT_WORK = ['running', 'queued', 'pending', 'starting'];

export const isCancellable = ({ status }: Pick<MobileTask, 'status'>): boolean =>
  AT_WORK.includes(status.toLowerCase());

const firstText = (...values: unknown[]): string => values.map(textOf).find(Boolean) ?? '';
/**
 * Gives an empty object for anything but a finite number, so that spreading it adds no `progress`
 * key and the row draws no bar.
 */
const progressOf = ({ progress }: JsonObject) => (isFiniteNumber(progress) ? { progress } : {});

export function mobileTasks(activity: unknown, runList: unknown): MobileTask[] {
  const { tasks, active } = objectOf(activity);
  // `tasks` wins even when it is an empty list; `active` is read only if `tasks` is null or
  // missing.
  const ofActivity = listOf(tasks ?? active)
    .map(objectOf)
    .map((task): MobileTask => {
      const taskId = firstText(task.taskId, task.id);
      const runId = textOf(task.runId);
      // Both signs are needed for `comfy`: a run id and the prefix on the task id. A task with a
      // run id alone stays `inference` but keeps that id.
      return {
        taskId,
        label: firstText(task.label, task.title, task.operation) || '本地推理任务',
        status: textOf(task.status) || 'running',
        kind: runId && taskId.startsWith('comfy:') ? 'comfy' : 'inference',
        ...(runId && { runId }),
        ...progressOf(task),
      };
    });
  const runs = (Array.isArray(runList) ? runList : listOf(objectOf(runList).runs))
    .slice(0, MOST_RUNS)
    .map(objectOf)
    .map((run): MobileTask => {
      const runId = firstText(run.runId, run.id);
      return {
        taskId: runId,
        runId,
        label: firstText(run.workflowTitle, run.workflowId) || 'ComfyUI 工作流',
        status: textOf(run.status) || 'unknown',
        kind: 'comfy',
        ...progressOf(run),
      };
    });
  // The same Comfy run can stand in both answers, and then the run list's entry is kept: an
  // activity `comfy:7` with run id `7` goes if the list has run `7`. Runs cut off by the limit are
  // not known here, so their activity entries stay.
  const known = new Set(runs.map(({ runId }) => runId));
  return [...ofActivity.filter(({ kind, runId }) => kind !== 'comfy' || !known.has(runId)), ...runs];
}

/** A call that fails counts as empty. */
export async function readMobileTasks(backend: LocalBackend, projectId: string): Promise<MobileTask[]> {
  // Each catch belongs to its own call, so a failing run list still leaves the activity rows.
  const [activity, runs] = await Promise.all([
    Promise.resolve(backend.localInferenceActivity({ projectId })).catch(() => undefined),
    Promise.resolve(backend.comfyRunList({ projectId })).catch(() => undefined),
  ]);
  return mobileTasks(activity, runs);
}
