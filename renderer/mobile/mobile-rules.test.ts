/*
 * Checks the phone's rules that need no page: the draft queue, the merged task list, the reading
 * of a card's text, and the swipe and address helpers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mobileNodeTextField } from './mobile-node-readers.ts';
import { isCancellable, mobileTasks } from './mobile-tasks.ts';
import { createSerialDraftQueue } from './serial-draft-queue.ts';
import { desktopLayoutAddress, isSwipeBack } from './swipe-back.ts';

test('three drafts during a slow write make two writes, and one that fails keeps its words', async () => {
  const queue = createSerialDraftQueue<string>();
  const written: string[] = [];
  // Held open by hand, so the write of "a" is still under way when "b" and "c" arrive.
  const { promise: first, resolve: finish } = Promise.withResolvers<boolean>();
  const write = async (text: string) => {
    written.push(text);
    return written.length > 1 || first;
  };
  const ends = ['a', 'b', 'c'].map((text) => queue.enqueue('node', text, write));
  // The newest words can be read before any write has ended.
  assert.equal(queue.drafts.getState().get('node'), 'c');
  finish(true);
  assert.deepEqual(await Promise.all(ends), [true, true, true]);
  // "b" was replaced by "c" while it waited and never written, yet its promise ended true with the
  // others. A finished queue keeps no draft and no pending entry.
  assert.deepEqual(
    [written, queue.drafts.getState().size, queue.pending('node')],
    [['a', 'c'], 0, undefined],
  );

  const fail = async (text: string) => text === 'later';
  void queue.enqueue('node', 'sooner', fail);
  assert.equal(await queue.enqueue('node', 'later', fail), true);
  assert.equal(await queue.enqueue('node', 'd', fail), false);
  // After a failed last write the draft stays, and pending is false, not undefined as for a node
  // with nothing left to save.
  assert.deepEqual([queue.drafts.getState().get('node'), queue.pending('node')], ['d', false]);
});

test('a run that both lists know is shown once', () => {
  const tasks = mobileTasks(
    {
      tasks: [
        { taskId: 'comfy:1', runId: '1', status: 'Queued' },
        { id: 'voice', operation: '配音', progress: 0.5 },
      ],
    },
    { runs: [{ runId: '1', workflowTitle: '海报', status: 'running' }, { id: '2' }] },
  );
  // The task "comfy:1" and the run "1" share a runId, so one entry is left, with the run's title
  // and its status running in place of Queued. A task with progress but no status counts as
  // running.
  assert.deepEqual(
    tasks.map(({ taskId, label, status, kind }) => [taskId, label, status, kind]),
    [
      ['voice', '配音', 'running', 'inference'],
      ['1', '海报', 'running', 'comfy'],
      ['2', 'ComfyUI 工作流', 'unknown', 'comfy'],
    ],
  );
  assert.deepEqual([isCancellable({ status: 'Queued' }), isCancellable({ status: 'failed' })], [true, false]);
});

test('a card is read by what it holds', () => {
  const node = (type: string, data: Record<string, unknown>) => ({ type, data });
  // The empty prompt comes first in order but loses to a script with words in it.
  assert.deepEqual(mobileNodeTextField(node('image', { prompt: '', script: 'x' })), {
    field: 'script',
    value: 'x',
  });
  assert.deepEqual(mobileNodeTextField(node('audio', {})), { field: 'text', value: '' });
});

test('a swipe goes back, and the workspace is found where the phone’s page was', () => {
  const from = { x: 10, y: 10 };
  // Both swipes go 60 to the right. The one that drifts 40 down is refused, the one that drifts 20
  // passes.
  assert.equal(isSwipeBack(from, { x: 70, y: 50 }), false);
  assert.equal(isSwipeBack(from, { x: 70, y: 30 }), true);
  const address = { pathname: '/mobile/', search: '?mode=mobile&projectId=a', hash: '' };
  assert.equal(desktopLayoutAddress(address), '/?projectId=a');
});
