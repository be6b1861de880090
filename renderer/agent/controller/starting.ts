// How a request begins: the skill that it is a job for, its stages and its way, each written down as it is settled. Only what
// can't be known is asked; everything else begins at once.
import {
  agentAuthoredUserText,
  effectiveControllerUserText,
} from '../../../config/contracts/agents/steering.ts';
import { GENERAL_ROUTE, isGeneralMaintenance, maintenanceOf } from '../intent/execution-contexts.ts';
import { openingQuestionOf } from '../intent/opening-questions.ts';
import { decideAgentRoute } from '../intent/route-decision.ts';
import { skillRequiredCapabilities } from '../intent/route-refinement.ts';
import { isWorkflowExemptRequest, resolveStagedWorkflow } from '../intent/staged-workflows.ts';
import { SKILL_CATALOG } from '../skills/skill-presentation.ts';
import type { CreativeSkillDecision } from '../skills/skill-routes.ts';
import { skillQuestionKind } from '../skills/unclear-skill.ts';
import type { Asking } from './asking.ts';
import { validateQuestionParams } from './questions.ts';
import type { Next, RequestEnd } from './request-end.ts';
import type { RunLog } from './run-log.ts';
import type { createSkillOfRequest } from './skill-of-request.ts';

/**
 * Takes a request from its first event to the text its model begins with, or to a question, a
 * failure or something made directly. startRequest settles the skill and hands over to findWay,
 * which records the workflow, decides the route and may ask first. The run in the log is the
 * shared state: each step writes to it and later ones read it again, so the order of the events
 * matters. Undefined as the next step means that there is nothing to tell a model now, as after a
 * question.
 */
export interface StartHost {
  readonly log: RunLog;
  readonly asking: Asking;
  readonly ends: Pick<RequestEnd, 'fail'>;
  readonly skill: Pick<ReturnType<typeof createSkillOfRequest>, 'begin' | 'ask'>;
  /**
   * What needs nothing but one medium is made before any model hears of it, and a film from a card as it is saved before its way is
   * looked for; nothing where somebody has to think about it first.
   */
  makeDirectly(): Promise<{ readonly next: Next } | undefined>;
}

/**
 * All but code goes into the route of a question; code is what the request fails with when that
 * question isn't valid.
 */
const OPENINGS = {
  'short-video-plan': {
    artifact: 'short-video-plan',
    requiredCapabilities: ['canvas'],
    code: 'SHORT_VIDEO_PLAN_QUESTION_INVALID',
  },
  'bare-video-route': {
    artifact: 'video',
    requiredCapabilities: ['canvas', 'comfyui'],
    code: 'BARE_VIDEO_ROUTE_QUESTION_INVALID',
  },
} as const;

const FROM_PICTURE = [
  'Read the current canvas first and reuse a suitable picture that is there. Where there is none, make the reference picture first, and give 3d.generate its own card or asset as the source.',
  'An empty canvas is fine. Never create a placeholder model, and never call 3d.generate without a picture.',
].join('\n');

export async function startRequest(host: StartHost): Promise<Next> {
  const { log } = host;
  const { requestedSkillId, sequence } = log.run();
  // A log that already has events isn't given a second run.started.
  if (sequence === 0) await log.event('run.started', requestedSkillId ? { requestedSkillId } : {});
  // The result wraps next because next itself may be undefined. Testing next directly would take
  // something made for nothing made.
  const film = await host.makeDirectly();
  if (film) return film.next;
  const creativeSkill = await host.skill.begin();
  // When the skill's question can't be asked, ask gives false and the request goes on with the
  // skill left unclear.
  const isAsked = skillQuestionKind(creativeSkill) !== undefined && (await host.skill.ask(creativeSkill));
  return isAsked ? undefined : findWay(host, creativeSkill);
}

/** Once its skill is known, or that it needs none. */
export async function findWay(host: StartHost, creativeSkill: CreativeSkillDecision): Promise<Next> {
  const { log } = host;
  const { requestedSkillId, routingMode } = log.run();
  const userText = currentUserText(log);
  const isGeneral = isGeneralMaintenance(log.run());
  const workflow =
    (!isGeneral && resolveStagedWorkflow(userText, creativeSkill.status === 'selected')) || null;
  // A null workflow is written down as well, so the run says that there is none.
  await log.event('workflow.resolved', workflow && { ...workflow }, {
    workflow: workflow && { ...workflow },
  });
  if (isGeneral) {
    const route = { ...GENERAL_ROUTE };
    await log.event('route.selected', route, { route, stage: 'executor' });
    return userText;
  }
  // The stage is left as it is and no route is set, since the choice is the agent's here.
  if (routingMode === 'semantic') {
    await log.event('route.requested', { authority: 'agent', toolsAllowed: false });
    return userText;
  }

  const maintenance = maintenanceOf(log.run());
  const decision = decideAgentRoute({
    userText,
    workflow: workflow ?? undefined,
    creativeSkill,
    ...maintenance,
    skillCapabilities: (skillId, asked) =>
      skillRequiredCapabilities(skillId, asked, { cleanupSkills: SKILL_CATALOG.skills }),
  });
  await log.event('media-agent.route.resolved', { ...decision });
  // A skill named by the user, an environment check or a maintenance artifact already says enough,
  // so no opening question is asked.
  const isClear = requestedSkillId || maintenance.environmentCheck || maintenance.maintenanceArtifact;
  // Has to come before the route is selected: askFirst writes an 'ask' route of its own, and the
  // stage must not move to the executor while an answer is awaited.
  if (!isClear && (await askFirst(host))) return undefined;
  if (decision.kind !== 'owned-route') return userText;

  const route = { ...decision.route };
  await log.event('route.selected', route, { route, stage: 'executor' });
  // Tried a second time because the route is on record now, which it wasn't at the first try in
  // startRequest.
  const made = await host.makeDirectly();
  if (made) return made.next;
  // A 3D request is told how to get its source picture in place of the user's words.
  return route.artifact === '3d.generate' ? FROM_PICTURE : userText;
}

const currentUserText = (log: RunLog): string =>
  agentAuthoredUserText(effectiveControllerUserText(log.run()));

/** Two requests say too little to begin with: whether that was so. */
async function askFirst({ log, asking, ends }: StartHost): Promise<boolean> {
  const { requestId, workingLanguage = 'zh-CN' } = log.run();
  const text = currentUserText(log);
  const opening = isWorkflowExemptRequest(text) ? undefined : openingQuestionOf(text, workingLanguage);
  if (!opening) return false;
  const { kind, question, header, options } = opening;
  // Splits off the failure code so that it doesn't end up in the recorded route.
  const { code, ...way } = OPENINGS[kind];
  const asked = validateQuestionParams(`${requestId}:${kind}`, {
    question,
    header,
    options: options.map(({ label, description }) => ({ label, description })),
  });
  // True here too, though nothing was asked: the request has been failed, and findWay must stop.
  if (!asked) {
    await ends.fail(code);
    return true;
  }
  const route = { routeKind: 'ask', routeOwner: 'direct', ...way, questions: asked.questions };
  // Written before the question goes out, and clears the workflow that findWay has just recorded.
  await log.event('route.selected', route, { route, workflow: null });
  await asking.ask(asked, { kind });
  return true;
}
