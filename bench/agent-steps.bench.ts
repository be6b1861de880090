// Writes one more step of an agent's run, with a short and a long history behind it, against saving the same project alone.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { checkpointAgentController } from '../local-backend/repositories/agents/controllers/controller-checkpoint.ts';
import { persist } from '../local-backend/repositories/database/database-image.ts';
import { closeProjectStore, openProjectStore } from '../local-backend/repositories/database/open-store.ts';
import { bootstrap } from '../local-backend/repositories/projects/project-metadata.ts';

const STEPS = 40;
const root = mkdtempSync(join(tmpdir(), 'fabrio-steps-'));
const median = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!;

/**
 * Works directly on an open store and without waiting, so nothing else runs on this thread between
 * start and end of a timed step.
 */
function measure(before: number) {
  const store = openProjectStore(root, `film-${before}`);
  bootstrap(store, { version: 10, title: 'bench', nodes: [], edges: [] });
  // Writes the checkpoint with this number and returns how long that took. The numbers must come
  // without a gap, since each write expects `sequence - 1` as the last one: the first step, 1,
  // expects 0.
  const step = (sequence: number) => {
    // The state is sent in full with each step. Its 4000 characters of notes give it a fixed size,
    // so it does not grow with the history.
    const state = {
      kind: 'agent-controller',
      requestId: 'run',
      projectId: store.projectId,
      threadKey: 'chat',
      provider: 'local',
      userText: 'Make a film',
      sequence,
      status: 'running',
      stage: 'executor',
      route: { routeOwner: 'direct', notes: 'x'.repeat(4000) },
      providerTurnCount: sequence,
    };
    const event = {
      sequence,
      at: sequence,
      type: 'tool.started',
      stage: 'executor',
      detail: { callId: `${sequence}` },
    };
    const run = {
      checkpointFormat: 'agent-controller-delta.v1',
      state,
      event,
      toolResultsFrom: 0,
      toolResults: [],
    };
    // The clock starts after the objects are built and so covers the write alone.
    const started = performance.now();
    const answer = checkpointAgentController(store, { run, expectedSequence: sequence - 1 });
    // A refused checkpoint stops the benchmark. Otherwise its short time would count as a fast
    // step, and the steps after it would expect a number that was never written.
    if (!answer.ok) throw new Error(answer.error);
    return performance.now() - started;
  };
  // These steps make the history; their times are thrown away. After 400 of them the measured
  // steps are 401 to 440.
  for (let sequence = 1; sequence <= before; sequence += 1) step(sequence);
  const times: number[] = [];
  const saves: number[] = [];
  for (let index = 1; index <= STEPS; index += 1) {
    times.push(step(before + index));
    const started = performance.now();
    // Saves the same store right after the step, so both times belong to a project of the same
    // size and the pairs share the state of the machine.
    persist(store);
    saves.push(performance.now() - started);
  }
  // Closed before the result is returned, so that the folder can be removed once both measurements
  // are done.
  closeProjectStore(store);
  return { step: median(times), save: median(saves) };
}

try {
  const [short, long] = [measure(10), measure(400)];
  const ms = (time: number) => `${time.toFixed(1)} ms`;
  console.log(
    `a step after 10: ${ms(short.step)}, after 400: ${ms(long.step)}, a save alone: ${ms(long.save)}`,
  );
  // Compares steps with each other: near 1 means that 400 earlier steps cost no more than 10.
  console.log(`ratio of histories ${(long.step / short.step).toFixed(2)} (aim 1.3)`);
  // Compares with a plain save of the same long project, which shows how much of a step is spent
  // on more than the save.
  console.log(`ratio to the save ${(long.step / long.save).toFixed(2)} (aim 2)`);
} finally {
  rmSync(root, { recursive: true });
}
