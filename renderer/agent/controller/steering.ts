// What the user adds while his request is at work. It is written down at once, and heard at the next turn of the model.
import {
  agentSteeringAuthoredText,
  effectiveControllerUserText,
  type SteeringInput,
} from '../../../config/contracts/agents/steering.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import type { AgentRoute } from '../intent/route-decision.ts';
import { refineRouteCapabilities } from '../intent/route-refinement.ts';
import { verifierEvidenceSummary } from './evidence/evidence-summary.ts';
import type { RunLog } from './run-log.ts';

export interface ControllerSteeringInput extends SteeringInput {
  readonly executionContext?: string;
  readonly queueItemId?: string;
}

export interface ControllerSteering {
  accept(input: ControllerSteeringInput): Promise<void>;
  hasPending(): boolean;
  /** What the model is told of it; nothing when there is nothing new. */
  apply(): Promise<string | undefined>;
}

const APPLY =
  'Apply the latest user steering in this same request. Preserve completed tool receipts and original constraints unless explicitly revised. Do not repeat completed host actions.';

const SETTLED = '[Already settled host receipts; do not repeat]';

export function createSteering(
  log: RunLog,
  onHeard: (inputIds: readonly string[]) => void,
): ControllerSteering {
  let accepting = 0;
  let last: Promise<unknown> = Promise.resolve();

  async function accept(input: ControllerSteeringInput): Promise<void> {
    const { requestId, status, steering, verifierSupplement } = log.run();
    const isAtWork = status === 'running' || status === 'waiting-approval';
    // Leave to check again holds for what was asked when it was given.
    if (!isAtWork || verifierSupplement) throw failure('AGENT_STEER_NO_ACTIVE_TURN');
    if (!input.id || !isNonBlank(input.text)) throw failure('AGENT_STEER_INPUT_REQUIRED');
    const isKnown =
      steering?.appliedIds.includes(input.id) || steering?.pending.some(({ id }) => id === input.id);
    if (!isKnown) await log.event('user.steering.accepted', { input: { ...input }, requestId });
  }

  return Object.freeze({
    accept(input: ControllerSteeringInput) {
      accepting += 1;
      const accepted = last
        .then(() => accept(input))
        .finally(() => {
          accepting -= 1;
        });
      last = accepted.catch(() => {});
      return accepted;
    },
    hasPending: () => accepting > 0 || (log.run().steering?.pending.length ?? 0) > 0,
    async apply() {
      await last;
      const { status, steering, requestId, executionContext } = log.run();
      const inputs = (steering?.pending ?? []) as readonly ControllerSteeringInput[];
      if (status !== 'running' || inputs.length === 0) return undefined;
      const context = [executionContext, ...inputs.map((input) => input.executionContext)].filter(isNonBlank);
      const detail = { inputIds: inputs.map(({ id }) => id), requestId };
      const said = [effectiveControllerUserText(log.run()), ...inputs.map(agentSteeringAuthoredText)];
      const route = log.run().route as AgentRoute | undefined;
      await log.event('user.steering.applied', detail, {
        ...(context.length > 0 && { executionContext: context.join('\n\n') }),
        // Other words may need other tools.
        ...(route && { route: { ...refineRouteCapabilities(route, said.join('\n\n')) } }),
      });
      onHeard(detail.inputIds);
      const settled = JSON.stringify(verifierEvidenceSummary(log.run().toolResults ?? []));
      return [APPLY, inputs.map(agentSteeringAuthoredText).join('\n\n'), SETTLED, settled].join('\n');
    },
  });
}
