// The leaves that a run got one after the other, each spent exactly as it was recorded, and under which program the last one holds.
import type {
  AgentControllerRun,
  VerifierSupplementGrant,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { SCHEMA, sameSupplement } from '../../../../config/contracts/agents/verifier-supplement.ts';
import { isCount, isDigest, isNonEmptyText, isText } from '../../../../config/contracts/json-values.ts';
import type {
  StoredRecord,
  SupplementDispatch,
  SupplementRecord,
} from '../controllers/controller-objects.ts';
import { refusal } from './run-evidence.ts';

/**
 * Replays the grants of a run and refuses when a link, a count or an event disagrees with the
 * rest. chainOf takes the current record and its history from storage. assertSupplementHistory and
 * assertRecoveryHistory walk them oldest first, carrying the number of provider requests from
 * grant to grant, and the total must equal the consumed count they are given.
 * amendmentSourceBinding walks the amendments of one record in the same manner and returns the
 * binding now in force.
 */
export interface SupplementChain {
  readonly grant: SupplementRecord;
  /** What later ones have followed, oldest first. */
  readonly history: readonly SupplementRecord[];
}

export interface RecoveryChain extends SupplementChain {
  /** That were sent under any of them. */
  readonly requests: readonly string[];
  /**
   * One binding for each grant, oldest first; recoveryGrant refuses to use one of them again.
   */
  readonly sources: readonly unknown[];
}

const AUTHORIZED = 'user.verification.supplement.authorized';
const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);

export const dispatchedRequests = ({ grant, history }: SupplementChain): string[] =>
  [...history, grant].flatMap(({ dispatches }) => dispatches.map(({ requestId }) => requestId));

/**
 * Run and storage each hold the current authorization, and the chain is accepted only if the two
 * agree. A missing history is read as empty.
 */
function chainOf(run: AgentControllerRun, { controllerStorage }: StoredRecord): SupplementChain {
  const { verifierSupplement: grant, verifierSupplementHistory: history = [] } = controllerStorage ?? {};
  const isOwn =
    grant !== undefined &&
    Array.isArray(history) &&
    sameSupplement(run.verifierSupplement, grant.authorization);
  if (!isOwn) throw refusal('HISTORY_INVALID');
  return { grant, history };
}

/** Leave for more than the task's own budget. */
export function assertSupplementHistory(
  run: AgentControllerRun,
  index: StoredRecord,
  consumed: number,
): SupplementChain {
  const chain = chainOf(run, index);
  const records = [...chain.history, chain.grant];
  // Called for its refusals alone; the binding it returns isn't needed here.
  for (const record of records) amendmentSourceBinding(run, record);
  const first = records[0]!.authorization;
  const seen = new Set<unknown>();
  // A supplement begins where the original budget ends. With a budget of 8 and a first grant whose
  // 2 requests are spent, the next must have a base of 10, and one dispatch under it makes the
  // consumed count 11. Without a budget the count is NaN, which equals no base, so the first grant
  // is refused.
  let count = run.dispatchBudgetPolicy?.providerHttp ?? Number.NaN;
  let previous: VerifierSupplementGrant | undefined;
  for (const [place, { authorization: grant, dispatches }] of records.entries()) {
    const { additionalHttp, nodeIds, nodeHashes, canvasId, mode } = grant;
    // Later grants keep the model, mode and nodes of the first, so a chain can't drift to other
    // content.
    const isSound =
      isLinked(run, grant, previous) &&
      !seen.has(grant.id) &&
      Number(grant.baseSequence) >= (previous?.authorizationSequence ?? 0) &&
      grant.basePhysicalHttp === count &&
      (additionalHttp === 1 || additionalHttp === 2) &&
      grant.model === first.model &&
      mode === first.mode &&
      (mode === undefined || (records.length === 1 && isSettledDirect(grant, run))) &&
      sameSupplement([nodeIds, nodeHashes, canvasId], [first.nodeIds, first.nodeHashes, first.canvasId]) &&
      isSpentWithin(dispatches, additionalHttp, place < records.length - 1);
    // isSound goes first because it establishes that dispatches is an array, which areCounted
    // relies on.
    if (!isSound || !areCounted(run, grant, dispatches, count, seen)) throw refusal('HISTORY_INVALID');
    seen.add(grant.id);
    count += dispatches.length;
    previous = grant;
  }
  if (count !== consumed) throw refusal('HISTORY_INVALID');
  return chain;
}

