/*
 * Runs turns against the run log, the question store and the asking, with plain functions in place
 * of a model, and checks how a turn rests at a question and goes on. The functions call the slots
 * as a provider would, while the test answers through the question store. What a held call settles
 * with is what the model would hear; the run's status and events tell what was recorded. An answer
 * has to wait until its question is open, so the tests poll for that first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { createAsking } from './asking.ts';
import type { ControllerHost } from './controller-host.ts';
import { createLiveTurns } from './live-turns.ts';
import type { ModelReply } from './next-step.ts';
import { validateQuestionParams } from './questions.ts';
import { createRunLog } from './run-log.ts';
import { createUserQuestions } from './user-questions.ts';

const FIRST: AgentControllerRun = {
  ...{
    kind: 'agent-controller',
    requestId: 'run_1',
    projectId: 'film',
    threadKey: 'chat_1',
    provider: 'local',
  },
  ...{ userText: 'Go', status: 'running', stage: 'executor', sequence: 0, events: [] },
};

function openTurns() {
  // The save accepts whatever it is given, so no test here fails on the journal.
  const log = createRunLog(FIRST, async ({ projectId, sequence }) => ({ ok: true, projectId, sequence }));
  const questions = createUserQuestions();
  const stop = new AbortController();
  const shownIds = new Set<string>();
  const shown = { question: (id: string) => shownIds.add(id) } as unknown as ControllerHost['shown'];
  const asking = createAsking({ log, questions, shown, signal: stop.signal });
  const turns = createLiveTurns({ log, signal: stop.signal }, asking);
  // The promise stays open until the answer comes, or settles at once with a refusal when the slot
  // is taken or another call is under way.
  const ask = (callId: string) => {
    const question = validateQuestionParams(callId, { question: 'Which?' })!;
    return turns.slots.request(question, () =>
      asking.record(question, { questionTransport: 'native-live-slot' }),
    );
  };
  // Each round lets promises and callbacks that are due run before it looks again; without the
  // pause the loop would block them for good.
  const asked = async () => {
    while (!questions.state.getState().waiting) await new Promise(setImmediate);
  };
  return { log, questions, stop, turns, asking, ask, asked, shownIds };
}

const reply = (text: string): ModelReply => ({ text, calls: [] });
const ALONE = { success: false, content: 'AGENT_QUESTION_REQUIRES_STANDALONE_TURN' };

test('a turn rests while its user thinks, and goes on with what he says', async () => {
  const { log, questions, turns, ask, asked } = openTurns();
  const settled: unknown[] = [];
  const turn = turns.take(async () => {
    // While this call is under way `inFlight` is 1, so the question inside it is refused at once.
    // Were it held, the turn would wait for an answer to `early` that nobody gives.
    const beside = turns.slots.otherCall(async () => {
      settled.push(await ask('early'));
      return { success: true, content: '' };
    });
    await beside;
    settled.push(await ask('one'));
    settled.push(await ask('two'));
    return reply('Done.');
  });
  await asked();
  assert.equal(log.run().status, 'waiting-question');
  // Nothing else runs meanwhile.
  assert.deepEqual(await turns.slots.otherCall(async () => ({ success: true, content: 'ran' })), ALONE);
  // `one` still holds the slot: a second question is refused and does not take its place.
  assert.deepEqual(await ask('second'), ALONE);
  questions.answer('one', 'Ink');
  // Looks for `two` by its id, since a question merely waiting could not be told from the first.
  while (questions.state.getState().waiting?.callId !== 'two') await new Promise(setImmediate);
  questions.answer('two', 'Oil');
  assert.equal((await turn)?.text, 'Done.');
  const said = (answer: string) => ({ success: true, content: JSON.stringify({ ok: true, answer }) });
  assert.deepEqual(settled, [ALONE, said('Ink'), said('Oil')]);
  assert.equal(log.run().status, 'running');
});

test('a turn that breaks off after the answer leaves the answer to whoever goes on', async () => {
  const { log, questions, turns, ask, asked } = openTurns();
  const turn = turns.take(async () => {
    await ask('one');
    // Thrown after the answer, this rejects the continuation. It becomes the cause of the
    // lost-context failure, and `take` records question and answer before it passes that failure
    // on.
    throw new Error('ECONNRESET');
  });
  await asked();
  questions.answer('one', 'Ink');
  const error = await turn.catch((reason) => reason);
  assert.equal(failureOf(error).code, 'AGENT_QUESTION_NATIVE_CONTEXT_LOST');
  const { type, detail } = log.run().events.at(-1)!;
  assert.deepEqual([type, detail?.answer], ['question.answer.context-unavailable', 'Ink']);
});

test('whoever stops a request while it asks ends its call, too', async () => {
  const { stop, turns, ask, asked } = openTurns();
  let settled: unknown;
  const turn = turns.take(async () => {
    settled = await ask('one');
    return reply('');
  });
  await asked();
  stop.abort();
  assert.equal(await turn, undefined);
  // `take` returns as soon as it has cancelled the slot; the turn's own code needs another round
  // to set `settled`.
  await new Promise(setImmediate);
  assert.deepEqual(settled, { success: false, content: 'AGENT_REQUEST_CANCELLED' });
});

test('a question stays open while it is answered with something that it doesn’t allow', async () => {
  const { log, questions, asking, asked } = openTurns();
  const question = validateQuestionParams('one', {
    question: 'Which?',
    options: ['Ink'],
    allowOther: false,
  })!;
  // Asked without a live slot, so the answer comes back as plain text. `Oil` is no option and
  // others are not allowed: it is recorded as unresolved, and the same question waits again.
  const answer = asking.ask(question, { kind: 'creative-skill-conflict' });
  await asked();
  questions.answer('one', 'Oil');
  while (log.run().events.at(-1)?.type !== 'question.answer.unresolved') await new Promise(setImmediate);
  assert.equal(log.run().status, 'waiting-question');
  await asked();
  questions.answer('one', 'Ink');
  assert.equal(await answer, 'Ink');
});

test('a model that counts its calls anew in each reply may ask again, and both answers stay in view', async () => {
  const { log, questions, asking, asked, shownIds } = openTurns();
  const question = validateQuestionParams('provider_call_0', { question: 'Which?' })!;
  const ask = () => asking.ask(question, { questionTransport: 'native-returned-call' });
  for (const said of ['Ink', 'Oil']) {
    // The completed reply between the two is what lets the same call id count as a new question.
    await log.event('provider.turn.completed');
    const answer = ask();
    await asked();
    questions.answer('provider_call_0', said);
    assert.equal(await answer, said);
  }
  // Both questions have the same call id, so two entries in a set mean that they were shown under
  // different ids.
  assert.equal(shownIds.size, 2);
  // No reply was completed since `Oil`, so the id now counts as used twice; the refusal must not
  // leave the run waiting.
  await assert.rejects(ask, { code: 'AGENT_QUESTION_CALL_ID_REUSED' });
  assert.equal(log.run().status, 'running');
});
