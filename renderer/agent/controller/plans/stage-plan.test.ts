/*
 * Checks how plans are made, changed and carried through, on one small workflow of three stages.
 * Some tests call the plan functions directly and hand each returned plan to the next step. The
 * others go through `createPlanning` with a real run log and read the plan back from the run, so
 * that the wiring between reply, event and stored plan is covered too. Refusals are compared by
 * their exact code.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import type { StagedWorkflow } from '../../intent/staged-workflows.ts';
import { createPlanning } from '../planning.ts';
import type { Retry } from '../retries.ts';
import { createRunLog } from '../run-log.ts';
import { createStageExecutionPlan } from './create-plan.ts';
import {
  type AgentStageExecutionPlan,
  awaitsConfirmation,
  completePlanStage,
  confirmPlanStage,
  failPlanStage,
  loopScopeOf,
  resetFailedPlanStage,
  reviseAwaitingStageGoal,
  startPlanStage,
} from './stage-plan.ts';

/**
 * The order matters to the tests: each stage depends on the one before it, so "shots" can't begin
 * until "script" is completed.
 */
const FILM: StagedWorkflow = {
  id: 'film',
  version: '1',
  stages: ['script', 'shots', 'post'].map((id) => ({ id, goal: `The ${id}` })),
};
/**
 * The fixed time keeps the clock out of the plans.
 */
const plan = (...stages: object[]) => createStageExecutionPlan(FILM, { stages }, 1);
const statuses = ({ stages }: AgentStageExecutionPlan) => stages.map(({ status }) => status);
/**
 * The codes are the whole message of the error, so the text must be equal and not merely similar.
 */
const refused = (work: () => unknown, message: string) => assert.throws(work, { message });

test('a plan has the stages of its workflow, whatever was written, and begins with the first', () => {
  // The stage "none" isn't in the workflow, so its item "x" has to vanish and each real stage gets
  // a made item.
  const bare = plan({ id: 'none', workItems: [{ id: 'x' }] });
  assert.deepEqual(statuses(bare), ['ready', 'pending', 'pending']);
  assert.deepEqual(
    bare.workItems.map(({ id, goal }) => [id, goal]),
    [
      ['film:script:work-1', 'The script'],
      ['film:shots:work-1', 'The shots'],
      ['film:post:work-1', 'The post'],
    ],
  );
  // Three ways to name a dependency: "a" is found in another stage, "one" in the item's own, and
  // "shots:two" names its stage.
  const named = plan(
    { id: 'script', workItems: [{ id: 'a' }] },
    {
      id: 'shots',
      workItems: [
        { id: 'one', dependencies: ['a'] },
        { id: 'two', dependencies: ['one'] },
      ],
    },
    { id: 'post', workItems: [{ id: 'cut', dependencies: ['shots:two'] }] },
  );
  assert.deepEqual(
    named.workItems.map(({ dependencies }) => dependencies),
    [[], ['film:script:a'], ['film:shots:one'], ['film:shots:two']],
  );
  // Capitals, letters of other scripts and dots are allowed in an id, and "script.1" mustn't be
  // mistaken for item "1" of the stage. Null for slots, dependencies and concurrency has to count
  // as left out.
  const ids = ['Scene_1', '场景1', 'script.1'];
  const items = ids.map((id, at) => ({ id, slots: null, dependencies: at > 0 ? [ids[at - 1]] : null }));
  assert.deepEqual(
    plan({ id: 'script', concurrencyLimit: null, workItems: items })
      .workItems.slice(0, 3)
      .map(({ id }) => id),
    ids.map((id) => `film:script:${id}`),
  );
  // One fault for each code. "gone" fails as unknown, while "a" waiting for itself names an item
  // that exists and so gets as far as the check of the order.
  const cases: [stage: object, code: string][] = [
    [{ id: 'script', workItems: [{ id: 'a:b' }] }, 'STAGE_PLAN_WORK_ITEM_ID_INVALID'],
    [{ id: 'script', workItems: [{ id: 'a' }, { id: 'a' }] }, 'STAGE_PLAN_WORK_ITEM_ID_DUPLICATE'],
    [{ id: 'script', workItems: [{ dependencies: ['gone'] }] }, 'STAGE_PLAN_DEPENDENCY_UNKNOWN'],
    [{ id: 'script', workItems: [{ id: 'a', dependencies: ['a'] }] }, 'STAGE_PLAN_DEPENDENCY_CYCLE'],
    [{ id: 'script', workItems: [{ slots: 0 }] }, 'STAGE_PLAN_WORK_ITEM_SLOTS_INVALID'],
  ];
  for (const [stage, code] of cases) refused(() => plan(stage), code);
});

