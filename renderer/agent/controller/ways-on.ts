// Whether a request that has stopped can go on, and how: one answer for the start of a window, for what the conversation offers
// below it, and for the press on that.
import { type AgentControllerRun, LIVE_STATUSES } from '../../../config/contracts/agents/controller-runs.ts';
import {
  canRecoverCommittedDrawingReadback,
  canRetrySettledDirectVerifier,
} from '../../../config/contracts/agents/drawing-readback.ts';
import {
  unconsumedVerifierSupplementCandidate,
  verificationRecoveryCandidate,
  verificationSupplementCandidate,
} from '../../../config/contracts/agents/verifier-supplement.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';

export type WayOn =
  /** It was left at work, or asks something: it goes on by itself where it was begun. */
  | 'at-once'
  /** A goal between two rounds. */
  | 'goal'
  /** Nobody knows how its last step ended: that is looked up first. */
  | 'outcome'
  /** Only the check is made again. */
  | 'check'
  /** Likewise, and the user gives leave for it: leave that was never used, within the budget, or beyond it. */
  | 'unused-leave'
  | 'leave'
  | 'more-leave'
  /** What was drawn is read back first. */
  | 'drawing'
  /** A part of the plan that failed. */
  | 'stage';

export interface RunRecovery {
  readonly retryableFailedStageId?: string;
  readonly outcomeUnknownStageId?: string;
  readonly recoveryAvailable: boolean;
}

const LEAVES: readonly (WayOn | undefined)[] = ['unused-leave', 'leave', 'more-leave'];

/** Only the user's own hand in the application gives it. */
export const needsLeave = (way: WayOn): boolean => LEAVES.includes(way);

export const isEnded = ({ status }: AgentControllerRun) =>
  status === 'completed' || status === 'cancelled' || status === 'failed';

export const STOPPING = 'run.stopping';

/** Its user has stopped it, and nothing was begun for it since. Its window may have closed before it could end. */
export function wasStopped({ events }: AgentControllerRun): boolean {
  const lastOf = (type: string) => events.findLastIndex((event) => event.type === type);
  return lastOf(STOPPING) > lastOf('provider.context.prepared');
}

const TAKEN_UP: readonly string[] = [
  'run.interrupted',
  'provider.outcome-reconciled',
  'verifier.outcome-reconciled',
  'verifier.retry.requested',
];

/** It had stopped, and somebody has had it go on: its words may have come along with a project, and he may not have written them. */
export const wasTakenUp = ({ events }: Pick<AgentControllerRun, 'events'>): boolean =>
  events.some(({ type }) => TAKEN_UP.includes(type));

export const isPausedGoal = ({ status, pending }: AgentControllerRun): boolean =>
  status === 'waiting-question' && pending?.kind === 'goal-paused';

/** Nothing for one that has come to its end. */
export function wayOn(run: AgentControllerRun | undefined): WayOn | undefined {
  if (!run) return undefined;
  const { status, verifierSupplement, verifierSupplementAdmission: unused } = run;
  if (isPausedGoal(run)) return 'goal';
  if (LIVE_STATUSES.includes(status)) return 'at-once';
  if (unconsumedVerifierSupplementCandidate(run)) return unused?.eligible ? 'unused-leave' : undefined;
  if (verificationRecoveryCandidate(run)) return 'leave';
  if (verificationSupplementCandidate(run)) return 'more-leave';
  if (canRetrySettledDirectVerifier(run)) return 'check';
  if (canRecoverCommittedDrawingReadback(run)) return 'drawing';
  const { retryableFailedStageId: failedStage } = failedPartOf(run);
  if (failedStage) return failedStage === 'verifier' ? 'check' : 'stage';
  return status === 'outcome-unknown' && !verifierSupplement ? 'outcome' : undefined;
}

/** That was at work when its request failed, and never heard of it. */
export const unsettledStage = (plan: AgentControllerRun['plan']): string | undefined =>
  plan?.stages?.find(({ id, status }) => id === plan.activeStageId && status === 'running')?.id;

function failedPartOf({
  status,
  stage,
  plan,
}: AgentControllerRun): Pick<RunRecovery, 'retryableFailedStageId'> {
  if (status !== 'failed') return {};
  const failed = plan?.stages?.find((each) => each.status === 'failed')?.id ?? unsettledStage(plan);
  const isUnchecked = stage === 'verifier' && plan?.status === 'completed';
  const id = failed ?? (isUnchecked ? 'verifier' : undefined);
  return id === undefined ? {} : { retryableFailedStageId: id };
}

const READ_AGAIN: readonly unknown[] = ['drawing', 'drawing-verifier', 'verifier', 'verifier-supplement'];

/** Judged by what a list of runs tells of each, without reading them whole. */
export function isRestorableControllerRun(summary: JsonObject, threadKey: string): boolean {
  const { kind, requestId, status, stage, plan, readbackRecovery } = summary;
  const isOwn = kind === 'agent-controller' && summary.threadKey === threadKey;
  // Those look after a model that is being fitted in, and are nobody's conversation.
  if (!isOwn || summary.modelAdaptationIdentity || textOf(requestId).startsWith('adapt_')) return false;
  if (LIVE_STATUSES.includes(textOf(status)) || status === 'outcome-unknown') return true;
  if (status !== 'failed') return false;
  if (READ_AGAIN.includes(readbackRecovery)) return true;
  if (!isObject(plan)) return false;
  const isUnchecked = stage === 'verifier' && plan.status === 'completed';
  return (
    isUnchecked ||
    Boolean(plan.activeStageId) ||
    listOf(plan.stages).some((each) => objectOf(each).status === 'failed')
  );
}
