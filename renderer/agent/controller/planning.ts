// The way of a request before and between its work: what is asked before it begins, who says which way it takes, who plans it, and
// which stage comes next.
import { agentTool, ROUTE_CAPABILITIES } from '../../../config/contracts/agents/agent-tools.ts';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import { parseWholeJsonObject } from '../../../config/contracts/agents/whole-json.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { agrees } from '../intent/generation-wishes.ts';
import { openingQuestionOf } from '../intent/opening-questions.ts';
import {
  leavesWork,
  STAGED_WORKFLOWS,
  type StagedWorkflow,
  workflowById,
  workflowIdNamedIn,
} from '../intent/staged-workflows.ts';
import type { Asking } from './asking.ts';
import { lostQuestionSlotNote } from './left-at-work.ts';
import { createStageExecutionPlan, PLAN_FORMS } from './plans/create-plan.ts';
import {
  type AgentStageExecutionPlan,
  awaitsConfirmation,
  completePlanStage,
  confirmPlanStage,
  failPlanStage,
  isStagePlan,
  resetFailedPlanStage,
  reviseAwaitingStageGoal,
  startPlanStage,
} from './plans/stage-plan.ts';
import {
  loadWorkflowStageReferences,
  type StageDocuments,
  type WorkflowStageReference,
} from './plans/stage-references.ts';
import { type HostQuestionKind, validateQuestionParams } from './questions.ts';
import type { Next } from './request-end.ts';
import type { Retry } from './retries.ts';
import type { RunLog } from './run-log.ts';

/**
 * Nothing of a request is kept in this module. The run in `log` holds route, workflow and plan,
 * `asking` puts questions to the user, and `documents` is where the references of a stage are read
 * from.
 */
export interface PlanningHost {
  readonly log: RunLog;
  readonly asking: Asking;
  readonly documents: StageDocuments;
}

const RUNNING = { status: 'running', pending: undefined } as const;
/**
 * The first text is both the label of the only option and the answer that `confirmed` compares
 * with, so the two can't drift apart. In the second, `{goal}` is filled in by `nextStage`.
 */
const CONFIRM = {
  'zh-CN': ['确认开始', '开始“{goal}”？想调整的话，直接写下来。'],
  en: ['Begin', 'Begin with “{goal}”? Write down what should be different.'],
};
const INTERRUPTED = {
  code: 'OUTCOME_RECONCILED_FOR_RETRY',
  message: 'The interrupted provider turn has no authoritative completion; retry only this stage.',
};

/**
 * Goes back through the retry of `stageDone`, so the stage stays active while it is told to go on
 * working.
 */
const WITHOUT_RESULT =
  'Nothing of this stage stands in the project yet, so it is not complete. Do its work with the tools. If something keeps you from it, ask the user with agent.question.';

/** In any of its tries. */
function hasChangedAnything({ events, toolResults = [] }: AgentControllerRun, stageId: string): boolean {
  // The first start of the stage counts, not the latest, so what an earlier try has changed still
  // speaks for a later one. The start must be in the log already; `nextStage` writes it before any
  // work begins.
  const begun = events.findIndex(
    ({ type, detail }) => type === 'plan.stage.started' && detail?.stageId === stageId,
  );
  const calls = new Set(events.slice(begun).map(({ detail }) => detail?.callId));
  // A call counts if it succeeded and belongs to this stretch of events. A tool that `agentTool`
  // knows must also have a `proof`; a method it doesn't know counts by its success alone.
  return toolResults.some(({ callId, method = '', status }) => {
    const own = agentTool(method);
    return calls.has(callId) && status === 'succeeded' && (!own || own.proof !== undefined);
  });
}

/** What he has said comes first, and all that was planned stays. */
const revisedGoal = (
  { workItems }: AgentStageExecutionPlan,
  { id, goal }: { readonly id: string; readonly goal: string },
  answer: string,
): string => {
  // Work items often repeat the goal of their stage, so equal texts are kept once. "Three seconds
  // each" said to a stage "Two shots" with the items "A" and "B" gives four lines in that order.
  // After that, stage and items share one text, and a second change only puts its own line before
  // it.
  const planned = workItems.filter(({ stageId }) => stageId === id).map((item) => item.goal);
  return [...new Set([answer.trim(), goal, ...planned])].join('\n');
};

