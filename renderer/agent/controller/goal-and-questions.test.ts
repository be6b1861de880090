/*
 * Tries the rules for goals worked on in rounds and for questions put to the user, on hand-made
 * values with no run log and no provider. Command texts are parsed first; then one made-up run
 * passes through afterRound and nextRound, each result feeding the next call. Questions come in as
 * native tool calls, as JSON written in a reply, and as a stored request read back, and have to
 * end in the same normalized shape. Input that can't be used gives an error code or nothing,
 * depending on whether it was meant as a command or question at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { afterRound, nextRound, parseGoalCommand } from './goal-loop.ts';
import { normalizeQuestionRequest, parseProviderQuestion, validateQuestionParams } from './questions.ts';

test('a goal says what it wants, and in how many rounds', () => {
  // A longer word is no command at all and gives nothing, not an error, so that it can pass as an
  // ordinary message.
  assert.equal(parseGoalCommand('/goalkeeper'), undefined);
  assert.deepEqual(parseGoalCommand(' /GOAL STATUS'), { control: 'status' });
  assert.deepEqual(parseGoalCommand('/loop --rounds 3 A film'), { objective: 'A film', maxRounds: 3 });
  // In turn: no objective; a count of zero; a count with no objective behind it, which would
  // otherwise become the objective itself; a count too large to be held exactly.
  for (const text of [
    '/goal',
    '/goal --rounds 0 x',
    '/goal --rounds 3',
    '/goal --rounds 99999999999999999999 x',
  ]) {
    assert.deepEqual(parseGoalCommand(text), { error: 'AGENT_GOAL_INCOMPLETE' }, text);
  }
});

test('a round that brings nothing new is the last one', () => {
  // The type and stage are those that lastClaim looks for; with others the claim would be read as
  // empty.
  const claim = { at: 0, type: 'provider.turn.completed', stage: 'executor', detail: { text: 'The same' } };
  const events = [{ ...claim, sequence: 1 }];
  // The sequence equals the number of events, since afterRound cuts the events at the sequence
  // where a round began.
  const run = { sequence: 1, events } as unknown as AgentControllerRun;
  const first = afterRound(run, { round: 1, roundStartSequence: 0 });
  assert.ok('round' in first);
  const second = nextRound(run, { ...first, pauseReason: 'queued', resumePrompt: 'Go on' });
  // The reason for the pause and the prompt to go on with are gone, while the claim of the first
  // round is kept for comparison.
  assert.deepEqual(second, { round: 2, roundStartSequence: 1, lastClaim: first.lastClaim });
  // Round 2 began at sequence 1, so only the second event is looked at. It is no tool event, and
  // its text has the same fingerprint as before.
  const end = afterRound({ ...run, sequence: 2, events: [...events, { ...claim, sequence: 2 }] }, second);
  assert.equal('code' in end && end.code, 'AGENT_GOAL_NO_PROGRESS');
  // This round brings nothing new either, but the limit is checked first and gives the code.
  const last = afterRound(run, { ...second, maxRounds: 2 });
  assert.equal('code' in last && last.code, 'AGENT_GOAL_ROUND_LIMIT');
});

test('a question is asked alone, and only as it can be answered', () => {
  const call = (method: string, params: object) => ({ callId: 'c1', method, params: { ...params } });
  // Native calls carry the mark of a passed validation. Further down, the same call without it is
  // refused.
  const native = (...calls: object[]) =>
    parseProviderQuestion({ toolCalls: calls.map((each) => ({ ...each, validation: { ok: true } })) });
  const written = (value: unknown) => parseProviderQuestion({ text: JSON.stringify(value) });
  const asked = call('agent.question', {
    question: 'Which?',
    options: ['Ink', { label: 'Oil', recommended: true }],
  });
  const question = {
    ...{ id: 'question-1', question: 'Which?', multiple: false, allowOther: true, required: true },
    options: [{ label: 'Ink' }, { label: 'Oil', recommended: true }],
  };
  // The options at the top are bare labels; the full ones, with what is recommended, stand only in
  // the list of questions.
  const request = { callId: 'c1', question: 'Which?', options: ['Ink', 'Oil'], questions: [question] };
  assert.deepEqual(native(asked), { question: request, native: true });
  for (const text of [asked, [asked], { tool_calls: [asked] }])
    assert.deepEqual(written(text), { question: request, native: false });
  const get = call('canvas.get', {});
  const [alone, plain] = ['AGENT_QUESTION_BATCH_REQUIRED_SINGLE', 'AGENT_QUESTION_PARAMS_INVALID'];
  // A question beside another call is refused in either form, while a reply with only the other
  // call is no question and gives nothing.
  assert.deepEqual(native(asked, get), { error: alone });
  assert.deepEqual(written([asked, get]), { error: alone });
  assert.deepEqual(written({ ...asked, why: 'I wonder' }), { error: plain });
  assert.deepEqual(written({ tool_calls: [asked], text: 'Well' }), { error: plain });
  assert.deepEqual(parseProviderQuestion({ toolCalls: [asked] }), { error: plain });
  assert.equal(native(get), undefined);
  assert.equal(parseProviderQuestion({ text: 'Which style would you like?' }), undefined);
  // In turn: an id that begins with a hyphen, an id of 121 characters, a blank question, the same
  // option twice, an unknown member, two questions with one id, and questions that are no list.
  const refused: [callId: string, params: object][] = [
    ['-c', { question: 'Which?' }],
    ['c'.repeat(121), { question: 'Which?' }],
    ['c1', { question: ' ' }],
    ['c1', { question: 'Which?', options: ['A', 'A'] }],
    ['c1', { question: 'Which?', colour: 'red' }],
    ['c1', { questions: ['One?', 'Two?'].map((each) => ({ question: each, id: 'q' })) }],
    ['c1', { questions: 'Which?' }],
  ];
  for (const [callId, params] of refused) assert.equal(validateQuestionParams(callId, params), undefined);
});

test('the workspace asks in its own name, and its question is understood again when it was stored', () => {
  const asked = normalizeQuestionRequest({ question: 'Go on?', options: ['Yes'], kind: 'creative-intake' });
  assert.deepEqual([asked?.callId, asked?.kind], ['question', 'creative-intake']);
  // The question at the top is changed on purpose: the stored list of questions decides, and the
  // transport is dropped.
  const stored = { ...asked, questionTransport: 'compatibility', question: 'Something else' };
  assert.deepEqual(normalizeQuestionRequest(JSON.parse(JSON.stringify(stored))), asked);
  assert.equal(normalizeQuestionRequest({ question: 'Go on?', kind: 'mine' })?.kind, undefined);
  for (const value of [undefined, [], { question: 'x'.repeat(1001) }, { question: 'A', callId: 'a b' }])
    assert.equal(normalizeQuestionRequest(value), undefined);
});
