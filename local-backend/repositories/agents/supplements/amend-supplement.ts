// Leave that was given and never used, since the request ended before it was sent: whether it still holds, and how it is taken up.
import type {
  AgentControllerEvent,
  AgentControllerRun,
  VerifierSupplementAdmission,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  sameSupplement,
  unconsumedVerifierSupplementCandidate,
} from '../../../../config/contracts/agents/verifier-supplement.ts';
import { messageOf } from '../../../../config/contracts/failure.ts';
import { hasOnly, isCount, objectOf } from '../../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import { savedWrite } from '../../database/saved-write.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { appendLedger } from '../../writes/ledger.ts';
import type { SupplementAmendment, SupplementRecord } from '../controllers/controller-objects.ts';
import { recoverySourceBinding } from '../controllers/recovery-hints.ts';
import { getAgentRun, rememberRun } from '../stored-runs.ts';
import { assertCanonicalSupplement } from './canonical-basis.ts';
import { amendmentSourceBinding, assertSupplementHistory } from './grant-chains.ts';
import {
  assertNoActiveDispatch,
  assertSettledDirectActions,
  controllerIndex,
  ownedProviders,
  providerTerminalBoundary,
  refusal,
} from './run-evidence.ts';
import { storeSupplement } from './store-supplement.ts';

/**
 * Moves a grant that has had no dispatch yet to the current source binding, without adding any
 * budget. unconsumedAdmission gathers the evidence and either throws a refusal or returns the
 * stored record with a summary. verifierSupplementAdmission turns that outcome into an answer that
 * can be shown, and readAgentRun attaches it to a run. amendUnconsumedSupplement gathers the
 * evidence again before it writes, so the values a caller sends back serve only as expectations to
 * compare.
 */
interface UnconsumedGrant {
  readonly record: SupplementRecord;
  readonly summary: Required<Omit<VerifierSupplementAdmission, 'code'>>;
}

/**
 * Anchored at both ends, so an error whose text merely contains such a code doesn't match.
 */
const REFUSAL = /^AGENT_VERIFIER_SUPPLEMENT_[A-Z_]+$/;
/**
 * Handed to hasOnly for the caller's amendment object; each of the three is later compared with a
 * freshly computed value.
 */
const MEMBERS = ['grantId', 'expectedSourceBinding', 'expectedRevision'];

function unconsumedAdmission(store: ProjectStore, run: AgentControllerRun): UnconsumedGrant {
  if (!unconsumedVerifierSupplementCandidate(run)) throw refusal('INELIGIBLE');
  const index = controllerIndex(store, run.requestId);
  const { providerHttpDispatches: consumed, dispatchBudgetRootRequestId } = index.controllerStorage ?? {};
  // A missing counter can't show that nothing was sent, so it is lack of evidence and not zero.
  if (!isCount(consumed) || dispatchBudgetRootRequestId) throw refusal('EVIDENCE_UNAVAILABLE');
  const { grant: record, history } = assertSupplementHistory(run, index, consumed);
  const { authorization: grant, dispatches } = record;
  // A basePhysicalHttp of 8 with one recorded dispatch and a count of 9 adds up for the history
  // check above, yet is refused here, since the grant has been used.
  if (history.length > 0 || dispatches.length > 0 || consumed !== grant.basePhysicalHttp)
    throw refusal('EXHAUSTED');
  assertNoActiveDispatch(store, run.threadKey, [run.requestId]);
  // A source binding that has moved on is just what an amendment deals with, so for a
  // settled-direct grant that one difference is let through; claim, tool results and document must
  // still match.
  const { snapshot } = assertCanonicalSupplement(store, grant, { root: run, allowStaleSource: true });
  assertSettledDirectActions(store, run);
  const authorizedAt = authorizationRow(store, record);
  // Each request needs a terminal boundary no later in the ledger than the authorization. With the
  // authorization at row 120, a boundary at 118 passes and one at 125 refuses the amendment.
  for (const request of ownedProviders(store, run)) {
    const boundary = providerTerminalBoundary(store, request);
    if (!boundary) throw refusal('EVIDENCE_UNAVAILABLE');
    // It may have been sent under this very leave.
    if (boundary.ledgerId > authorizedAt) throw refusal('UNSETTLED');
  }
  // The literal zeros follow from the checks above, which have already thrown for a recorded
  // dispatch or for a boundary after the authorization.
  return {
    record,
    summary: {
      eligible: true,
      grantId: grant.id,
      currentSourceBinding: recoverySourceBinding(),
      activeSourceBinding: amendmentSourceBinding(run, record)!,
      expectedRevision: snapshot.revision,
      basePhysicalHttp: grant.basePhysicalHttp,
      consumedPhysicalHttp: consumed,
      grantDispatchCount: 0,
      providerRecordsAfterAuthorization: 0,
      remainingDispatches: grant.additionalHttp,
    },
  };
}

/**
 * Finds the ledger row of this grant by comparing the whole stored authorization, not its id
 * alone. The search starts after the claim's row, since the grant was written later than the claim
 * it rests on.
 */
