// Whether a request that failed may have its result checked once more, and how far that leave goes. The project's own records
// decide; these rules find who may ask, and keep a run within what it got.
import {
  isCount,
  isDigest,
  isNonBlank,
  isNonEmptyText,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../json-values.ts';
import { canonicalPluginStateJSON } from '../values/plugin-state-json.ts';
import {
  type AgentControllerEvent,
  type AgentControllerRun,
  type ControllerToolResult,
  failureCodeOf,
  lastEvent,
  type VerifierSupplementGrant,
} from './controller-runs.ts';
import { callParams, committedTextDelivery, isOfProject, type TextDelivery } from './text-delivery.ts';
import { parseWholeJsonObject } from './whole-json.ts';

/**
 * Grants are compared with this name; one written under another schema counts for nothing here.
 */
export const SCHEMA = 'agent-verifier-supplement.v1';
export const canonical = canonicalPluginStateJSON;

/**
 * The mode tells the two apart: a settled direct run brings the claim of its executor, a text run
 * brings its delivery and the nodes written.
 */
export type VerifierSupplementCandidate =
  | {
      readonly mode: 'settled-direct';
      readonly claim: AgentControllerEvent;
      readonly nodes: readonly JsonObject[];
    }
  | { readonly mode?: undefined; readonly delivery: TextDelivery; readonly nodes: readonly JsonObject[] };

const EDIT = 'canvas.edit';
const TEXT_METHODS: readonly string[] = ['canvas.get', 'canvas.snapshot', 'canvas.read_text', EDIT];
const MAX_NODES = 50;
const RETRY = 'verifier.retry.requested';
const TURN = 'provider.turn.completed';
const STARTED = 'tool.started';
export const VERIFICATION_FAILURES: readonly unknown[] = [
  'VERIFICATION_FAILED',
  'VERIFICATION_EVIDENCE_FAILED',
];
const SETTLED: readonly string[] = ['succeeded', 'failed', 'cancelled', 'invalidated'];
const EXHAUSTED = 'AGENT_DISPATCH_BUDGET_EXHAUSTED';
/** The project alone writes these. */
const STORE_EVENTS: readonly string[] = [
  'user.verification.supplement.authorized',
  'user.verification.supplement.amended',
  'verifier.pre-dispatch.reconciled',
];
/**
 * Matched against the type of the newest event. It shuts out "verifier.retry.requested", but lets
 * "provider.turn.completed" through.
 */
const OUT_OF_SCOPE = /^(?:tool\.|user\.steering\.|plan\.|question\.|verifier\.(?:repair|retry)\.)/;
/**
 * Must stay in small letters, because the summary is lowered before the search.
 */
const WAITING_PHRASES = [
  '等待批准',
  '等待用户批准',
  '等待确认',
  '尚待批准',
  'await approval',
  'awaiting approval',
  'waiting for approval',
  'waiting for user approval',
  'waiting for confirmation',
  'waiting for user confirmation',
];

/**
 * Compares the canonical text of both values, so two separate objects with the same content count
 * as the same.
 */
export const sameSupplement = (one: unknown, other: unknown): boolean => canonical(one) === canonical(other);

export const isSettledResult = ({ status }: ControllerToolResult): boolean => SETTLED.includes(status);
const areSucceeded = (results: readonly ControllerToolResult[]) =>
  results.every(({ status }) => status === 'succeeded');

const isVerifierTurn = ({ type, stage }: AgentControllerEvent) => type === TURN && stage === 'verifier';
/**
 * Event n stands at index n - 1, so slicing at the sequence starts with the event after it:
 * slice(5) begins with event 6.
 */
const verifierTurnsAfter = ({ events }: AgentControllerRun, sequence: number) =>
  events.slice(sequence).filter(isVerifierTurn).length;

/**
 * A run without a budget policy fails, as does one whose policy allows automatic retries or
 * auxiliary requests beside its provider calls.
 */
function isBounded({ dispatchBudgetPolicy: policy }: AgentControllerRun): boolean {
  return (
    isCount(policy?.providerHttp) &&
    policy.providerHttp >= 1 &&
    policy.automaticRetries === 0 &&
    policy.auxiliaryProviderRequests === 0
  );
}

/**
 * Without a whole number as limit there is no limit. With a limit of 3, two steps taken leave room
 * and three don't; a missing count is zero.
 */
function hasStepsLeft({ configuration, roleStepCounts }: AgentControllerRun): boolean {
  const maxSteps = configuration?.rolePolicies?.verifier?.maxSteps;
  return !Number.isSafeInteger(maxSteps) || !((roleStepCounts?.verifier ?? 0) >= Number(maxSteps));
}

/** Answered directly, without plan, question or addition that waits. */
function isPlainDirect({ plan, pending, steering, route }: AgentControllerRun): boolean {
  return !plan && !pending && !steering?.pending?.length && route?.routeOwner === 'direct';
}

/** The event that gave the leave says the same as the run. */
function isBoundGrant(run: AgentControllerRun, grant: VerifierSupplementGrant | undefined): boolean {
  if (grant?.schema !== SCHEMA || grant.requestId !== run.requestId) return false;
  // The sequence is used as a position in the event list, so it has to be a whole number before
  // the lookup. The whole grant must equal the one recorded there; a single changed field breaks
  // the bond.
  const sequence = grant.authorizationSequence;
  if (!Number.isSafeInteger(sequence)) return false;
  return sameSupplement(run.events[sequence - 1]?.detail?.authorization, grant);
}

/**
 * A reply without a summary isn't terminal, nor is one such as "Done, awaiting approval", since
 * somebody still has to act.
 */
export function readyForVerificationIsTerminal({ summary }: JsonObject): boolean {
  if (!isNonBlank(summary)) return false;
  const said = summary.toLowerCase();
  return !WAITING_PHRASES.some((phrase) => said.includes(phrase));
}

/** With which the one who did the work says that it is done. */
export function settledDirectClaim(
  { events, sequence }: AgentControllerRun,
  terminal = false,
): AgentControllerEvent | undefined {
  // The latest executor turn alone counts. If its text is blank, an earlier turn doesn't step in.
  const claim = events.findLast(({ type, stage }) => type === TURN && stage === 'executor');
  const text = claim?.detail?.text;
  if (!claim || !isNonBlank(text)) return undefined;
  const reply = parseWholeJsonObject(text);
  if (reply?.kind === 'ready_for_verification') {
    // A reply of this kind settles the matter by itself; one that still waits for approval isn't
    // rescued by the prose rule below.
    return !terminal || readyForVerificationIsTerminal(reply) ? claim : undefined;
  }
  // Words that aren't such a reply count once the run has recorded them as a completion. In
  // terminal use that record must lie strictly between claim and run: with the claim at 7 and the
  // run at 12, from 8 to 11.
  const isProse = events.some(
    (event) =>
      event.type === 'executor.completion.prose-normalized' &&
      (!terminal || (event.sequence > claim.sequence && event.sequence < sequence)),
  );
  return isProse ? claim : undefined;
}

export function verificationSupplementCandidate(
  run: AgentControllerRun,
): VerifierSupplementCandidate | undefined {
  // The order decides nothing between two matches, because the direct rule excludes the
  // "text.planning" artifact and the text rule demands it.
  const claim = settledDirectBudgetCandidate(run);
  return claim ? { mode: 'settled-direct', claim, nodes: [] } : textSupplementCandidate(run);
}

function settledDirectBudgetCandidate(run: AgentControllerRun): AgentControllerEvent | undefined {
  const { status, stage, continuedFrom, verifierSupplement, route, events, toolResults = [] } = run;
  // Describes a verifier stopped by the budget before it did anything: no turn, tool start or
  // retry of its own, though the tool work before it succeeded. An earlier grant or a continued
  // run rules this out.
  const isRefusedCheck =
    status === 'failed' &&
    stage === 'verifier' &&
    !continuedFrom &&
    !verifierSupplement &&
    isPlainDirect(run) &&
    !['canvas.drawing', 'text.planning'].includes(route?.artifact ?? '') &&
    lastEvent(events)?.stage === 'verifier' &&
    failureCodeOf(run) === EXHAUSTED &&
    isBounded(run) &&
    toolResults.length > 0 &&
    areSucceeded(toolResults) &&
    !events.some((event) => event.stage === 'verifier' && [TURN, STARTED, RETRY].includes(event.type)) &&
    hasStepsLeft(run);
  if (!isRefusedCheck) return undefined;
  const claim = settledDirectClaim(run, true);
  // The claim needs a usable sequence and time, as later comparisons rest on its place among the
  // events.
  if (!claim || !Number.isSafeInteger(claim.sequence) || !Number.isSafeInteger(claim.at) || claim.at <= 0) {
    return undefined;
  }
  // The verifier's prompt must have been selected after this claim; a selection before it belongs
  // to earlier work.
  const isChecked = events.some(
    (event) =>
      event.type === 'stage.prompt.selected' && event.stage === 'verifier' && event.sequence > claim.sequence,
  );
  return isChecked && areCallsSettled(run, claim.sequence) ? claim : undefined;
}

/** Each call that began has exactly one result, and each result a call. */
function areCallsSettled(
  { events, toolResults = [], projectId }: AgentControllerRun,
  claimedAt: number,
): boolean {
  // Collects the ids met so far, first to find repeated starts and afterwards to find results that
  // no start accounts for.
  const calls = new Set<unknown>();
  for (const { type, sequence, detail } of events) {
    if (type !== STARTED) continue;
    const callId = detail?.callId;
    // A call that starts at or after the claim wasn't covered by it. A missing or repeated id
    // makes the pairing ambiguous, so the whole run is turned down.
    if (sequence >= claimedAt || !isNonEmptyText(callId) || calls.has(callId)) return false;
    calls.add(callId);
    // Id and method must both agree. No result, two results or one without an actionId ends the
    // search.
    const own = toolResults.filter((result) => result.callId === callId && result.method === detail?.method);
    if (own.length !== 1 || !own[0]!.actionId) return false;
  }
  // Looks in the other direction: a result without a start, or from another project, fails, and so
  // does a run without calls.
  return (
    calls.size > 0 &&
    toolResults.every((result) => calls.has(result.callId) && isOfProject(result, projectId))
  );
}

function textSupplementCandidate(run: AgentControllerRun): VerifierSupplementCandidate | undefined {
  const { status, stage, continuedFrom, route, events, toolResults } = run;
  // Unlike the direct rule, this one also takes a run that failed in the executor stage, and one
  // with an earlier grant if that is spent. An empty result list passes here but yields no nodes
  // below.
  const isFailedText =
    status === 'failed' &&
    (stage === 'executor' || stage === 'verifier') &&
    isPlainDirect(run) &&
    route?.artifact === 'text.planning' &&
    !continuedFrom &&
    lastEvent(events)?.type === 'run.failed' &&
    isBounded(run) &&
    Array.isArray(toolResults) &&
    areSucceeded(toolResults) &&
    toolResults.every(({ method }) => TEXT_METHODS.includes(method)) &&
    isSpent(run);
  if (!isFailedText) return undefined;
  const delivery = committedTextDelivery(run, undefined, (method) => method === EDIT);
  const writes = delivery && writtenNodes(run);
  // Between 1 and 50 distinct nodes must have been written.
  if (!writes || writes.nodes.length === 0 || writes.nodes.length > MAX_NODES) return undefined;
  // If the user steered after the last edit began, the text may no longer be what was asked for.
  const isSteered = events.some(
    ({ type, sequence }) => type.startsWith('user.steering.') && sequence > writes.lastWrite,
  );
  return isSteered ? undefined : { delivery, nodes: writes.nodes };
}

/** Of its own budget, or of the leave that it had before. */
function isSpent(run: AgentControllerRun): boolean {
  const { verifierSupplement: grant, stage } = run;
  const code = failureCodeOf(run);
  // Without a grant, the exhausted budget is the sole failure that counts as spent.
  if (!grant) return code === EXHAUSTED;
  // With a grant, the verifier turns after its event must equal the number allowed: a grant of 2
  // is spent after two turns, not after one.
  return (
    grant.schema === SCHEMA &&
    stage === 'verifier' &&
    VERIFICATION_FAILURES.includes(code) &&
    Number.isSafeInteger(grant.authorizationSequence) &&
    (grant.additionalHttp === 1 || grant.additionalHttp === 2) &&
    verifierTurnsAfter(run, grant.authorizationSequence) === grant.additionalHttp
  );
}

function writtenNodes(
  run: AgentControllerRun,
): { nodes: readonly JsonObject[]; lastWrite: number } | undefined {
  // Keyed by node id, so a node edited twice counts once and keeps its state from the later
  // result.
  const nodes = new Map<unknown, JsonObject>();
  let lastWrite = 0;
  for (const { method, callId, data } of run.toolResults ?? []) {
    const { ledgerId, document } = objectOf(data);
    // Other methods and edits without a ledger number are passed over. An edit that has one but
    // lacks its parameters or start event makes the whole answer undefined instead.
    if (method !== EDIT || !Number.isSafeInteger(ledgerId)) continue;
    const params = callParams(run, callId);
    const started = run.events.find(({ type, detail }) => type === STARTED && detail?.callId === callId);
    if (!params || !started) return undefined;
    // Takes the start of the edit, not its end, so steering that came while it ran also counts as
    // later.
    lastWrite = Math.max(lastWrite, started.sequence);
    const touched = new Set(
      listOf(params.operations).map((operation) => {
        const { node, nodeId, data: change } = objectOf(operation);
        // An operation with a whole node counts by that node's id; a change counts by nodeId when
        // it sets text. Moving a node thus leaves it out. The undefined that remains in the set is
        // why the id is tested below.
        return objectOf(node).id ?? (objectOf(change).text === undefined ? undefined : nodeId);
      }),
    );
    // The nodes come from the document in the result, so they show what the edit left behind, not
    // what was requested.
    for (const node of listOf(objectOf(document).nodes).map(objectOf)) {
      if (node.id !== undefined && touched.has(node.id)) nodes.set(node.id, node);
    }
  }
  return { nodes: [...nodes.values()], lastWrite };
}

/** The check was made and its answer was no good, though nothing says that the work is not. */
export function verificationRecoveryEvidence(run: AgentControllerRun): boolean {
  const { status, stage, continuedFrom, route, events, toolResults = [], verifierSupplement: grant } = run;
  const retry = events.findLast(({ type, sequence }) => type === RETRY && Number.isSafeInteger(sequence));
  // Tool results must be settled here but needn't have succeeded. A retry must have been requested
  // already, so this applies after the ordinary second try.
  const isUnverified =
    status === 'failed' &&
    stage === 'verifier' &&
    !continuedFrom &&
    isPlainDirect(run) &&
    route?.artifact !== 'canvas.drawing' &&
    VERIFICATION_FAILURES.includes(failureCodeOf(run)) &&
    retry !== undefined &&
    isBounded(run) &&
    toolResults.length > 0 &&
    toolResults.every(isSettledResult) &&
    hasStepsLeft(run);
  if (!isUnverified) return false;
  const reply = events.findLast(isVerifierTurn);
  const text = reply?.detail?.text;
  if (!reply || !isText(text)) return false;
  if (grant && !isSpentRecovery(run, grant)) return false;
  // An earlier grant moves the starting point from the last retry to its own event. The reply must
  // come after it, and no tool may have started since, or the reply isn't the last word on the
  // work.
  const boundary = grant?.authorizationSequence ?? retry.sequence;
  const isLast =
    reply.sequence > boundary &&
    !events.some(({ type, sequence }) => type === STARTED && sequence > boundary);
  if (!isLast) return false;
  const verdict = parseWholeJsonObject(text);
  // A readable final verdict that says no is a real answer and isn't asked again. An unreadable
  // reply passes, and so does a final one that has neither "verified" nor "outcome".
  const isNegative =
    verdict?.kind === 'final' &&
    (verdict.verified === false || (verdict.outcome !== undefined && verdict.outcome !== 'completed'));
  return !isNegative && settledDirectClaim(run) !== undefined;
}

/**
 * This grant adds no request to the budget and allows one dispatch, so one verifier turn after it
 * uses it up.
 */
const isSpentRecovery = (run: AgentControllerRun, grant: VerifierSupplementGrant): boolean =>
  isBoundGrant(run, grant) &&
  grant.mode === 'within-original-budget' &&
  grant.additionalHttp === 0 &&
  grant.dispatchLimit === 1 &&
  verifierTurnsAfter(run, grant.authorizationSequence) === 1;

/** Again only with a program that checks otherwise than the one that failed. */
export function verificationRecoveryCandidate(
  run: AgentControllerRun,
  binding: unknown = run.verifierRecoverySourceBinding,
): boolean {
  const { verifierSupplement: grant } = run;
  // The first recovery needs no binding. After a grant, the binding must be a proper digest and
  // differ from the one in the grant, or the same check would simply run again.
  const isOpen = !grant || (isDigest(binding) && binding !== grant.sourceBinding);
  return isOpen && verificationRecoveryEvidence(run);
}

/** It got leave for a check that never went out. */
export function unconsumedVerifierSupplementCandidate(run: AgentControllerRun): boolean {
  const { status, stage, continuedFrom, events, toolResults = [], verifierSupplement: grant } = run;
  // The leave is unused as long as neither a tool start nor a completed turn, of whichever stage,
  // follows its event. The tool results must still number what the grant recorded, so the work is
  // as it was then.
  return (
    (status === 'outcome-unknown' || status === 'failed') &&
    stage === 'verifier' &&
    !continuedFrom &&
    isPlainDirect(run) &&
    grant?.mode === 'settled-direct' &&
    grant.additionalHttp === 1 &&
    isText(grant.id) &&
    isBoundGrant(run, grant) &&
    ['run.outcome-unknown', 'run.failed'].includes(lastEvent(events)?.type ?? '') &&
    !events.slice(grant.authorizationSequence).some(({ type }) => type === STARTED || type === TURN) &&
    toolResults.length === grant.toolCount &&
    areSucceeded(toolResults) &&
    hasStepsLeft(run)
  );
}

/** One more step of a run stays within the leave that it has; nobody but the project gives one. */
export function assertSupplementCheckpoint(
  prior: AgentControllerRun | undefined,
  next: AgentControllerRun,
  authorization: VerifierSupplementGrant | undefined,
): void {
  const added = lastEvent(next.events);
  // The bare presence of the history key is enough to refuse the step, even with an undefined
  // value. So is a newest event of a type reserved for the project, whatever grant exists.
  const isClaimed = 'verifierSupplementHistory' in next || STORE_EVENTS.includes(added?.type ?? '');
  // A run that has no grant before, after or from the caller isn't bound by these rules. As soon
  // as one of the three has one, the full comparison applies.
  const isFree = !prior?.verifierSupplement && !next.verifierSupplement && !authorization;
  if (isClaimed || !(isFree || isWithinGrant(prior, next, authorization))) {
    throw new Error('AGENT_VERIFIER_SUPPLEMENT_SCOPE');
  }
}

/**
 * Compared for the settled-direct mode, where the question, the thread and the budget must stay
 * those of the claim.
 */
const KEPT = ['projectId', 'threadKey', 'provider', 'userText', 'dispatchBudgetPolicy'] as const;

function isWithinGrant(
  prior: AgentControllerRun | undefined,
  next: AgentControllerRun,
  authorization: VerifierSupplementGrant | undefined,
): boolean {
  // A grant that turns up on one side alone isn't enough: a new run can't start with one, nor can
  // a step use one that the caller didn't pass.
  if (!prior || !authorization) return false;
  const added = lastEvent(next.events);
  const isSame = (name: keyof AgentControllerRun) => sameSupplement(prior[name], next[name]);
  const hasMode = authorization.mode !== undefined;
  // The grant must be the same in the earlier state, the next state and the caller's hand, so a
  // step can't widen its own leave. An unknown outcome can't go back to running. Grants without a
  // mode fix the number of tool results; those with one also fix their content and the request.
  return (
    prior.verifierSupplement?.schema === SCHEMA &&
    isSame('verifierSupplement') &&
    sameSupplement(prior.verifierSupplement, authorization) &&
    next.stage === 'verifier' &&
    isSame('route') &&
    !next.pending &&
    !next.plan &&
    (next.toolResults ?? []).length === authorization.toolCount &&
    !(prior.status === 'outcome-unknown' && next.status === 'running') &&
    (!hasMode || (next.requestId === authorization.requestId && isSame('toolResults'))) &&
    (authorization.mode !== 'settled-direct' || KEPT.every(isSame)) &&
    added?.stage === 'verifier' &&
    !OUT_OF_SCOPE.test(added.type)
  );
}
