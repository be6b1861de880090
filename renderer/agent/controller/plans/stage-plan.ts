// A request that is worked on in stages: each holds work with its dependencies, and nothing of it is done twice. Every change
// answers a new plan; one that isn't possible changes nothing.
import type { ControllerPlan } from '../../../../config/contracts/agents/controller-runs.ts';
import { isNonBlank, isNonEmptyText, objectOf } from '../../../../config/contracts/json-values.ts';
import type { WorkflowStage } from '../../intent/staged-workflows.ts';

export type PlanWorkItemStatus = 'pending' | 'ready' | 'running' | 'completed' | 'failed' | 'blocked';
export type PlanStageStatus = PlanWorkItemStatus;
/**
 * A whole plan is never 'ready': planStatus answers 'pending' or 'running' in its place.
 */
export type PlanStatus = Exclude<PlanWorkItemStatus, 'ready'>;

export interface PlanWorkItem {
  readonly id: string;
  readonly stageId: string;
  readonly goal: string;
  /**
   * Ids of other work items, each of which must exist in the plan, as refreshStagePlan looks them
   * up without a check.
   */
  readonly dependencies: readonly string[];
  readonly status: PlanWorkItemStatus;
  readonly attempt: number;
  readonly requiresConfirmation: boolean;
  readonly providerKey?: string;
  readonly slots: number;
  readonly result?: unknown;
  readonly error?: PlanError;
}

export interface PlanStage extends WorkflowStage {
  readonly status: PlanStageStatus;
  /**
   * Ids of stages that stand earlier in the plan's list. One that stands later isn't found during
   * the refresh and keeps this stage waiting.
   */
  readonly dependencies: readonly string[];
  readonly attempt: number;
  readonly requiresConfirmation: boolean;
  readonly confirmed: boolean;
  /**
   * Must agree with the stageId of the items: the refresh goes by these ids, the changes below by
   * stageId.
   */
  readonly workItemIds: readonly string[];
  readonly executionPolicy: 'serial' | 'parallel-independent';
  readonly concurrencyLimit?: number;
}

