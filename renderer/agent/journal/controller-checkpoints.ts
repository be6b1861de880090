// Writes the steps of a request to the project, each by itself: a short run whole, a long one as its last event, with the results
// that are new since the one before. Whoever lost the answer to a write finds it in the project.
import { type AgentControllerRun, DELTA } from '../../../config/contracts/agents/controller-runs.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isSameText, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { pause } from '../../persistence/pause.ts';
import { writtenSize } from './checkpoint-failure.ts';

export interface CheckpointWritten {
  readonly ok: true;
  readonly projectId: string;
  readonly sequence: number;
  readonly canvasRevision?: number;
  /** The project had it already. */
  readonly recoveredCheckpoint?: true;
}

export type CheckpointController = (run: AgentControllerRun) => Promise<CheckpointWritten>;

/** What the project has of a run. */
interface Stored {
  readonly sequence: number;
  readonly tools: number;
  /** It grows, and isn't measured again. */
  readonly isLarge?: boolean;
}

const CONFLICT = 'AGENT_CONTROLLER_SEQUENCE_CONFLICT';
const LARGE = 512 * 1024;
const MAX_KNOWN = 100;
const ATTEMPTS = 3;
const PAUSE_MS = 50;
/** Failures that may be over a moment later. */
const PASSING = /SQLITE_BUSY|EBUSY|ECONNRESET|ECONNREFUSED|TIMEOUT|AGENT_BRIDGE_/i;

const isPassing = (error: unknown): boolean => PASSING.test(failureOf(error).code);

export function createCheckpointController(backend: () => LocalBackend): CheckpointController {
  const known = new Map<string, Stored>();

  // Asks up to three times, waiting 50 and then 100 ms, but only after failures that may pass;
  // others are thrown at once. A run the project doesn't have comes back as undefined, also when
  // the backend says null.
  async function read({ projectId, requestId }: AgentControllerRun): Promise<AgentControllerRun | undefined> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        const stored = await backend().projectAgentRun({ projectId, requestId });
        return (stored ?? undefined) as AgentControllerRun | undefined;
      } catch (error) {
        if (!isPassing(error) || attempt === ATTEMPTS) throw error;
        await pause(PAUSE_MS * attempt);
      }
    }
  }

  return async (run) => {
    const { projectId, requestId, sequence, toolResults = [] } = run;
    const key = `${projectId}\0${requestId}`;
    const recovered = { ok: true, projectId, sequence, recoveredCheckpoint: true } as const;

    const last = known.get(key);
    // What is remembered counts only if it is the step right before this one: for step 7 the entry
    // must say 6. After a gap or a repeat it could give a wrong number of stored results.
    let before = last?.sequence === sequence - 1 ? last : undefined;
    // A run once found large stays so while its steps follow each other, which saves turning it
    // into JSON each time.
    const isLarge = before?.isLarge || writtenSize(run) > LARGE;

    function remember(): void {
      // Setting a key again leaves it in its old place in the map, so beyond 100 runs the one
      // first added goes, not the one longest unused. A large run that was dropped costs one more
      // read.
      known.set(key, { sequence, tools: toolResults.length, isLarge });
      const [first] = known.keys();
      if (known.size > MAX_KNOWN && first !== undefined) known.delete(first);
    }

    // A delta needs to know how many results the project already has, so that is read when memory
    // can't tell. Only step 1 may find nothing there, and then starts from 0.
    if (isLarge && !before) {
      const stored = await read(run);
      if (isWritten(run, stored)) return recovered;
      if (sequence > 1 && !precedes(run, stored)) throw failure(CONFLICT);
      before = { sequence: sequence - 1, tools: stored?.toolResults?.length ?? 0 };
    }
    for (let attempt = 1; ; attempt += 1) {
      try {
        // With 5 results, 3 of them stored, only the fourth and fifth are sent.
        const sent = isLarge ? deltaOf(run, before?.tools ?? 0) : run;
        const answer = objectOf(
          await backend().projectCheckpointAgentController({
            projectId,
            expectedSequence: sequence - 1,
            run: sent,
          } as never),
        );
        if (answer.ok !== true) throw failure(CONFLICT);
        remember();
        return answer as unknown as CheckpointWritten;
      } catch (error) {
        // The write may have succeeded although its answer was lost, so the project is asked
        // before anything is sent again. If this read fails too, the first error still decides
        // what happens.
        const stored = await read(run).catch(() => undefined);
        if (isWritten(run, stored)) {
          remember();
          return recovered;
        }
        const isNext = precedes(run, stored);
        const mayPass = isPassing(error) || (isNext && failureOf(error).code === CONFLICT);
        // Another try is made only if the project shows the step before this one or nothing could
        // be read. A conflict is tried again only in the first case, where the stored count is
        // also taken over for the next delta.
        if ((stored && !isNext) || attempt === ATTEMPTS || !mayPass) throw error;
        if (stored?.toolResults) before = { sequence: sequence - 1, tools: stored.toolResults.length };
        await pause(PAUSE_MS * attempt);
      }
    }
  };
}

/** Whether the project has this very step: those before it never change. */
const isWritten = (run: AgentControllerRun, stored: AgentControllerRun | undefined): boolean =>
  stored?.sequence === run.sequence &&
  stored.status === run.status &&
  isSameText(stored.events?.at(-1), run.events.at(-1)) &&
  (stored.toolResults ?? []).length === (run.toolResults ?? []).length;

const precedes = (run: AgentControllerRun, stored: AgentControllerRun | undefined): boolean =>
  stored?.kind === run.kind && stored.projectId === run.projectId && stored.sequence === run.sequence - 1;

function deltaOf(
  { events, toolResults = [], ...state }: AgentControllerRun,
  toolResultsFrom: number,
): JsonObject {
  // One event belongs to each step, so step 7 must come with 7 events; otherwise the last one
  // wouldn't be the event of this step. A start beyond the end would slice to nothing and hide
  // that results are missing.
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