test('a planner whose plan is refused hears which form is allowed, and may give another one', async () => {
  const run = { workflow: FILM, sequence: 0, events: [], toolResults: [], stage: 'planner' };
  const log = createRunLog(run as unknown as AgentControllerRun, async () => ({}) as never);
  const { planned } = createPlanning({ log, asking: {} as never, documents: {} });
  const told: string[] = [];
  const reply = (id: string) => JSON.stringify({ stages: [{ id: 'script', workItems: [{ id }] }] });
  // Returning the correction makes it the result of `planned`, where the test can read it.
  const retry: Retry = async (code, _, correction) => {
    told.push(code);
    return correction;
  };
  assert.match((await planned(reply('film:one'), retry)) ?? '', /1 to 64 letters, digits, "_", "-" and "\."/);
  assert.match((await planned('Here it is.', retry)) ?? '', /has to be the JSON object and nothing else/);
  // An accepted plan has nothing to tell, and the retry isn't called a third time, as the list of
  // codes shows.
  assert.equal(await planned(reply('Scene_1'), retry), undefined);
  assert.deepEqual(told, ['STAGE_PLAN_WORK_ITEM_ID_INVALID', 'STAGE_PLAN_JSON_REQUIRED']);
  const { workItems } = log.run().plan as unknown as AgentStageExecutionPlan;
  assert.equal(workItems[0]!.id, 'film:script:Scene_1');
});

test('whoever says what is to be different in a stage keeps the rest of what was planned for it', async () => {
  const workItems = ['A lighthouse at night', 'A boat comes in'].map((goal) => ({ goal }));
  // The first stage has nothing to wait for, so it awaits its confirmation as soon as the plan is
  // made.
  const asking = plan({ id: 'script', goal: 'Two shots', requiresConfirmation: true, workItems });
  const run = { workflow: FILM, sequence: 0, events: [], toolResults: [], stage: 'executor', plan: asking };
  const log = createRunLog(run as unknown as AgentControllerRun, async () => ({}) as never);
  const { answered } = createPlanning({ log, asking: {} as never, documents: {} });
  await answered('stage-confirmation', 'Three seconds each');
  // The run has no working language, so the label of the option is the Chinese one. "Begin" is
  // therefore accepted as agreement in words, not as the label.
  await answered('stage-confirmation', 'Begin');
  const { workItems: items, stages } = log.run().plan as unknown as AgentStageExecutionPlan;
  // The new wish stands first, then the goal of the stage, then those of its items. The stage and
  // its items all receive this one text.
  const goal = 'Three seconds each\nTwo shots\nA lighthouse at night\nA boat comes in';
  assert.deepEqual([stages[0]!.status, stages[0]!.goal, items[1]!.goal], ['ready', goal, goal]);
});

test('stages are done one after the other, and only what failed is done again', () => {
  const items = [{ id: 'one' }, { id: 'two', dependencies: ['one'] }];
  const begun = startPlanStage(plan({ id: 'script', workItems: items }), 'script', 2);
  assert.equal(begun.activeStageId, 'script');
  // "shots" is still pending while "script" is being worked on.
  refused(() => startPlanStage(begun, 'shots'), 'STAGE_NOT_READY');
  const second = startPlanStage(completePlanStage(begun, 'script', { summary: 'Done' }), 'shots');
  const failed = failPlanStage(second, 'shots', { code: 'X', message: 'X' });
  // The failure reaches forward and not back: "script" stays completed, and "post" is blocked
  // behind the failed stage.
  assert.deepEqual([statuses(failed), failed.status], [['completed', 'failed', 'blocked'], 'failed']);
  // Revision 1 is that of the plan as first made, so a caller holding it has missed the changes
  // since.
  refused(() => resetFailedPlanStage(failed, 'shots', 1), 'STAGE_PLAN_REVISION_CONFLICT');
  const again = resetFailedPlanStage(failed, 'shots', failed.revision);
  assert.deepEqual([statuses(again), again.stages[1]!.attempt], [['completed', 'ready', 'pending'], 1]);
  // The scope names workflow, stage and try. The plan in the middle has been reset but not
  // started, so it has no active stage and no scope.
  assert.deepEqual([begun, again, startPlanStage(again, 'shots')].map(loopScopeOf), [
    'film:script:attempt-1',
    undefined,
    'film:shots:attempt-2',
  ]);
});

test('a stage that asks first waits for the word, and can be changed until then', () => {
  // One item that asks is enough to hold the whole stage.
  const asking = plan({ id: 'shots', workItems: [{ requiresConfirmation: true }] });
  // Its turn hasn't come while "script" is open, so there is nothing to confirm yet.
  refused(() => confirmPlanStage(asking, 'shots', 1), 'STAGE_NOT_AWAITING_CONFIRMATION');
  // Completing "script" brings "shots" up, but as blocked and not as ready, because the word of
  // the user is missing.
  const waiting = completePlanStage(startPlanStage(asking, 'script'), 'script', {});
  assert.deepEqual(
    [statuses(waiting), awaitsConfirmation(waiting)?.id],
    [['completed', 'blocked', 'pending'], 'shots'],
  );
  refused(
    () => reviseAwaitingStageGoal(waiting, 'shots', waiting.revision, ' '),
    'STAGE_PLAN_REVISION_EMPTY',
  );
  // The text is trimmed and handed down to the item. With one item for each stage, index 1 is the
  // item of "shots".
  const revised = reviseAwaitingStageGoal(waiting, 'shots', waiting.revision, ' Fewer shots ');
  assert.equal(revised.workItems[1]!.goal, 'Fewer shots');
  assert.deepEqual(statuses(confirmPlanStage(revised, 'shots', revised.revision)), [
    'completed',
    'ready',
    'pending',
  ]);
});
