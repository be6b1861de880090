/*
 * Checks how a stored run is turned into chat messages, and how these are joined with what a
 * conversation already holds. Small builders make runs out of bare steps, and each test hands one
 * to the projection and compares the messages in a short form. Several tests also look at object
 * identity: a message or a list with nothing new must come back as the same object. One test first
 * streams an answer through the event projector, to see that the stored text doesn't repeat it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import type {
  AgentControllerRun,
  ControllerRunStatus,
} from '../../../../config/contracts/agents/controller-runs.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { createTransportEventProjector } from './event-projector.ts';
import { controllerErrorReceipt, projectControllerCard } from './run-card.ts';
import { isBehind, projectControllerRun } from './run-messages.ts';

/**
 * One event in short: its type, and its detail where it has any.
 */
type Step = readonly [type: string, detail?: JsonObject];

/**
 * Sequence and time follow from the place of a step: the first has sequence 1 at 1000, the fourth
 * has sequence 4 at 1003. The times expected below rest on this. What is given in more comes last
 * and may replace any member.
 */
const request = (
  status: ControllerRunStatus,
  steps: readonly Step[],
  more: object = {},
): AgentControllerRun => ({
  kind: 'agent-controller',
  requestId: 'run_1',
  projectId: 'film',
  threadKey: 'chat_1',
  provider: 'local',
  userText: 'Call it Spring',
  status,
  stage: 'executor',
  sequence: steps.length,
  events: steps.map(([type, detail], index) => ({
    sequence: index + 1,
    at: 1000 + index,
    type,
    ...(detail && { detail }),
  })),
  toolResults: [],
  ...more,
});

/**
 * The same call id must go to done, since an outcome finds its start by that id.
 */
const started = (callId: string): Step => [
  'tool.started',
  { callId, method: 'canvas.edit', params: { a: 1 } },
];
const done = (callId: string): Step => [
  'tool.result',
  { callId, method: 'canvas.edit', status: 'succeeded', data: { ok: true } },
];
/**
 * Joins role, kind, status and text, and leaves out what is empty or absent. A plain user message
 * is thus just "user" and its words.
 */
const told = (messages: readonly AgentChatMessage[]) =>
  messages.map(({ role, kind, status, text }) => [role, kind, status, text].filter(Boolean).join(' '));

test('what a request has said and done is read from the project where its window wrote nothing down', () => {
  const earlier: AgentChatMessage = { id: 'old', role: 'user', text: 'hello', createdAt: 1 };
  const run = request('completed', [['run.started'], started('a'), done('a'), ['run.completed']], {
    finalText: 'It is called Spring.',
  });
  // The one known message belongs to no request, so all that the run tells is still missing from
  // the list.
  assert.ok(isBehind([earlier], run));
  const messages = projectControllerRun([earlier], run);
  assert.deepEqual(told(messages), [
    'user hello',
    'user Call it Spring',
    'assistant verification completed It is called Spring.',
    'assistant tool succeeded',
  ]);
  // The older message must be the same object, and the call must hang below the answer.
  assert.equal(messages[0], earlier);
  assert.equal(messages[3]?.parentId, messages[2]?.id);
  // Told once.
  assert.equal(isBehind(messages, run), false);
  // A second pass over its own result finds nothing to add and gives back the same list, not an
  // equal copy.
  assert.equal(projectControllerRun(messages, run), messages);
});

test('what stands there is brought to its end, and an action without an answer stays unknown', () => {
  const own = { role: 'assistant', requestId: 'run_1', text: '', createdAt: 1001 } as const;
  // A call in the form without a list: its id lies in the data itself. The messages are still
  // found and brought up to date, though their ids aren't those of the protocol.
  const call = (callId: string) =>
    ({
      ...own,
      id: `msg:tool:${callId}`,
      parentId: 'msg',
      kind: 'tool',
      status: 'running',
      data: { callId },
    }) as const;
  const known: readonly AgentChatMessage[] = [
    { id: 'said', role: 'user', text: 'Call it Spring', createdAt: 1000 },
    { ...own, id: 'msg', text: 'I will rename it', status: 'running' },
    call('a'),
    call('b'),
  ];
  // The second call has a start and no outcome, which is what decides its state in both halves of
  // this test.
  const steps = [started('a'), done('a'), started('b')];
  // Cancelling ends the run, so the open call turns from running to outcome-unknown. The run has
  // no final text, and the words that were already there stay.
  const messages = projectControllerRun(known, request('cancelled', [...steps, ['run.cancelled']]));
  assert.deepEqual(told(messages), [
    'user Call it Spring',
    'assistant failure cancelled I will rename it',
    'assistant tool succeeded',
    'assistant tool outcome-unknown',
  ]);
  // The call is read from the list now, and its record carries the notice that no receipt has
  // come.
  const [unknown] = messages[3]!.data!.toolCalls as [{ result: string }];
  assert.match(unknown.result, /工具尚未返回最终回执/);
  // One that goes on keeps its words, and gets what is missing of its actions.
  const going = projectControllerRun(known.slice(0, 3), request('running', steps));
  // The second call had no message here and gets one. It reads as running, because the run isn't
  // over.
  assert.deepEqual(told(going).slice(1), [
    'assistant message running I will rename it',
    'assistant tool succeeded',
    'assistant tool running',
  ]);
});