const readyStage = ({ stages }: AgentStageExecutionPlan) => stages.find(({ status }) => status === 'ready');

/**
 * The usual order is `routed`, then `planned` for a workflow, then `nextStage` and `stageDone` in
 * turn until `isDone`. A direct route skips the plan altogether. Each step reads the run anew and
 * writes its change as one event with the fields to be replaced. It returns the text to go on
 * with, or undefined where a question was put or only the run has changed.
 */
export function createPlanning({ log, asking, documents }: PlanningHost) {
  // The run holds its plan loosely typed, so the form is checked at each reading. Callers that
  // write `planNow()!` rely on a plan being there.
  const planNow = (): AgentStageExecutionPlan | undefined => {
    const { plan } = log.run();
    return isStagePlan(plan) ? plan : undefined;
  };
  const language = () => log.run().workingLanguage ?? 'zh-CN';

  /** What the user said to a question of the workspace's own. */
  async function answered(kind: HostQuestionKind, answer: string): Promise<Next> {
    // This kind alone concerns a plan that exists. The others are asked before there is a route,
    // and their answer has to choose one.
    if (kind === 'stage-confirmation') return confirmed(answer);
    const said = `The user was asked what it is to be, and answered: ${answer}`;
    // The question isn't stored; it is made again from the user's text and language, and the
    // answer is compared with its labels. A label that leads to no known workflow falls through to
    // the direct route below.
    const opening = openingQuestionOf(log.run().userText, language());
    const chosen = opening?.options.find(({ label }) => label === answer);
    // He may have said it in his own words.
    const workflow = workflowById(chosen ? chosen.workflowId : workflowIdNamedIn(answer));
    if (workflow) return toPlanner(workflow, said);
    // For "short-video-plan" only a text is wanted, so the canvas is enough. Whatever other kind
    // arrives here is taken as a wish for the video itself and needs media as well.
    const artifact = kind === 'short-video-plan' ? 'text.planning' : 'video.generate';
    const requiredCapabilities = kind === 'short-video-plan' ? ['canvas'] : ['canvas', 'media'];
    await selectRoute({ routeKind: 'direct', routeOwner: 'direct', artifact, requiredCapabilities });
    return said;
  }

  // The route is written twice, as the detail of the event and as a field of the run. With the
  // stage "executor" the work begins at once, without a planner.
  const selectRoute = (route: JsonObject) => log.event('route.selected', route, { route, stage: 'executor' });

  async function toPlanner(workflow: StagedWorkflow, said = ''): Promise<Next> {
    const route = {
      routeKind: 'workflow',
      routeOwner: 'direct',
      artifact: workflow.id,
      requiredCapabilities: ['canvas', 'media', 'clip'],
    };
    // The whole workflow is copied into the run, because `planned` and the planner's prompt read
    // it from there. The stage "planner" is what makes `planningSection` show that prompt.
    await log.event('route.selected', route, { route, workflow: { ...workflow }, stage: 'planner' });
    return said || 'Plan the request.';
  }

  // The parameter `retry` hides the function of the same name further down. Here it sends the
  // reply back with a correction; the other one begins a failed stage again.
  async function routed(reply: string, retry: Retry): Promise<Next> {
    const decided = parseWholeJsonObject(reply);
    const { requestId, workflow, events } = log.run();
    if (decided?.routeKind === 'ask') {
      const { questions } = decided;
      // The count of events makes the id differ between questions that are put at different points
      // of one request.
      const asked = validateQuestionParams(`${requestId}:route-${events.length}`, { questions });
      // Questions that don't pass the check aren't put to anybody. The reply then falls through
      // and is refused below, since "ask" is neither a workflow nor a direct route.
      if (asked) {
        await asking.ask(asked, { questionTransport: 'compatibility' });
        return undefined;
      }
    }
    // A workflow that the reply names correctly goes first, and the one the run already has stands
    // in for a missing or unknown name. If neither is known, a "workflow" reply ends in the retry.
    const own = workflowById(decided?.workflowId) ?? workflowById(workflow?.id);
    if (decided?.routeKind === 'workflow' && own) return toPlanner(own);
    if (decided?.routeKind !== 'direct')
      return retry('AGENT_ROUTE_INVALID', reply, 'That is no route. Return exactly one JSON object.');
    const artifact = textOf(decided.artifact) || 'general';
    const wanted = listOf(decided.requiredCapabilities);
    // The filter runs over the known capabilities and not over the reply, so unknown names vanish,
    // repeated ones count once, and the order is fixed.
    const requiredCapabilities = ROUTE_CAPABILITIES.filter((each) => wanted.includes(each));
    await selectRoute({ routeKind: 'direct', routeOwner: 'direct', artifact, requiredCapabilities });
    return 'Do what the user asked for.';
  }

  async function planned(reply: string, retry: Retry): Promise<Next> {
    // `toPlanner` has put it there; without that step there is nothing to plan against.
    const workflow = log.run().workflow as unknown as StagedWorkflow;
    let plan: AgentStageExecutionPlan;
    // The missing JSON is thrown inside the same block as the refusals of
    // `createStageExecutionPlan`, so both take one way. The message of the error is the code, and
    // the code finds its sentence in `PLAN_FORMS`. A code without a sentence adds nothing.
    try {
      const authored = parseWholeJsonObject(reply);
      if (!authored) throw new Error('STAGE_PLAN_JSON_REQUIRED');
      plan = createStageExecutionPlan(workflow, authored);
    } catch (error) {
      const code = messageOf(error);
      return retry(
        code,
        reply,
        `That plan was refused: ${code}. ${PLAN_FORMS[code] ?? ''} Return exactly one JSON object.`,
      );
    }
    // Outside the `try`, so that a failure to write the event isn't told to the planner as a
    // refused plan.
    await log.event('plan.created', { planRevision: plan.revision }, { plan, stage: 'executor' });
    return undefined;
  }

  // Needs a stage that awaits its confirmation or one that is ready, so `isDone` has to be asked
  // first.
  async function nextStage(): Promise<Next> {
    const plan = planNow()!;
    const waiting = awaitsConfirmation(plan);
    if (waiting) {
      const [label, text] = CONFIRM[language()];
      // The end is kept when the id is too long, because stage and revision stand there and tell
      // one question from another. Only the front of the request id gets lost.
      const callId = `${log.run().requestId}:${waiting.id}-${plan.revision}`.slice(-120);
      const question = text!.replace('{goal}', waiting.goal.slice(0, 800));
      const asked = validateQuestionParams(callId, { question, options: [label] })!;
      // The kind brings the answer back to `confirmed` by way of `answered`. Until then nothing of
      // the stage is started.
      await asking.ask(asked, { kind: 'stage-confirmation' });
      return undefined;
    }
    const ready = readyStage(plan)!;
    const { workflowId } = plan;
    // Read once and stored with the start, so that `stageReferences` gives the same texts in every
    // turn of the stage.
    const read = loadWorkflowStageReferences(documents, workflowId, ready.id, log.run().userText);
    const begun = startPlanStage(plan, ready.id);
    // `attempt` still counts the earlier starts here: 0 before the first one, which is therefore
    // reported as attempt 1.
    const detail = { stageId: ready.id, planRevision: begun.revision, attempt: ready.attempt + 1 };
    await log.event('plan.stage.started', detail, {
      plan: begun,
      loadedReferences: read,
    });
    return `Work on the stage "${ready.id}" only, and end with a short summary of what came of it. Completed stages stay as they are.`;
  }

  /** He agrees, or says what is to be different; then he is asked again. */
  async function confirmed(answer: string): Promise<Next> {
    const plan = planNow()!;
    const stage = awaitsConfirmation(plan)!;
    // The label counts in the language of the run, and `agrees` takes other ways of saying yes.
    // Everything else is a change to the goal.
    const isYes = answer.trim() === CONFIRM[language()][0] || agrees(answer);
    // A changed stage isn't confirmed by the change. It goes on awaiting, so the next call of
    // `nextStage` asks again, with the new goal.
    const change = isYes
      ? confirmPlanStage(plan, stage.id, plan.revision)
      : reviseAwaitingStageGoal(plan, stage.id, plan.revision, revisedGoal(plan, stage, answer));
    const detail = { stageId: stage.id, planRevision: change.revision };
    await log.event(isYes ? 'plan.stage.confirmed' : 'plan.stage.revised', detail, { plan: change });
    return undefined;
  }

  /** `recovered`: how a call of it ended that nobody had heard of; it stands among the receipts already. */
  async function retry(stageId: string, recovered?: ControllerToolResult): Promise<Next> {
    const plan = planNow()!;
    // The stage must have failed already. Completed stages keep their status and results.
    const reset = resetFailedPlanStage(plan, stageId, plan.revision);
    // Read after the reset, this is the number of tries already begun. After one failed try it is
    // 1, while the start that follows reports 2.
    const attempt = reset.stages.find(({ id }) => id === stageId)!.attempt;
    const found = recovered && { recoveredActionId: recovered.actionId, recoveredAlreadyRecorded: true };
    const detail = { stageId, planRevision: reset.revision, attempt, ...found };
    // What was loaded for the failed try is dropped together with any pending question, so that
    // `nextStage` reads the references afresh.
    await log.event('plan.stage.retry.requested', detail, {
      ...RUNNING,
      plan: reset,
      loadedSkills: [],
      loadedReferences: undefined,
    });
    const next = await nextStage();
    // A question was put instead of work, so there is nothing yet to which the note about the
    // retry could be added.
    if (next === undefined) return undefined;
    const only = `Retry only failed Stage ${stageId}; preserve completed stage identities and results. Do not repeat a recovered succeeded tool.`;
    return [only, next, lostQuestionSlotNote(log.run().events)].filter(Boolean).join('\n');
  }

  // `isDone` looks only for a stage that awaits or is ready. Whether one is being worked on is
  // told by `isStageAtWork`.
  return Object.freeze({
    answered,
    routed,
    planned,
    nextStage,
    /** The work is done, as a whole. */
    isDone: () => !awaitsConfirmation(planNow()!) && !readyStage(planNow()!),
    isStageAtWork: () => planNow()?.activeStageId !== undefined,
    async stageDone(summary: string, again: Retry): Promise<Next> {
      const plan = planNow()!;
      const stageId = plan.activeStageId!;
      // Only stages that are meant to leave work behind are held to this; others are complete with
      // their summary. The check goes before `completePlanStage`, so a refused summary leaves the
      // plan as it was.
      if (leavesWork(stageId) && !hasChangedAnything(log.run(), stageId))
        return again('STAGE_WITHOUT_RESULT', summary, WITHOUT_RESULT);
      // Counts the results of the whole run up to now, not those of this stage alone.
      const toolResultCount = (log.run().toolResults ?? []).length;
      const next = completePlanStage(plan, stageId, { summary, toolResultCount });
      const detail = { stageId, planRevision: next.revision };
      await log.event('plan.stage.completed', detail, { plan: next, loadedReferences: undefined });
      return undefined;
    },
    /** Only that one is made again. */
    async stageFailed(code: string): Promise<void> {
      const plan = planNow();
      // A failure may come before there is a plan or between two stages; then no stage is to blame
      // and nothing is written.
      if (!plan?.activeStageId) return;
      const failed = failPlanStage(plan, plan.activeStageId, { code, message: code });
      const detail = { stageId: plan.activeStageId, code, planRevision: failed.revision };
      await log.event('plan.stage.failed', detail, { plan: failed, pending: undefined });
    },
    // May only be called while a stage has failed; the first such stage in the order of the plan
    // is taken.
    retryFailed: () => retry(planNow()!.stages.find(({ status }) => status === 'failed')!.id),
    /** Nobody knows how its last step ended. */
    async reconcile(recovered?: ControllerToolResult): Promise<Next> {
      const plan = planNow()!;
      const stageId = plan.activeStageId!;
      // The stage is still active here, and a retry starts from a failed one, so it is failed
      // first. The run stands as "failed" only until `retry` writes its own event.
      const failed = failPlanStage(plan, stageId, INTERRUPTED);
      const detail = {
        stageId,
        ...(recovered && { recoveredActionId: recovered.actionId }),
        recoveredStatus: recovered?.status ?? 'none',
        planRevision: failed.revision,
      };
      await log.event('plan.stage.outcome-reconciled', detail, { plan: failed, status: 'failed' });
      return retry(stageId, recovered);
    },
  });
}

