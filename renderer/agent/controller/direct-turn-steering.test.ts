/*
 * Checks how words added to a running direct turn are accepted, written down, heard and closed
 * off. Each test builds a turn over a fake store that either confirms every checkpoint or throws,
 * then drives it through steer, apply, tryComplete and close. The order matters: a pending input
 * keeps the turn open, and a completed turn takes no more.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { CheckpointController } from '../journal/controller-checkpoints.ts';
import { createDirectTurnSteering, type DirectTurn } from './direct-turn-steering.ts';

const TURN: DirectTurn = {
  requestId: 'msg_1',
  projectId: 'film',
  threadKey: 'chat_1',
  provider: 'local',
  userText: 'Tell me about rain',
};
const said = (id: string, text = 'In one sentence') => ({ id, text, message: { text } });
const stored: CheckpointController = async ({ projectId, sequence }) => ({ ok: true, projectId, sequence });
/**
 * The work starts inside `then`, so an error thrown at once, as by tryComplete, is caught like a
 * rejected promise. Success gives `undefined`.
 */
const codeOf = (work: () => unknown) =>
  Promise.resolve()
    .then(work)
    .then(
      () => undefined,
      (error) => failureOf(error).code,
    );

test('what is added to a turn is heard once, in its order, and ends with it', async () => {
  const written: string[] = [];
  const turn = createDirectTurnSteering(TURN, async (run) => {
    written.push(run.events.at(-1)!.type);
    return stored(run);
  });
  assert.equal(await codeOf(() => turn.steer('msg_0', said('one'))), 'AGENT_STEER_REQUEST_CHANGED');
  assert.equal(await codeOf(() => turn.steer('msg_1', said('one', ' '))), 'AGENT_STEER_INPUT_REQUIRED');
  // Both are begun without waiting, to show that their order holds while the first is still being
  // stored.
  const both = [turn.steer('msg_1', said('one')), turn.steer('msg_1', said('two', 'About snow, too'))];
  // While it is being written down no answer is the last.
  assert.equal(turn.tryComplete(), false);
  assert.deepEqual(await Promise.all(both), [
    { requestId: 'msg_1', inputId: 'one' },
    { requestId: 'msg_1', inputId: 'two' },
  ]);
  // The same id again is taken without an error but adds nothing: the list at the end holds two
  // accepted events, not three.
  await turn.steer('msg_1', said('one'));
  const heard: string[] = [];
  const told = await turn.apply((inputs) => void heard.push(...inputs.map(({ id }) => id)));
  assert.match(told!, /\nIn one sentence\n\nAbout snow, too$/);
  assert.deepEqual(heard, ['one', 'two']);
  assert.match(turn.authoredText(), /^Tell me about rain[\s\S]*About snow, too$/);
  // What was heard is used up, so a second apply has nothing to tell.
  assert.equal(await turn.apply(), undefined);
  assert.equal(turn.tryComplete(), true);
  assert.equal(await codeOf(() => turn.steer('msg_1', said('late'))), 'AGENT_STEER_NO_ACTIVE_TURN');
  assert.deepEqual(written, ['user.steering.accepted', 'user.steering.accepted', 'user.steering.applied']);
});

test('a turn that ends before its last word was heard says so, unless the user has ended it', async () => {
  for (const [given, status] of [
    ['completed', 'outcome-unknown'],
    ['cancelled', 'cancelled'],
  ] as const) {
    const turn = createDirectTurnSteering(TURN, stored);
    await turn.steer('msg_1', said('one'));
    // One input is still unheard here. That turns `completed` into `outcome-unknown`, while a
    // cancellation stands as given.
    turn.close(given);
    assert.equal(turn.snapshot().status, status);
  }
});

test('what the project cannot take is told, and holds up the end', async () => {
  const turn = createDirectTurnSteering(TURN, async () => {
    throw new Error('ENOSPC: no space left');
  });
  const FAILED = 'AGENT_CONTROLLER_CHECKPOINT_FAILED';
  assert.equal(await codeOf(() => turn.steer('msg_1', said('one'))), FAILED);
  // Handed over without its object, which works because the methods use their closure and not
  // `this`.
  assert.equal(await codeOf(turn.apply), FAILED);
  assert.equal(await codeOf(turn.tryComplete), FAILED);
  turn.close();
  // Closing leaves the status alone after a failed checkpoint, so this one comes from the log. The
  // first event raised the sequence from 0 to 1, and that 1 was never stored.
  const { status, checkpointPendingSequence } = turn.snapshot();
  assert.deepEqual([status, checkpointPendingSequence], ['outcome-unknown', 1]);
});

test('a turn owns what its provider works on', () => {
  const turn = createDirectTurnSteering(TURN, stored);
  assert.equal(turn.ownsTransport('msg_1'), true);
  turn.bindProviderRequestId('17-abc');
  // Once the provider has its own id, the id of the request no longer matches.
  assert.deepEqual([turn.ownsTransport('msg_1'), turn.ownsTransport('17-abc')], [false, true]);
});