/** Leave to check once more within the task's own budget. */
export function assertRecoveryHistory(
  run: AgentControllerRun,
  index: StoredRecord,
  consumed: number,
): RecoveryChain {
  const chain = chainOf(run, index);
  const records = [...chain.history, chain.grant];
  const seen = new Set<unknown>();
  const sources: unknown[] = [];
  // A first recovery may start from any count, so this zero is replaced by its base. A base of 5
  // with the dispatch used gives 6, which the next grant must name as its own base.
  let count = 0;
  let previous: VerifierSupplementGrant | undefined;
  for (const [place, { authorization: grant, dispatches }] of records.entries()) {
    const { sourceBinding, basePhysicalHttp } = grant;
    // A source binding may occur once in the chain and each grant allows one request, so the same
    // binding can't pay for a second check.
    const isSound =
      isLinked(run, grant, previous) &&
      !seen.has(grant.id) &&
      grant.mode === 'within-original-budget' &&
      grant.requestId === run.requestId &&
      isDigest(sourceBinding) &&
      !sources.includes(sourceBinding) &&
      grant.additionalHttp === 0 &&
      grant.dispatchLimit === 1 &&
      (!previous ||
        (grant.model === previous.model &&
          Number(grant.baseSequence) > previous.authorizationSequence &&
          basePhysicalHttp === count)) &&
      isCount(basePhysicalHttp) &&
      isSpentWithin(dispatches, 1, place < records.length - 1);
    if (!isSound || !areCounted(run, grant, dispatches, basePhysicalHttp, seen))
      throw refusal('HISTORY_INVALID');
    seen.add(grant.id);
    sources.push(sourceBinding);
    count = basePhysicalHttp + dispatches.length;
    previous = grant;
  }
  if (count !== consumed) throw refusal('HISTORY_INVALID');
  return { ...chain, requests: dispatchedRequests(chain), sources };
}

/** What holds for both kinds: it goes on from the one before, and the run's own event says the same. */
function isLinked(
  { events, dispatchBudgetPolicy }: AgentControllerRun,
  grant: VerifierSupplementGrant,
  previous: VerifierSupplementGrant | undefined,
): boolean {
  const { baseSequence, authorizationSequence } = grant;
  // Sequences count from 1 and the array from 0, so an authorization at 13 is looked up at
  // events[12]. The log must therefore have no gaps. A sequence that isn't whole finds no event
  // and fails below.
  const event = isWhole(authorizationSequence) ? events[authorizationSequence - 1] : undefined;
  return (
    grant.schema === SCHEMA &&
    isNonEmptyText(grant.id) &&
    grant.previousAuthorizationId === previous?.id &&
    isWhole(baseSequence) &&
    authorizationSequence === baseSequence + 1 &&
    grant.originalProviderHttp === dispatchBudgetPolicy?.providerHttp &&
    grant.modelSource === 'trusted-user-selection' &&
    isNonEmptyText(grant.model) &&
    event?.type === AUTHORIZED &&
    sameSupplement(event.detail?.authorization, grant)
  );
}

/**
 * Looks at form only: the hashes must be digests and the ids present. Whether they still fit the
 * canvas is for assertSettledBasis to say.
 */
const isSettledDirect = (grant: VerifierSupplementGrant, { requestId }: AgentControllerRun): boolean =>
  grant.mode === 'settled-direct' &&
  grant.additionalHttp === 1 &&
  grant.requestId === requestId &&
  [grant.sourceBinding, grant.claimHash, grant.toolHash, grant.documentHash].every(isDigest) &&
  isWhole(grant.canonicalRevision) &&
  isWhole(grant.claimLedgerId) &&
  isNonEmptyText(grant.claimProviderRequestId);

