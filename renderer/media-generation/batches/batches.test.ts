/*
 * Runs video queues and the colour match batch against a small document in memory, with a
 * `generate` that stands in for the real work. Each run reads the document again through
 * readDocument, so the tests steer it by changing cards from within `generate`; an assetId on the
 * card is what makes a film count as done. Queues are created anew for each test, but the
 * persistence registry is shared by the module, so whatever a test registers there has to be
 * removed again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { registerPersistenceParticipant, requireUnblocked } from '../../persistence/persistence-registry.ts';
import { runColorMatchBatch } from './color-match-batch.ts';
import { planVideoQueue } from './plan-video-queue.ts';
import { createVideoQueues } from './video-queue.ts';

const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'w', workflowId: 'w' };
/**
 * The given data are spread last, so a case can replace the prompt or the route. Without a
 * parentId the field is absent, not undefined.
 */
const film = (id: string, x: number, y: number, data: object = {}, parentId?: string): CanvasNode =>
  ({
    id,
    type: 'video',
    position: { x, y },
    data: { prompt: 'a fox', mediaRoute, ...data },
    ...(parentId && { parentId }),
  }) as unknown as CanvasNode;
const canvas = (...nodes: CanvasNode[]) => ({ nodes, edges: [] }) as unknown as CanvasDocument;

test('a queue goes from top to bottom, and names what keeps it from beginning', () => {
  const group = { id: 'group', type: 'group', position: { x: 0, y: 0 }, data: {} } as unknown as CanvasNode;
  const inside = [
    film('c', 0, 100, {}, 'group'),
    film('b', 50, 0, {}, 'group'),
    film('a', 10, 0, {}, 'group'),
  ];
  // The group's id stands for the films in it, and `other` stays out. At the same height the left
  // one goes first: a at x 10, b at x 50, then c further down.
  const plan = planVideoQueue(canvas(group, ...inside, film('other', 0, 0)), ['group']);
  assert.deepEqual([plan.nodes.map(({ id }) => id), plan.ready], [['a', 'b', 'c'], true]);
  const output = { ...film('output', 0, 0), type: 'output' };
  assert.deepEqual(planVideoQueue(canvas(output), ['output']).nodes, []);

  const cases: [list: 'skipped' | 'missingPrompt' | 'retained' | 'unsupported', data: object][] = [
    ['skipped', { slots: [{ status: 'ready', url: '/a.mp4' }] }],
    ['missingPrompt', { prompt: ' ' }],
    ['retained', { generationFailure: { status: 'outcome-unknown' } }],
    ['retained', { generationStatus: 'generating', status: 'idle' }],
    ['unsupported', { mediaRoute: { ...mediaRoute, source: 'cloud', providerId: 'fal' } }],
  ];
  // Each film lands in the list that says why it can't be ordered, and as nothing else is left,
  // the plan isn't ready.
  for (const [list, data] of cases) {
    const found = planVideoQueue(canvas(film('a', 0, 0, data)), ['a']);
    assert.deepEqual([found[list].length, found.ready], [1, false], list);
  }
});

/**
 * Changes build a new document instead of altering the old one, so whoever read it earlier keeps
 * what he read, and only the next readDocument sees the change.
 */
function project(...nodes: CanvasNode[]) {
  let document = canvas(...nodes);
  return {
    readDocument: async () => document,
    change(id: string, data: object) {
      const changed = document.nodes.map((node) =>
        node.id === id ? { ...node, data: { ...node.data, ...data } } : node,
      );
      document = canvas(...changed);
    },
    add(node: CanvasNode) {
      document = canvas(...document.nodes, node);
    },
  };
}

test('a stopped queue finishes its film and orders no other', async () => {
  const queues = createVideoQueues();
  const { readDocument, change } = project(film('a', 0, 0), film('b', 0, 1), film('c', 0, 2));
  const made: string[] = [];
  const generate = async (id: string) => {
    made.push(id);
    // While a film is being made, the registry must refuse, even with nothing passed to it.
    assert.throws(() => requireUnblocked([]), /视频队列仍在执行，请先停止队列并等待当前任务结束。/);
    // The stop comes in the middle of b. That film still gets its asset and counts, which makes
    // two completed, and c is never ordered.
    if (id === 'b') queues.stopVideoQueue('film');
    change(id, { assetId: id });
  };
  // Not awaited yet, so that the second call meets a queue at work.
  const running = queues.runVideoQueue({
    projectId: 'film',
    nodeIds: ['a', 'b', 'c'],
    readDocument,
    generate,
  });
  // A second one changes nothing.
  await queues.runVideoQueue({ projectId: 'film', nodeIds: ['c'], readDocument, generate });
  await running;
  const { phase, completed } = queues.videoQueueOf('film')!;
  assert.deepEqual([made, phase, completed], [['a', 'b'], 'stopped', 2]);
  requireUnblocked([]);
});

