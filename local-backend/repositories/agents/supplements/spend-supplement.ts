// Each request that is sent under the user's leave is counted in it, and none that goes beyond.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import type { ProviderRequestRecord } from '../../../../config/contracts/agents/run-records.ts';
import {
  SCHEMA,
  sameSupplement,
  VERIFICATION_FAILURES,
} from '../../../../config/contracts/agents/verifier-supplement.ts';
import { isText } from '../../../../config/contracts/json-values.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import type { StoredRecord, SupplementRecord } from '../controllers/controller-objects.ts';
import { getAgentRun } from '../stored-runs.ts';
import { assertCanonicalSupplement } from './canonical-basis.ts';
import { assertRecoveryHistory, assertSupplementHistory, dispatchedRequests } from './grant-chains.ts';
import { assertNoActiveDispatch, refusal } from './run-evidence.ts';

export interface SupplementDispatchCall {
  /** That owns the budget. */
  readonly run: AgentControllerRun;
  /**
   * The stored record of that run. Its controllerStorage holds the leave and the requests already
   * counted in it.
   */
  readonly index: StoredRecord;
  readonly request: ProviderRequestRecord;
  /** Requests of the run before this one. */
  readonly consumed: number;
  /**
   * Unknown because it is taken as the caller sent it; it passes only if it is strictly equal to
   * the model in the grant.
   */
  readonly model: unknown;
}

/** Nothing where the run has no leave; else the leave with this request in it. */
export function supplementAdmission(
  store: ProjectStore,
  call: SupplementDispatchCall,
): SupplementRecord | undefined {
  // Nothing in this file writes. The record comes back as a changed copy, and the count lasts only
  // if the caller stores it.
  const record = call.index.controllerStorage?.verifierSupplement;
  if (!record) return undefined;
  return record.authorization.mode === 'within-original-budget'
    ? admitRecovery(store, call, record)
    : admitSupplement(store, call, record);
}

/**
 * What both kinds of leave ask for: the run's copy of the grant equals the stored one, the run is
 * at its verifier stage with nothing pending, its budget is still the one noted in the grant, and
 * the request belongs to this run.
 */
const isChecking = ({ run, request }: SupplementDispatchCall, record: SupplementRecord): boolean =>
  sameSupplement(run.verifierSupplement, record.authorization) &&
  run.stage === 'verifier' &&
  !run.pending &&
  !run.steering?.pending?.length &&
  record.authorization.originalProviderHttp === run.dispatchBudgetPolicy?.providerHttp &&
  request.dispatchRoot?.requestId === run.requestId &&
  request.threadKey === run.threadKey &&
  request.provider === run.provider &&
  Array.isArray(record.dispatches);

function admitRecovery(
  store: ProjectStore,
  call: SupplementDispatchCall,
  record: SupplementRecord,
): SupplementRecord {
  const { run, index, request, consumed, model } = call;
  // The history comes first, so a broken one is reported before any question of scope or budget.
  const chain = assertRecoveryHistory(run, index, consumed);
  const { authorization: grant, dispatches } = record;
  // This leave adds nothing to the budget; it permits one request out of what was left. The last
  // line ties the counts together: with a base of 0 and no dispatches, consumed must be 0, and a
  // request sent outside the leave would make it 1 and end in SCOPE.
  const isInScope =
    isChecking(call, record) &&
    grant.schema === SCHEMA &&
    grant.additionalHttp === 0 &&
    grant.dispatchLimit === 1 &&
    grant.requestId === run.requestId &&
    model === grant.model &&
    consumed === Number(grant.basePhysicalHttp) + dispatches.length;
  if (!isInScope) throw refusal('SCOPE');
  // Both limits hold: one request under this leave, and room in the original budget. With a budget
  // of 4, consumed may be at most 3 here.
  if (dispatches.length > 0 || consumed >= Number(grant.originalProviderHttp)) throw refusal('EXHAUSTED');
  if (chain.requests.includes(request.requestId)) throw refusal('DUPLICATE_DISPATCH');
  assertCanonicalSupplement(store, grant);
  // Passing the run's id as the last argument lets its own never-sent requests stay open without
  // blocking; admitSupplement doesn't pass it.
  assertNoActiveDispatch(store, run.threadKey, [run.requestId, request.requestId], run.requestId);
  return withDispatch(record, call);
}

