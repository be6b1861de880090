// A message as a request: whose words it is made of, what belongs to them, and what it may cost.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { DispatchBudgetPolicy } from '../../../config/contracts/agents/run-request.ts';
import { agentAuthoredUserText } from '../../../config/contracts/agents/steering.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { AUXILIARY_EXECUTION_CONTEXT_PREFIX } from '../intent/execution-contexts.ts';
import { languageOf } from '../intent/words.ts';
import type { CheckpointController } from '../journal/controller-checkpoints.ts';
import type { Place } from '../methods/agent-method.ts';
import { parseGoalCommand } from './goal-loop.ts';
import { newRequestId } from './other-provider.ts';
import { agentControllerConfig, type RoleTexts } from './roles.ts';
import { createRunLog } from './run-log.ts';

export interface NewRequest extends Pick<AgentControllerRun, 'requestedSkillId' | 'routingMode'> {
  readonly place: Omit<Place, 'requestId' | 'provider'>;
  /** The user's own words. */
  readonly text: string;
  /** What the workspace adds to them. */
  readonly context: string;
  /** Rounds at most; none for a request without a goal. */
  readonly goal?: { readonly maxRounds?: number };
}

export const workingLanguageOf = (userText: string): 'zh-CN' | 'en' =>
  languageOf(agentAuthoredUserText(userText)) === 'zh' ? 'zh-CN' : 'en';

/** Fails for work of the workspace's own where the budget leaves room for messages only. */
export function newControllerRun(
  { place, text, context, goal, ...request }: NewRequest,
  provider: string,
  texts: RoleTexts,
  dispatchBudgetPolicy?: DispatchBudgetPolicy,
): AgentControllerRun {
  const isAuxiliary = context.startsWith(AUXILIARY_EXECUTION_CONTEXT_PREFIX);
  if (isAuxiliary && dispatchBudgetPolicy?.auxiliaryProviderRequests === 0)
    throw failure('AGENT_AUXILIARY_REQUEST_FORBIDDEN');
  return {
    kind: 'agent-controller',
    requestId: newRequestId(),
    ...place,
    provider,
    userText: text,
    ...request,
    ...(context && { executionContext: context }),
    workingLanguage: workingLanguageOf(text),
    configuration: agentControllerConfig(texts, Date.now()),
    ...(dispatchBudgetPolicy && { dispatchBudgetPolicy: { ...dispatchBudgetPolicy } }),
    ...(goal && { goalLoop: { round: 1, roundStartSequence: 0, ...goal } }),
    status: 'running',
    stage: 'router',
    sequence: 0,
    providerTurnCount: 0,
    roleStepCounts: {},
    loadedSkills: [],
    loopFingerprints: [],
    toolResults: [],
    events: [],
  };
}

/** Fails when it names a goal that nobody could reach. */
export function newRequest(
  place: NewRequest['place'],
  said: string,
  prompt: string,
  requestedSkillId?: string,
): NewRequest {
  const goal = parseGoalCommand(said);
  if (goal && 'error' in goal) throw failure(goal.error);
  if (goal && 'control' in goal) throw failure('AGENT_GOAL_NONE');
  return {
    place,
    text: goal ? goal.objective : said,
    context: contextIn(prompt, said),
    ...(requestedSkillId && { requestedSkillId }),
    ...(goal && { goal: goal.maxRounds === undefined ? {} : { maxRounds: goal.maxRounds } }),
  };
}

/** An answer that has turned out to be work goes on as such, with what its model has called for last. */
export async function begunAsAnswer(
  run: AgentControllerRun,
  { events, toolResults = [], providerTurnCount = 0 }: AgentControllerRun,
  checkpointController: CheckpointController,
): Promise<AgentControllerRun> {
  const { dispatchBudgetPolicy: policy } = run;
  const left = policy && { ...policy, providerHttp: Math.max(0, policy.providerHttp - providerTurnCount) };
  const begun = {
    ...run,
    stage: 'executor',
    toolResults,
    ...(left && { dispatchBudgetPolicy: left }),
  } as const;
  const log = createRunLog(begun, checkpointController);
  await log.event('run.started', {});
  const reply = events.findLast(({ type }) => type === 'provider.turn.completed');
  return log.event('provider.turn.completed', reply?.detail, { providerTurnCount });
}

/** What the workspace adds to a person's words: their references, and the notes on earlier answers. */
export const contextIn = (prompt: string, said: string): string =>
  prompt.startsWith(said) ? prompt.slice(said.length).trim() : prompt;
