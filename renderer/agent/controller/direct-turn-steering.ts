// A message that is answered at once hears what is added to it, too. It has no record of its own in the project: what was added
// is kept where it was said.
import type {
  AgentControllerRun,
  ControllerRunStatus,
} from '../../../config/contracts/agents/controller-runs.ts';
import { effectiveControllerUserText } from '../../../config/contracts/agents/steering.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { CHECKPOINT_FAILED } from '../journal/checkpoint-failure.ts';
import type { CheckpointController } from '../journal/controller-checkpoints.ts';
import { createRunLog } from './run-log.ts';
import {
  type AcceptedSteering,
  type ControllerSteeringInput,
  createControllerSteering,
  type HearInputs,
} from './steering.ts';

export type DirectTurn = Pick<
  AgentControllerRun,
  'requestId' | 'projectId' | 'canvasId' | 'threadKey' | 'provider' | 'userText' | 'dispatchBudgetPolicy'
>;

export interface DirectTurnSteering {
  snapshot(): AgentControllerRun & { readonly checkpointPendingSequence?: number };
  currentProviderRequestId(): string;
  bindProviderRequestId(requestId: string): void;
  /** Whether what a provider is at work on is this turn. */
  ownsTransport(requestId: string): boolean;
  steer(requestId: string, input: ControllerSteeringInput): Promise<AcceptedSteering>;
  hasPending(): boolean;
  /** Fails when the project couldn't take what was added. */
  apply(onApplied?: HearInputs): Promise<string | undefined>;
  authoredText(): string;
  /** False while something waits to be heard; from then on nothing more is taken. */
  tryComplete(): boolean;
  close(status?: ControllerRunStatus): void;
}

export function createDirectTurnSteering(
  initial: DirectTurn,
  persist: CheckpointController,
  changed: () => void = () => {},
): DirectTurnSteering {
  const first: AgentControllerRun = {
    ...initial,
    kind: 'agent-controller',
    status: 'running',
    stage: 'executor',
    sequence: 0,
    events: [],
    toolResults: [],
    loopFingerprints: [],
    loadedSkills: [],
  };
  const log = createRunLog(first, persist);
  let ended: ControllerRunStatus | undefined;
  let providerId = '';
  const run = (): AgentControllerRun => (ended ? { ...log.run(), status: ended } : log.run());
  const steering = createControllerSteering({
    run,
    event: (...step) => log.event(...step).finally(changed),
  });
  const hasPending = () => steering.hasPending() || log.uncommittedSequence() !== undefined;
  const assertWritten = () => {
    if (log.run().checkpointFailure) throw failure(CHECKPOINT_FAILED);
  };

  return Object.freeze({
    snapshot() {
      const checkpointPendingSequence = log.uncommittedSequence();
      return { ...run(), ...(checkpointPendingSequence !== undefined && { checkpointPendingSequence }) };
    },
    currentProviderRequestId: () => providerId,
    bindProviderRequestId(requestId: string) {
      providerId = requestId;
      changed();
    },
    ownsTransport: (requestId: string) => requestId === (providerId || initial.requestId),
    steer: steering.accept,
    hasPending,
    async apply(onApplied?: HearInputs) {
      assertWritten();
      return steering.apply(onApplied);
    },
    authoredText: () => effectiveControllerUserText(log.run()),
    tryComplete() {
      assertWritten();
      if (hasPending()) return false;
      ended = 'completed';
      return true;
    },
    close(status: ControllerRunStatus = 'completed') {
      if (status === 'cancelled') ended = status;
      else if (!log.run().checkpointFailure && ended !== 'cancelled') {
        ended = hasPending() ? 'outcome-unknown' : status;
      }
      changed();
    },
  });
}