/** In which form a router answers, and a planner. */
const ROUTE_PROMPT = [
  'Classify the request of the user. Return exactly one JSON object and nothing else:',
  '{"routeKind":"direct|workflow|ask","artifact":"…","requiredCapabilities":[],"workflowId":"…","questions":[]}',
  `Workflows: ${STAGED_WORKFLOWS.map(({ id }) => id).join(', ')}. Capabilities: ${ROUTE_CAPABILITIES.join(', ')}.`,
].join('\n');

/**
 * The stages are given with their goals. Others that a planner adds all the same are ignored by
 * `createStageExecutionPlan`.
 */
const planPrompt = ({ stages }: StagedWorkflow): string =>
  [
    'Plan the request of the user. Return exactly one JSON object and nothing else:',
    '{"stages":[{"id":"…","goal":"…","requiresConfirmation":false,"workItems":[{"id":"…","goal":"…","dependencies":[]}]}]}',
    `Use these stages and no others, in this order: ${JSON.stringify(stages)}`,
  ].join('\n');

/** What whoever routes, plans or works on a stage has before him in each turn. */
export function planningSection({ plan, stage, workflow }: AgentControllerRun): string {
  // The stage of the run decides first, because a router or planner has no active stage to
  // describe.
  if (stage === 'router') return ROUTE_PROMPT;
  if (stage === 'planner') return planPrompt(workflow as unknown as StagedWorkflow);
  if (!isStagePlan(plan) || !plan.activeStageId) return '';
  const { activeStageId } = plan;
  // After a change by the user the items of a stage share one goal, which should be listed once.
  const goals = plan.workItems.filter(({ stageId }) => stageId === activeStageId).map(({ goal }) => goal);
  const work = [...new Set(goals)].map((goal) => `- ${goal}`);
  const done = planStageOutputsText({ plan });
  return [`Current stage: ${activeStageId}`, ...work, ...(done ? [`Completed stages:\n${done}`] : [])].join(
    '\n',
  );
}

