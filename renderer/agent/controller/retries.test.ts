/*
 * Checks how often an unusable reply may be given again, by running createRetries over a real run
 * log whose checkpoints succeed at once. The count is read from the log's own events, so the test
 * moves the run between executor and verifier with ordinary events and looks at when the allowance
 * starts afresh.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { createRetries } from './retries.ts';
import { createRunLog } from './run-log.ts';

const FIRST: AgentControllerRun = {
  kind: 'agent-controller',
  requestId: 'run',
  projectId: 'film',
  threadKey: 'chat',
  provider: 'local',
  userText: 'Go',
  status: 'running',
  stage: 'executor',
  sequence: 0,
  events: [],
};

function openRetries(run: Partial<AgentControllerRun> = {}) {
  const log = createRunLog({ ...FIRST, ...run }, async ({ projectId, sequence }) => ({
    ok: true,
    projectId,
    sequence,
  }));
  // Failing answers undefined, so a false in the list of err means that the request was given up.
  const retry = createRetries(log, async () => undefined);
  const err = async (times: number, reason?: string) => {
    const told: boolean[] = [];
    for (let time = 0; time < times; time += 1)
      told.push((await retry('BAD', 'x'.repeat(600), 'Again', reason)) === 'Again');
    return told;
  };
  return { log, err };
}

test('a reply that can’t be used may be given again a few times, and anew by whoever gets the word next', async () => {
  const { log, err } = openRetries();
  assert.deepEqual(await err(4), [true, true, true, false]);
  // The fourth try failed without an event, so index 2 holds the last one: attempt 3, its reply of
  // 600 characters cut to 500.
  const { attempt, preview } = log.run().events[2]!.detail!;
  assert.deepEqual([attempt, String(preview).length], [3, 500]);
  for (let round = 0; round < 2; round += 1) {
    // An event bears the stage from before its changes. This one still counts as the executor's,
    // so the verifier starts at attempt 1 and may retry once.
    await log.event('executor.completion.claimed', undefined, { stage: 'verifier' });
    assert.deepEqual(await err(2), [true, false]);
    await log.event('verifier.repair.requested', undefined, { stage: 'executor' });
  }
  assert.deepEqual(await err(1), [true]);
  const checked = openRetries({ stage: 'verifier' });
  // A reply wrong only in its form gives the verifier two retries instead of one.
  assert.deepEqual(await checked.err(3, 'AGENT_FINAL_PROTOCOL_INVALID'), [true, true, false]);
  const policy = { providerHttp: 3, automaticRetries: 0 } as const;
  assert.deepEqual(await openRetries({ dispatchBudgetPolicy: policy }).err(1), [false]);
});
