import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import {
  goOnInPlace,
  type LeftAtWorkHost,
  lostQuestionSlotNote,
  pendingNativeBatch,
} from './left-at-work.ts';

const calls = ['a', 'b', 'c'].map((callId) => ({
  callId,
  method: 'canvas.edit',
  params: {},
  validation: { ok: true },
}));
const turn = ['provider.turn.completed', { text: '', toolCalls: calls }] as const;
const started = (callId: string) => ['tool.started', { callId }] as const;
const ended = (callId: string) => ['tool.result', { callId }] as const;

const runOf = (
  steps: readonly (readonly [type: string, detail?: object])[],
  results: readonly object[] = [],
) =>
  ({
    events: steps.map(([type, detail], at) => ({ sequence: at + 1, at: 0, type, detail })),
    toolResults: results,
  }) as unknown as AgentControllerRun;
const done = (callId: string, status = 'succeeded') => ({ callId, method: 'canvas.edit', status });
const never = () => false;

test('what a window left of a reply goes on with the next call, and does none of them twice', () => {
  const outcomes = (run: AgentControllerRun, mayRunAgain = never) =>
    pendingNativeBatch(run, mayRunAgain)?.results.map(({ callId, status }) => `${callId} ${status}`);
  const half = [turn, started('a'), ended('a'), started('b')];
  assert.deepEqual(outcomes(runOf(half, [done('a')])), ['a succeeded', 'b outcome-unknown']);
  assert.deepEqual(
    outcomes(runOf(half, [done('a')]), () => true),
    ['a succeeded'],
  );
  // Ids may come again with each reply: an earlier result is none of this one.
  assert.deepEqual(outcomes(runOf([turn, started('a'), ended('a'), turn], [done('a')])), []);
  assert.equal(outcomes(runOf([...half, ['stage.prompt.selected']])), undefined);
  assert.equal(outcomes(runOf([...half, ['controller.continued']])), undefined);
  assert.equal(outcomes(runOf([['provider.turn.completed', { text: 'Done.' }]])), undefined);
});

test('an answer that its model may not have heard is told once more', () => {
  const answered = ['question.answered', { question: { question: 'Which?' }, answer: 'Ink' }] as const;
  assert.match(
    lostQuestionSlotNote(runOf([turn, answered, ['stage.prompt.selected']]).events),
    /Which\?.*Ink/,
  );
  assert.equal(lostQuestionSlotNote(runOf([turn, answered, turn]).events), '');
  assert.equal(pendingNativeBatch(runOf([turn, answered]), never)?.answer, 'Ink');
});

test('a call that a program waited for is carried out once, and told in words', async () => {
  const pending = { callId: 'a', method: 'canvas.edit', params: {} };
  const left = { ...runOf([['tool.started', pending]]), status: 'waiting-approval', pending };
  const carried: string[] = [];
  const goOn = (receipts: readonly object[]) =>
    goOnInPlace({
      log: { run: () => left, event: async () => left },
      receipts,
      isRead: never,
      async carryOut(given: readonly { callId: string }[]) {
        carried.push(...given.map(({ callId }) => callId));
        return '';
      },
      takeResults: () => [{ callId: 'a', content: 'moved' }],
    } as unknown as LeftAtWorkHost);
  assert.match((await goOn([done('a', 'invalidated')]))?.next ?? '', /Do not call it again.*\nmoved/);
  // Allowed before the window closed: what came of it is among the receipts.
  assert.equal(await goOn([done('a')]), undefined);
  assert.deepEqual(carried, ['a']);
});
