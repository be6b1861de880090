import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import type {
  AgentControllerRun,
  ControllerStatus,
} from '../../../../config/contracts/agents/controller-runs.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { controllerErrorReceipt, projectControllerCard } from './run-card.ts';
import { isBehind, projectControllerRun } from './run-messages.ts';

type Step = readonly [type: string, detail?: JsonObject];

const request = (
  status: ControllerStatus,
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

const started = (callId: string): Step => [
  'tool.started',
  { callId, method: 'canvas.edit', params: { a: 1 } },
];
const done = (callId: string): Step => [
  'tool.result',
  { callId, method: 'canvas.edit', status: 'succeeded', data: { ok: true } },
];
const told = (messages: readonly AgentChatMessage[]) =>
  messages.map(({ role, kind, status, text }) => [role, kind, status, text].filter(Boolean).join(' '));

test('what a request has said and done is read from the project where its window wrote nothing down', () => {
  const earlier: AgentChatMessage = { id: 'old', role: 'user', text: 'hello', createdAt: 1 };
  const run = request('completed', [['run.started'], started('a'), done('a'), ['run.completed']], {
    finalText: 'It is called Spring.',
  });
  assert.ok(isBehind([earlier], run));
  const messages = projectControllerRun([earlier], run);
  assert.deepEqual(told(messages), [
    'user hello',
    'user Call it Spring',
    'assistant verification completed It is called Spring.',
    'assistant tool succeeded',
  ]);
  assert.equal(messages[0], earlier);
  assert.equal(messages[3]?.parentId, messages[2]?.id);
  // Told once.
  assert.equal(isBehind(messages, run), false);
  assert.equal(projectControllerRun(messages, run), messages);
});

test('what stands there is brought to its end, and an action without an answer stays unknown', () => {
  const own = { role: 'assistant', requestId: 'run_1', text: '', createdAt: 1001 } as const;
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
  const steps = [started('a'), done('a'), started('b')];
  const messages = projectControllerRun(known, request('cancelled', [...steps, ['run.cancelled']]));
  assert.deepEqual(told(messages), [
    'user Call it Spring',
    'assistant failure cancelled I will rename it',
    'assistant tool succeeded',
    'assistant tool outcome-unknown',
  ]);
  const [unknown] = messages[3]!.data!.toolCalls as [{ result: string }];
  assert.match(unknown.result, /工具尚未返回最终回执/);
  // One that goes on keeps its words, and gets what is missing of its actions.
  const going = projectControllerRun(known.slice(0, 3), request('running', steps));
  assert.deepEqual(told(going).slice(1), [
    'assistant message running I will rename it',
    'assistant tool succeeded',
    'assistant tool running',
  ]);
});

test('an addition counts once the project has it', () => {
  const addition = (id: string): Step => ['user.steering.accepted', { input: { id, text: `make it ${id}` } }];
  const steps = [
    addition('blue'),
    ['user.steering.applied', { inputIds: ['blue'] }],
    addition('red'),
  ] as const;
  const checkpointFailure = { code: 'AGENT_CONTROLLER_CHECKPOINT_FAILED', sequence: 3 };
  const run = request('outcome-unknown', steps, { checkpointFailure });
  assert.deepEqual(told(projectControllerRun([], run)).slice(2), ['user applied make it blue']);
});

test('why a request ended is said by what is known of it', () => {
  const reason = (run: AgentControllerRun) => controllerErrorReceipt(run).reason;
  const failed = (detail: JsonObject, more: object = {}) => request('failed', [['run.failed', detail]], more);
  assert.match(reason(request('cancelled', [['run.failed', { message: 'x' }]])), /^本次 Agent 请求已停止/);
  const unknown = controllerErrorReceipt(request('outcome-unknown', [['provider.turn.started']]));
  assert.equal(unknown.code, 'AGENT_CONNECTION_INTERRUPTED');
  assert.match(unknown.reason, /推理轮结束前中断/);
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
  const checkpointFailure = { code: 'AGENT_CONTROLLER_CHECKPOINT_FAILED', sequence: 1 };
  assert.equal(projectControllerCard({ ...unconfirmed, checkpointFailure } as never).kind, 'failure');
});