function authorizationRow(
  { image, payloadFiles }: ProjectStore,
  { authorization }: SupplementRecord,
): number {
  const rows = image.db
    .all<{ id: number; payload_json: string }>(
      "SELECT id, payload_json FROM ledger WHERE id > ? AND action = 'agent.verifier.supplement.authorize'",
      Number(authorization.claimLedgerId),
    )
    .filter((row) =>
      sameSupplement(objectOf(payloadFiles.read(row.payload_json)).authorization, authorization),
    );
  // No match leaves the grant unproven, and two would leave its place in the ledger open, so just
  // a single match gives a boundary to measure against.
  if (rows.length !== 1) throw refusal('EVIDENCE_UNAVAILABLE');
  return rows[0]!.id;
}

/** Nothing for a run without such leave. */
export function verifierSupplementAdmission(
  store: ProjectStore,
  run: AgentControllerRun,
): VerifierSupplementAdmission | undefined {
  if (!unconsumedVerifierSupplementCandidate(run)) return undefined;
  // Stands outside the try, so a failure here reaches the caller instead of becoming an ineligible
  // answer.
  const currentSourceBinding = recoverySourceBinding();
  try {
    return unconsumedAdmission(store, run).summary;
  } catch (error) {
    // Codes of the known form are passed on; other failures, such as one from the database, are
    // told under the general code, without their own text.
    const told = messageOf(error);
    const code = REFUSAL.test(told) ? told : 'AGENT_VERIFIER_SUPPLEMENT_EVIDENCE_UNAVAILABLE';
    return { eligible: false, grantId: run.verifierSupplement!.id, currentSourceBinding, code };
  }
}

/** A run as it is shown to whoever asks for it by itself. */
export function readAgentRun(store: ProjectStore, requestId: unknown): unknown {
  const run = getAgentRun(store, requestId);
  const { kind } = objectOf(run);
  // Other kinds of run, and runs without an admission, go back as they were read. Otherwise the
  // admission is put on a shallow copy and isn't stored with the run.
  const admission =
    kind === 'agent-controller' && verifierSupplementAdmission(store, run as AgentControllerRun);
  return admission ? { ...objectOf(run), verifierSupplementAdmission: admission } : run;
}

/**
 * Expects prior to be matched already against project, thread and sequence, as
 * authorizeAgentVerifierSupplement does before it calls this.
 */
export function amendUnconsumedSupplement(
  store: ProjectStore,
  prior: AgentControllerRun,
  { additionalHttp, model, amendment: asked }: { additionalHttp: number; model: string; amendment: unknown },
): { ok: true; run: AgentControllerRun } {
  // An amendment changes the binding only; further requests need a grant of their own.
  if (additionalHttp !== 0 || !hasOnly(asked, MEMBERS)) throw refusal('INVALID');
  const { record, summary } = unconsumedAdmission(store, prior);
  const { authorization: grant, amendments = [] } = record;
  if (asked.grantId !== grant.id || model !== grant.model) throw refusal('MODEL_MISMATCH');
  const { currentSourceBinding: sourceBinding, expectedRevision } = summary;
  // Source binding and canvas revision are compared one by one, so that the caller learns which of
  // them has moved since the admission was shown.
  if (asked.expectedSourceBinding !== sourceBinding) throw refusal('SOURCE_CHANGED');
  if (asked.expectedRevision !== expectedRevision) throw refusal('CANONICAL_CHANGED');
  const now = Date.now();
  // amendmentSourceBinding checks these members whenever the chain is read again:
  // previousSourceBinding must continue from the binding in force, and the counts must say that
  // nothing was spent.
  const amendment: SupplementAmendment = {
    grantId: grant.id,
    baseSequence: prior.sequence,
    sequence: prior.sequence + 2,
    previousSourceBinding: summary.activeSourceBinding,
    sourceBinding,
    expectedRevision,
    model: grant.model,
    additionalHttp: 0,
    consumedPhysicalHttp: summary.consumedPhysicalHttp,
    grantDispatchCount: 0,
    providerRecordsAfterAuthorization: 0,
  };
  const nothingAgain = { replayEdit: false, resetDispatchBudget: false };
  // The offset is the event's place after prior. From sequence 12 the two events get 13 and 14,
  // and the run itself moves to 14.
  const event = (offset: number, type: string, detail: object): AgentControllerEvent => ({
    sequence: prior.sequence + offset,
    at: now,
    type,
    stage: 'verifier',
    detail: { ...detail },
  });
  // verifierSupplement is left as it was, because chainOf requires it to equal the stored
  // authorization; the amendment lives in the stored record and in the events.
  const run: AgentControllerRun = {
    ...prior,
    status: 'running',
    sequence: amendment.sequence,
    events: [
      ...prior.events,
      event(1, 'verifier.pre-dispatch.reconciled', {
        code: 'AGENT_PROVIDER_NOT_DISPATCHED',
        grantId: grant.id,
        ...nothingAgain,
      }),
      event(2, 'user.verification.supplement.amended', {
        amendment,
        source: 'trusted-user-interface',
        ...nothingAgain,
      }),
    ],
  };
  savedWrite(store, () => {
    // Earlier amendments are kept, since the binding in force is found by following them from the
    // grant's first one.
    const verifierSupplement = { ...record, amendments: [...amendments, amendment] };
    storeSupplement(store, run, prior, { verifierSupplement }, now);
    appendLedger(
      store,
      requireSnapshot(store).revision,
      'agent.verifier.supplement.amend',
      '用户修订原核验未消耗授权',
      { requestId: run.requestId, grantId: grant.id, amendment },
    );
  });
  // Comes after the write, so a write that throws leaves the remembered run alone.
  rememberRun(store, run);
  return { ok: true, run };
}