export interface AgentStageExecutionPlan extends ControllerPlan {
  readonly schema: 'agent-stage-execution-plan.v1';
  readonly owner: 'planner';
  readonly workflowId: string;
  readonly workflowVersion: string;
  /**
   * Goes up by one with each change, so that a reset, revision or confirmation made on an outdated
   * view can be refused.
   */
  readonly revision: number;
  readonly status: PlanStatus;
  readonly stages: readonly PlanStage[];
  readonly workItems: readonly PlanWorkItem[];
  readonly activeWorkItemIds: readonly string[];
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface PlanError {
  readonly code: string;
  readonly message: string;
}

const MAX_GOAL = 1000;
/** These are kept, whatever else changes. */
const KEPT: readonly PlanWorkItemStatus[] = ['completed', 'running', 'failed'];

/**
 * Answers never, so it can stand as the last branch of an expression without widening its type.
 */
export const refuse = (code: string): never => {
  throw new Error(code);
};
/**
 * Text from outside is trimmed before it is cut to 1000 characters; the fallback is cut but not
 * trimmed.
 */
export const goalOf = (given: unknown, otherwise: string): string =>
  (isNonBlank(given) ? given.trim() : otherwise).slice(0, MAX_GOAL);

/** What each status follows from: the work itself. Within a stage one waits for the other, and the stage for neither. */
export function refreshStagePlan(plan: AgentStageExecutionPlan): AgentStageExecutionPlan {
  // Working copies, updated stage by stage, so that later stages see the statuses just worked out
  // and the given plan stays as it was.
  const items = new Map(plan.workItems.map((item) => [item.id, item]));
  const stages = new Map<string, PlanStage>();
  // A blocked stage without confirmation may just be waiting for the user, so what follows it
  // stays pending. Once confirmed, it can only be blocked by something that failed before it, and
  // that is passed on.
  const isStopped = (status: PlanWorkItemStatus | undefined, stage: PlanStage | undefined) =>
    status === 'failed' || (status === 'blocked' && stage?.confirmed === true);
  // Goes through the list once, in order; a stage's dependencies must already have their new
  // status when its turn comes.
  for (const stage of plan.stages) {
    const waitsFor = stage.dependencies.map((id) => stages.get(id));
    const isOpen = waitsFor.every((each) => each?.status === 'completed');
    const isBarred = waitsFor.some((each) => isStopped(each?.status, each));
    for (const id of stage.workItemIds) {
      const item = items.get(id)!;
      if (KEPT.includes(item.status)) continue;
      // Dependencies within the stage are left out, as all of a stage's items are started
      // together; counting them would keep the stage from ever being ready.
      const outside = item.dependencies
        .map((each) => items.get(each)!)
        .filter(({ stageId }) => stageId !== stage.id);
      const isItemBarred = outside.some((each) => isStopped(each.status, stages.get(each.stageId)));
      const isItemOpen = outside.every(({ status }) => status === 'completed');
      // A failure beforehand outweighs waiting, and waiting outweighs the missing confirmation.
      // With its predecessor completed, an unconfirmed stage is 'blocked' and a confirmed one
      // 'ready'; with it still running, both are 'pending'.
      const status =
        isBarred || isItemBarred
          ? 'blocked'
          : !isOpen || !isItemOpen
            ? 'pending'
            : stage.confirmed
              ? 'ready'
              : 'blocked';
      items.set(id, { ...item, status });
    }
    const own = stage.workItemIds.map((id) => items.get(id)!.status);
    // The order decides for mixed stages: running and failed items make a running stage, completed
    // and failed ones a failed stage.
    const first = (['running', 'failed', 'ready', 'blocked'] as const).find((status) => own.includes(status));
    // A stage without items counts as completed and so holds up nothing. Completed beside pending
    // items gives 'pending'.
    const status = own.every((each) => each === 'completed') ? 'completed' : (first ?? 'pending');
    stages.set(stage.id, { ...stage, status });
  }
  const all = [...stages.values()];
  const workItems = plan.workItems.map(({ id }) => items.get(id)!);
  const running = all.filter(({ status }) => status === 'running');
  // The former active stage is taken out first; otherwise it would survive when no stage, or more
  // than one, is running.
  const { activeStageId: _, ...rest } = plan;
  return {
    ...rest,
    stages: all,
    workItems,
    activeWorkItemIds: workItems.filter(({ status }) => status === 'running').map(({ id }) => id),
    ...(running.length === 1 && { activeStageId: running[0]!.id }),
    status: planStatus(workItems),
  };
}

/**
 * Ready work counts as 'running' once anything was attempted: with the first stage completed at
 * attempt 1 and the second ready, the plan is under way. With all attempts at 0 it is 'pending',
 * as is a plan without items.
 */
function planStatus(items: readonly PlanWorkItem[]): AgentStageExecutionPlan['status'] {
  const has = (status: PlanWorkItemStatus) => items.some((item) => item.status === status);
  if (items.length > 0 && items.every(({ status }) => status === 'completed')) return 'completed';
  if (has('running')) return 'running';
  if (has('ready')) return items.some(({ attempt }) => attempt > 0) ? 'running' : 'pending';
  return has('failed') ? 'failed' : has('blocked') ? 'blocked' : 'pending';
}

type Change<Item> = (item: Item) => Item;
const same = <Item>(item: Item) => item;

/**
 * The way every change here takes: the revision goes up and all statuses are worked out anew. A
 * status set on a stage would be overwritten, so changes set it on the items.
 */
function changed(
  plan: AgentStageExecutionPlan,
  now: number,
  changeItem: Change<PlanWorkItem>,
  changeStage: Change<PlanStage> = same,
): AgentStageExecutionPlan {
  return refreshStagePlan({
    ...plan,
    revision: plan.revision + 1,
    updatedAt: now,
    stages: plan.stages.map(changeStage),
    workItems: plan.workItems.map(changeItem),
  });
}

/**
 * An unknown stage is refused with the same code as one in the wrong status.
 */
const stageOf = (
  plan: AgentStageExecutionPlan,
  id: string,
  status: PlanWorkItemStatus,
  code: string,
): PlanStage => {
  const stage = plan.stages.find((each) => each.id === id);
  return stage?.status === status ? stage : refuse(code);
};
const ofStage =
  (stageId: string, change: Change<PlanWorkItem>): Change<PlanWorkItem> =>
  (item) =>
    item.stageId === stageId ? change(item) : item;
const requireRevision = (plan: AgentStageExecutionPlan, expected: number) =>
  plan.revision === expected || refuse('STAGE_PLAN_REVISION_CONFLICT');
/**
 * 'pending' merely lets the refresh decide again, since it isn't among the kept statuses. The
 * attempt stays, so the next start counts on from it.
 */
const again = ({ error: _, ...item }: PlanWorkItem): PlanWorkItem => ({ ...item, status: 'pending' });

export function startPlanStage(plan: AgentStageExecutionPlan, stageId: string, now = Date.now()) {
  stageOf(plan, stageId, 'ready', 'STAGE_NOT_READY');
  // One ready item is enough to make a stage 'ready', even beside a pending one, so each item is
  // looked at before all are set running.
  const isReady = plan.workItems.every((item) => item.stageId !== stageId || item.status === 'ready');
  if (!isReady) refuse('STAGE_WORK_ITEM_NOT_READY');
  // An error left from an earlier attempt goes. Item and stage count their attempts alike, and
  // loopScopeOf reads the stage's.
  const begin = ({ error: _, ...item }: PlanWorkItem): PlanWorkItem => ({
    ...item,
    status: 'running',
    attempt: item.attempt + 1,
  });
  return changed(plan, now, ofStage(stageId, begin), (stage) =>
    stage.id === stageId ? { ...stage, attempt: stage.attempt + 1 } : stage,
  );
}

export function completePlanStage(
  plan: AgentStageExecutionPlan,
  stageId: string,
  result: unknown,
  now = Date.now(),
) {
  stageOf(plan, stageId, 'running', 'STAGE_NOT_RUNNING');
  // A stage is also 'running' with a failed item beside a running one; completing it would
  // overwrite that failure.
  const isRunning = plan.workItems.every((item) => item.stageId !== stageId || item.status === 'running');
  if (!isRunning) refuse('STAGE_WORK_ITEM_NOT_RUNNING');
  // Each item of the stage gets the same result.
  return changed(
    plan,
    now,
    ofStage(stageId, ({ error: _, ...item }) => ({ ...item, status: 'completed', result })),
  );
}

export function failPlanStage(
  plan: AgentStageExecutionPlan,
  stageId: string,
  error: PlanError,
  now = Date.now(),
) {
  stageOf(plan, stageId, 'running', 'STAGE_NOT_RUNNING');
  // Items that aren't running keep their status and result.
  return changed(
    plan,
    now,
    ofStage(stageId, (item) => (item.status === 'running' ? { ...item, status: 'failed', error } : item)),
  );
}

export function resetFailedPlanStage(
  plan: AgentStageExecutionPlan,
  stageId: string,
  expectedRevision: number,
  now = Date.now(),
) {
  requireRevision(plan, expectedRevision);
  stageOf(plan, stageId, 'failed', 'STAGE_NOT_FAILED');
  // Completed items aren't done again. The stage keeps its confirmation, so it can become ready
  // without asking the user once more.
  return changed(
    plan,
    now,
    ofStage(stageId, (item) => (item.status === 'failed' ? again(item) : item)),
  );
}

/** The stage that waits for the user's word, once all before it is done. */
function awaiting(plan: AgentStageExecutionPlan, stageId: string, expectedRevision: number): PlanStage {
  requireRevision(plan, expectedRevision);
  const stage = stageOf(plan, stageId, 'blocked', 'STAGE_NOT_AWAITING_CONFIRMATION');
  // A confirmed stage that is blocked waits for failed work, not for the user.
  if (stage.confirmed) refuse('STAGE_NOT_AWAITING_CONFIRMATION');
  // Being blocked isn't enough: an unconfirmed stage behind a failed one is blocked too, and
  // confirming it then would be too early.
  const isOpen = stage.dependencies.every(
    (id) => plan.stages.find((each) => each.id === id)?.status === 'completed',
  );
  return isOpen ? stage : refuse('STAGE_DEPENDENCY_INCOMPLETE');
}

export function reviseAwaitingStageGoal(
  plan: AgentStageExecutionPlan,
  stageId: string,
  expectedRevision: number,
  text: string,
  now = Date.now(),
) {
  // Comes before the look at the text, so an outdated caller hears of the conflict even if the
  // text is blank.
  requireRevision(plan, expectedRevision);
  if (!isNonBlank(text)) refuse('STAGE_PLAN_REVISION_EMPTY');
  awaiting(plan, stageId, expectedRevision);
  const goal = goalOf(text, '');
  // Stage and items get the same goal. The stage stays unconfirmed, and confirming it now takes
  // the new revision.
  return changed(
    plan,
    now,
    ofStage(stageId, (item) => ({ ...item, goal })),
    (stage) => (stage.id === stageId ? { ...stage, goal } : stage),
  );
}

export function confirmPlanStage(
  plan: AgentStageExecutionPlan,
  stageId: string,
  expectedRevision: number,
  now = Date.now(),
) {
  awaiting(plan, stageId, expectedRevision);
  // No item is touched here: the refresh turns the blocked ones 'ready' because the stage is now
  // confirmed.
  return changed(plan, now, same, (stage) => (stage.id === stageId ? { ...stage, confirmed: true } : stage));
}

/**
 * The same conditions as in awaiting, but it answers the first such stage in plan order instead of
 * throwing.
 */
export const awaitsConfirmation = (plan: AgentStageExecutionPlan): PlanStage | undefined =>
  plan.stages.find(
    ({ confirmed, status, dependencies }) =>
      !confirmed &&
      status === 'blocked' &&
      dependencies.every((id) => plan.stages.find((each) => each.id === id)?.status === 'completed'),
  );

/**
 * Goes by a filled workflowId alone; the schema isn't looked at.
 */
export const isStagePlan = (plan: ControllerPlan | undefined): plan is AgentStageExecutionPlan =>
  isNonEmptyText(objectOf(plan).workflowId);

/** What is asked for too often is counted within a stage, and anew when that is done again. */
export function loopScopeOf(plan: ControllerPlan | undefined): string | undefined {
  // There is no scope while several stages run at once, as the refresh names an active stage only
  // when exactly one does. The second start of a stage 'post' gives an ending of
  // ':post:attempt-2'.
  if (!isStagePlan(plan) || !plan.activeStageId) return;
  const { attempt } = plan.stages.find(({ id }) => id === plan.activeStageId)!;
  return `${plan.workflowId}:${plan.activeStageId}:attempt-${attempt}`;
}
