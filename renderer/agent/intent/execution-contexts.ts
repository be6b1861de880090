// What the workspace's own work says of itself in the first line of its context: nobody has to guess its route from its words.
import {
  MODEL_ADAPTATION_CONTEXT_MARKER,
  modelAdaptationIdentity,
} from '../../../config/contracts/agents/adaptation-identity.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';

/** With which the context of every request begins that no message has asked for. */
export const AUXILIARY_EXECUTION_CONTEXT_PREFIX = MODEL_ADAPTATION_CONTEXT_MARKER;

/** What it looks after; nothing for a request of the user. */
export function maintenanceOf(run: AgentControllerRun): {
  readonly environmentCheck?: true;
  readonly maintenanceArtifact?: string;
} {
  const identity = modelAdaptationIdentity(run);
  if (!identity) return {};
  return identity.environmentCheck
    ? { environmentCheck: true }
    : { maintenanceArtifact: 'model.configuration' };
}
