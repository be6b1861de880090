/*
 * Builds small conversations by hand and checks the turns that chatTurns makes of them: their
 * order, their groups, their failures and which words count as the final reply. The helpers below
 * make messages whose ids and times come from one shared counter, so the order of creation is the
 * order in time unless a test sets its own. Parts belong to an answer through parentId, which is
 * why so many answers here have the fixed id "answer".
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { summarizeActivityGroup } from './activities.ts';
import { chatTurns, historySignals, isFinalReply, questionAt, tellsOfStop } from './chat-turns.ts';

/**
 * Shared by all tests in here, so no test may rely on a particular id or time from it.
 */
let time = 0;
const message = (members: Partial<AgentChatMessage>): AgentChatMessage => {
  time += 1;
  // The given members come last and so replace the defaults, the id and time among them.
  return { id: `m${time}`, role: 'assistant', text: '', createdAt: time, ...members };
};
const said = (text: string) => message({ role: 'user', text });
const done = (parentId: string, method: string, status: AgentChatMessage['status'] = 'succeeded') =>
  message({ parentId, kind: 'tool', status, data: { method } });

test('what was done for an answer stands above it, in one line a go', () => {
  const question = said('Add a note');
  const answer = message({ id: 'answer', text: 'It is there.', status: 'completed' });
  const messages = [
    question,
    answer,
    message({ parentId: 'answer', text: 'I look first.', status: 'completed' }),
    done('answer', 'canvas.get'),
    done('answer', 'canvas.edit'),
  ];
  // The answer comes before its parts in the list, and the turns must put them above it.
  const turns = chatTurns(messages);
  assert.deepEqual(
    turns.map(({ kind }) => kind),
    ['message', 'message', 'activity-group', 'message'],
  );
  assert.deepEqual(turns.map(isFinalReply), [false, false, false, true]);
  const signals = historySignals(turns);
  assert.deepEqual(
    signals.map(({ index, excerpt }) => [index, excerpt]),
    [[0, 'Add a note']],
  );
  // Compares the lists themselves, not their contents: an unchanged history must return the very
  // list it was given.
  assert.equal(historySignals(chatTurns([...messages]), signals), signals);
  const more = [0, 4, 9].map((index) => ({ ...signals[0]!, index }));
  // The questions stand at 0, 4 and 9. Turn 8 belongs to the second, since 4 is the last index not
  // beyond it, and turn 30 to the third.
  assert.deepEqual(
    [0, 3, 4, 8, 30].map((turn) => questionAt(more, turn)),
    [0, 0, 1, 1, 2],
  );

  // Its last words were said before the last action: these are the answer then.
  const silent = chatTurns([question, { ...answer, text: '' }, messages[2]!]);
  // An answer without text is hidden, so the words before it close the request.
  assert.deepEqual(silent.map(isFinalReply), [false, true]);
  // It does close the request, but a failed status keeps it from being a reply.
  const failed = chatTurns([question, { ...answer, status: 'failed' }]);
  assert.deepEqual(failed.map(isFinalReply), [false, false]);
});

test('a go is summed up by what was done, not by how often', () => {
  // Looking is named before editing whichever came first, a repeated write counts once, and the
  // read goes unmentioned beside an edit and a command. Three kinds that don't fit a sentence
  // become a number.
  const cases: [methods: string[], summary: string][] = [
    [['workspace.read', 'workspace.write', 'workspace.run_command'], '编辑了文件并运行了命令'],
    [['workspace.write', 'workspace.read'], '查看并编辑了文件'],
    [['workspace.write', 'workspace.write'], '编辑了文件'],
    [['canvas.get', 'canvas.edit'], '查看了画布并编辑了画布节点'],
    [['canvas.get', 'canvas.edit', 'image.generate'], '完成了 3 项操作'],
  ];
  for (const [methods, summary] of cases) {
    const answer = message({ id: 'answer', text: 'Done.' });
    // The group is the first turn because the actions stand above their answer.
    const [group] = chatTurns([answer, ...methods.map((method) => done('answer', method))]);
    assert.ok(group?.kind === 'activity-group');
    const { text, values } = summarizeActivityGroup(group.activities, group.failures);
    // The summary is a template, so its {name} places are filled before comparing.
    assert.equal(
      text.replaceAll(/\{(\w+)\}/g, (_, name) => String(values[name])),
      summary,
    );
  }
});

