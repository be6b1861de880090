// When a request that failed may be checked once more without doing anything again: what it committed is only read back, and
// the one who checks is asked anew. Each of these ways is open once.
import { isDrawingAnimationNode } from '../drawing/drawing-scene.ts';
import { normalizeDrawingScene } from '../drawing/normalize-scene.ts';
import { isNonEmptyText, isText, type JsonObject, listOf, objectOf, parsedJson } from '../json-values.ts';
import { type AgentControllerRun, type ControllerToolResult, failureCodeOf } from './controller-runs.ts';
import { ledgerReference } from './text-delivery.ts';
import { isSettledResult, settledDirectClaim } from './verifier-supplement.ts';

export interface PlacedMediaOutput {
  readonly method: string;
  readonly nodeId: string;
}

export interface CommittedDrawing {
  readonly edit: ControllerToolResult;
  readonly operation: JsonObject;
  /** As it was asked for, in its stored form. */
  readonly expected: unknown;
}

export type VerifierRetryReason =
  'motion-canonical-readback' | 'malformed-drawing-verdict' | 'malformed-direct-verdict';

const EDIT = 'canvas.edit';
const DRAWING = 'canvas.drawing';
const VERIFIER_RETRY = 'verifier.retry.requested';
const READBACK = 'drawing.readback.recovery.requested';
export const DRAWING_READ_FAILURES: readonly unknown[] = [
  'DRAWING_CANONICAL_READ_FAILED',
  'DRAWING_CANONICAL_READ_CHANGED',
];

const has = ({ events }: AgentControllerRun, wanted: string) => events.some(({ type }) => type === wanted);
const isFrom = (value: unknown, least: number): value is number =>
  Number.isSafeInteger(value) && Number(value) >= least;

export function committedPlacedMediaOutput(result: ControllerToolResult): PlacedMediaOutput | undefined {
  const { status, placedOnCanvas, nodeId, assetId, canonicalRevision, ledgerId, historyRef } = objectOf(
    result.data,
  );
  const isPlaced =
    result.status === 'succeeded' &&
    status === 'succeeded' &&
    placedOnCanvas === true &&
    isNonEmptyText(nodeId) &&
    isNonEmptyText(assetId) &&
    isFrom(canonicalRevision, 1) &&
    isFrom(ledgerId, 1) &&
    historyRef === ledgerReference(ledgerId) &&
    isText(result.method);
  return isPlaced ? { method: result.method, nodeId } : undefined;
}

export function committedMotionOutput(result: ControllerToolResult): PlacedMediaOutput | undefined {
  const output = committedPlacedMediaOutput(result);
  const { backend, actionId } = objectOf(result.data);
  const isMotion =
    (output?.method === 'video.render_motion' && backend === 'motion-script-render') ||
    (output?.method === 'video.edit' && backend === 'native-runtime' && actionId === 'video.draw-animation');
  return isMotion ? output : undefined;
}

/** Failed where it was checked, and never checked again. */
const isUncheckedFailure = (run: AgentControllerRun, codes: readonly unknown[]): boolean =>
  run.status === 'failed' &&
  run.stage === 'verifier' &&
  !run.plan &&
  !has(run, VERIFIER_RETRY) &&
  codes.includes(failureCodeOf(run));

export function canRetryCommittedMotionVerifier(run: AgentControllerRun): boolean {
  const { toolResults = [], route, projectId } = run;
  return (
    !run.verifierSupplement &&
    !run.pending &&
    isUncheckedFailure(run, ['AGENT_MEDIA_DELIVERY_UNVERIFIED']) &&
    (route?.routeOwner === 'direct' || route?.routeOwner === 'skill-owned') &&
    toolResults.every(isSettledResult) &&
    toolResults.some((result) => result.target?.projectId === projectId && committedMotionOutput(result))
  );
}

/** Nothing for a request that is no drawing; false when its edits don't tell for certain what it committed. */
export function selectCommittedDrawing(run: AgentControllerRun): CommittedDrawing | false | undefined {
  if (run.route?.routeOwner !== 'direct' || run.route.artifact !== DRAWING) return undefined;
  const edits = (run.toolResults ?? []).filter(({ method }) => method === EDIT);
  const starts = run.events.filter(({ type, detail }) => type === 'tool.started' && detail?.method === EDIT);
  if (starts.length !== edits.length || new Set(edits.map(({ callId }) => callId)).size !== edits.length) {
    return false;
  }
  let commit: CommittedDrawing | undefined;
  const previewed: unknown[] = [];
  for (const edit of edits) {
    const request = drawingRequest(run, edit);
    if (!request) return false;
    const { operation, isPreview } = request;
    if (isPreview) {
      if (!isUncommittedPreview(edit)) return false;
      previewed.push(operation.nodeId);
    } else {
      const expected = commit ? undefined : committedScene(edit, operation);
      if (!expected) return false;
      commit = { edit, operation, expected };
    }
  }
  return commit && previewed.every((nodeId) => nodeId === commit.operation.nodeId) ? commit : false;
}

