// Takes a request of the agent one step further, with a short and a long history behind it: until the project has the step, and
// how long the thread is held up that also draws the page.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import { createProjectStoreManager } from '../local-backend/repositories/manager/manager.ts';
import { createRunLog } from '../renderer/agent/controller/run-log.ts';
import { createCheckpointController } from '../renderer/agent/journal/controller-checkpoints.ts';
import { testBackend } from '../renderer/backend/test-backend.ts';

const STEPS = 30;
const root = mkdtempSync(join(tmpdir(), 'fabrio-requests-'));
const manager = createProjectStoreManager(root);
const median = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!;

/**
 * Builds up a run with `before` steps, then times `STEPS` more through the run log, the checkpoint
 * controller and the store. The project is named after the length of the history, so the two
 * measurements share no run.
 */
async function measure(before: number) {
  const projectId = `film-${before}`;
  await manager.createProject(projectId, { version: 10, title: 'bench', nodes: [], edges: [] });
  // Keeps the requests as they were handed to the backend, so that writing them out can be timed
  // later, apart from the steps.
  const written: object[] = [];
  const backend = testBackend({
    projectAgentRun: () => manager.getAgentRun(projectId, 'run'),
    projectCheckpointAgentController(request: object) {
      written.push(request);
      return manager.checkpointAgentController(projectId, request as never);
    },
  });
  const first: AgentControllerRun = {
    kind: 'agent-controller',
    requestId: 'run',
    projectId,
    threadKey: 'chat',
    provider: 'local',
    userText: 'Make a film',
    status: 'running',
    stage: 'executor',
    sequence: 0,
    events: [],
    toolResults: [],
  };
  // The log starts from the empty run and saves through the controller, which is given a function
  // that returns the backend.
  const log = createRunLog(
    first,
    createCheckpointController(() => backend),
  );
  // Logs one tool result and appends it to the run's list. With 500 characters each, 1600 steps
  // leave 800,000 characters of results behind, which a step would have to carry if it saved the
  // whole run.
  const step = (number: number) => {
    const result = {
      callId: `call_${number}`,
      method: 'canvas.get',
      status: 'succeeded',
      data: 'x'.repeat(500),
    };
    return log.event('tool.result', result, ({ toolResults = [] }) => ({
      toolResults: [...toolResults, result],
    }));
  };
  // The history is made by the same steps as the measured ones, one after another, but without a
  // clock.
  for (let number = 0; number < before; number += 1) await step(number);
  const times: number[] = [];
  for (let number = 0; number < STEPS; number += 1) {
    const started = performance.now();
    // Numbering goes on where the history ended: after 100 steps the timed ones are 100 to 129, so
    // no call id comes twice.
    await step(before + number);
    times.push(performance.now() - started);
  }
  // What leaves the page is all that it has to write out.
  const held = written.slice(-STEPS).map((request) => {
    const started = performance.now();
    JSON.stringify(request);
    return performance.now() - started;
  });
  return { step: median(times), held: median(held) };
}

try {
  // The measurements run one after the other. Side by side they would compete for the same thread
  // and the same manager.
  const [short, long] = [await measure(100), await measure(1600)];
  const ms = (time: number) => `${time.toFixed(2)} ms`;
  console.log(
    `a step after 100: ${ms(short.step)}, after 1600: ${ms(long.step)}; the page is held up ${ms(long.held)}`,
  );
  // A step whose cost does not depend on the history gives a ratio near 1, although the long
  // history is 16 times the short one.
  console.log(`ratio of histories ${(long.step / short.step).toFixed(2)} (aim 2)`);
} finally {
  // The manager is closed before the folder under it is removed, and this happens after a failure
  // as well.
  manager.close();
  rmSync(root, { recursive: true });
}
