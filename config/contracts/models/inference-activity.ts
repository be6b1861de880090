// What a model on this machine is at work on, as the services keep it and the page shows it.

/** How far a run on ComfyUI is. */
export interface ActivityTelemetry {
  accelerator?: string;
  memoryStrategy?: string;
  /** The class of the node that works. */
  phase?: string;
  phaseStartedAt?: number;
  progress?: { value: number; max: number };
}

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
  executionTelemetry?: ActivityTelemetry;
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