function drawingRequest(run: AgentControllerRun, { callId, target }: ControllerToolResult) {
  const starts = run.events.filter(
    ({ type, detail }) => type === 'tool.started' && detail?.callId === callId,
  );
  const { method, params } = starts[0]?.detail ?? {};
  const { operations, validateOnly } = objectOf(params);
  const [operation = {}, ...others] = listOf(operations).map(objectOf);
  const isOne =
    isNonEmptyText(callId) &&
    target?.projectId === run.projectId &&
    starts.length === 1 &&
    method === EDIT &&
    (operation.op ?? operation.type) === 'updateNode' &&
    others.length === 0 &&
    isNonEmptyText(operation.nodeId) &&
    Boolean(objectOf(operation.data).drawingScene) &&
    (validateOnly === undefined || typeof validateOnly === 'boolean');
  return isOne ? { operation, isPreview: validateOnly === true } : undefined;
}

function isUncommittedPreview({ status, data }: ControllerToolResult): boolean {
  const said = objectOf(data);
  const isUnwritten =
    said.persisted !== true &&
    said.committed !== true &&
    [said.canonicalRevision, said.ledgerId, said.historyRef].every((value) => value === undefined);
  const isChecked =
    said.status === 'validation_only' && said.validateOnly === true && said.persisted === false;
  return isUnwritten && (status === 'failed' || (status === 'succeeded' && isChecked));
}

/** The drawing that was asked for, when exactly that was stored. */
function committedScene({ status, data }: ControllerToolResult, operation: JsonObject): unknown {
  const said = objectOf(data);
  const isCommit =
    status === 'succeeded' &&
    said.validateOnly !== true &&
    said.status !== 'validation_only' &&
    said.persisted !== false &&
    said.committed !== false &&
    Number.isSafeInteger(said.canonicalRevision) &&
    Number.isSafeInteger(said.ledgerId) &&
    said.historyRef === ledgerReference(said.ledgerId);
  const expected = isCommit ? normalized(objectOf(operation.data).drawingScene) : undefined;
  const isDrawn = expected?.layers.some(({ type }) => type === 'path');
  const { nodes } = objectOf(said.document);
  return isDrawn && showsScene(nodes, operation.nodeId, expected) ? expected : undefined;
}

function normalized(scene: unknown) {
  try {
    return normalizeDrawingScene(scene);
  } catch {
    return undefined;
  }
}

function showsScene(nodes: unknown, nodeId: unknown, expected: unknown): boolean {
  const node = listOf(nodes)
    .map(objectOf)
    .find(({ id }) => id === nodeId);
  if (!node || !isDrawingAnimationNode(node)) return false;
  const shown = normalized(objectOf(node.data).drawingScene);
  return shown !== undefined && JSON.stringify(shown) === JSON.stringify(expected);
}

export function canRecoverCommittedDrawingReadback(run: AgentControllerRun): boolean {
  const failed = run.events.findLast(({ type }) => type === 'run.failed');
  return (
    run.status === 'failed' &&
    run.stage === 'executor' &&
    !has(run, READBACK) &&
    DRAWING_READ_FAILURES.includes(failed?.detail?.code) &&
    Boolean(selectCommittedDrawing(run))
  );
}

export function canRetryCommittedDrawingVerifier(run: AgentControllerRun): boolean {
  if (!isUncheckedFailure(run, ['VERIFICATION_FAILED'])) return false;
  const commit = selectCommittedDrawing(run);
  const reply = run.events.findLast(
    ({ type, stage }) => type === 'provider.turn.completed' && stage === 'verifier',
  )?.detail?.text;
  // A reply that can be read has judged, however it judged.
  if (!commit || !isText(reply) || parsedJson(reply) !== undefined) return false;
  const handed = run.events.findLast(({ type }) => type === 'drawing.verification.requested')?.detail;
  const read = run.toolResults?.find(({ callId }) => callId === handed?.canvasCallId);
  return (
    handed?.editedCallId === commit.edit.callId &&
    read !== undefined &&
    matchesCommittedDrawingReadback(run, read)
  );
}

export function matchesCommittedDrawingReadback(
  run: AgentControllerRun,
  { method, status, target, data }: ControllerToolResult,
): boolean {
  const commit = selectCommittedDrawing(run);
  if (!commit) return false;
  const { projectId, revision, nodes } = objectOf(data);
  return (
    method === 'canvas.get' &&
    status === 'succeeded' &&
    target?.projectId === run.projectId &&
    projectId === run.projectId &&
    isFrom(revision, Number(objectOf(commit.edit.data).canonicalRevision)) &&
    showsScene(nodes, commit.operation.nodeId, commit.expected)
  );
}

export function canRetrySettledDirectVerifier(run: AgentControllerRun): boolean {
  const { route, toolResults = [] } = run;
  if (run.verifierSupplement) return false;
  if (canRetryCommittedDrawingVerifier(run) || canRetryCommittedMotionVerifier(run)) return true;
  return (
    !run.pending &&
    isUncheckedFailure(run, ['VERIFICATION_FAILED', 'VERIFICATION_EVIDENCE_FAILED']) &&
    route?.routeOwner === 'direct' &&
    route.artifact !== DRAWING &&
    toolResults.every(isSettledResult) &&
    toolResults.some(({ status }) => status === 'succeeded') &&
    settledDirectClaim(run) !== undefined
  );
}

export function settledDirectVerifierRetryReason(run: AgentControllerRun): VerifierRetryReason | undefined {
  if (canRetryCommittedMotionVerifier(run)) return 'motion-canonical-readback';
  if (canRetryCommittedDrawingVerifier(run)) return 'malformed-drawing-verdict';
  return canRetrySettledDirectVerifier(run) ? 'malformed-direct-verdict' : undefined;
}