/** One that another has followed was used up. */
const isSpentWithin = (dispatches: unknown, limit: number, isFollowed: boolean): boolean =>
  Array.isArray(dispatches) && dispatches.length <= limit && (!isFollowed || dispatches.length === limit);

function areCounted(
  { sequence: newest }: AgentControllerRun,
  { authorizationSequence }: VerifierSupplementGrant,
  dispatches: readonly SupplementDispatch[],
  before: number,
  seen: Set<unknown>,
): boolean {
  // The dispatches must go on counting without a gap: after 8, two of them must record 9 and 10.
  // Their sequences must rise and lie between the authorization and the run's newest. An empty
  // list passes.
  return dispatches.every(({ requestId, consumed, sequence }, index) => {
    // The prefix keeps request ids apart from the grant ids held in the same set.
    const key = `request:${requestId}`;
    const isSound =
      isText(requestId) &&
      !seen.has(key) &&
      consumed === before + index + 1 &&
      isWhole(sequence) &&
      sequence >= authorizationSequence &&
      sequence <= newest &&
      (index === 0 || sequence > dispatches[index - 1]!.sequence);
    seen.add(key);
    return isSound;
  });
}

/** The program under which it may be used: the one that it was given for, or that it was made to hold for since. */
export function amendmentSourceBinding(
  run: AgentControllerRun,
  record: SupplementRecord,
): string | undefined {
  const { authorization: grant, amendments = [], dispatches } = record;
  // Only a settled-direct grant may have amendments. Without any, its own sourceBinding is
  // returned, which is undefined if the grant has none.
  const isSound =
    grant && Array.isArray(amendments) && (amendments.length === 0 || grant.mode === 'settled-direct');
  if (!isSound) throw refusal('HISTORY_INVALID');
  let binding = grant.sourceBinding;
  // The lowest sequence from which the next amendment may start; each accepted one moves it to its
  // own sequence.
  let position = grant.authorizationSequence;
  for (const amendment of amendments) {
    const { baseSequence, sequence, sourceBinding, expectedRevision } = amendment;
    // An amendment stands for two neighbouring events. With a base of 20 its sequence is 22, and
    // the pair is found at events[20] and events[21].
    const [reconciled, amended] = [run.events[sequence - 2], run.events[sequence - 1]];
    // Each amendment must start from the binding that the last one reached, so none can be left
    // out or swapped. The count still has to be the grant's base, because an amendment holds only
    // for a grant not yet used.
    const isOwn =
      amendment.grantId === grant.id &&
      amendment.additionalHttp === 0 &&
      amendment.model === grant.model &&
      amendment.previousSourceBinding === binding &&
      isDigest(sourceBinding) &&
      isWhole(baseSequence) &&
      baseSequence >= position &&
      sequence === baseSequence + 2 &&
      isWhole(expectedRevision) &&
      expectedRevision >= Number(grant.canonicalRevision) &&
      amendment.consumedPhysicalHttp === grant.basePhysicalHttp &&
      amendment.grantDispatchCount === 0 &&
      amendment.providerRecordsAfterAuthorization === 0;
    const isTold =
      amended?.type === 'user.verification.supplement.amended' &&
      amended.stage === 'verifier' &&
      amended.detail?.source === 'trusted-user-interface' &&
      sameSupplement(amended.detail.amendment, amendment) &&
      reconciled?.type === 'verifier.pre-dispatch.reconciled' &&
      reconciled.detail?.grantId === grant.id &&
      reconciled.detail.code === 'AGENT_PROVIDER_NOT_DISPATCHED';
    if (!isOwn || !isTold) throw refusal('HISTORY_INVALID');
    binding = sourceBinding;
    position = sequence;
  }
  // A dispatch from before the last amendment would contradict its statement that nothing had been
  // sent. Without amendments the limit is the authorization itself.
  if ((dispatches ?? []).some(({ sequence }) => sequence < position)) throw refusal('HISTORY_INVALID');
  return binding;
}
