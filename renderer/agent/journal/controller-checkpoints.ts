// Writes the steps of a request to the project, each by itself: the last event, with the results that are new since the one
// before. Whoever lost the answer to a write finds it in the project.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isSameText, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { pause } from '../../persistence/pause.ts';

/** How many results the project has already. */
export type WriteCheckpoint = (run: AgentControllerRun, toolResultsFrom: number) => Promise<void>;

const DELTA = 'agent-controller-delta.v1';
const CONTINUATION = 'agent-controller-continuation.v1';
const ATTEMPTS = 3;
const PAUSE_MS = 50;
/** Failures that may be over a moment later. */
const PASSING = /SQLITE_BUSY|EBUSY|ECONNRESET|ECONNREFUSED|TIMEOUT|AGENT_BRIDGE_/i;

export function createCheckpointWriter(backend: () => LocalBackend | undefined): WriteCheckpoint {
  /** Whether this very step is there, and whether the one before it is the last. */
  async function lookAt({ projectId, requestId, sequence, events }: AgentControllerRun) {
    const stored = objectOf(await backend()?.projectAgentRun?.({ projectId, requestId }));
    const known = stored as unknown as AgentControllerRun;
    return {
      isWritten: known.sequence === sequence && isSameText(known.events?.at(-1), events.at(-1)),
      isNext: (known.sequence ?? 0) === sequence - 1,
    };
  }

  return async (run, toolResultsFrom) => {
    const write = backend()?.projectCheckpointAgentController;
    if (!write) throw failure('AGENT_CONTROLLER_AUTHORITY_UNAVAILABLE');
    const { projectId, sequence } = run;
    const given = takesOver(run)
      ? { projectId, expectedSequence: 0, run: continuationOf(run) }
      : { projectId, expectedSequence: sequence - 1, run: deltaOf(run, toolResultsFrom) };
    for (let attempt = 1; ; attempt += 1) {
      try {
        const answer = objectOf(await write(given as never));
        if (answer.ok === true) return;
        throw failure('AGENT_CONTROLLER_SEQUENCE_CONFLICT');
      } catch (error) {
        const found = await lookAt(run).catch(() => undefined);
        if (found?.isWritten) return;
        const isPassing = PASSING.test(failureOf(error).code);
        if (!isPassing || attempt === ATTEMPTS || found?.isNext === false) throw error;
        await pause(PAUSE_MS * attempt);
      }
    }
  };
}

/** The first step of a run that goes on for another one: the project has the steps before it. */
const takesOver = ({ continuedFrom, sequence }: AgentControllerRun) =>
  continuedFrom !== undefined && sequence === continuedFrom.sequence + 1;

function continuationOf(run: AgentControllerRun) {
  const { kind, requestId, projectId, provider, sequence, continuedFrom, events } = run;
  const state = { kind, requestId, projectId, provider, sequence, continuedFrom };
  return { checkpointFormat: CONTINUATION, state, event: events.at(-1) };
}

function deltaOf({ events, toolResults = [], ...state }: AgentControllerRun, toolResultsFrom: number) {
  if (events.length !== state.sequence || toolResultsFrom > toolResults.length) {
    throw failure('AGENT_CONTROLLER_CHECKPOINT_INVALID');
  }
  return {
    checkpointFormat: DELTA,
    state,
    event: events.at(-1),
    toolResultsFrom,
    toolResults: toolResults.slice(toolResultsFrom),
  };
}
