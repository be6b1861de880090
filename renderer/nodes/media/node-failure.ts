// What a failed generation left in its node, and what can still be done about it.
import { hasControlCharacter, isObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';

type Data = Record<string, unknown>;

const FAILURE_KEYS = ['nodeId', 'operation', 'phase', 'code', 'issues'];
/**
 * Each is optional in a receipt, but must pass `isReceiptText` when present.
 */
const IDENTITIES = ['runId', 'promptId', 'taskId', 'operationId', 'generationRequestId'];
/** Any of them means that the request may have reached a model. */
const DISPATCHED = [...IDENTITIES, 'queueId', 'recoverableOutputPath', 'outputPath'];
const MAX_ISSUES = 8;
/**
 * Finds the path inside the message text, as its one capture group. The capture is lazy and ends
 * at the first closing phrase; a change to the wording of that message has to be made here too.
 */
const RETAINED = /^MEDIA_OUTPUT_RECOVERABLE:[A-Z_]+；生成结果已保留：([^\r\n\0]+?)；恢复导入该文件，/;
const MAX_PATH_LENGTH = 4096;

/**
 * Accepts a receipt only if every part fits: no unknown keys, a known operation and phase, and at
 * most eight well-formed issues. A missing `issues` counts as an empty list, while null is
 * refused.
 */
function validModelNodeFailure(value: unknown): boolean {
  if (!isObject(value)) return false;
  const { nodeId, operation, phase, code, issues } = value;
  const issueList = issues === undefined ? [] : issues;
  return (
    Object.keys(value).every((key) => FAILURE_KEYS.includes(key) || IDENTITIES.includes(key)) &&
    isReceiptText(nodeId) &&
    isReceiptText(code, 160) &&
    ['generate', 'edit', 'voice-change'].includes(textOf(operation)) &&
    ['preparation', 'submitted', 'settlement'].includes(textOf(phase)) &&
    IDENTITIES.every((key) => value[key] === undefined || isReceiptText(value[key])) &&
    Array.isArray(issueList) &&
    issueList.length <= MAX_ISSUES &&
    issueList.every(isIssue)
  );
}

/** Nothing was submitted: the user can go back to the settings and lose nothing. */
export function canReturnToModelPreparationEditing(data: Data): boolean {
  const { generationFailure: failure } = data;
  if (data.status !== 'error' && data.status !== 'failed') return false;
  if (!isObject(failure) || !validModelNodeFailure(failure.nodeFailure)) return false;
  const receipt = objectOf(failure.nodeFailure);
  // The failure and the receipt inside it have to name the same phase. A failure in `preparation`
  // with a receipt in `submitted` matches neither case.
  const isIn = (phase: string) => failure.status === phase && receipt.phase === phase;
  // The one submitted failure that still counts as not sent: an edit refused because its source
  // had changed.
  const wasRefused =
    isIn('submitted') &&
    receipt.operation === 'edit' &&
    receipt.code === 'VIDEO_REPAIR_CURRENT_SOURCE_CHANGED';
  // The test is for undefined, so even a null or empty `taskId` in any of the three records blocks
  // the way back. A valid receipt may carry identities, which is why this check is needed after
  // the validation.
  return (
    (isIn('preparation') || wasRefused) &&
    [data, failure, receipt].every((record) => DISPATCHED.every((key) => record[key] === undefined))
  );
}

/**
 * Needs both the submitted status and something that names the task; `taskId` is looked at when
 * `cloudTask` is null or undefined.
 */
export function hasPendingCloudTask(data: Data): boolean {
  const failure = objectOf(data.generationFailure);
  return failure.status === 'submitted' && Boolean(failure.cloudTask ?? failure.taskId);
}

/** The engine has ended the run and said why. */
export function isTerminalEngineFailure(data: Data): boolean {
  const failure = objectOf(data.generationFailure);
  // The code may be stored under either name; `code` wins unless it is null or undefined.
  const code = textOf(failure.code ?? failure.errorCode);
  return (
    failure.status === 'failed' &&
    failure.retryGeneration === false &&
    textOf(failure.runId) !== '' &&
    (isObject(failure.failure) || code === 'COMFY_RUN_EXECUTION_FAILED')
  );
}

/** Where the result of a generation waits that could not be put on the canvas. */
export function retainedOutputPath(data: Data): string | undefined {
  const failure = objectOf(data.generationFailure);
  // With the status `recoverable-output` the path has a field of its own. Otherwise it is searched
  // for in the error message, and no match gives undefined.
  const path =
    failure.status === 'recoverable-output'
      ? textOf(failure.recoverableOutputPath)
      : RETAINED.exec(textOf(data.errorMessage))?.[1];
  // Both sources pass the same test: not empty, shorter than 4096 characters, and without line
  // breaks or NUL. The pattern above bars those for the message, but the stored field has had no
  // check until here.
  return path && path.length < MAX_PATH_LENGTH && !/[\r\n\0]/.test(path) ? path : undefined;
}

export const isOutcomeUnknown = (data: Data): boolean =>
  objectOf(data.generationFailure).status === 'outcome-unknown';

/**
 * Text must be a non-empty string without control characters or outer spaces: 'a1' passes, ' a1'
 * doesn't. A length equal to the limit is still accepted.
 */
function isReceiptText(value: unknown, maxLength = 240): boolean {
  return (
    typeof value === 'string' &&
    value !== '' &&
    value.length <= maxLength &&
    value.trim() === value &&
    !hasControlCharacter(value)
  );
}

/**
 * An issue needs a code and may name a node and a parameter; one further key makes it, and with it
 * the whole receipt, invalid.
 */
function isIssue(value: unknown): boolean {
  if (!isObject(value) || !isReceiptText(value.code, 160)) return false;
  return (
    Object.keys(value).every((key) => ['code', 'nodeId', 'parameter'].includes(key)) &&
    (value.nodeId === undefined || isReceiptText(value.nodeId)) &&
    (value.parameter === undefined || isReceiptText(value.parameter, 160))
  );
}
