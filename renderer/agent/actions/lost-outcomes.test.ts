/*
 * Runs lostOutcomes over a request with one begun call and two actions that the project has on
 * record for it. Both share the request, the call and the method, so their time alone decides
 * which of them answers the call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { SettlingLedger } from './forsaken-actions.ts';
import { lostOutcomes } from './lost-outcomes.ts';

test('what was done is found again, though its action began a moment before the record says so', async () => {
  const action = (actionId: string, createdAt: number) => ({
    ...{ actionId, requestId: 'run', callId: 'call_1', method: 'canvas.edit', pluginId: 'core-canvas' },
    ...{ projectId: 'film', threadKey: 'chat', source: 'provider', params: {}, mutates: true },
    ...{ status: 'succeeded', canonicalState: 'completed', runtimeGeneration: 1, createdAt, updatedAt: 30 },
  });
  const actions = [action('of an earlier turn', 5), action('done', 15)];
  const backend = testBackend({
    projectAgentRuns: async () => actions.map((each) => ({ kind: 'agent-action', action: each })),
  } as never);
  // The call is logged as started at 20, after the event at 10. The action of 15 counts and that
  // of 5 doesn't, so the lower bound has to lie between them and can't be the logged start itself.
  const run = {
    ...{ projectId: 'film', threadKey: 'chat', requestId: 'run' },
    events: [
      { sequence: 1, at: 10, type: 'stage.prompt.selected' },
      { sequence: 2, at: 20, type: 'tool.started', detail: { callId: 'call_1', method: 'canvas.edit' } },
    ],
  } as unknown as AgentControllerRun;
  const found = await lostOutcomes({} as SettlingLedger, backend, run);
  assert.deepEqual(
    found.map(({ actionId, status }) => [actionId, status]),
    [['done', 'succeeded']],
  );
});
