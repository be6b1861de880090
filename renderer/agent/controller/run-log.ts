// The record of one request, as it grows: a run is replaced, never changed, and the next step is made when the project has the one
// before. What couldn't be written stops the request; it is tried again before anything else.
import type {
  AgentControllerEvent,
  AgentControllerRun,
  CheckpointFailure,
} from '../../../config/contracts/agents/controller-runs.ts';
import { redactAgentPublicText } from '../../../config/contracts/agents/public-failure-text.ts';
import { controllerSteeringState } from '../../../config/contracts/agents/steering.ts';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { WriteCheckpoint } from '../journal/controller-checkpoints.ts';

/** What a step changes besides its event. */
export type RunChanges = Partial<
  Omit<AgentControllerRun, 'kind' | 'requestId' | 'projectId' | 'sequence' | 'events' | 'steering'>
>;

/** From the run as it stands when the step is made: others may have made one in between. */
export type RunChange = (run: AgentControllerRun) => RunChanges;

export interface RunLog {
  run(): AgentControllerRun;
  /** Fails when the project doesn't take it; the request stands still from then on. */
  event(type: string, detail?: JsonObject, changes?: RunChanges | RunChange): Promise<AgentControllerRun>;
  /** What couldn't be written; false when it still can't. */
  retry(): Promise<boolean>;
  /** The run as it would stand with the step that still waits to be written. */
  waiting(): AgentControllerRun | undefined;
}

const FAILED = 'AGENT_CONTROLLER_CHECKPOINT_FAILED';
const MAX_CAUSE = 512;

export function createRunLog(
  first: AgentControllerRun,
  write: WriteCheckpoint,
  onChange: (run: AgentControllerRun) => void = () => {},
): RunLog {
  let run = first;
  let pending: AgentControllerRun | undefined;
  let written = first.toolResults?.length ?? 0;
  let last: Promise<unknown> = Promise.resolve();

  const adopt = (next: AgentControllerRun): void => {
    run = next;
    onChange(next);
  };

  async function take(type: string, detail: JsonObject | undefined, change: RunChanges | RunChange) {
    if (pending) throw failure(FAILED);
    const changes = typeof change === 'function' ? change(run) : change;
    const sequence = run.sequence + 1;
    const event: AgentControllerEvent = {
      sequence,
      at: Date.now(),
      type,
      stage: run.stage,
      ...(detail && { detail }),
    };
    const events = [...run.events, event];
    const isSteering = type.startsWith('user.steering.');
    const steering = isSteering && { steering: controllerSteeringState(events) };
    const next = withoutAbsent({ ...run, ...changes, sequence, events, ...steering }) as AgentControllerRun;
    await commit(next);
    return run;
  }

  async function commit(next: AgentControllerRun): Promise<void> {
    try {
      await write(next, written);
      written = next.toolResults?.length ?? 0;
      pending = undefined;
      adopt(next);
    } catch (error) {
      pending = next;
      adopt({ ...next, status: 'outcome-unknown', checkpointFailure: diagnosis(next, error) });
      throw failure(FAILED, {}, { cause: error });
    }
  }

  return Object.freeze({
    run: () => run,
    waiting: () => pending,
    event(type: string, detail?: JsonObject, changes: RunChanges | RunChange = {}) {
      const taken = last.then(() => take(type, detail, changes));
      last = taken.catch(() => {});
      return taken;
    },
    async retry() {
      if (!pending) return true;
      return commit(pending).then(
        () => true,
        () => false,
      );
    },
  });
}

function diagnosis(
  { sequence, events, toolResults = [] }: AgentControllerRun,
  error: unknown,
): CheckpointFailure {
  const eventBytes = JSON.stringify(events.at(-1)).length;
  const cause = redactAgentPublicText(messageOf(error)).slice(0, MAX_CAUSE);
  return {
    code: FAILED,
    sequence,
    diagnosticCode: failureOf(error).code.slice(0, 128),
    diagnosticDetails: `eventBytes=${eventBytes};toolCount=${toolResults.length};eventCount=${events.length};cause=${cause}`,
  };
}
