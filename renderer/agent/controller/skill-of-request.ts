// The skill that a request is a job for, as its record tells it. What the user adds may make it a job for another one.
import {
  agentAuthoredUserText,
  effectiveControllerUserText,
} from '../../../config/contracts/agents/steering.ts';
import type { AgentRoute } from '../intent/route-decision.ts';
import { refineRouteCapabilities } from '../intent/route-refinement.ts';
import type { CreativeSkillDecision } from '../skills/skill-routes.ts';
import type { ControllerHost } from './provider-turns.ts';
import type { RunChanges } from './run-log.ts';

const NONE: CreativeSkillDecision = { status: 'none', candidates: [], reason: 'no-semantic-match' };

export function createSkillOfRequest({
  log,
  creativeSkill,
  skillFor,
}: Pick<ControllerHost, 'log' | 'creativeSkill' | 'skillFor'>) {
  const note = (decision: CreativeSkillDecision, changes: RunChanges = {}) =>
    log.event('creative-skill.resolved', { ...decision }, { ...changes, creativeSkill: { ...decision } });

  return Object.freeze({
    async begin(): Promise<CreativeSkillDecision> {
      const decision = creativeSkill ?? NONE;
      await note(decision);
      return decision;
    },
    /** With what the model is told of a new one; nothing when the request has ended meanwhile. */
    async after(steered: string): Promise<string | undefined> {
      const { creativeSkill: before, requestedSkillId } = log.run();
      const text = agentAuthoredUserText(effectiveControllerUserText(log.run()));
      const found = await skillFor?.(text, requestedSkillId);
      const run = log.run();
      if (run.status !== 'running') return undefined;
      const decision = found?.decision ?? (before as CreativeSkillDecision | undefined) ?? NONE;
      const route = run.route as AgentRoute | undefined;
      await note(decision, {
        // Other words may need other tools.
        ...(route && { route: { ...refineRouteCapabilities(route, text, decision) } }),
        // What is new has to be done before anybody judges it.
        ...(run.stage === 'verifier' && { stage: 'executor' }),
      });
      const isNew = decision.skillId !== undefined && decision.skillId !== before?.skillId;
      return steered + (isNew ? found?.instructions : '');
    },
  });
}