test('what has failed is told once its request has ended, unless something later has made it good', () => {
  // The outcome stands in the tool call, not in the message's own status, and the time is set by
  // hand to place calls around the words at 2.
  const call = (status: string, at: number) => {
    const data = { toolCalls: [{ method: 'image.generate', status }] };
    return message({ id: `call${at}`, parentId: 'answer', kind: 'tool', createdAt: at, data });
  };
  const words = message({ id: 'words', parentId: 'answer', text: 'Another way.', createdAt: 2 });
  // Gives one number for each group, so [0, 0] means two groups without failures.
  const failuresOf = (status: 'running' | 'waiting-approval' | 'completed', ...calls: AgentChatMessage[]) =>
    chatTurns([message({ id: 'answer', text: 'Done.', status }), ...calls]).flatMap((turn) =>
      turn.kind === 'activity-group' ? turn.failures.length : [],
    );
  const [failed, mended] = [call('failed', 1), call('succeeded', 3)];
  assert.deepEqual(failuresOf('running', failed), [0]);
  assert.deepEqual(failuresOf('waiting-approval', failed), [0]);
  assert.deepEqual(failuresOf('completed', failed), [1]);
  // The words split the calls into two groups, yet the later success still clears the earlier
  // failure, as failures are judged over all that one answer owns.
  assert.deepEqual(failuresOf('completed', failed, words, mended), [0, 0]);
});

test('an answer stands there once, though its check says it in other words', () => {
  const texts = (messages: readonly AgentChatMessage[]) =>
    chatTurns(messages).map((turn) => (turn.kind === 'message' ? turn.message.text : turn.kind));
  const words = (text: string) =>
    message({ parentId: 'answer', text, status: 'completed', data: { streamedAnswer: true } });
  const checked = { id: 'answer', kind: 'verification', status: 'completed' } as const;
  const answer = message({ ...checked, text: 'The card is called Frost.' });
  // An id of this form marks a lookup made for the check, which may stand between the words and
  // the checked answer.
  const look = { id: 'run:protocol:tool:run_media-read', requestId: 'run' };
  const before = [answer, words('First its name.'), done('answer', 'canvas.edit')];
  const all = [...before, words('It has its name.'), { ...done('answer', 'canvas.get'), ...look }];
  // "It has its name." gives way to the check, but "First its name." stays because an edit follows
  // it. The two groups stay apart, since the words are dropped only after grouping.
  assert.deepEqual(texts(all), ['First its name.', 'activity-group', 'activity-group', answer.text]);
  // What it leaves out stays, and so does what was said on the way.
  const long = 'The picture shows a red boat, a pier and two gulls. The card has its name now.';
  // The check has 25 characters and the words 78. Twice 25 is less than 78, so the words stay.
  assert.deepEqual(texts([answer, words(long)]), [long, answer.text]);
  assert.deepEqual(texts([answer, words('I look.'), done('answer', 'canvas.get')]).length, 3);
  // A check that still runs replaces nothing yet.
  assert.deepEqual(texts([{ ...answer, status: 'running' }, words('Yes.')]).length, 2);
});

test('that a request was stopped is said once', () => {
  const stopped = { status: 'cancelled', data: { streamedAnswer: true } } as const;
  const answer = message({ id: 'answer', status: 'cancelled' });
  const parts = [message({ parentId: 'answer', text: 'Once upon', ...stopped })];
  const telling = (messages: readonly AgentChatMessage[]) =>
    chatTurns(messages).filter((turn) => turn.kind === 'message' && tellsOfStop(turn.message)).length;
  // Only the answer tells of the stop: the part with words is shown without saying so, and the
  // empty one is hidden.
  assert.equal(telling([answer, ...parts, message({ parentId: 'answer', ...stopped })]), 1);
  // Its reason says it already.
  const explained = { ...answer, kind: 'failure', data: { errorReceipt: {} } } as const;
  assert.equal(telling([explained, ...parts]), 0);
});
