// Which runs that failed are worth offering to go on with, read from little of each. It allows nothing: whoever picks one is
// told by the whole run.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { DRAWING_READ_FAILURES } from '../../../../config/contracts/agents/drawing-readback.ts';
import {
  sameSupplement,
  VERIFICATION_FAILURES,
} from '../../../../config/contracts/agents/verifier-supplement.ts';
import {
  isBoolean,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import type { ProjectDatabase } from '../../database/engine.ts';
import { readObject, type StoredRecord, type SupplementRecord } from './controller-objects.ts';
import { lastStoredEvent } from './controller-storage.ts';

export type ReadbackRecovery = 'verifier' | 'verifier-supplement' | 'drawing-verifier' | 'drawing';

/**
 * The paths in JUDGES are relative to this folder, four levels above the module.
 */
const APPLICATION = join(import.meta.dirname, '../../../..');
/** By which a result is judged: leave to judge it again holds for these alone. */
const JUDGES = [
  'local-backend/agents/providers/codex-session.ts',
  'config/contracts/agents/verifier-supplement.ts',
  'config/contracts/agents/whole-json.ts',
  'config/contracts/agents/final-verdict.ts',
  'package.json',
];
const EXHAUSTED = ['AGENT_DISPATCH_BUDGET_EXHAUSTED'];
const DRAWING = 'canvas.drawing';
const PLANNING = 'text.planning';

/**
 * One digest over the contents of all the files in list order, so a changed byte in any of them
 * gives another binding. The files are read on each call, and one that can't be read makes the
 * call throw.
 */
export function recoverySourceBinding(): string {
  const digest = createHash('sha256');
  for (const file of JUDGES) digest.update(readFileSync(join(APPLICATION, file)));
  return digest.digest('hex');
}

/**
 * Adds the present binding to a failed run whose supplement stays within the original budget;
 * anything else is returned as it came. storeController drops the member again, so it is not kept
 * with the state.
 */
export function withVerifierRecoverySource(run: unknown): unknown {
  const { kind, status, verifierSupplement } = objectOf(run);
  const isBound =
    kind === 'agent-controller' &&
    status === 'failed' &&
    objectOf(verifierSupplement).mode === 'within-original-budget';
  return isBound ? { ...objectOf(run), verifierRecoverySourceBinding: recoverySourceBinding() } : run;
}

/**
 * The state without its events and tool results, at the cost of one object. A record stored whole
 * serves as its own state.
 */
const stateOf = (db: ProjectDatabase, record: StoredRecord): JsonObject =>
  record.controllerStorage ? objectOf(readObject(db, record.controllerStorage.stateHash)) : record;

export function controllerRunPlan(db: ProjectDatabase, record: StoredRecord): JsonObject | undefined {
  const { plan } = stateOf(db, record);
  if (!isObject(plan)) return undefined;
  // Stages are cut down to id and status; a plan whose stages are no list has none in the result.
  const stages = Array.isArray(plan.stages)
    ? plan.stages.map(objectOf).map(({ id, status }) => ({ id, status }))
    : undefined;
  return withoutAbsent({ activeStageId: plan.activeStageId, status: plan.status, stages });
}

/**
 * The cases are tried in order and the first that fits decides, so moving one changes the answers.
 * Nothing fitting means that no recovery is offered.
 */
export function controllerReadbackRecovery(
  db: ProjectDatabase,
  record: StoredRecord,
): ReadbackRecovery | undefined {
  const { status, stage, controllerStorage: storage } = record;
  // Decided from the record alone, before any object is read.
  if (status !== 'failed' || (stage !== 'executor' && stage !== 'verifier')) return undefined;
  const state = stateOf(db, record) as unknown as AgentControllerRun;
  const { routeOwner: owner, artifact } = objectOf(state.route);
  if (owner !== 'direct' && owner !== 'skill-owned') return undefined;
  const grant = storage?.verifierSupplement;
  // A supplement was granted but nothing sent on it: no dispatch is listed, and the total still
  // equals the base it was granted at. With a base of 4, a total of 4 passes and 5 does not.
  const isUnspent =
    storage?.verifierUnconsumedEligible &&
    grant?.authorization.mode === 'settled-direct' &&
    grant.dispatches.length === 0 &&
    storage.providerHttpDispatches === grant.authorization.basePhysicalHttp;
  if (owner === 'direct' && isUnspent) return 'verifier';

  const last = lastStoredEvent(db, record);
  const failedWith = (codes: readonly unknown[]) =>
    last.type === 'run.failed' && codes.includes(objectOf(last.detail).code);
  // storeController keeps this flag only when it is true. The search through events serves records
  // stored whole, since a split record carries none.
  const isRetried =
    storage?.verifierRetryRequested ??
    listOf(record.events).some((event) => objectOf(event).type === 'verifier.retry.requested');
  const isBare = !isRetried && !state.plan && !state.pending && !state.verifierSupplement;
  const isVerifier = stage === 'verifier';
  // The one case open to both owners; past the next line only direct runs remain.
  if (isBare && isVerifier && failedWith(['AGENT_MEDIA_DELIVERY_UNVERIFIED'])) return 'verifier';
  if (owner !== 'direct') return undefined;

  const isUnverified = failedWith(VERIFICATION_FAILURES);
  // Once a retry was requested, isOpenAgain alone decides, and none of the cases below is reached.
  if (isRetried) return isOpenAgain(record, state, isVerifier && isUnverified) ? 'verifier' : undefined;
  const isSettled = !state.plan && !state.pending && !state.steering?.pending?.length;
  // A run that already has a supplement gets another only for planning, and only when every
  // earlier one is used up.
  if (state.verifierSupplement) {
    const isSpent =
      artifact === PLANNING && isVerifier && isSettled && isUnverified && isConsumed(record, state);
    return isSpent ? 'verifier-supplement' : undefined;
  }
  // The budget ran out before a verdict. In the verifier stage this holds for any artifact but a
  // drawing, in the executor stage for planning alone.
  const isUnpaid = isSettled && failedWith(EXHAUSTED) && (isVerifier || artifact === PLANNING);
  if (isUnpaid && artifact !== DRAWING) return 'verifier-supplement';
  if (artifact !== DRAWING) return !state.plan && isVerifier && isUnverified ? 'verifier' : undefined;
  if (isVerifier) return failedWith(['VERIFICATION_FAILED']) ? 'drawing-verifier' : undefined;
  return failedWith(DRAWING_READ_FAILURES) ? 'drawing' : undefined;
}

/** After a second check only if a third one would be made otherwise, or if nothing was judged. */
function isOpenAgain(
  { controllerStorage: storage }: StoredRecord,
  { verifierSupplement: leave, route }: AgentControllerRun,
  isUnverified: boolean,
): boolean {
  // Under an existing supplement a further check needs exactly one dispatch made and judging files
  // that have changed since: the same binding would mean the same judgement.
  if (leave) {
    const isOtherBuild =
      leave.mode === 'within-original-budget' &&
      storage?.verifierSupplement?.dispatches.length === 1 &&
      leave.sourceBinding !== recoverySourceBinding();
    if (!isOtherBuild) return false;
  }
  // The finding stored with the run comes first, then the older member, which counts only without
  // a supplement. The failure code is the last resort.
  if (isBoolean(storage?.verifierRecoveryEvidenceEligible)) return storage.verifierRecoveryEvidenceEligible;
  const { verifierRecoveryEligible: older } = objectOf(storage);
  if (!leave && isBoolean(older)) return older;
  return isUnverified && route?.artifact !== DRAWING;
}

const isUsedUp = ({ authorization, dispatches }: SupplementRecord): boolean =>
  dispatches.length === authorization.additionalHttp;

function isConsumed({ controllerStorage: storage }: StoredRecord, state: AgentControllerRun): boolean {
  const grant = storage?.verifierSupplement;
  if (!grant) return false;
  const { authorization } = grant;
  const earlier = storage.verifierSupplementHistory ?? [];
  const spentBefore = earlier.reduce((sum, { dispatches }) => sum + dispatches.length, 0);
  // With a policy of 10 and one earlier supplement that sent 2, the base is 12; if the current one
  // allows 1 more, the total must be 13. Without a policy the base is NaN, which equals nothing,
  // so the answer is false.
  const base = Number(state.dispatchBudgetPolicy?.providerHttp) + spentBefore;
  return (
    [grant, ...earlier].every(isUsedUp) &&
    authorization.basePhysicalHttp === base &&
    storage.providerHttpDispatches === base + Number(authorization.additionalHttp) &&
    sameSupplement(state.verifierSupplement, authorization)
  );
}
