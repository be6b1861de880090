/*
 * Checks when work on the canvas that followed a look at a picture may skip its verification. Both
 * cases share one run and differ only in the operation of its single edit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { isStoredAsAsked } from './stored-work.ts';

/** Its model has looked at a picture, and then changed the canvas in this way. */
function looked(operation: object): AgentControllerRun {
  const call = { callId: 'b', method: 'canvas.edit' };
  const looking = { callId: 'a', method: 'media.inspect', status: 'succeeded' };
  const changed = { ...call, status: 'succeeded' };
  // Each sequence is the event's place, so the reply at 2 follows the call begun at 0 and the edit
  // falls into one round.
  const events = [
    { type: 'tool.started', detail: { ...call, params: { operations: [operation] } } },
    { type: 'tool.completed', detail: changed },
    { type: 'provider.turn.completed', detail: {} },
  ].map((event, sequence) => ({ ...event, sequence, at: sequence, stage: 'executor' }));
  return { userText: 'x', events, toolResults: [looking, changed] } as unknown as AgentControllerRun;
}

test('a picture that only told which card is meant needs no second look, one that was put into words does', () => {
  assert.equal(isStoredAsAsked(looked({ op: 'moveNode', nodeId: 'boat', position: { x: 0, y: 0 } })), true);
  // The look counts as judged unless all operations only place cards; updateNode isn't among
  // those.
  assert.equal(isStoredAsAsked(looked({ op: 'updateNode', nodeId: 'boat', data: { title: 'Sea' } })), false);
});