/** What the stage at hand is for, in words; its tools are found by them. */
export function stageWork({ plan }: Pick<AgentControllerRun, 'plan'>): string {
  if (!isStagePlan(plan) || !plan.activeStageId) return '';
  const { activeStageId, stages, workItems } = plan;
  // The goal from the workflow goes before those of the plan, which a planner or the user may have
  // worded quite differently. A workflow that is no longer known simply adds no line.
  const goals = [
    ...stages.filter(({ id }) => id === activeStageId),
    ...workItems.filter(({ stageId }) => stageId === activeStageId),
  ].map(({ goal }) => goal);
  const own = workflowById(plan.workflowId)?.stages.find(({ id }) => id === activeStageId)?.goal;
  return [own, ...goals].filter(Boolean).join('\n');
}

/** As they were read when the stage began; a run of an earlier version has kept only their names. */
export function stageReferences(
  { plan, userText, loadedReferences = [] }: AgentControllerRun,
  documents: StageDocuments,
): readonly WorkflowStageReference[] {
  if (!isStagePlan(plan) || !plan.activeStageId) return [];
  // An entry without `content` has only its name. If no entry has content, the documents are read
  // again; if some have, those alone are used.
  const kept = loadedReferences.filter((read): read is WorkflowStageReference => 'content' in read);
  return kept.length > 0
    ? kept
    : loadWorkflowStageReferences(documents, plan.workflowId, plan.activeStageId, userText);
}

/** What came of the stages so far. */
export function planStageOutputsText({ plan }: Pick<AgentControllerRun, 'plan'>): string {
  if (!isStagePlan(plan)) return '';
  // Summaries lie with the work items, not with the stage. Equal ones are given once: two items
  // with "Done" in the stage "script" make one heading "## script" with one "Done" under it. A
  // stage without a summary gets no heading, and a plan without any gives the empty text by which
  // `planningSection` leaves out its part on completed stages.
  const parts = plan.stages.flatMap(({ id }) => {
    const results = plan.workItems
      .filter(({ stageId }) => stageId === id)
      .map(({ result }) => objectOf(result).summary);
    const summaries = new Set(
      results
        .filter(isText)
        .filter(isNonBlank)
        .map((text) => text.trim()),
    );
    return summaries.size > 0 ? [`## ${id}\n\n${[...summaries].join('\n\n')}`] : [];
  });
  return parts.join('\n\n');
}
