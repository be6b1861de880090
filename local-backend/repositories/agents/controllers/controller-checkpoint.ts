// Each step of an agent's run, written before the next one is made. What is written goes on from what stands there: one event
// more, nothing changed, nothing lowered that was counted.
import {
  type AgentControllerRun,
  CONTINUATION,
  type ControllerPlan,
  lastEvent,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  canRecoverCommittedDrawingReadback,
  settledDirectVerifierRetryReason,
} from '../../../../config/contracts/agents/drawing-readback.ts';
import { assertControllerSteering } from '../../../../config/contracts/agents/steering.ts';
import { assertSupplementCheckpoint } from '../../../../config/contracts/agents/verifier-supplement.ts';
import { RUN_ID } from '../../../../config/contracts/identifiers.ts';
import {
  clone,
  isCount,
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isSameText,
  isText,
  isWholeNumber,
  type JsonObject,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { readSnapshot } from '../../canvases/snapshots.ts';
import { savedWrite } from '../../database/saved-write.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { requireNotDeleted } from '../agent-conversations.ts';
import { dispatchBudgetPolicy } from '../dispatch-policy.ts';
import { noteOwnRun } from '../own-work.ts';
import { rememberRun, storedRun } from '../stored-runs.ts';
import { assertCanonicalSupplement } from '../supplements/canonical-basis.ts';
import {
  assertHistoryPrefix,
  expandControllerDelta,
  expandProviderContinuation,
} from './checkpoint-forms.ts';
import { storedRecord } from './controller-objects.ts';
import { storeController } from './controller-storage.ts';

export interface AgentControllerCheckpoint {
  /** Whole, or in one of the short forms. */
  run: unknown;
  /**
   * Sequence of the step the writer last knew of, 0 for a run not yet written.
   */
  expectedSequence: unknown;
  fromPhone?: boolean;
}

/**
 * A conflict brings the stored run along, or null where there is none, so the writer can see where
 * the run really stands.
 */
export type CheckpointAnswer =
  | { ok: true; projectId: string; sequence: number; canvasRevision: number }
  | { ok: false; error: 'agent_sequence_conflict'; current: AgentControllerRun | null };

/**
 * Compared with `!==` between steps, so a member that was absent at first may not appear later
 * either.
 */
const IDENTITY = ['projectId', 'threadKey', 'canvasId', 'provider', 'userText'] as const;

const invalid = () => new Error('agent_controller_checkpoint_invalid');

/**
 * Expands what was sent to a whole run, holds it against the stored one, and writes only when
 * every check has passed. Only a stale sequence is answered as a value; other refusals throw, and
 * both leave the stored run as it was.
 */
export function checkpointAgentController(
  store: ProjectStore,
  { run: given, expectedSequence, fromPhone }: AgentControllerCheckpoint,
): CheckpointAnswer {
  const { projectId, image } = store;
  // Only reported back. A checkpoint is ordered by the run's own sequence, not by the revision of
  // the canvas.
  const canvasRevision = readSnapshot(store)?.revision ?? 0;
  const sent = objectOf(clone(given ?? null));
  const { checkpointFormat, state } = sent;
  // A whole run names itself at the top, a short form within its `state`.
  const identity = checkpointFormat === undefined ? sent : objectOf(state);
  requireNotDeleted(store, identity.threadKey);
  const { kind, requestId, sequence } = identity;
  // Checked before the id is used to look anything up, and for all forms alike.
  const isOwn =
    kind === 'agent-controller' &&
    isText(requestId) &&
    RUN_ID.test(requestId) &&
    identity.projectId === projectId;
  if (!isOwn) throw invalid();

  const prior = storedRun(store, requestId) as AgentControllerRun | undefined;
  let run: AgentControllerRun;
  let continuation: string | undefined;
  // A continuation skips the sequence comparison below, which would fail: its first step carries a
  // number above 1. Its own expansion demands an expected sequence of 0.
  if (checkpointFormat === CONTINUATION) {
    ({ run, continuation } = continued(store, sent, prior, expectedSequence));
  } else {
    const before = prior?.sequence ?? 0;
    // Both numbers must fit: with step 2 stored, only an expected 2 together with sequence 3
    // passes. Sending step 2 again is therefore a conflict and not a second write.
    if (expectedSequence !== before || sequence !== before + 1) {
      return { ok: false, error: 'agent_sequence_conflict', current: prior ?? null };
    }
    run = expandControllerDelta(sent, prior);
  }
  // Taken from the stored row, because the expanded run may not carry `controllerStorage`. What
  // was granted is thus never read from the writer's message.
  const supplement = storedRecord(image.db, requestId)?.controllerStorage?.verifierSupplement;
  // First of the checks, since the later ones rely on a list of events that is present, numbered
  // and not empty.
  requireSoundRun(store, run);
  requireSameBasis(run, prior);
  assertHistoryPrefix(run, prior);
  assertControllerSteering(run);
  assertSupplementCheckpoint(prior, run, supplement?.authorization);
  // A supplement was found in the row of this id, so there is a prior run to serve as root.
  if (supplement && run.status === 'completed')
    assertCanonicalSupplement(store, supplement.authorization, { root: prior! });
  requireOpen(prior, run);
  // The mark of the continuation, the run and the note on it belong to one saved write, so a
  // continuation is not marked as taken without its run.
  savedWrite(store, () => {
    if (continuation) image.db.run('INSERT INTO meta (key, value) VALUES (?, ?)', continuation, requestId);
    storeController(image.db, run, prior, Date.now());
    noteOwnRun(store, run, fromPhone);
  });
  // After the write, so that a failed one does not leave a run in memory that was never stored.
  rememberRun(store, run);
  return { ok: true, projectId, sequence: run.sequence, canvasRevision };
}

/** Once for each step at which a run stopped, and each provider that takes over. */
function continued(
  store: ProjectStore,
  sent: JsonObject,
  prior: AgentControllerRun | undefined,
  expectedSequence: unknown,
) {
  const { continuedFrom, provider } = objectOf(sent.state);
  const exists = () => new Error('agent_controller_continuation_exists');
  // An id already in use is an error here, not a sequence conflict: a continuation can only be a
  // first step.
  if (prior) throw exists();
  const sourceId = objectOf(continuedFrom).requestId;
  // A blank or unknown source id leaves this undefined, and the expansion then refuses it.
  const source = isNonBlank(sourceId) ? storedRun(store, sourceId) : undefined;
  const run = expandProviderContinuation(sent, source as AgentControllerRun | undefined, expectedSequence);
  // The short form has no thread key, so the earlier check had nothing to go by. The key is known
  // only now, inherited from the source.
  requireNotDeleted(store, run.threadKey);
  // The new run's id is not part of the key. Source `run` at step 2 taken over by `other` gives
  // `["run","other",2]`, so a second run with another id meets the same key and is refused.
  const from = JSON.stringify([sourceId, provider, run.continuedFrom?.sequence]);
  const continuation = `controller_continuation:${from}`;
  if (store.image.db.get('SELECT 1 FROM meta WHERE key = ?', continuation)) throw exists();
  return { run, continuation };
}

function requireSoundRun(
  { projectId }: ProjectStore,
  { kind, requestId, threadKey, sequence, events, ...run }: AgentControllerRun,
): void {
  const isSound =
    kind === 'agent-controller' &&
    isNonBlank(requestId) &&
    run.projectId === projectId &&
    isNonEmptyText(threadKey) &&
    isWholeNumber(sequence) &&
    sequence >= 1 &&
    Array.isArray(events);
  if (!isSound) throw invalid();
  // Event n carries number n, without gaps: a run at sequence 3 holds exactly the events 1, 2 and
  // 3. Together with the check on the sequence this allows one new event per step.
  const isNumbered =
    events.length === sequence &&
    events.map(objectOf).every((event, index) => {
      return event.sequence === index + 1 && isFiniteNumber(event.at) && isText(event.type);
    });
  if (!isNumbered) throw new Error('agent_controller_event_sequence_invalid');
}

/** Whose the run is, and what it may spend, is settled with its first step. */
function requireSameBasis(run: AgentControllerRun, prior: AgentControllerRun | undefined): void {
  if (prior && (prior.kind !== run.kind || IDENTITY.some((name) => prior[name] !== run[name]))) {
    throw new Error('agent_controller_identity_mismatch');
  }
  // Reading the policy also refuses a malformed one, before it is compared with the stored one.
  const policy = dispatchBudgetPolicy(run.dispatchBudgetPolicy);
  // Under a budget the origin of the run is fixed too, since its requests are counted against a
  // root.
  if (prior && policy && !isSameText(prior.continuedFrom, run.continuedFrom)) {
    throw new Error('AGENT_DISPATCH_ROOT_MISMATCH');
  }
  // Holds for an absent policy as well: a run that began without a budget cannot be given one
  // later.
  if (prior && !isSameText(prior.dispatchBudgetPolicy, policy)) {
    throw new Error('AGENT_DISPATCH_BUDGET_IMMUTABLE');
  }
  if (!keepsRoleBudgets(run, prior)) throw new Error('AGENT_ROLE_BUDGET_IMMUTABLE');
}

/**
 * Limits may be lowered but neither raised nor removed, and counts may only grow. With a stored
 * `maxSteps` of 3 for a role, 2 passes while 4 or no limit at all fails. A role without a valid
 * stored limit may still receive one.
 */
function keepsRoleBudgets(run: AgentControllerRun, prior: AgentControllerRun | undefined): boolean {
  const limits = run.configuration?.rolePolicies;
  const counts = run.roleStepCounts ?? {};
  const before = prior?.roleStepCounts ?? {};
  const isLimited = Object.entries(prior?.configuration?.rolePolicies ?? {}).every(([role, policy]) => {
    const most = policy?.maxSteps;
    const next = limits?.[role]?.maxSteps;
    return !Number.isSafeInteger(most) || (Number.isSafeInteger(next) && Number(next) <= Number(most));
  });
  const turns = run.providerTurnCount;
  // The counts are compared from both sides. The first pass checks each role sent; the second
  // catches a role left out: 2 steps stored against none sent fails, as 2 is more than 0.
  return (
    isLimited &&
    Object.entries(counts).every(([role, count]) => isCount(count) && count >= (before[role] ?? 0)) &&
    Object.entries(before).every(([role, count]) => count <= (counts[role] ?? 0)) &&
    (turns === undefined || (isCount(turns) && turns >= (prior?.providerTurnCount ?? 0)))
  );
}

/**
 * Completed and cancelled runs take no further step. A failed one takes a step only if that sets
 * it running and its last event names a permitted retry.
 */
function requireOpen(prior: AgentControllerRun | undefined, run: AgentControllerRun): void {
  const isFinal = prior?.status === 'completed' || prior?.status === 'cancelled';
  const isIllegalRetry =
    prior?.status === 'failed' && !(run.status === 'running' && isLegalRetry(prior, run));
  if (isFinal || isIllegalRetry) throw new Error('agent_controller_terminal_immutable');
}

/** What a run that failed may do once more. */
function isLegalRetry(prior: AgentControllerRun, run: AgentControllerRun): boolean {
  // There is always a last event here, as requireSoundRun has already demanded at least one.
  const { type, detail } = lastEvent(run.events)!;
  if (type === 'plan.stage.retry.requested') return isStageRetry(prior.plan, run.plan, detail?.stageId);
  // The event must state, member for member, that no edit is replayed and no budget is reset.
  const nothingAgain = { replayEdit: false, resetDispatchBudget: false };
  if (type === 'drawing.readback.recovery.requested') {
    return (
      canRecoverCommittedDrawingReadback(prior) &&
      isSameText(detail, nothingAgain) &&
      run.stage === 'executor' &&
      hasDoneNothing(prior, run)
    );
  }
  if (type !== 'verifier.retry.requested' || run.stage !== 'verifier') return false;
  // A run whose plan is finished is verified again under that plan. Without this, the stricter
  // rules for a direct run below apply.
  const isPlanned =
    prior.stage === 'verifier' && prior.plan?.status === 'completed' && !prior.plan.activeStageId;
  if (isPlanned) return run.plan?.status === 'completed';
  // The reason is worked out from the stored run, and the event must give the same one; the writer
  // cannot choose it.
  const reason = settledDirectVerifierRetryReason(prior);
  const isMeant = reason !== undefined && isSameText(detail, { ...nothingAgain, reason });
  return isMeant && !run.plan && hasDoneNothing(prior, run);
}

/**
 * The stage to repeat is the one that failed, or else the active one that was still running. It
 * must come back as `ready` under the same id with its attempt unchanged: attempt 1 stays 1,
 * because asking for a retry does not yet count as one.
 */
function isStageRetry(
  prior: ControllerPlan | undefined,
  plan: ControllerPlan | undefined,
  stageId: unknown,
): boolean {
  const stages = prior?.stages ?? [];
  const failed =
    stages.find(({ status }) => status === 'failed') ??
    stages.find(({ id, status }) => id === prior?.activeStageId && status === 'running');
  const next = plan?.stages?.find(({ id }) => id === failed?.id);
  return failed?.id === stageId && next?.status === 'ready' && (next.attempt ?? 0) === (failed?.attempt ?? 0);
}

/**
 * Comparing the number of tool results is enough, since assertHistoryPrefix has already shown that
 * the earlier ones are unchanged.
 */
const hasDoneNothing = (prior: AgentControllerRun, run: AgentControllerRun): boolean =>
  prior.provider === run.provider &&
  isSameText(prior.route, run.route) &&
  (prior.toolResults ?? []).length === (run.toolResults ?? []).length &&
  prior.providerTurnCount === run.providerTurnCount;