function admitSupplement(
  store: ProjectStore,
  call: SupplementDispatchCall,
  record: SupplementRecord,
): SupplementRecord {
  const { run, index, request, consumed, model } = call;
  const chain = assertSupplementHistory(run, index, consumed);
  const { authorization: grant, dispatches } = record;
  const isMeant = grant.modelSource === 'trusted-user-selection' && isText(model) && model === grant.model;
  if (!isMeant) throw refusal('MODEL_MISMATCH');
  // The run must itself own the budget, and each request since the grant must be one of its
  // dispatches. With a base of 1 and consumed at 2 there has to be exactly one.
  const isInScope =
    isChecking(call, record) &&
    !index.controllerStorage?.dispatchBudgetRootRequestId &&
    dispatches.length === consumed - Number(grant.basePhysicalHttp);
  if (!isInScope) throw refusal('SCOPE');
  // Tested before duplicates, so sending the same request again under a leave for one gives
  // EXHAUSTED, not DUPLICATE_DISPATCH.
  if (dispatches.length >= grant.additionalHttp) throw refusal('EXHAUSTED');
  if (dispatchedRequests(chain).includes(request.requestId)) throw refusal('DUPLICATE_DISPATCH');
  const correctionSequence = dispatches.length > 0 ? correctionOf(store, run, record) : undefined;
  assertNoActiveDispatch(store, run.threadKey, [run.requestId, request.requestId]);
  assertCanonicalSupplement(store, grant, { root: run });
  return withDispatch(record, call, correctionSequence);
}

/** A second request only repeats what the first one answered in a form that can't be used. */
function correctionOf(
  store: ProjectStore,
  run: AgentControllerRun,
  { authorization, dispatches }: SupplementRecord,
): number {
  // Present because admitSupplement calls this only when there is at least one dispatch.
  const first = dispatches[0]!;
  const answered = getAgentRun(store, first.requestId) as ProviderRequestRecord | null;
  // Exactly one invalid answer since the grant may justify the repeat. It must also be later than
  // first.sequence, the run's sequence at the first dispatch; otherwise it can't be about that
  // request's answer.
  const [correction, ...others] = run.events.filter(
    ({ type, sequence }) =>
      type === 'provider.response.invalid' && sequence > authorization.authorizationSequence,
  );
  const isOne =
    answered?.status === 'completed' &&
    Number.isSafeInteger(first.sequence) &&
    correction !== undefined &&
    others.length === 0 &&
    correction.sequence > first.sequence &&
    correction.stage === 'verifier' &&
    correction.detail?.attempt === 1 &&
    VERIFICATION_FAILURES.includes(correction.detail.code);
  if (!isOne) throw refusal('PROTOCOL_CORRECTION_REQUIRED');
  return correction.sequence;
}

/**
 * The new entry counts the request itself, so a consumed of 1 is stored as 2. Its sequence is what
 * correctionOf later measures against, and correctionSequence appears only on a repeat. The record
 * passed in stays unchanged.
 */
const withDispatch = (
  record: SupplementRecord,
  { run, request, consumed }: SupplementDispatchCall,
  correctionSequence?: number,
): SupplementRecord => ({
  ...record,
  dispatches: [
    ...record.dispatches,
    {
      requestId: request.requestId,
      consumed: consumed + 1,
      sequence: run.sequence,
      ...(correctionSequence !== undefined && { correctionSequence }),
      at: Date.now(),
    },
  ],
});
