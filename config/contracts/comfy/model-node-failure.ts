// What a canvas node keeps of a failed generation, and whether it may simply be tried again.
import { isLabelUpTo, isObject, type JsonObject, objectOf, textOf } from '../json-values.ts';
import { type GenerationOperation, isGenerationOperation } from '../models/generation-operations.ts';

export interface ModelNodeIssue {
  code: string;
  nodeId?: string;
  parameter?: string;
}

/**
 * validModelNodeFailure refuses a receipt with any other field, so a new one must be added to its
 * list as well.
 */
export interface ModelNodeFailure {
  nodeId: string;
  operation: GenerationOperation;
  /** Before it was submitted, after that, or while its results were taken over. */
  phase: 'preparation' | 'submitted' | 'settlement';
  code: string;
  issues?: ModelNodeIssue[];
  runId?: string;
  promptId?: string;
  taskId?: string;
  operationId?: string;
  generationRequestId?: string;
}

/** By which a generation that has failed is found again. */
export const GENERATION_IDENTITIES = [
  'runId',
  'promptId',
  'taskId',
  'operationId',
  'generationRequestId',
] as const;
/**
 * One of these on the node, its failure or the receipt is enough to forbid a return to editing.
 */
const LEFT_BEHIND = [...GENERATION_IDENTITIES, 'queueId', 'recoverableOutputPath', 'outputPath'];
const PHASES: readonly unknown[] = ['preparation', 'submitted', 'settlement'];
const MAX_ISSUES = 8;
const MAX_TEXT = 240;
const MAX_CODE = 160;

/**
 * One letter and 3 to 159 more characters make 4 to 160, which keeps within MAX_CODE.
 */
const OWN_CODE = /^[A-Za-z][A-Za-z0-9_]{3,159}$/;
const TIMED_OUT = /\boperation was aborted\b|\btimed?\s*out\b/i;
const REMOTE_CALL = /^Error invoking remote method .*?: Error:\s*/s;
/**
 * A code must end here. Without this, 'FULL_DISKs' would be read as FULL_DISK.
 */
const END = '(?=[:\\s(]|$)';
const ADAPTER_CODE = new RegExp(`^model_adapter_generation_failed:([A-Z][A-Z0-9_]{3,159})${END}`);
const LEADING_CODE = new RegExp(`^([A-Z][A-Z0-9_]{3,159}|model_[a-z0-9_]{3,159})${END}`);

/**
 * The error's own code comes first, then signs of a timeout, then a code at the start of its
 * message. So 'FULL_DISK: timed out' counts as a timeout. An AbortError of the platform has a
 * number as its code, which the first test passes over.
 */
export function modelNodeFailureCode(error: unknown): string {
  const { code, name, message } =
    typeof error === 'string' ? { message: error } : (recordOf(error) as JsonObject);
  if (typeof code === 'string' && OWN_CODE.test(code)) return code;
  const text = textOf(message);
  if (name === 'TimeoutError' || name === 'AbortError' || TIMED_OUT.test(text)) {
    return 'MEDIA_SERVICE_REQUEST_TIMEOUT';
  }
  // "Error invoking remote method 'x': Error: FULL_DISK: y" becomes 'FULL_DISK: y', since the
  // codes are looked for only at the very start.
  const told = text.replace(REMOTE_CALL, '').replace(/^Error:\s*/, '');
  // The adapter's code must be tried first: the prefix 'model_adapter_generation_failed' is itself
  // a leading code and would hide the one behind it.
  return ADAPTER_CODE.exec(told)?.[1] ?? LEADING_CODE.exec(told)?.[1] ?? 'MODEL_NODE_PREPARATION_FAILED';
}

/** The members of an error are its own, or those of its kind. */
function recordOf(error: unknown): JsonObject {
  if (error instanceof Error) {
    return { code: (error as { code?: unknown }).code, name: error.name, message: error.message };
  }
  return objectOf(error);
}

const isReceiptText = (value: unknown, most = MAX_TEXT) => isLabelUpTo(value, most);
const isAbsentOrText = (value: unknown, most = MAX_TEXT) => value === undefined || isReceiptText(value, most);
const hasOnly = (value: JsonObject, names: readonly string[]) =>
  Object.keys(value).every((name) => names.includes(name));

/**
 * Strict on purpose of canReturnToModelPreparationEditing, which trusts a receipt's phase and code
 * only after this: unknown fields, a foreign operation or more than eight issues make the whole
 * receipt invalid.
 */
export function validModelNodeFailure(value: unknown): value is ModelNodeFailure {
  if (!isObject(value)) return false;
  const { nodeId, operation, phase, code, issues } = value;
  const isIssue = (issue: unknown) =>
    isObject(issue) &&
    hasOnly(issue, ['code', 'nodeId', 'parameter']) &&
    isReceiptText(issue.code, MAX_CODE) &&
    isAbsentOrText(issue.nodeId) &&
    isAbsentOrText(issue.parameter, MAX_CODE);
  return (
    hasOnly(value, ['nodeId', 'operation', 'phase', 'code', 'issues', ...GENERATION_IDENTITIES]) &&
    isReceiptText(nodeId) &&
    isGenerationOperation(operation) &&
    PHASES.includes(phase) &&
    isReceiptText(code, MAX_CODE) &&
    GENERATION_IDENTITIES.every((name) => isAbsentOrText(value[name])) &&
    (issues === undefined || (Array.isArray(issues) && issues.length <= MAX_ISSUES && issues.every(isIssue)))
  );
}

/** Only when nothing of the generation can still be going on, or have left a result. */
export function canReturnToModelPreparationEditing(data: unknown): boolean {
  const node = objectOf(data);
  const failed = objectOf(node.generationFailure);
  const receipt = failed.nodeFailure;
  if (!['error', 'failed'].includes(textOf(node.status)) || !validModelNodeFailure(receipt)) return false;
  const { phase, operation, code } = receipt;
  const isUnsubmitted = phase === 'preparation';
  // The one submitted case that may be edited again: a repair that ended because its source had
  // changed.
  const isChangedSource =
    phase === 'submitted' && operation === 'edit' && code === 'VIDEO_REPAIR_CURRENT_SOURCE_CHANGED';
  // The failure and its receipt must name the same phase; if they disagree, neither is believed.
  if (failed.status !== phase || !(isUnsubmitted || isChangedSource)) return false;
  // Only undefined counts as absent, so even a null or an empty promptId keeps the node from being
  // edited.
  return [node, failed, receipt as unknown as JsonObject].every((record) =>
    LEFT_BEHIND.every((name) => record[name] === undefined),
  );
}
