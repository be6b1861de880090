// What the user adds while his request is at work. It is written down at once, and heard at the next turn of the model.
import type { AgentControllerRun, SteeringInput } from '../../../config/contracts/agents/controller-runs.ts';
import {
  agentSteeringAuthoredText,
  effectiveControllerUserText,
} from '../../../config/contracts/agents/steering.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank, isNonEmptyText } from '../../../config/contracts/json-values.ts';
import { refineRouteCapabilities, routeOf } from '../intent/route-refinement.ts';
import { verifierEvidenceSummary } from './evidence/evidence-summary.ts';
import type { RunChanges, RunLog } from './run-log.ts';
import { isPausedGoal } from './ways-on.ts';

export interface ControllerSteeringInput extends SteeringInput {
  /** The settings that it was written with. */
  readonly selection?: unknown;
  /** It had waited in the line. */
  readonly queueItemId?: string;
  /** That the user has named in it. */
  readonly skillId?: string;
  readonly executionContext?: string;
}

export interface AcceptedSteering {
  readonly requestId: string;
  readonly inputId: string;
}

export type HearInputs = (inputs: readonly ControllerSteeringInput[]) => void;

export interface ControllerSteering {
  /** Fails when that request hears nothing more. */
  accept(requestId: string, input: ControllerSteeringInput): Promise<AcceptedSteering>;
  hasPending(): boolean;
  /** What the model is told of it; nothing when there is nothing new. */
  apply(onApplied?: HearInputs): Promise<string | undefined>;
}

/** A request at work that hears what is added to it. */
export interface SteeringTarget {
  run(): AgentControllerRun;
  /** The message in which it is answered. */
  readonly answerId: string;
  steer: ControllerSteering['accept'];
}

/** Of a request that the controller works on, or of one that is answered at once. */
export type SteeredRun = Pick<RunLog, 'run' | 'event'>;

const APPLY =
  'The user has added this to the request at work. It goes before what was said earlier; what is done stays done.';

const SETTLED = '[Already settled host receipts; do not repeat]';

const isOpen = (run: AgentControllerRun): boolean =>
  run.status === 'running' || run.status === 'waiting-approval' || isPausedGoal(run);

export function createControllerSteering(
  log: SteeredRun,
  changesFor: (inputs: readonly ControllerSteeringInput[]) => RunChanges = () => ({}),
): ControllerSteering {
  let accepting = 0;
  let last: Promise<unknown> = Promise.resolve();

  function assertOpen(): void {
    // Leave to check again holds for what was asked when it was given.
    if (!isOpen(log.run()) || log.run().verifierSupplement) throw failure('AGENT_STEER_NO_ACTIVE_TURN');
  }

  async function accept(target: string, input: ControllerSteeringInput): Promise<AcceptedSteering> {
    const { requestId, steering } = log.run();
    if (target !== requestId) throw failure('AGENT_STEER_REQUEST_CHANGED');
    assertOpen();
    if (!isNonEmptyText(input.id) || !isNonBlank(input.text)) throw failure('AGENT_STEER_INPUT_REQUIRED');
    const isKnown =
      steering?.appliedIds.includes(input.id) || steering?.pending.some(({ id }) => id === input.id);
    if (!isKnown) {
      // The end of the request may be on its way into the project, and nothing comes after that.
      await log.event('user.steering.accepted', { input: structuredClone({ ...input }), requestId }, () => {
        assertOpen();
        return {};
      });
    }
    return { requestId, inputId: input.id };
  }

  return Object.freeze({
    accept(requestId: string, input: ControllerSteeringInput) {
      accepting += 1;
      const accepted = last
        .then(() => accept(requestId, input))
        .finally(() => {
          accepting -= 1;
        });
      last = accepted.catch(() => {});
      return accepted;
    },
    hasPending: () => accepting > 0 || (log.run().steering?.pending.length ?? 0) > 0,
    async apply(onApplied?: HearInputs) {
      await last;
      const { status, steering, requestId, executionContext } = log.run();
      const inputs = (steering?.pending ?? []) as readonly ControllerSteeringInput[];
      if (status !== 'running' || inputs.length === 0) return undefined;
      const context = [executionContext, ...inputs.map((input) => input.executionContext)].filter(isNonBlank);
      const requestedSkillId = inputs.findLast(({ skillId }) => isNonEmptyText(skillId))?.skillId;
      await log.event(
        'user.steering.applied',
        { inputIds: inputs.map(({ id }) => id), requestId },
        {
          ...(context.length > 0 && { executionContext: context.join('\n\n') }),
          ...(requestedSkillId && { requestedSkillId, loadedSkills: [] }),
          ...changesFor(inputs),
        },
      );
      onApplied?.(inputs);
      return `${APPLY}\n${inputs.map(agentSteeringAuthoredText).join('\n\n')}`;
    },
  });
}

/** For a request that is taken to a verified answer: other words may need other tools, and what was done stays done. */
export function createSteering(
  log: RunLog,
  onHeard: (inputIds: readonly string[]) => void,
): ControllerSteering {
  const steering = createControllerSteering(log, (inputs) => {
    const said = [effectiveControllerUserText(log.run()), ...inputs.map(agentSteeringAuthoredText)];
    const route = routeOf(log.run());
    return route ? { route: { ...refineRouteCapabilities(route, said.join('\n\n')) } } : {};
  });
  return Object.freeze({
    ...steering,
    async apply() {
      const told = await steering.apply((inputs) => onHeard(inputs.map(({ id }) => id)));
      if (told === undefined) return undefined;
      const { toolResults = [] } = log.run();
      const settled = [SETTLED, JSON.stringify(verifierEvidenceSummary(toolResults))];
      return [told, ...(toolResults.length > 0 ? settled : [])].join('\n');
    },
  });
}