test('an addition counts once the project has it', () => {
  // Accepted means that the request has taken the words in; a separate event with their id says
  // that they were applied.
  const addition = (id: string): Step => ['user.steering.accepted', { input: { id, text: `make it ${id}` } }];
  const steps = [
    addition('blue'),
    ['user.steering.applied', { inputIds: ['blue'] }],
    addition('red'),
  ] as const;
  // The save failed at sequence 3, which is the step that accepted "red".
  const checkpointFailure = { code: 'AGENT_CONTROLLER_CHECKPOINT_FAILED', sequence: 3 };
  const run = request('outcome-unknown', steps, { checkpointFailure });
  // The first two messages are the user's words and the answer. After them just "blue" stands,
  // since nothing tells that "red" was applied.
  assert.deepEqual(told(projectControllerRun([], run)).slice(2), ['user applied make it blue']);
});

test('why a request ended is said by what is known of it', () => {
  const reason = (run: AgentControllerRun) => controllerErrorReceipt(run).reason;
  // A failed run of a single event, so the detail given here is what the receipt reads as its last
  // one.
  const failed = (detail: JsonObject, more: object = {}) => request('failed', [['run.failed', detail]], more);
  // A video that was ordered and has no outcome may still be in the making, which is why
  // cancelling has something to say here. The next case has no call, and its reason is empty.
  const ordered: Step = ['tool.started', { callId: 'a', method: 'video.generate' }];
  assert.match(reason(request('cancelled', [ordered, ['run.cancelled']])), /^本次 Agent 请求已停止/);
  assert.equal(reason(request('cancelled', [['run.cancelled']])), '');
  // The last event has neither code nor message, so both the code and the reason must come from
  // the status.
  const unknown = controllerErrorReceipt(request('outcome-unknown', [['provider.turn.started']]));
  assert.equal(unknown.code, 'AGENT_CONNECTION_INTERRUPTED');
  assert.match(unknown.reason, /推理轮结束前中断/);
  // The only event is no outcome of a tool, so the error has to be found in the stored results.
  // Its message is empty, and the code alone must be enough.
  const error = { code: 'MEDIA_ROUTE_REQUIRED', message: '' };
  const media = {
    route: { artifact: 'image.generate' },
    toolResults: [{ callId: 'a', method: 'image.generate', status: 'failed', error }],
  };
  assert.match(reason(failed({}, media)), /^尚未配置图像模型/);
  const unconfirmed = failed({ code: 'VERIFIER_COMPLETION_NOT_CONFIRMED' });
  assert.deepEqual(
    [projectControllerCard(unconfirmed).kind, projectControllerCard(unconfirmed).error],
    ['message', false],
  );
  // The same last event, now with a failed save beside it: the code of the save goes first, and
  // the card is a failure again.
  const checkpointFailure = { code: 'AGENT_CONTROLLER_CHECKPOINT_FAILED', sequence: 1 };
  assert.equal(projectControllerCard({ ...unconfirmed, checkpointFailure } as never).kind, 'failure');
});

