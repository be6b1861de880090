// Which way a generation may go from where it stands, and what must stay findable of the run that serves it.
import { isNonBlank, isNonEmptyText, type JsonObject } from '../../../config/contracts/json-values.ts';

const UNSETTLED = ['running', 'loading', 'recoverable_error', 'status_unknown'];

const NEXT_STATUSES: ReadonlyMap<unknown, readonly unknown[]> = new Map([
  ['queued', [...UNSETTLED, 'queue_paused', 'failed', 'cancelled']],
  ['running', [...UNSETTLED, 'queue_paused', 'cancelling', 'completed', 'failed', 'cancelled']],
  ['loading', [...UNSETTLED, 'queue_paused', 'completed', 'failed', 'cancelled']],
  ['queue_paused', [...UNSETTLED, 'queue_paused', 'failed', 'cancelled']],
  ['recoverable_error', [...UNSETTLED, 'completed', 'failed', 'cancelled']],
  ['status_unknown', [...UNSETTLED, 'completed', 'failed', 'cancelled']],
  ['cancelling', ['cancelling', 'status_unknown', 'cancelled', 'failed']],
  ['failed', ['queued']],
  ['completed', ['queued']],
  ['cancelled', ['queued']],
]);

/** Where the run that serves a task can be found again. */
const LOCATORS = ['queueId', 'providerTaskId', 'cloudTaskId', 'comfyRunId', 'comfySubmissionRunId'] as const;

const RECOVERY_STAGES: ReadonlyMap<unknown, string> = new Map([
  ['status_unknown', 'status_unknown'],
  ['recoverable_error', 'recoverable_error'],
  ['loading', 'loading'],
  ['queue_paused', 'queue_paused'],
  ['completed', 'materialized'],
]);

/** The task after the move. Throws when it may not move there, or would lose its run by it. */
export function movedTask(stored: JsonObject, status: unknown, state: JsonObject): JsonObject {
  if (stored.lifecycle !== 'independent' || !NEXT_STATUSES.get(stored.status)?.includes(status)) {
    throw new Error('generation_transition_invalid');
  }
  const next = { ...stored, ...state };
  if (status === 'status_unknown' && !isNonBlank(LOCATORS.map((name) => next[name]).find(Boolean))) {
    throw new Error('generation_unknown_locator_required');
  }
  if (LOCATORS.some((name) => isNonEmptyText(stored[name]) && next[name] !== stored[name])) {
    throw new Error('generation_locator_rewrite_forbidden');
  }
  const recoveryStage = RECOVERY_STAGES.get(status) ?? next.recoveryStage;
  return { ...next, status, recoveryStage };
}
