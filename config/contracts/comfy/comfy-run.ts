// One generation on ComfyUI, as it is written down before it is submitted and told to everybody afterwards.
import type { JsonObject } from '../json-values.ts';
import type { ComfyPromptGraph } from './prompt-graph.ts';

export type ComfyRunStatus =
  /** Nobody knows where the prompt is. */
  'unknown' | 'queued' | 'running' | 'cancelling' | TerminalRunStatus;
export type TerminalRunStatus = 'succeeded' | 'failed' | 'cancelled';
export type OutputMediaType = 'video' | 'audio' | '3d' | 'image' | 'file';

export interface ComfyRunOutput {
  /** Of ComfyUI's graph. */
  nodeId: string;
  /** ComfyUI's name for the list that held it. */
  kind: string;
  filename: string;
  subfolder: string;
  type: string;
  mediaType: OutputMediaType;
}

export interface ComfyRunFailure {
  exceptionType: string;
  exceptionMessage: string;
  nodeId?: string;
  nodeType?: string;
  at?: number;
}

/** Where a prompt runs. */
export interface RunEndpoint {
  mode: string;
  origin: string;
  serviceId?: string;
}

export interface ComfyInputValue {
  node_id: string;
  parameter: string;
  value: unknown;
}

export interface ComfyRunReceipt {
  schemaVersion: 1;
  runId: string;
  projectId: string;
  endpoint?: RunEndpoint;
  endpointMigratedAt?: number;
  clipTaskId?: string;
  managedRuntimeRoot?: string;
  canvasId?: string;
  agentRequestId?: string;
  executionGroupId?: string;
  canvasGroupId?: string;
  workflowId?: string;
  workflowTitle?: string;
  mediaActionId?: string;
  /** The node that the run generates for. */
  sourceNodeId?: string;
  sourceNodeIds?: string[];
  sourceBindings?: unknown[];
  sourceReferences?: JsonObject[];
  unusedSourceReferences?: JsonObject[];
  sourceSha256?: string;
  snapshotSha256?: string;
  /** The graph exactly as it was submitted. */
  executionSnapshot?: ComfyPromptGraph;
  productExecutionSnapshot?: JsonObject;
  productExecutionDigest?: string;
  inputValues?: ComfyInputValue[];
  submissionClientId?: string;
  submissionPhase?: 'prepared' | 'accepted' | 'rejected';
  status: ComfyRunStatus;
  outputs: ComfyRunOutput[];
  createdAt: number;
  updatedAt: number;
  completedAt?: number;
  outputBinding?: string;
  generationOperation?: string;
  audioOutputBasis?: JsonObject;
  audioPreview?: string;
  audioGenerationRecipe?: { sourceNodeId: string; data: JsonObject };
  voiceAdjustment?: JsonObject;
  promptId?: string;
  submissionRecovered?: true;
  /** Nodes whose files ComfyUI won't make, though it has taken the rest of the graph. */
  refusedOutputs?: string[];
  /** ComfyUI's own account. */
  history?: JsonObject;
  error?: string;
  failure?: ComfyRunFailure;
  rejection?: JsonObject;
  cancelAttemptId?: string;
  cancelQueueRemovalConfirmed?: boolean;
  observationFailure?: ComfyRunFailure;
  materializedOutputs?: JsonObject[];
  outputPromotionFailure?: JsonObject;
  /** Why its results can't be brought in, however often that is tried. */
  outputUnavailable?: string;
  attachmentClipId?: string;
  timedOut?: true;
}

const TERMINAL: readonly unknown[] = ['succeeded', 'failed', 'cancelled'] satisfies TerminalRunStatus[];

export const isTerminalRun = ({ status }: { status?: unknown }): boolean => TERMINAL.includes(status);

/** Also a ComfyUI that is loading a model tells sooner what it was given, and ends sooner what it was told to end. */
const LOST_MS = 10 * 60_000;

export const isLongAgo = (time: number): boolean => Date.now() - time > LOST_MS;

/** Its prompt never got to ComfyUI, or ended together with it. */
export const isLongLostRun = ({
  status,
  updatedAt,
}: Pick<ComfyRunReceipt, 'status' | 'updatedAt'>): boolean =>
  (status === 'unknown' || status === 'cancelling') && isLongAgo(updatedAt);

/** Nothing will come of it. A ComfyUI that knows a prompt no more that it had taken was restarted since. */
export const isForgottenRun = (run: Pick<ComfyRunReceipt, 'status' | 'promptId' | 'updatedAt'>): boolean =>
  (run.status === 'unknown' && run.promptId !== undefined) || isLongLostRun(run);

/** Begins the name under which a person has the nodes of a group run. */
export const CANVAS_REQUEST = 'ui-';

/**
 * Whether a node still waits for the run, or for its result. Whoever asked for any other kind of run takes the result
 * himself, and a result that could not be written waits for somebody who looks at it.
 */
export function awaitsItsNode(run: ComfyRunReceipt): boolean {
  const { status, sourceNodeId, materializedOutputs, outputPromotionFailure, outputUnavailable } = run;
  const { audioPreview, clipTaskId, agentRequestId, executionGroupId, workflowId = '' } = run;
  const isForAgent = !agentRequestId?.startsWith(CANVAS_REQUEST) && (agentRequestId ?? executionGroupId);
  const isForAnother = audioPreview ?? clipTaskId ?? isForAgent;
  return (
    Boolean(sourceNodeId) &&
    !isForAnother &&
    !workflowId.startsWith('native:') &&
    (status === 'succeeded'
      ? !materializedOutputs?.length && !outputPromotionFailure && !outputUnavailable
      : !isTerminalRun(run))
  );
}

export const validComfyPromptId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_-]{1,256}$/.test(value);
