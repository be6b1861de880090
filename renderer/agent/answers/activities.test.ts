/*
 * Checks how events and stored tool messages become the activity lines of a conversation. Events
 * are folded one by one through the reducer, which replaces a line with the same id and moves it
 * to the end. Tool messages are turned into lines by `activityOf`, and from those the failures
 * that still count are picked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type ActivityEvent,
  type AgentActivity,
  activityOf,
  lastingFailures,
  reduceAgentActivity,
} from './activities.ts';

/**
 * Folds events as a live request would, with the index as time and one request id, so lines meet
 * by kind and method.
 */
const after = (...events: readonly (Partial<ActivityEvent> & { type: string })[]) =>
  events.reduce<readonly AgentActivity[]>(
    (known, event, at) => reduceAgentActivity(known, { requestId: 'run', at, ...event }),
    [],
  );

test('what a request does is one line for each thing, the newest last', () => {
  const activities = after(
    { type: 'run.started' },
    { type: 'conversation.bound' },
    { type: 'assistant.delta', text: 'a' },
    { type: 'tool.started', method: 'canvas.edit' },
    { type: 'tool.awaiting-approval', method: 'canvas.edit' },
    { type: 'canvas.committed', revision: 7 },
    { type: 'tool.failed', method: 'canvas.edit', detail: 'no room' },
    { type: 'run.completed' },
  );
  // Eight events leave five lines: the three tool events share an id, and the completed run
  // removes the started one.
  assert.deepEqual(
    activities.map(({ id, label, status }) => [id, label, status]),
    [
      ['run:conversation.bound', '会话已连接', 'running'],
      ['run:assistant', '正在生成回复', 'running'],
      ['run:canvas.committed', '画布已更新至 revision 7', 'done'],
      ['run:tool:canvas.edit', 'canvas.edit 调用失败 · no room', 'error'],
      ['run:run.completed', 'Agent 已完成', 'done'],
    ],
  );
});

test('thoughts grow in their line, and old lines make room', () => {
  const thoughts = after(
    { type: 'assistant.reasoning.delta', text: 'x'.repeat(500) },
    { type: 'assistant.reasoning.delta', text: 'y'.repeat(200) },
  );
  // 500 and 200 letters make 700; the last 600 are kept, so 100 x are lost. The heading isn't
  // counted.
  assert.equal(thoughts[0]?.label, `思考过程 · ${'x'.repeat(400)}${'y'.repeat(200)}`);
  const events = Array.from({ length: 81 }, (_, at) => ({ type: 'tool.started', method: `m.${at}` }));
  // One more than the 80 kept, so `m.0` falls out.
  const many = after(...events);
  assert.deepEqual([many.length, many[0]?.method, many.at(-1)?.method], [80, 'm.1', 'm.80']);
});

test('a download of a model says by what its progress is asked for, as long as it is under way', () => {
  const args = '{"installRecipeId":"painter"}';
  const told = (status: string, waiting?: string) => {
    const call = { method: 'model.source_download', args, status };
    const message = { id: 'm', role: 'assistant', kind: 'tool', data: { toolCalls: [call] } };
    return activityOf(message as unknown as Parameters<typeof activityOf>[0], waiting)?.download;
  };
  assert.equal(told('running'), args);
  // The stored status still says running; naming its method as the waiting one turns it into
  // waiting.
  assert.equal(told('running', 'model.source_download'), undefined, 'its user has not agreed yet');
  assert.equal(told('succeeded'), undefined);
});

test('a failure says why, and counts no more once another try has worked', () => {
  const call = (id: string, status: string, error?: object) => {
    const data = { toolCalls: [{ method: 'canvas.edit', status, ...(error && { error }) }] };
    return activityOf({ id, role: 'assistant', kind: 'tool', data } as unknown as Parameters<
      typeof activityOf
    >[0])!;
  };
  const failed = call('one', 'failed', { code: 'NODE_GONE', message: 'no card is called hill' });
  assert.equal(failed.reason, 'no card is called hill');
  assert.deepEqual(lastingFailures([failed, call('two', 'succeeded')]), []);
  // Order decides: a success before the failure makes nothing good.
  assert.deepEqual(lastingFailures([call('two', 'succeeded'), failed]), [failed]);
});
