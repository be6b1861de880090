// Leave of the user to check once more what a request that failed has done. It is written with all that proves it, or not at all.
import {
  type AgentControllerEvent,
  type AgentControllerRun,
  type ControllerToolResult,
  failureCodeOf,
  type VerifierSupplementGrant,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  SCHEMA,
  type VerifierSupplementCandidate,
  verificationRecoveryCandidate,
  verificationSupplementCandidate,
} from '../../../../config/contracts/agents/verifier-supplement.ts';
import {
  isCount,
  isLabelUpTo,
  isNonEmptyText,
  type JsonObject,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../../config/contracts/values/random-uuid.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import { savedWrite } from '../../database/saved-write.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { appendLedger } from '../../writes/ledger.ts';
import type { StoredRecord, SupplementRecord } from '../controllers/controller-objects.ts';
import { recoverySourceBinding } from '../controllers/recovery-hints.ts';
import { rememberRun, storedRun } from '../stored-runs.ts';
import { amendUnconsumedSupplement } from './amend-supplement.ts';
import {
  assertCanonicalSupplement,
  type CanonicalBasis,
  canvasIdOf,
  directClaimHash,
  hasChangedSince,
} from './canonical-basis.ts';
import { assertRecoveryHistory, assertSupplementHistory, type SupplementChain } from './grant-chains.ts';
import {
  assertCommittedSupplementLedger,
  assertNoActiveDispatch,
  assertSettledDirectActions,
  controllerIndex,
  digestOf,
  directClaimBasis,
  fingerprint,
  isPaidBy,
  ownedProviders,
  providerTerminalBoundary,
  refusal,
} from './run-evidence.ts';
import { storeSupplement } from './store-supplement.ts';

/**
 * Gives a run leave for another verification and writes it to the run, its stored record and the
 * ledger. authorizeAgentVerifierSupplement checks the call and the run's identity, then takes one
 * of three paths: amending an unused grant, a recovery within the original budget when
 * additionalHttp is 0, or a supplement of one or two further requests. The last two build a
 * NewGrant without storing anything, and write then stores it. Their checks have to come first,
 * because the grant records the counts, hashes and revision that they found.
 */
export interface SupplementCall {
  readonly requestId?: unknown;
  readonly threadKey?: unknown;
  /** Of the run as the user saw it. */
  readonly expectedSequence?: unknown;
  /**
   * 0 asks for a check within the original budget, 1 or 2 for that many requests beyond it; other
   * values are refused.
   */
  readonly additionalHttp?: unknown;
  readonly model?: unknown;
  /**
   * The presence of the key selects the amendment path, even if its value is undefined.
   */
  readonly amendment?: unknown;
}

export interface AuthorizedRun {
  readonly ok: true;
  readonly run: AgentControllerRun;
}

/** With what the run is to go on. */
interface NewGrant {
  readonly grant: VerifierSupplementGrant;
  /**
   * Undefined for a first grant. Otherwise its current record moves to the history when the new
   * one is written.
   */
  readonly chain: SupplementChain | undefined;
  /**
   * Tells a recovery from a supplement in the ledger, since the run's event has the same type for
   * both.
   */
  readonly action: string;
  readonly summary: string;
  /** Shown to the one who checks, beside what there is. */
  readonly read?: ControllerToolResult;
}

const MAX_MODEL = 240;

export function authorizeAgentVerifierSupplement(store: ProjectStore, call: SupplementCall): AuthorizedRun {
  requireSnapshot(store);
  const { requestId, additionalHttp, model, threadKey, expectedSequence } = call;
  if (!isCount(additionalHttp) || additionalHttp > 2) throw refusal('INVALID');
  if (!isLabelUpTo(model, MAX_MODEL)) throw refusal('MODEL_REQUIRED');
  if (!isNonEmptyText(requestId)) throw new Error('agent_run_identity_invalid');
  const run = storedRun(store, requestId) as AgentControllerRun | undefined;
  // The call must name the sequence that the user saw. If the run has gone from 12 to 13 since, a
  // call with 12 is refused instead of acting on a state nobody was shown.
  const isMeant =
    run?.kind === 'agent-controller' &&
    run.projectId === store.projectId &&
    run.threadKey === threadKey &&
    run.sequence === expectedSequence;
  if (!isMeant) throw refusal('IDENTITY');
  if ('amendment' in call)
    return amendUnconsumedSupplement(store, run, { additionalHttp, model, amendment: call.amendment });
  const index = controllerIndex(store, run.requestId);
  const given =
    additionalHttp === 0
      ? recoveryGrant(store, run, index, model)
      : supplementGrant(store, run, index, model, additionalHttp);
  return write(store, run, given);
}

/** One more check within what the task may spend anyway. */
function recoveryGrant(
  store: ProjectStore,
  run: AgentControllerRun,
  index: StoredRecord,
  model: string,
): NewGrant {
  const binding = recoverySourceBinding();
  if (!verificationRecoveryCandidate(run, binding)) throw refusal('INVALID');
  const { controllerStorage: storage, dispatchBudgetRootRequestId: root } = index;
  // No counter is read as nothing sent yet, whereas supplementGrant insists on a recorded count.
  const count = storage?.providerHttpDispatches ?? 0;
  const limit = run.dispatchBudgetPolicy!.providerHttp;
  // The run must have a budget of its own with room for one more request: with a limit of 8, a
  // count of 7 passes and 8 doesn't.
  const isOpen = !(storage?.dispatchBudgetRootRequestId ?? root) && isCount(count) && count < limit;
  if (!isOpen) throw refusal('INELIGIBLE');
  const chain = storage?.verifierSupplement && assertRecoveryHistory(run, index, count);
  const latest = chain?.grant;
  // A further recovery needs the one before to have used its single dispatch, a source binding
  // that no earlier grant in the chain had, and the same model. A first one needs an empty
  // history.
  const isNext = latest
    ? latest.dispatches.length === 1 &&
      !chain.sources.includes(binding) &&
      model === latest.authorization.model
    : !storage?.verifierSupplementHistory?.length;
  if (!isNext) throw refusal('INELIGIBLE');
  assertNoActiveDispatch(store, run.threadKey, [run.requestId], run.requestId);
  // additionalHttp 0 with dispatchLimit 1 is the pair that assertRecoveryHistory demands: the
  // request is allowed, but it is paid from the original budget.
  const grant = withoutAbsent({
    schema: SCHEMA,
    id: randomUUID(),
    previousAuthorizationId: latest?.authorization.id,
    mode: 'within-original-budget',
    requestId: run.requestId,
    sourceBinding: binding,
    ...basisOf(run, model, count),
    additionalHttp: 0,
    dispatchLimit: 1,
    toolCount: (run.toolResults ?? []).length,
  }) as unknown as VerifierSupplementGrant;
  return {
    grant,
    chain,
    action: 'agent.verifier.recovery.authorize',
    summary: '用户授权在原额度内核验已有结果',
  };
}

/**
 * The authorization takes the next free sequence, that of the event which write appends. A run at
 * 12 gives a base of 12 and an authorization of 13, and isLinked later requires that step of one.
 */
const basisOf = ({ sequence, dispatchBudgetPolicy }: AgentControllerRun, model: string, count: number) => ({
  model,
  modelSource: 'trusted-user-selection',
  baseSequence: sequence,
  authorizationSequence: sequence + 1,
  basePhysicalHttp: count,
  originalProviderHttp: dispatchBudgetPolicy?.providerHttp,
});

/** One or two requests more than the task was given. */
function supplementGrant(
  store: ProjectStore,
  run: AgentControllerRun,
  index: StoredRecord,
  model: string,
  additionalHttp: number,
): NewGrant {
  const candidate = verificationSupplementCandidate(run);
  const { controllerStorage: storage } = index;
  const count = storage?.providerHttpDispatches;
  // Either copy is enough to count as an earlier grant; whether the two agree is for
  // assertSupplementHistory to check.
  const previous = run.verifierSupplement ?? storage?.verifierSupplement;
  if (previous && !candidate) throw refusal('ALREADY_AUTHORIZED');
  // A missing count becomes NaN here, which equals no total, so the history check refuses it.
  const chain = previous && assertSupplementHistory(run, index, Number(count));
  const latest = chain?.grant;
  // More is given only when what was there is used up: all requests of the latest grant or, for a
  // first one, the original budget. With a budget of 8 a first grant needs a count of exactly 8.
  const isSpent = latest
    ? latest.dispatches.length === latest.authorization.additionalHttp
    : count === run.dispatchBudgetPolicy?.providerHttp && !storage?.verifierSupplementHistory?.length;
  if (!candidate || !isCount(count) || storage?.dispatchBudgetRootRequestId || !isSpent)
    throw refusal('INELIGIBLE');
  if (latest && model !== latest.authorization.model) throw refusal('MODEL_MISMATCH');
  assertNoActiveDispatch(store, run.threadKey, [run.requestId]);
  assertCommittedSupplementLedger(store, run);
  // A follow-up must still rest on what the previous grant was given for, so a change to its nodes
  // in between stops the chain here.
  if (latest) assertCanonicalSupplement(store, latest.authorization, { root: run });
  // False for other modes, and spreading false into the grant below adds nothing.
  const settled =
    candidate.mode === 'settled-direct' && settledMembers(store, run, candidate, additionalHttp, previous);
  // A settled-direct grant is tied to the hash of the whole document, so it names no nodes.
  const nodes = settled ? [] : candidate.nodes;
  // The read that write appends is counted in advance: with 5 results so far the grant says 6, or
  // 5 in settled-direct mode, where there is no read.
  const receipts = (run.toolResults ?? []).length;
  const grant = withoutAbsent({
    schema: SCHEMA,
    id: randomUUID(),
    previousAuthorizationId: latest?.authorization.id,
    ...basisOf(run, model, count),
    additionalHttp,
    nodeIds: nodes.map(({ id }) => id),
    nodeHashes: nodes.map(fingerprint),
    canvasId: canvasIdOf(store, requireSnapshot(store).stored.document),
    toolCount: settled ? receipts : receipts + 1,
    ...settled,
  }) as unknown as VerifierSupplementGrant;
  // Tests the finished grant the same way as any later use will, before it is stored, and yields
  // the nodes for the read.
  const basis = assertCanonicalSupplement(store, grant, { root: run });
  return {
    grant,
    chain,
    action: 'agent.verifier.supplement.authorize',
    summary: '用户追加现有结果核验额度',
    ...(!settled && { read: canonicalRead(store, grant, basis) }),
  };
}

/**
 * Shows that the run's claim was followed by a failed provider request and by no change to the
 * canvas, and returns the members that tie the grant to that state.
 */
function settledMembers(
  store: ProjectStore,
  run: AgentControllerRun,
  { claim }: Extract<VerifierSupplementCandidate, { mode: 'settled-direct' }>,
  additionalHttp: number,
  previous: unknown,
): JsonObject {
  // Just one request, and only as the first grant; assertSupplementHistory likewise accepts this
  // mode only in a chain of one.
  if (additionalHttp !== 1 || previous) throw refusal('INVALID');
  // Picks the failed request that ended last in the ledger, leaving out those without a terminal
  // boundary. Of boundaries at rows 140 and 155, the one at 155 counts.
  const refused = ownedProviders(store, run, 'failed')
    .flatMap((record) => {
      const boundary = providerTerminalBoundary(store, record);
      return boundary ? [{ record, boundary }] : [];
    })
    .toSorted((one, other) => other.boundary.ledgerId - one.boundary.ledgerId)[0];
  // That failure must account for the run's own: the same code, paid for by this run, and started
  // no earlier than the claim. A start at the very time of the claim passes.
  const isRefusal =
    refused?.record.kind === 'provider-request' &&
    refused.record.failure?.code === failureCodeOf(run) &&
    isPaidBy(refused.record, run) &&
    Number.isSafeInteger(refused.record.startedAt) &&
    Number(refused.record.startedAt) >= claim.at;
  if (!isRefusal) throw refusal('REFUSAL_REQUIRED');
  const basis = directClaimBasis(store, run);
  // The ledger must show the same order as the clock, so the failure has to end in a later row
  // than the claim's.
  if (refused.boundary.ledgerId <= basis.ledgerId) throw refusal('REFUSAL_REQUIRED');
  const { revision, stored } = requireSnapshot(store);
  // There is no grant to pass yet, so any row that isn't a generated-output audit action counts as
  // a change.
  if (hasChangedSince(store, basis.ledgerId, revision)) throw refusal('CANONICAL_CHANGED');
  assertSettledDirectActions(store, run);
  // assertSettledBasis works out the hashes, the ledger id and the revision again to compare them,
  // so both places must derive them alike.
  return {
    mode: 'settled-direct',
    requestId: run.requestId,
    sourceBinding: recoverySourceBinding(),
    claimHash: directClaimHash(run),
    toolHash: digestOf(run.toolResults),
    canonicalRevision: basis.revision,
    claimLedgerId: basis.ledgerId,
    claimProviderRequestId: basis.providerRequestId,
    documentHash: digestOf(stored.document),
  };
}

/** The texts as they stand now, for the one who checks to cite. */
function canonicalRead(
  { projectId }: ProjectStore,
  { id }: VerifierSupplementGrant,
  { snapshot, nodes }: CanonicalBasis,
): ControllerToolResult {
  const { revision, stored } = snapshot;
  const totalNodeCount = stored.document.nodes.length;
  // Has the form of a successful canvas.get, with a call id made from the grant's id.
  // totalNodeCount covers the whole document while nodes holds only the granted ones, say 3 of 40.
  return {
    callId: `verifier-supplement:${id}:canonical-read`,
    method: 'canvas.get',
    status: 'succeeded',
    target: { projectId },
    data: { projectId, revision, view: 'nodes', nodes, totalNodeCount },
  };
}

function write(
  store: ProjectStore,
  prior: AgentControllerRun,
  { grant, chain, action, summary, read }: NewGrant,
): AuthorizedRun {
  const now = Date.now();
  // isLinked finds this event by its sequence and compares its authorization with the stored one,
  // so event, run and record must all carry the same grant.
  const event: AgentControllerEvent = {
    sequence: grant.authorizationSequence,
    at: now,
    type: 'user.verification.supplement.authorized',
    stage: 'verifier',
    detail: {
      authorization: grant,
      ...(read && { canonicalReadCallId: read.callId }),
      replayEdit: false,
      resetDispatchBudget: false,
      source: 'trusted-user-interface',
    },
  };
  // The run is set going again at the verifier stage with its earlier events and results kept. The
  // read goes last, which brings the number of results up to the grant's toolCount.
  const run: AgentControllerRun = {
    ...prior,
    status: 'running',
    stage: 'verifier',
    sequence: grant.authorizationSequence,
    verifierSupplement: grant,
    events: [...prior.events, event],
    toolResults: [...(prior.toolResults ?? []), ...(read ? [read] : [])],
  };
  const record: SupplementRecord = { authorization: grant, dispatches: [] };
  // The grant that was current until now goes to the end, which keeps the history oldest first.
  // Without a chain the key is not passed on at all.
  const history = chain && { verifierSupplementHistory: [...chain.history, chain.grant] };
  // Record and ledger row belong in one callback, because later checks look for both.
  savedWrite(store, () => {
    storeSupplement(store, run, prior, { verifierSupplement: record, ...history }, now);
    const payload = { requestId: run.requestId, authorization: grant };
    appendLedger(store, requireSnapshot(store).revision, action, summary, payload);
  });
  rememberRun(store, run);
  return { ok: true, run };
}
