/*
 * Applies one pending addition to a run whose film was already agreed to, and checks what the
 * model is told, which input is reported as heard and that the agreement outlasts the refined
 * route.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { RunLog } from './run-log.ts';
import { createSteering } from './steering.ts';

test('what is added once a film was agreed to is heard, though the request began as an answer', async () => {
  let run = {
    ...{ requestId: 'r', status: 'running', userText: 'A film', events: [], toolResults: [] },
    route: { generationConfigurationConfirmed: true },
    steering: { pending: [{ id: 'more', text: 'Write THE END' }], appliedIds: [] },
  } as unknown as AgentControllerRun;
  // Merges the changes into run as a real log would, so the last check sees the route that apply
  // wrote.
  const log = {
    run: () => run,
    async event(_type: string, _detail: unknown, changes: object) {
      run = { ...run, ...changes };
    },
  } as unknown as RunLog;
  const heard: string[] = [];
  const told = await createSteering(log, (ids) => heard.push(...ids)).apply();
  assert.match(told ?? '', /Write THE END/);
  assert.deepEqual(heard, ['more']);
  assert.equal(run.route?.generationConfigurationConfirmed, true);
});
