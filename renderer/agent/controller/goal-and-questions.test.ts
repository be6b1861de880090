import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { afterRound, nextRound, parseGoalCommand } from './goal-loop.ts';
import { questionIn, validateQuestionParams } from './questions.ts';

test('a goal says what it wants, and in how many rounds', () => {
  assert.equal(parseGoalCommand('/goalkeeper'), undefined);
  assert.deepEqual(parseGoalCommand(' /GOAL STATUS'), { control: 'status' });
  assert.deepEqual(parseGoalCommand('/loop --rounds 3 A film'), { objective: 'A film', maxRounds: 3 });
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
  const claim = { at: 0, type: 'provider.turn.completed', stage: 'executor', detail: { text: 'The same' } };
  const events = [{ ...claim, sequence: 1 }];
  const run = { sequence: 1, events } as unknown as AgentControllerRun;
  const first = afterRound(run, { round: 1, roundStartSequence: 0 });
  assert.ok('round' in first);
  const second = nextRound(run, { ...first, pauseReason: 'queued', resumePrompt: 'Go on' });
  assert.deepEqual(second, { round: 2, roundStartSequence: 1, lastClaim: first.lastClaim });
  const end = afterRound({ ...run, sequence: 2, events: [...events, { ...claim, sequence: 2 }] }, second);
  assert.equal('code' in end && end.code, 'AGENT_GOAL_NO_PROGRESS');
  const last = afterRound(run, { ...second, maxRounds: 2 });
  assert.equal('code' in last && last.code, 'AGENT_GOAL_ROUND_LIMIT');
});

test('a question is asked alone, and only as it can be answered', () => {
  const call = (method: string, params: object) => ({ callId: 'c1', method, params: { ...params } });
  const asked = call('agent.question', {
    question: 'Which?',
    options: ['Ink', { label: 'Oil', recommended: true }],
  });
  const reading = questionIn([asked]);
  assert.deepEqual(reading && 'question' in reading && reading.question.options, ['Ink', 'Oil']);
  assert.deepEqual(questionIn([asked, call('canvas.get', {})]), {
    error: 'AGENT_QUESTION_BATCH_REQUIRED_SINGLE',
  });
  assert.equal(questionIn([call('canvas.get', {})]), undefined);
  const refused: [callId: string, params: object][] = [
    ['-c', { question: 'Which?' }],
    ['c1', { question: ' ' }],
    ['c1', { question: 'Which?', options: ['A', 'A'] }],
    ['c1', { question: 'Which?', colour: 'red' }],
    [
      'c1',
      {
        questions: [
          { question: 'One?', id: 'q' },
          { question: 'Two?', id: 'q' },
        ],
      },
    ],
  ];
  for (const [callId, params] of refused) assert.equal(validateQuestionParams(callId, params), undefined);
});
