// What a planner has written becomes a plan, with the stages that its workflow has and no others. What can't be made is refused
// as a whole.
import {
  isNonBlank,
  isObject,
  isPositiveWhole,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { StagedWorkflow } from '../../intent/staged-workflows.ts';
import {
  type AgentStageExecutionPlan,
  goalOf,
  type PlanStage,
  type PlanWorkItem,
  refreshStagePlan,
  refuse,
} from './stage-plan.ts';

/**
 * For the stage ids of the workflow itself, which are held to small letters, digits, "_" and "-".
 */
const ID = /^[a-z0-9][a-z0-9_-]{0,63}$/;
/** In whatever language somebody names his scenes; a colon stands between the parts of a whole id. */
const ITEM_ID = /^[\p{L}\p{N}][\p{L}\p{M}\p{N}_.-]{0,63}$/u;
/**
 * A longer provider key is cut to this length, not refused.
 */
const MAX_KEY = 160;
const MAX_COUNT = 16;
/**
 * One range for slots and concurrency: 1 and 16 pass, 0 and 17 don't.
 */
const isNumber = (value: unknown): value is number => isPositiveWhole(value) && value <= MAX_COUNT;

/** What is allowed where a plan was refused. */
export const PLAN_FORMS: Readonly<Record<string, string>> = {
  STAGE_PLAN_JSON_REQUIRED: 'The reply has to be the JSON object and nothing else.',
  STAGE_PLAN_WORK_ITEM_ID_INVALID:
    'The id of a work item is a text of 1 to 64 letters, digits, "_", "-" and ".", and begins with a letter or a digit.',
  STAGE_PLAN_WORK_ITEM_ID_DUPLICATE: 'Each work item of a stage needs an id of its own.',
  STAGE_PLAN_WORK_ITEM_SLOTS_INVALID: `"slots" is a whole number from 1 to ${MAX_COUNT}, or left out.`,
  STAGE_PLAN_CONCURRENCY_INVALID: `"concurrencyLimit" is a whole number from 1 to ${MAX_COUNT}, or left out.`,
  STAGE_PLAN_DEPENDENCY_INVALID: '"dependencies" is a list of ids of work items.',
  STAGE_PLAN_DEPENDENCY_UNKNOWN: 'A work item may only wait for others that the plan has.',
  STAGE_PLAN_DEPENDENCY_CYCLE: 'No work item may wait for itself, or for a later stage.',
};

/**
 * `given` is the item as the planner wrote it, still unchecked; `id` is already the whole id, such
 * as "film:script:a".
 */
interface AuthoredItem {
  readonly given: JsonObject;
  readonly id: string;
}

/**
 * Goes over the stages twice. The first round gives every item its id, the second builds the
 * items, because a dependency may name an item of any stage. Without `authored`, each stage gets
 * its goal from the workflow and one item.
 */
export function createStageExecutionPlan(
  workflow: StagedWorkflow,
  authored?: unknown,
  now: number = Date.now(),
): AgentStageExecutionPlan {
  // Looked up only by the ids of the workflow, so an invented stage is never reached. If a stage
  // is written twice, the later one counts.
  const own = new Map(
    listOf(objectOf(authored).stages)
      .filter((stage): stage is JsonObject => isObject(stage) && isText(stage.id))
      .map((stage) => [stage.id, stage]),
  );
  const itemsOf = new Map<string, AuthoredItem[]>();
  // From a short name to all whole ids it may mean, since two stages can each have an item "a".
  const named = new Map<string, string[]>();
  const stageIds = workflow.stages.map(({ id }) => id);
  if (new Set(stageIds).size < stageIds.length) refuse('STAGE_PLAN_ID_DUPLICATE');
  for (const stageId of stageIds) {
    if (!ID.test(stageId)) refuse('STAGE_PLAN_ID_INVALID');
    const given = listOf(own.get(stageId)?.workItems).filter(isObject);
    // A stage without usable items still needs something to do, so one empty item stands in and
    // takes the goal of the stage.
    const items = (given.length > 0 ? given : [{}]).map((item, index): AuthoredItem => {
      const id = item.id ?? `work-${index + 1}`;
      if (!isText(id) || !ITEM_ID.test(id)) return refuse('STAGE_PLAN_WORK_ITEM_ID_INVALID');
      const full = `${workflow.id}:${stageId}:${id}`;
      // Only ids that the planner wrote can be found from other stages, as "a" or as "script.a".
      // Made ones like "work-1" would turn up in nearly every stage.
      for (const key of item.id == null ? [] : [id, `${stageId}.${id}`]) {
        named.set(key, [...(named.get(key) ?? []), full]);
      }
      return { given: item, id: full };
    });
    // This also catches a written id that meets a made one: with "work-2" first and an item
    // without an id second, both end as "work-2".
    if (new Set(items.map(({ id }) => id)).size < items.length) refuse('STAGE_PLAN_WORK_ITEM_ID_DUPLICATE');
    itemsOf.set(stageId, items);
  }

  function resolved(entry: unknown, stageId: string): string {
    if (!isText(entry)) return refuse('STAGE_PLAN_DEPENDENCY_INVALID');
    const parts = entry.split(':');
    if (parts.length > 1) {
      // "shots:two" becomes "film:shots:two". Anything else with a colon is taken as a whole id
      // and has to exist as it stands.
      return parts.length === 2 && stageIds.includes(parts[0]!) ? `${workflow.id}:${entry}` : entry;
    }
    const local = `${workflow.id}:${stageId}:${entry}`;
    if (itemsOf.get(stageId)!.some(({ id }) => id === local)) return local;
    const elsewhere = named.get(entry) ?? [];
    // The item's own stage was tried first; another stage counts only if the name is clear there.
    // A name that is missing or found in several stages gives an id that doesn't exist, which is
    // refused as unknown further down.
    return elsewhere.length === 1 ? elsewhere[0]! : local;
  }

  const workItems: PlanWorkItem[] = [];
  const stages = workflow.stages.map((stage, index): PlanStage => {
    const given = own.get(stage.id) ?? {};
    const { concurrencyLimit, executionPolicy } = given;
    if (concurrencyLimit != null && !isNumber(concurrencyLimit)) refuse('STAGE_PLAN_CONCURRENCY_INVALID');
    const goal = goalOf(given.goal, stage.goal);
    const before = workflow.stages[index - 1]?.id;
    for (const { given: item, id } of itemsOf.get(stage.id)!) {
      const { providerKey, dependencies } = item;
      const slots = item.slots ?? 1;
      if (!isNumber(slots)) return refuse('STAGE_PLAN_WORK_ITEM_SLOTS_INVALID');
      // A written list is taken as it is, and an empty one means waiting for nothing. Without a
      // list, the item waits for all items of the stage before: "film:shots:work-1" for
      // "film:script:work-1".
      workItems.push({
        id,
        stageId: stage.id,
        goal: goalOf(item.goal, goal),
        dependencies: Array.isArray(dependencies)
          ? dependencies.map((entry) => resolved(entry, stage.id))
          : before === undefined
            ? []
            : itemsOf.get(before)!.map((each) => each.id),
        status: 'pending',
        attempt: 0,
        requiresConfirmation: item.requiresConfirmation === true,
        ...(isNonBlank(providerKey) && { providerKey: providerKey.trim().slice(0, MAX_KEY) }),
        slots,
      });
    }
    // One word of the user covers all the work of a stage.
    const requiresConfirmation = [given, ...itemsOf.get(stage.id)!.map((item) => item.given)].some(
      (each) => each.requiresConfirmation === true,
    );
    // The fields of the workflow go first so that those of the plan replace them. A stage that
    // needs no word from the user counts as confirmed from the start.
    return {
      ...stage,
      goal,
      status: 'pending',
      dependencies: before === undefined ? [] : [before],
      attempt: 0,
      requiresConfirmation,
      confirmed: !requiresConfirmation,
      workItemIds: itemsOf.get(stage.id)!.map(({ id }) => id),
      executionPolicy: executionPolicy === 'parallel-independent' ? executionPolicy : 'serial',
      ...(isNumber(concurrencyLimit) && { concurrencyLimit }),
    };
  });
  // Checked once all items exist, and before the order: an unknown id is never done, so
  // `requireOrder` would call it a cycle.
  const ids = new Set(workItems.map(({ id }) => id));
  if (!workItems.every(({ dependencies }) => dependencies.every((id) => ids.has(id)))) {
    refuse('STAGE_PLAN_DEPENDENCY_UNKNOWN');
  }
  requireOrder(workItems);
  // Every stage is still pending here; `refreshStagePlan` makes the first one ready, or lets it
  // wait for its confirmation.
  return refreshStagePlan({
    schema: 'agent-stage-execution-plan.v1',
    owner: 'planner',
    workflowId: workflow.id,
    workflowVersion: workflow.version,
    revision: 1,
    status: 'pending',
    stages,
    workItems,
    activeWorkItemIds: [],
    createdAt: now,
    updatedAt: now,
  });
}

/** Work that waits for itself, or for a later stage, would never begin. */
function requireOrder(items: readonly PlanWorkItem[]): void {
  const done = new Set<string>();
  // The set keeps the order of the workflow, so when a stage is looked at, only the items of
  // earlier stages are done.
  for (const stageId of new Set(items.map((item) => item.stageId))) {
    let left = items.filter((item) => item.stageId === stageId);
    while (left.length > 0) {
      // Each round keeps the items that still wait. With "two" waiting for "one", the first round
      // frees "one" and the second "two". If a round frees nothing, as with "a" waiting for "a",
      // no later round could, and the plan is refused.
      const next = left.filter(({ dependencies }) => !dependencies.every((id) => done.has(id)));
      if (next.length === left.length) refuse('STAGE_PLAN_DEPENDENCY_CYCLE');
      for (const { id } of left) if (!next.some((item) => item.id === id)) done.add(id);
      left = next;
    }
  }
}
