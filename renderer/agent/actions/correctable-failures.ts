// Which failed calls a model may put right by itself. What may have cost something, or may have happened, is none of them.
import { type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from './tool-receipt.ts';

type Receipt = Pick<ToolReceipt, 'method' | 'status' | 'data' | 'error'>;

/** They were refused before anything was done. */
const CORRECTABLE: readonly string[] = [
  'INVALID_PARAMS',
  'AGENT_TOOL_UNAVAILABLE',
  'CANVAS_OPERATIONS_INVALID',
  'CANVAS_ASSET_UNAVAILABLE',
  'MEDIA_ROUTE_REQUIRED',
  'MEDIA_SOURCE_NODE_REQUIRED',
  'MEDIA_SOURCE_NODE_NOT_FOUND',
  'MEDIA_SOURCE_NODE_AMBIGUOUS',
  'MEDIA_SOURCE_NODE_MISMATCH',
  'MEDIA_SOURCE_ASSET_MISMATCH',
  'MEDIA_SOURCE_ASSET_REQUIRED',
  'MEDIA_PROMPT_REQUIRED',
  'NIMBRA_PROMPT_FORMAT_REQUIRED',
  'GENERATION_SETTINGS_CHANGED',
  'AGENT_ADDRESS_DECLINED',
  // The server says why, and its user is asked about each further call.
  'connector_tool_error',
  'connector_tool_arguments_invalid',
];
const REFERENCE = 'AUDIO_REFERENCE_MODEL_UNSUPPORTED';
const UNBOUND = 'MODEL_PARAMETER_BINDING_MISSING';
const RUN_FAILED = ['COMFY_RUN_EXECUTION_FAILED', 'COMFY_RUN_OUTCOME_UNKNOWN'];
const KEPT = ['outcome-unknown', 'recoverable-output'];

const isPreparation = (data: JsonObject): boolean =>
  data.status === 'preparation' && data.retryGeneration === false;

/** Its model takes something else: the card or the call can say so, and nothing was sent. */
export function correctableImagePreparationFailure({ method, status, data, error }: Receipt): boolean {
  const given = objectOf(data);
  const { phase, code, operation, issues, operationId, runId, taskId } = objectOf(given.nodeFailure);
  const isOwn =
    status === 'failed' &&
    (method === 'image.edit' || method === 'image.generate') &&
    isPreparation(given) &&
    phase === 'preparation' &&
    [operationId, runId, taskId].every((id) => id === undefined) &&
    code === error?.code &&
    method === `image.${String(operation)}`;
  const names = listOf(issues)
    .map(objectOf)
    .some((issue) => issue.code === UNBOUND && Boolean(issue.parameter));
  return (
    isOwn && (code === 'MEDIA_GRAPH_INPUT_UNSUPPORTED' || (operation === 'edit' && code === UNBOUND && names))
  );
}

export function correctableToolFailure(receipt: Receipt): boolean {
  const { method, status, error } = receipt;
  const data = objectOf(receipt.data);
  const code = error?.code ?? '';
  const hasFailed = status === 'failed';
  if (correctableImagePreparationFailure(receipt)) return true;
  if (method === 'canvas.edit' && code === 'DRAWING_SCENE_INVALID') return hasFailed;
  if (code === REFERENCE) {
    return hasFailed && (method === 'canvas.edit' || (method === 'audio.generate' && isPreparation(data)));
  }
  if (code === 'IMAGE_FOREGROUND_SELECTION_INCOMPLETE') return false;
  const isOnlyUnaudited =
    status === 'outcome-unknown' &&
    code === 'TERMINAL_AUDIT_PERSIST_FAILED' &&
    data.recoveryAction === 'terminal-audit-only';
  const isOfRun = hasFailed && typeof data.runId === 'string' && RUN_FAILED.includes(code);
  const isKept = hasFailed && typeof data.operationId === 'string' && KEPT.includes(String(data.status));
  // What is there is brought back, and nothing is made again.
  if (data.retryGeneration === false && (isOnlyUnaudited || isOfRun || isKept)) return true;
  return (hasFailed || status === 'invalidated') && CORRECTABLE.includes(code);
}
