/*
 * Checks that a request can be taken up from its record alone. Short event lists are made into
 * runs, and `nextStep` reads from them what is due. The later tests put such a run into a log, as
 * a closed window would have left it, and look at what is settled or told again before work goes
 * on. What decides is mostly the order of events: the same entry means something else once a reply
 * or a prompt comes after it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { lostQuestionSlotNote, settleLeft } from './left-at-work.ts';
import { nextStep } from './next-step.ts';
import { createRunLog } from './run-log.ts';
import { takeUp } from './taking-up.ts';

type Event = readonly [type: string, detail?: object];

const call = (callId: string) => ({ callId, method: 'canvas.edit', params: {}, validation: { ok: true } });
const told: Event = ['stage.prompt.selected'];
/**
 * Three calls in one reply, so that one can be ended, one begun and one untouched at the same
 * time.
 */
const reply: Event = ['provider.turn.completed', { text: '', toolCalls: ['a', 'b', 'c'].map(call) }];
const words: Event = ['provider.turn.completed', { text: 'Done.' }];
const started = (callId: string): Event => ['tool.started', call(callId)];
const ended = (callId: string): Event => ['tool.result', { callId }];
/**
 * `by` is merged into the question and tells what kind it was or how it was asked, on which the
 * next step depends.
 */
const asked = (callId: string, by: object): Event => [
  'question.answered',
  { question: { callId, question: 'Which?', options: ['Ink'], ...by }, answer: 'Ink' },
];
const done = (callId: string, status = 'succeeded') =>
  ({ actionId: '', callId, method: 'canvas.edit', status }) as ToolReceipt;

/**
 * Events are numbered from 1 and the run's `sequence` is the last number, so a log made from it
 * goes on without a gap. `more` comes last and can override the status.
 */
const runOf = (events: readonly Event[], more: object = {}) =>
  ({
    ...{
      kind: 'agent-controller',
      requestId: 'run',
      projectId: 'film',
      status: 'running',
      stage: 'executor',
    },
    events: events.map(([type, detail], at) => ({ sequence: at + 1, at: 0, type, detail })),
    sequence: events.length,
    ...more,
  }) as unknown as AgentControllerRun;

test('what comes next for a request is read from its record', () => {
  // A confirmation about the call `film`, which no reply here contains. It has to be made up for,
  // unless the envelope is swapped for a call that the reply does have.
  const film = { kind: 'generation-config-confirmation', generationEnvelope: call('film') };
  const cases: readonly (readonly [expected: string | undefined, events: readonly Event[], more?: object])[] =
    [
      ['begin', []],
      ['begin', [['run.started']]],
      ['resume', [['run.started'], told]],
      ['call', [told, reply]],
      ['call', [told, reply, started('a'), ended('a')]],
      // Its model has heard of them, or has something else to hear first.
      ['resume', [told, reply, told]],
      ['resume', [told, reply, ['user.steering.applied']]],
      ['resume', [told, reply, ['controller.continued']]],
      ['read', [told, words]],
      // It had ended with them, and its user wants them checked once more.
      ['resume', [told, words, ['run.failed'], ['user.verification.supplement.authorized']]],
      ['resume', [told, words, ['executor.completion.claimed']]],
      ['hear', [told, reply, ['question.requested']], { status: 'waiting-question', pending: call('a') }],
      ['pass on', [told, reply, asked('a', { questionTransport: 'native-returned-call' })]],
      ['heed', [['run.started'], asked('run:way', { kind: 'bare-video-route' }), ['user.steering.accepted']]],
      // The call that it was about is made now.
      ['call', [told, reply, asked('x', { ...film, generationEnvelope: call('a') })]],
      ['make up for', [told, asked('x', film)]],
      ['make up for', [told, started('d'), ['tool.approval.reissued', call('d')]]],
      ['plan', [told, words, ['plan.created']]],
      ['plan', [told, words, ['plan.stage.completed']]],
      // The stages after the one that failed are still to come.
      ['plan', [told, ['run.failed'], ['plan.stage.retry.requested']]],
      ['take up', [told], { status: 'outcome-unknown' }],
      [undefined, [told, words, ['run.completed']], { status: 'completed' }],
    ];
  for (const [expected, events, more] of cases) {
    // The message names the last event and the overrides, since one loop runs through all the
    // cases.
    assert.equal(nextStep(runOf(events, more))?.do, expected, JSON.stringify([events.at(-1), more]));
  }
});

test('what a window left of a reply is settled first, and none of it is done twice', async () => {
  // `a` has ended, `b` was started without a result, and `c` was never begun.
  const left = [told, reply, started('a'), ended('a'), started('b')];
  // Settles what was left, then lists the calls that count as done when the next step is read. Any
  // step other than `call` gives false and fails the comparison.
  const outcomes = async (isRead: boolean, receipts: readonly ToolReceipt[] = [], more: object = {}) => {
    const run = runOf(left, { toolResults: [done('a')], ...more });
    const log = createRunLog(run, async ({ projectId, sequence }) => ({ ok: true, projectId, sequence }));
    await settleLeft(log, receipts, () => isRead);
    const step = nextStep(log.run());
    return step?.do === 'call' && step.settled.map(({ callId, status }) => `${callId} ${status}`);
  };
  // `b` may have changed something and no receipt tells how it ended, so it is marked unknown and
  // not repeated. `c` was never begun and gets no mark.
  assert.deepEqual(await outcomes(false), ['a succeeded', 'b outcome-unknown']);
  // A read changes nothing, so `b` is left without a result and can be made again.
  assert.deepEqual(await outcomes(true), ['a succeeded']);
  // The project's receipt settles `b`, so nothing unknown is written.
  assert.deepEqual(await outcomes(false, [done('b')]), ['a succeeded', 'b succeeded']);
  // It was never allowed: its user is asked anew.
  const waiting = { status: 'waiting-approval', pending: call('b') };
  // An invalidated receipt is not noted as a result, yet it shows that `b` did not run. The call
  // is reissued and the run goes back to `running`.
  assert.deepEqual(await outcomes(false, [done('b', 'invalidated')], waiting), ['a succeeded']);
  // The receipt also ends the wait for approval, so `b` is not reissued.
  assert.deepEqual(await outcomes(false, [done('b')], waiting), ['a succeeded', 'b succeeded']);
});

test('an answer that its model may not have heard is told once more', () => {
  const answered = asked('a', {});
  // A prompt after the answer is no proof that the model heard it; the last completed reply is
  // still older than the answer.
  assert.match(lostQuestionSlotNote(runOf([reply, answered, told]).events), /Which\?.*Ink/);
  // A reply completed after the answer shows that it was heard, so there is nothing to tell.
  assert.equal(lostQuestionSlotNote(runOf([reply, answered, reply]).events), '');
});

test('what a check has found missing is told once more, where the window closed before anybody did it', async () => {
  const found: Event = ['verifier.repair.requested', { missing: 'The title of the card' }];
  // Takes up a fresh run with these events and gives back the text that its model would be told.
  const toldAfter = (events: readonly Event[]) => {
    const log = createRunLog(runOf(events), async ({ projectId, sequence }) => ({
      ok: true,
      projectId,
      sequence,
    }));
    return takeUp(log);
  };
  // The finding was told, but no reply followed, so it must be told again.
  assert.match(await toldAfter([words, found, told]), /still missing: The title of the card/);
  // The reply after the finding settles it, though another prompt comes later.
  assert.doesNotMatch(await toldAfter([words, found, told, reply, told]), /still missing/);
});
