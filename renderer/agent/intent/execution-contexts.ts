// What the workspace's own work says of itself in the first line of its context: nobody has to guess its route from its words.
import {
  MODEL_ADAPTATION_CONTEXT_MARKER,
  modelAdaptationIdentity,
} from '../../../config/contracts/agents/adaptation-identity.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { AgentRoute } from './route-decision.ts';

/** With which the context of every request begins that no message has asked for. */
export const AUXILIARY_EXECUTION_CONTEXT_PREFIX = MODEL_ADAPTATION_CONTEXT_MARKER;

/** What it looks after; nothing for a request of the user. */
export function maintenanceOf(run: AgentControllerRun): {
  readonly environmentCheck?: true;
  readonly maintenanceArtifact?: string;
} {
  const identity = modelAdaptationIdentity(run);
  if (!identity) return {};
  if (identity.environmentCheck) return { environmentCheck: true };
  // Why a card fails may stand in its workflow or its files as well.
  return { maintenanceArtifact: identity.nodeFailure ? GENERAL_ROUTE.artifact : 'model.configuration' };
}

/** Of work that isn't about one kind of thing: its own tools say what it may do. */
export const GENERAL_ROUTE: AgentRoute = {
  routeKind: 'direct',
  routeOwner: 'direct',
  artifact: 'general',
  requiredCapabilities: [],
};

export const isGeneralMaintenance = (run: AgentControllerRun): boolean =>
  maintenanceOf(run).maintenanceArtifact === GENERAL_ROUTE.artifact;
