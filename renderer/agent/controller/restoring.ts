// A stored request that a window takes up again: as it stands, and by the rules of today. It never gets more steps than it began
// with.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import {
  canRecoverCommittedDrawingReadback,
  canRetrySettledDirectVerifier,
} from '../../../config/contracts/agents/drawing-readback.ts';
import {
  agentAuthoredUserText,
  effectiveControllerUserText,
} from '../../../config/contracts/agents/steering.ts';
import {
  verificationRecoveryCandidate,
  verificationSupplementCandidate,
} from '../../../config/contracts/agents/verifier-supplement.ts';
import { GENERAL_ROUTE, isGeneralMaintenance, maintenanceOf } from '../intent/execution-contexts.ts';
import { type AgentRoute, type CreativeSkillChoice, decideAgentRoute } from '../intent/route-decision.ts';
import { refineRouteCapabilities, routeOf } from '../intent/route-refinement.ts';
import { workingLanguageOf } from './new-request.ts';
import { failPlanStage, isStagePlan } from './plans/stage-plan.ts';
import { agentControllerConfig, type RoleTexts } from './roles.ts';
import { unsettledStage } from './ways-on.ts';

/**
 * Handed to failPlanStage as the reason when the stage of a failed run is closed.
 */
const UNSETTLED = {
  code: 'RESTORED_FAILED_STAGE',
  message: 'Recovered a failed controller whose active stage was not settled.',
};

/** Fails for one whose steps can't be counted. */
export function restoredRun(
  prior: AgentControllerRun,
  texts: RoleTexts,
  now = Date.now(),
): AgentControllerRun {
  const { plan } = prior;
  // Only a run stored as failed is searched for an unsettled stage. With another status stageId
  // stays undefined, and the plan is carried over as it is.
  const stageId = prior.status === 'failed' ? unsettledStage(plan) : undefined;
  // The order matters: what follows the spread of prior replaces what was stored, while events and
  // sequence stay, so the next step goes on counting from there. A role's limit becomes the
  // smaller of the stored one and today's: 40 stored against 60 now gives 40, and 60 against 40
  // gives 40 too.
  return {
    ...prior,
    workingLanguage: prior.workingLanguage ?? workingLanguageOf(prior.userText),
    configuration: agentControllerConfig(texts, now, prior),
    providerTurnCount: prior.providerTurnCount ?? 0,
    roleStepCounts: prior.roleStepCounts ?? {},
    ...refreshedRoute(prior),
    ...(stageId && isStagePlan(plan) && { plan: failPlanStage(plan, stageId, UNSETTLED, now) }),
  };
}

/** Whoever only judges again what was done keeps the way that it was done by. */
const isOnlyJudged = (run: AgentControllerRun): boolean =>
  run.verifierSupplement !== undefined ||
  verificationRecoveryCandidate(run) ||
  verificationSupplementCandidate(run) !== undefined ||
  canRecoverCommittedDrawingReadback(run) ||
  canRetrySettledDirectVerifier(run);

/**
 * Returns just the fields to lay over the stored run. An empty object therefore means that the
 * stored route, skills and tool names stay.
 */
function refreshedRoute(run: AgentControllerRun): Partial<AgentControllerRun> {
  const stored = routeOf(run);
  if (!stored || isOnlyJudged(run)) return {};
  const isGeneral = isGeneralMaintenance(run);
  const route = isGeneral ? GENERAL_ROUTE : routeNow(run, stored);
  // The comparison is by text, so the order of keys counts as well. A difference costs an executor
  // its loaded skills, since those were loaded under the other route.
  const isOther = JSON.stringify(route) !== JSON.stringify(stored);
  // The route is copied, so the run doesn't hold the GENERAL_ROUTE object itself.
  // providerToolNames has to be named with undefined: if it were left out, the spread in
  // restoredRun would keep the stored names.
  return {
    route: { ...route },
    ...(isOther && run.stage === 'executor' && { loadedSkills: [] }),
    // Its tools are chosen anew.
    ...(isGeneral && { providerToolNames: undefined, toolSelectionResetAt: run.sequence }),
  };
}

function routeNow(run: AgentControllerRun, stored: AgentRoute): AgentRoute {
  const userText = agentAuthoredUserText(effectiveControllerUserText(run));
  const creativeSkill = run.creativeSkill as CreativeSkillChoice | undefined;
  const maintenance = maintenanceOf(run);
  // With a maintenance artifact the route is decided from the beginning. Only an owned route is
  // taken from that; another outcome falls through to the stored route, which is then refined.
  if (maintenance.maintenanceArtifact) {
    const decision = decideAgentRoute({
      userText,
      creativeSkill: creativeSkill ?? { status: 'none' },
      ...maintenance,
    });
    if (decision.kind === 'owned-route') return decision.route;
  }
  return refineRouteCapabilities(stored, userText, creativeSkill, run.routingMode === 'semantic');
}
