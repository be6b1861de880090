// How a request begins: whose words it is made of, what belongs to them, and which way it takes.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { DispatchBudgetPolicy } from '../../../config/contracts/agents/run-request.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { type CreativeSkillChoice, decideAgentRoute } from '../intent/route-decision.ts';
import { skillRequiredCapabilities } from '../intent/route-refinement.ts';
import { resolveStagedWorkflow, type StagedWorkflow } from '../intent/staged-workflows.ts';
import type { Place } from '../methods/agent-method.ts';
import { SKILL_CATALOG } from '../skills/skill-presentation.ts';
import { parseGoalCommand } from './goal-loop.ts';
import { newRequestId } from './other-provider.ts';
import { agentControllerConfig, type RoleTexts } from './roles.ts';

export interface NewRequest {
  readonly place: Omit<Place, 'requestId' | 'provider'>;
  /** The user's own words. */
  readonly text: string;
  /** What the workspace adds to them. */
  readonly context: string;
  readonly route?: JsonObject;
  /** In whose stages it is worked on. */
  readonly workflow?: StagedWorkflow;
  /** Rounds at most; none for a request without a goal. */
  readonly goal?: { readonly maxRounds?: number };
}

const CHINESE = /[\u3400-\u9fff]/;

export function newControllerRun(
  { place, text, context, route, workflow, goal }: NewRequest,
  provider: string,
  texts: RoleTexts,
  dispatchBudgetPolicy?: DispatchBudgetPolicy,
): AgentControllerRun {
  return {
    kind: 'agent-controller',
    requestId: newRequestId(),
    ...place,
    provider,
    userText: text,
    ...(context && { executionContext: context }),
    workingLanguage: CHINESE.test(text) ? 'zh-CN' : 'en',
    configuration: agentControllerConfig(texts, Date.now()),
    ...(route && { route }),
    ...(workflow && { workflow: { ...workflow } }),
    ...(dispatchBudgetPolicy && { dispatchBudgetPolicy }),
    ...(goal && { goalLoop: { round: 1, roundStartSequence: 0, ...goal } }),
    status: 'running',
    stage: 'router',
    sequence: 0,
    providerTurnCount: 0,
    roleStepCounts: {},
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
  creativeSkill?: CreativeSkillChoice,
): NewRequest {
  const goal = parseGoalCommand(said);
  if (goal && 'error' in goal) throw failure(goal.error);
  if (goal && 'control' in goal) throw failure('AGENT_GOAL_NONE');
  const text = goal ? goal.objective : said;
  const workflow = resolveStagedWorkflow(text, creativeSkill !== undefined);
  const decision = decideAgentRoute({
    userText: text,
    workflow,
    ...(creativeSkill && { creativeSkill }),
    skillCapabilities: (skillId, asked) =>
      skillRequiredCapabilities(skillId, asked, { cleanupSkills: SKILL_CATALOG.skills }),
  });
  const route = decision.kind === 'owned-route' ? decision.route : undefined;
  return {
    place,
    text,
    context: contextIn(prompt, said),
    ...(workflow && !route && { workflow }),
    ...(route && { route: { ...route, ...(creativeSkill && { routeOwner: 'skill-owned' }) } }),
    ...(goal && { goal: goal.maxRounds === undefined ? {} : { maxRounds: goal.maxRounds } }),
  };
}

/** What the workspace adds to a person's words: their references, and the notes on earlier answers. */
export const contextIn = (prompt: string, said: string): string =>
  prompt.startsWith(said) ? prompt.slice(said.length).trim() : prompt;
