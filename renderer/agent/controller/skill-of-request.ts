// The skill that a request is a job for, as its record tells it. What the user adds may make it a job for another one.
import type { CreativeSkillDecision } from '../skills/skill-routes.ts';
import type { ControllerHost } from './provider-turns.ts';

export function createSkillOfRequest({
  log,
  creativeSkill,
  skillFor,
}: Pick<ControllerHost, 'log' | 'creativeSkill' | 'skillFor'>) {
  const note = (decision: CreativeSkillDecision) => log.event('creative-skill.resolved', { ...decision });
  return Object.freeze({
    async begin() {
      if (creativeSkill) await note(creativeSkill);
    },
    /** With what the model is told of a new one. */
    async after(steered: string): Promise<string> {
      // The first line is the workspace's own.
      const found = await skillFor?.(steered.slice(steered.indexOf('\n')));
      if (!found || found.decision.skillId === creativeSkill?.skillId) return steered;
      await note(found.decision);
      return steered + found.instructions;
    },
  });
}