test('an answer that was said already stands once, where it was said; another one stands below it', () => {
  // The answer itself is empty, and its words were streamed into a message below it. They end with
  // a space that the final text doesn't have.
  const known: readonly AgentChatMessage[] = [
    { id: 'said', role: 'user', text: 'Call it Spring', createdAt: 1000 },
    { id: 'msg', role: 'assistant', text: '', status: 'running', createdAt: 1001, requestId: 'run_1' },
    {
      id: 'msg:event:turn',
      ...{ role: 'assistant', parentId: 'msg', requestId: 'run_1', createdAt: 1002, status: 'running' },
      text: 'It is called Spring. ',
      data: { streamedAnswer: true },
    },
  ];
  const steps: readonly Step[] = [['run.started'], started('a'), done('a'), ['run.completed']];
  // The slice leaves out the user's words in front and the call behind, so the two parts of the
  // answer remain.
  const end = (finalText: string) =>
    projectControllerRun(known, request('completed', steps, { finalText }), 'msg').slice(1, 3);
  // The space at the end doesn't make it another answer. The empty message stays empty, and the
  // streamed one takes the final text and the final state.
  assert.deepEqual(told(end('It is called Spring.')), [
    'assistant verification completed',
    'assistant verification completed It is called Spring.',
  ]);
  // Other words are no repetition, so both texts stay. The answer's own message takes the new one
  // and moves to 1003, the time of the fourth step, behind the streamed words at 1002.
  const [below, above] = end('The title is Spring.');
  assert.deepEqual([below?.text, above?.text], ['The title is Spring.', 'It is called Spring. ']);
  assert.equal(below?.createdAt, 1003);
});

test('an answer as long as a book stands once, and whole', () => {
  // 4000 times 11 characters, less the last space, are 43999: long enough to show whether a text
  // is cut on its way.
  const finalText = 'A chapter. '.repeat(4000).trim();
  let messages: readonly AgentChatMessage[] = [
    { id: 'answer', role: 'assistant', requestId: 'run_1', text: '', status: 'running', createdAt: 1 },
  ];
  const tell = createTransportEventProjector({
    requestId: 'run_1',
    // Each change is applied at once to the local list, so the projection below starts from what
    // the stream has written.
    writeMessages(change) {
      messages = change(messages);
    },
  });
  // The event names a turn of the provider and not the request. Where its words go is said by the
  // second argument.
  tell({ type: 'assistant.delta', requestId: 'turn', at: 2, text: finalText }, 'answer');
  const run = request('completed', [['run.started'], ['run.completed']], { finalText });
  const texts = projectControllerRun(messages, run, 'answer').map(({ text }) => text);
  // Messages without text are left out. One that was cut, or a second copy, would make this list
  // differ.
  assert.deepEqual(texts.filter(Boolean), [finalText]);
});

test('parts, retries, media and answers to questions stand by themselves, and stay where they are', () => {
  // The colon in this id is there on purpose, as ids of calls may have one.
  const question = { callId: 'q:1', questions: [{ id: 'a', question: 'Which one?', options: [] }] };
  const picture = {
    callId: 'p',
    method: 'image.generate',
    status: 'succeeded',
    data: { assetId: 'asset:a' },
  };
  // The first item is on its second attempt, which alone brings the retry message. Two of the
  // three are completed.
  const workItems = [
    { id: '1', goal: 'Write', status: 'completed', attempt: 2 },
    { id: '2', goal: 'Draw', status: 'completed' },
    { id: '3', goal: 'Cut', status: 'pending' },
  ];
  const run = request('running', [['question.answered', { question, answer: 'Both' }]], {
    userText: '画一张图，提示词为「雾」，steps = 12',
    toolResults: [picture],
    plan: { workItems, stages: [{ id: 'draw', status: 'running', attempt: 3 }], activeStageId: 'draw' },
  });
  const messages = projectControllerRun([], run, 'msg', 5000);
  const own = messages.filter(({ id }) => id.includes(':protocol:'));
  assert.deepEqual(
    own.map(({ id, text, createdAt, stageId, attempt }) => [id, text, createdAt, stageId, attempt]),
    [
      ['run_1:protocol:media:p', '媒体结果', 5002.1, 'draw', 3],
      ['run_1:protocol:retry', '我只重新处理没有成功的部分，已完成内容会保持不变。', 5003, 'draw', 3],
      ['run_1:protocol:todo', '待办 2/3 项已完成', 5004, 'draw', 3],
      ['run_1:protocol:question', '', 1000, 'draw', 3],
    ],
  );
  const [made] = own[0]!.data!.mediaResults as [{ data: JsonObject }];
  // Prompt and steps come from the user's sentence, the asset from the result; the number is read
  // as a number and not as text.
  assert.deepEqual(made.data, { prompt: '雾', steps: 12, assetId: 'asset:a' });
  // A later time alone must change nothing. Messages that stand keep the time they first got, and
  // the list comes back as the same object.
  assert.equal(projectControllerRun(messages, run, 'msg', 9000), messages);
});
