// The steps of one request on their way into the project, one at a time. One that couldn't be written stops all that would come
// after it, until it is.
import type {
  AgentControllerRun,
  CheckpointFailure,
} from '../../../config/contracts/agents/controller-runs.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { CHECKPOINT_FAILED, checkpointFailure } from './checkpoint-failure.ts';
import type { CheckpointController } from './controller-checkpoints.ts';

export interface ControllerCheckpointQueue {
  /** Shows the run as it stands then, also where it fails. */
  event(next: AgentControllerRun, adopt: (run: AgentControllerRun) => void): Promise<void>;
  /** The run whose last step waited, now that the project has it; nothing where none did. Fails when it still can't be written. */
  retry(): Promise<AgentControllerRun | undefined>;
  hasPending(): boolean;
  /** Of the step that is being written, or couldn't be. */
  uncommittedSequence(): number | undefined;
  error(cause?: unknown): Error & { readonly detail?: CheckpointFailure };
}

export function createControllerCheckpointQueue(
  checkpointController: CheckpointController,
): ControllerCheckpointQueue {
  let pending: AgentControllerRun | undefined;
  let inFlightSequence: number | undefined;
  let known: CheckpointFailure | undefined;

  const error = (cause?: unknown) =>
    Object.assign(failure(CHECKPOINT_FAILED, {}, { cause }), known && { detail: { ...known } });

  return Object.freeze({
    async event(next: AgentControllerRun, adopt: (run: AgentControllerRun) => void) {
      if (pending) throw error();
      inFlightSequence = next.sequence;
      try {
        await checkpointController(next);
        adopt(next);
      } catch (cause) {
        pending = next;
        known = checkpointFailure(next, cause);
        adopt({ ...next, status: 'outcome-unknown', checkpointFailure: known });
        throw error(cause);
      } finally {
        inFlightSequence = undefined;
      }
    },
    async retry() {
      if (!pending) return undefined;
      try {
        await checkpointController(pending);
      } catch (cause) {
        known = checkpointFailure(pending, cause);
        throw error(cause);
      }
      const written = pending;
      pending = undefined;
      known = undefined;
      return written;
    },
    hasPending: () => pending !== undefined,
    uncommittedSequence: () => inFlightSequence ?? pending?.sequence,
    error,
  });
}
