// The steps of an agent's run, for those who follow it.
import { hash } from 'node:crypto';
import type {
  AgentControllerEvent,
  AgentControllerRun,
} from '../../../config/contracts/agents/controller-runs.ts';
import { isTerminal } from '../../../config/contracts/agents/run-records.ts';
import { isWholeNumber, objectOf } from '../../../config/contracts/json-values.ts';

export interface AgentSessionResume {
  readonly projectId: string;
  readonly requestId: string;
  readonly epoch: string;
  readonly currentSequence: number;
  /** What the asker has seen belongs to another run: he begins anew. */
  readonly resetRequired: boolean;
  readonly status: string;
  readonly stage: string;
  readonly pending?: unknown;
  readonly terminal: boolean;
  readonly events: readonly AgentControllerEvent[];
}

/** Another one for a run that began anew under the same name. */
export function sessionEpoch({ projectId, requestId, threadKey, events }: AgentControllerRun): string {
  // The time of the first event tells two runs of the same name apart, and later events don't
  // change the result. The zero characters keep the parts separate: "ab" and "c" don't give the
  // same text as "a" and "bc".
  return hash('sha256', [projectId, requestId, threadKey, events[0]?.at ?? 0].join('\0')).slice(0, 24);
}

export function consistentController(run: unknown, projectId: string, requestId: string): AgentControllerRun {
  const found = objectOf(run);
  // A run with three events has to have the sequence 3; resumeOf relies on this when it compares
  // cursors. Each mismatch gives the same error as a run that isn't there.
  const isConsistent =
    found.kind === 'agent-controller' &&
    found.projectId === projectId &&
    found.requestId === requestId &&
    Array.isArray(found.events) &&
    isWholeNumber(found.sequence) &&
    found.events.length === found.sequence;
  if (!isConsistent) throw new Error('agent_session_not_found');
  return found as unknown as AgentControllerRun;
}

export function resumeOf(run: AgentControllerRun, after: number, seenEpoch: unknown): AgentSessionResume {
  const { projectId, requestId, sequence, status, stage, pending, events } = run;
  const epoch = sessionEpoch(run);
  // With a sequence of 7, a cursor of 5 gets events 6 and 7, and a cursor of 7 gets none. A cursor
  // of 9 can't come from this run, so it asks for a reset, as another epoch does.
  const resetRequired = (seenEpoch !== undefined && seenEpoch !== epoch) || after > sequence;
  return {
    projectId,
    requestId,
    epoch,
    currentSequence: sequence,
    resetRequired,
    status,
    stage,
    pending,
    terminal: isTerminal(status),
    events: resetRequired ? [] : events.filter((event) => event.sequence > after),
  };
}
