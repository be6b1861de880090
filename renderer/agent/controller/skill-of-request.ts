// The skill that a request is a job for, as its record tells it. What the user adds may make it a job for another one.

import {
  agentAuthoredUserText,
  effectiveControllerUserText,
} from '../../../config/contracts/agents/steering.ts';
import { refineRouteCapabilities, routeOf } from '../intent/route-refinement.ts';
import type { CreativeSkillDecision } from '../skills/skill-routes.ts';
import { skillNamedBy, skillQuestion, skillQuestionKind } from '../skills/unclear-skill.ts';
import type { Asking } from './asking.ts';
import type { ControllerHost } from './controller-host.ts';
import type { RunChanges } from './run-log.ts';

const NONE: CreativeSkillDecision = { status: 'none', candidates: [], reason: 'no-semantic-match' };

export function createSkillOfRequest(
  { log, creativeSkill, skills }: Pick<ControllerHost, 'log' | 'creativeSkill' | 'skills'>,
  asking: Asking,
) {
  const known = () => log.run().creativeSkill as CreativeSkillDecision | undefined;
  const language = () => log.run().workingLanguage ?? 'zh-CN';
  const authoredText = () => agentAuthoredUserText(effectiveControllerUserText(log.run()));
  const note = (decision: CreativeSkillDecision, changes: RunChanges = {}) =>
    log.event('creative-skill.resolved', { ...decision }, { ...changes, creativeSkill: { ...decision } });

  let instructions = '';

  return Object.freeze({
    async begin(): Promise<CreativeSkillDecision> {
      const decision = creativeSkill ?? known() ?? NONE;
      await note(decision);
      return decision;
    },
    /** Which one it is to be, where the words don't say it. False when nobody can be asked that. */
    async ask(decision: CreativeSkillDecision): Promise<boolean> {
      const kind = skillQuestionKind(decision)!;
      const question = skillQuestion(`${log.run().requestId}:${kind}`.slice(-120), decision, language());
      if (question) await asking.ask(question, { kind });
      return question !== undefined;
    },
    async chosen(answer: string): Promise<CreativeSkillDecision> {
      const before = known() ?? NONE;
      const skillId = skillNamedBy(answer, before, language());
      if (!skillId) {
        await note(NONE);
        return NONE;
      }
      if (before.status === 'disabled') await skills?.switchOn(skillId);
      const decision = { ...before, status: 'selected', skillId } as const;
      await note(decision, { requestedSkillId: skillId });
      instructions = (await skills?.instructions(skillId, authoredText())) ?? '';
      return decision;
    },
    /** How the one is used that the user has chosen, for each turn. */
    instructions: () => instructions,
    /** With what the model is told of a new one; nothing when the request has ended meanwhile. */
    async after(steered: string): Promise<string | undefined> {
      const before = known();
      const text = authoredText();
      const found = await skills?.skillFor(text, log.run().requestedSkillId);
      const run = log.run();
      if (run.status !== 'running') return undefined;
      const decision = found?.decision ?? before ?? NONE;
      const route = routeOf(run);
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