test('who is about to quit and then stays finds the queue at work', async () => {
  const queues = createVideoQueues();
  const { readDocument, change } = project(film('a', 0, 0));
  // The first two calls count down to 1 and 0 and throw; the third reaches -1 and makes the film.
  // The queue must try the same film again after this failure instead of ending.
  let refusals = 2;
  const generate = async (id: string) => {
    refusals -= 1;
    if (refusals >= 0) throw failure('window_awaits_saving');
    change(id, { assetId: id });
  };
  await queues.runVideoQueue({ projectId: 'film', nodeIds: ['a'], readDocument, generate });
  assert.equal(queues.videoQueueOf('film')?.phase, 'succeeded');
});

test('a card that is being moved when a film is done does not end the queue', async () => {
  const queues = createVideoQueues();
  const { readDocument, change } = project(film('a', 0, 0), film('b', 0, 1));
  let isMoving = false;
  const unregister = registerPersistenceParticipant({
    scope: { projectId: 'film', resource: 'canvas' },
    blocker: () => (isMoving ? 'window_canvas_in_gesture' : null),
  });
  const generate = async (id: string) => {
    change(id, { assetId: id });
    // The blocker holds from the moment the film is done until the timer ends it 20 ms later. The
    // queue has to wait that long before it goes on.
    isMoving = true;
    setTimeout(() => {
      isMoving = false;
    }, 20);
  };
  await queues.runVideoQueue({ projectId: 'film', nodeIds: ['a', 'b'], readDocument, generate });
  unregister();
  const { phase, completed } = queues.videoQueueOf('film')!;
  assert.deepEqual([phase, completed], ['succeeded', 2]);
});

test('a film that is not confirmed ends the queue; one that came meanwhile is skipped', async () => {
  const queues = createVideoQueues();
  const { readDocument, change } = project(
    film('a', 0, 0),
    film('b', 0, 1),
    film('c', 0, 2),
    film('d', 0, 3),
  );
  const made: string[] = [];
  const generate = async (id: string) => {
    made.push(id);
    // While a is made, b gets an asset from elsewhere and is skipped. Then c returns without one,
    // which ends the queue before d.
    if (id === 'a') change('b', { assetId: 'from elsewhere' });
    if (id === 'a') change('a', { assetId: 'a' });
  };
  await queues.runVideoQueue({ projectId: 'film', nodeIds: ['a', 'b', 'c', 'd'], readDocument, generate });
  const { phase, completed, skipped, message } = queues.videoQueueOf('film')!;
  assert.deepEqual([made, phase, completed, skipped], [['a', 'c'], 'failed', 1, 1]);
  assert.equal(message, '当前视频未完成，后续任务已停止；请检查原节点和原任务。');
});

test('colours are taken over from one picture as long as it is the same', async () => {
  const picture = (id: string) => film(id, 0, 0, { assetId: id });
  const { readDocument, change, add } = project(picture('base'), picture('one'), picture('two'));
  const batch = {
    projectId: 'film',
    nodeIds: ['base', 'one', 'two'],
    referenceNodeId: 'base',
    readDocument,
    stopped: () => false,
    onProgress: () => {},
  };
  // Counts on through both runs, so the ids of added cards never collide.
  let count = 0;
  const generate = async (sourceAssetId: string, node: CanvasNode) => {
    count += 1;
    const { editorSettings: colorMatch, mediaActionId: actionId } = dataOf(node);
    const provenance = { actionId, sourceAssetId, colorMatch };
    add(film(`${sourceAssetId}-${count}`, 0, 0, { assetId: `new-${sourceAssetId}`, provenance }));
  };
  // The reference is among the nodes but gets no output of its own.
  assert.deepEqual(await runColorMatchBatch({ ...batch, generate }), {
    outputs: ['one-1', 'two-2'],
    stopped: false,
  });
  // The reference gets another asset after the first picture, so the rest would be matched to
  // different colours; the batch must reject.
  const replaced = {
    ...batch,
    generate: async (...given: Parameters<typeof generate>) => {
      await generate(...given);
      change('base', { assetId: 'another' });
    },
  };
  await assert.rejects(runColorMatchBatch(replaced), { message: '所选素材已改变，后续调色已停止。' });
});
