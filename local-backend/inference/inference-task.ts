// What a model on this machine is at work on, as it is kept, shown and written down.
import { isNonEmptyText, isObject, type JsonObject } from '../../config/contracts/json-values.ts';

export type FinishedStatus = 'succeeded' | 'failed' | 'cancelled';

export interface OwnedProcess {
  pid: number;
  /** Once it is known. */
  creation?: string;
  ended: boolean;
}

/** What callers say of a task; whatever else they give is kept as it is. */
export interface InferenceDetails {
  taskId?: string;
  projectId?: string;
  progressId?: string;
  sourceNodeId?: string;
  kind?: string;
  /** What people read. */
  label?: string;
  route?: string;
  /** Of a server on this machine that does the work. */
  endpoint?: string;
  runId?: string;
  executionTelemetry?: unknown;
  executionDetails?: unknown;
  [more: string]: unknown;
}

export interface LocalInferenceTask extends InferenceDetails {
  taskId: string;
  /** "running", "cancelling", "outcome-unknown", a finished one, or that of a ComfyUI run. */
  status: string;
  startedAt: number;
  endedAt?: number;
  processes?: OwnedProcess[];
  /** It serves others as well, and goes on. */
  observerProcess?: { pid: number; creation?: string };
  /** Holds as soon as all processes have ended. */
  pendingTerminal?: FinishedStatus;
  /** Of an earlier run of the program. */
  restored?: boolean;
  observationLost?: boolean;
  cancel?: CancelInference;
}

export type CancelInference = () => unknown;

/** How it is cancelled is nobody else's. */
export interface ShownInferenceTask extends LocalInferenceTask {
  cancel?: undefined;
  canCancel: boolean;
}

export interface LocalInferenceSnapshot {
  instanceId: string;
  observedAt: number;
  tasks: ShownInferenceTask[];
}

export const COMFY_ROUTE = 'local-comfyui';
const FINISHED: readonly unknown[] = ['succeeded', 'failed', 'cancelled'] satisfies FinishedStatus[];

export const isFinishedStatus = (status: unknown): status is FinishedStatus => FINISHED.includes(status);
export const isUnfinished = (task: LocalInferenceTask | undefined): task is LocalInferenceTask =>
  task !== undefined && !isFinishedStatus(task.status);
export const hasOpenProcess = ({ processes = [] }: LocalInferenceTask) =>
  processes.some(({ ended }) => !ended);

const MEDIA_KINDS: readonly unknown[] = ['image', 'video', 'audio', '3d'];
const LOCAL_ACTIONS: readonly unknown[] = ['generate', 'edit', 'voice-change'];
const LOOPBACK = ['127.0.0.1', 'localhost', '[::1]'];

/** Whether an adapter makes media on this machine. */
export function adapterRunsLocally(
  adapter: { kind?: unknown; runtime?: unknown } | undefined,
  action: unknown,
): boolean {
  const runtime: JsonObject = isObject(adapter?.runtime) ? adapter.runtime : {};
  if (!MEDIA_KINDS.includes(adapter?.kind) || !LOCAL_ACTIONS.includes(action)) return false;
  if (runtime.transport === 'stdio-json') return true;
  const url = isNonEmptyText(runtime.endpoint) ? URL.parse(runtime.endpoint) : null;
  return (
    runtime.transport === 'loopback-http' && url?.protocol === 'http:' && LOOPBACK.includes(url.hostname)
  );
}
