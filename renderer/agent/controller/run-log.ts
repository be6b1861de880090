// The record of one request, as it grows: a run is replaced, never changed, and the next step is made when the project has the one
// before.
import type {
  AgentControllerEvent,
  AgentControllerRun,
} from '../../../config/contracts/agents/controller-runs.ts';
import { controllerSteeringState } from '../../../config/contracts/agents/steering.ts';
import { type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import { CHECKPOINT_FAILED } from '../journal/checkpoint-failure.ts';
import { createControllerCheckpointQueue } from '../journal/checkpoint-queue.ts';
import type { CheckpointController } from '../journal/controller-checkpoints.ts';

/** What a step changes besides its event. */
export type RunChanges = Partial<
  Omit<AgentControllerRun, 'kind' | 'requestId' | 'projectId' | 'sequence' | 'events' | 'steering'>
>;

/** From the run as it stands when the step is made: others may have made one in between. */
export type RunChange = (run: AgentControllerRun) => RunChanges;

export interface RunLog {
  run(): AgentControllerRun;
  /** Fails when the project doesn't take it; the request stands still from then on. */
  event(
    type: string,
    detail?: JsonObject | null,
    changes?: RunChanges | RunChange,
  ): Promise<AgentControllerRun>;
  /**
   * Writes the step that waits. True when the request stands as it stood then; false when nothing waited, or when nobody knows what
   * has become of it since. Fails when it still can't be written.
   */
  retry(): Promise<boolean>;
  /** A step waits to be written. */
  hasPending(): boolean;
  /** Of the step that the project doesn't have yet. */
  uncommittedSequence(): number | undefined;
  /** Settles when no step is being written. */
  settled(): Promise<unknown>;
}

export interface RunLogOptions {
  onChange?(run: AgentControllerRun): void;
  /** What has been called, so that a request that is taken up again goes on counting. */
  loopFingerprints?(): readonly string[];
}

const OPEN: readonly string[] = ['running', 'outcome-unknown'];

export function createRunLog(
  first: AgentControllerRun,
  checkpointController: CheckpointController,
  { onChange, loopFingerprints }: RunLogOptions = {},
): RunLog {
  let run = first;
  let last: Promise<unknown> = Promise.resolve();
  const checkpoints = createControllerCheckpointQueue(checkpointController);

  const adopt = (next: AgentControllerRun): void => {
    run = next;
    onChange?.(next);
  };

  async function take(type: string, detail: JsonObject | null | undefined, change: RunChanges | RunChange) {
    const changes = typeof change === 'function' ? change(run) : change;
    const sequence = run.sequence + 1;
    const event: AgentControllerEvent = {
      sequence,
      at: Date.now(),
      type,
      stage: run.stage,
      ...(detail !== undefined && { detail }),
    };
    const events = [...run.events, event];
    const isSteering = type.startsWith('user.steering.');
    const next = {
      ...run,
      ...changes,
      sequence,
      events,
      ...(loopFingerprints && { loopFingerprints: loopFingerprints() }),
      ...(isSteering && { steering: controllerSteeringState(events) }),
    };
    await checkpoints.event(withoutAbsent(next) as AgentControllerRun, adopt);
    return run;
  }

  function event(type: string, detail?: JsonObject | null, changes: RunChanges | RunChange = {}) {
    const taken = last.then(() => take(type, detail, changes));
    last = taken.catch(() => {});
    return taken;
  }

  return Object.freeze({
    run: () => run,
    event,
    async retry() {
      const written = await checkpoints.retry();
      if (!written) return false;
      adopt(written);
      if (!OPEN.includes(written.status)) return true;
      await event('run.outcome-unknown', { code: CHECKPOINT_FAILED }, { status: 'outcome-unknown' });
      return false;
    },
    hasPending: checkpoints.hasPending,
    uncommittedSequence: checkpoints.uncommittedSequence,
    settled: () => last,
  });
}
