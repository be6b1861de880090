/*
 * Pins down two rules of the check: when a worker counts as idle, and what happens when a request
 * sounds as if it wanted a medium. The first test builds a bare event log from a string of letters
 * and hands it straight to idleRepairs. The second runs whole requests in a test project with a
 * scripted model, which plays both the worker and the checker and keeps the prompts that the
 * checker got.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  AgentControllerEvent,
  AgentControllerRun,
} from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { idleRepairs } from './check.ts';
import { createConversation, inProject, openWindow, type Think } from './test-windows.ts';

/** One letter for each thing that happened: a repair, a call that succeeded or failed, a read of the workspace's own, or words. */
function idleAfter(happened: string, artifact = 'canvas.edit'): number {
  // Without a callId of its own the call counts as the worker's. One that starts with the request
  // id, "run", counts as the workspace's.
  const call = (status: string, callId = 'edit') => ({ type: 'tool.result', detail: { callId, status } });
  const events = [...happened].map((letter, sequence) => ({
    ...{ sequence, at: 0, stage: 'executor' },
    ...(letter === 'R'
      ? { type: 'verifier.repair.requested' }
      : letter === 's'
        ? call('succeeded')
        : letter === 'f'
          ? call('failed')
          : letter === 'o'
            ? call('succeeded', 'run:media-readback')
            : { type: 'provider.turn.completed', detail: { text: letter } }),
  }));
  // The request id has to be the prefix of "run:media-readback", or the letter o would pass for
  // work.
  const run = { requestId: 'run', events: events as unknown as AgentControllerEvent[], route: { artifact } };
  return idleRepairs(run as unknown as AgentControllerRun);
}

// In sARBRfC the rounds are sA, RB and RfC: a failed call is no work, so two are idle. In sARsBRC
// the middle round has a success, and only the last one is idle. For a text, ARBRB gives one,
// since B was new the first time and merely repeated the second.
test('who was told what is missing, and does nothing, is not asked for ever', () => {
  const cases: [happened: string, idle: number, artifact?: string][] = [
    ['sA', 0],
    ['sARB', 1],
    ['sARBRoC', 2],
    ['sARBRfC', 2],
    ['sARBRsC', 0],
    ['sARsBRC', 1],
    ['ARB', 0, 'text.planning'],
    ['ARBRB', 1, 'text.planning'],
  ];
  for (const [happened, idle, artifact] of cases) assert.equal(idleAfter(happened, artifact), idle, happened);
});

/** One call in each reply, then a check that finds everything done. Answers how the request ended, and what its check was told. */
async function checkedAfter(text: string, methods: readonly string[]) {
  const told: string[] = [];
  // A copy, because the list is used up call by call while methods is still needed whole for the
  // evidence indexes.
  const left = [...methods];
  const think: Think = async ({ prompt, outputSchema }) => {
    const done = { kind: 'final', outcome: 'completed', verified: true, text: 'Done.' };
    // Here a turn with an output schema is the checker's, and one without is the worker's.
    if (outputSchema) {
      told.push(prompt);
      return { text: JSON.stringify({ ...done, evidenceIndexes: [...methods.keys()] }), toolCalls: [] };
    }
    const method = left.shift();
    // The number left differs with each call, so two edits write "Row 1" and then "Row 0", under
    // call ids that differ as well.
    const title = { operations: [{ op: 'updateNode', nodeId: 'a', data: { title: `Row ${left.length}` } }] };
    const params = method === 'canvas.edit' ? title : {};
    const call = { callId: `call-${left.length}`, method, params, argsDelta: '', validation: { ok: true } };
    return { text: method ? '' : 'Done.', toolCalls: method ? [call as unknown as ProviderToolCall] : [] };
  };
  const { answer } = await inProject(['a'], async (manager) => {
    await openWindow(manager, createConversation('chat'), think, { text }).answer('request');
    return manager.getAgentRun('film', 'request');
  });
  return { status: (answer as AgentControllerRun).status, told };
}

test('who speaks of pictures and wants something else gets that; who wants one isn’t told that it is there', async () => {
  const lined = await checkedAfter('Make sure the pictures line up', ['canvas.edit', 'canvas.edit']);
  assert.equal(lined.status, 'completed');
  // The first prompt is the check itself and the second the doubt. The same verdict given again is
  // then accepted.
  assert.equal(lined.told.length, 2);
  assert.match(lined.told[1]!, /return the same verdict once more/);
  // Nothing but a read was made, so a checker who keeps saying "done" can't complete the request.
  const drawn = await checkedAfter('Make a picture of a boat', ['canvas.get']);
  assert.equal(drawn.status, 'failed');
});
