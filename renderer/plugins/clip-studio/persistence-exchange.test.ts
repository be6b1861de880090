/*
 * Plays the editor's part against the exchange: messages to the editor land in a list, and the
 * tests answer by calling `sawState` and `confirmed` with the request's id. A request stays open
 * after its answer, until `cancel` releases it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPersistenceExchange } from './persistence-exchange.ts';

const ANSWER_MS = 20;

/**
 * `push` returns the new length, so the send always counts as done. `id` reads the first message
 * and works only once something was asked.
 */
function open() {
  const sent: Record<string, unknown>[] = [];
  const exchange = createPersistenceExchange((message) => sent.push({ ...message }) > 0, ANSWER_MS);
  return { exchange, sent, id: () => String(sent[0]!.requestId) };
}

test('an editor has saved when it has told its state and said so', async () => {
  const { exchange, sent, id } = open();
  const asked = exchange.request();
  // An answer with a foreign id changes nothing.
  exchange.confirmed('another', true);
  assert.equal(exchange.sawState(id(), {}), false);
  exchange.confirmed(id(), true);
  await asked;
  // Whoever asks meanwhile gets the same answer.
  await exchange.request();
  exchange.cancel();
  assert.deepEqual(
    sent.map(({ type }) => type),
    ['host.persistence-request', 'host.persistence-release'],
  );
});

// The last case gets no answer at all and ends through the short timeout.
test('one that says it without its state, refuses, or says nothing has not', async () => {
  const bare = open();
  const unseen = bare.exchange.request();
  bare.exchange.confirmed(bare.id(), true);
  await assert.rejects(unseen, { code: 'clip_editor_state_incomplete' });
  const full = open();
  const refused = full.exchange.request();
  full.exchange.confirmed(full.id(), false, 'The disk is full.');
  await assert.rejects(refused, /disk is full/);
  await assert.rejects(open().exchange.request(), { code: 'clip_editor_silent' });
});

test('who asks what an editor has not told yet hears it alone', async () => {
  const { exchange, id } = open();
  const asked = exchange.ask();
  const project = { id: 'unsaid' };
  // A report without an id is no answer to the question, so its project isn't kept.
  assert.equal(exchange.sawState(undefined, {}), false);
  assert.equal(exchange.sawState(id(), project), true);
  exchange.confirmed(id(), true);
  assert.equal(await asked, project);
  assert.equal(await exchange.ask(), undefined, 'it is still asked');
});
