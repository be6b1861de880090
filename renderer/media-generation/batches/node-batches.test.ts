/*
 * Runs batches and batch plans against small canvases held in memory, with no real generation. A
 * test's generate function notes which cards were ordered, and where a card should count as
 * finished it adds the id to a set from which the next document is built. That loop lets the tests
 * show how a batch reacts to faults, stops and cards made by others between two reads. The last
 * test looks at planning alone, with a chooser that records each question it is asked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, finding } from '../../../config/contracts/failure.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ChoiceOptions } from '../../ui/notices/alerts.ts';
import { planBatch } from './batch-plan.ts';
import { batchFailure, createNodeBatches } from './node-batches.ts';

const CLOUD = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' };
const LOCAL = { source: 'local', providerId: 'comfyui', modelId: 'w' };
const card = (id: string, data: object = {}) =>
  ({ id, type: 'video', data: { title: id, mediaRoute: LOCAL, ...data } }) as unknown as CanvasNode;

/** Cards of which one has its film after it was made. */
function board(links: readonly (readonly [string, string])[], ...ids: string[]) {
  // Shared with the test: an id added here gives its card an assetId in the next document that is
  // read, which is how a card becomes finished.
  const made = new Set<string>();
  const edges = links.map(([sourceNodeId, targetNodeId]) => ({
    id: sourceNodeId,
    sourceNodeId,
    targetNodeId,
  }));
  const document = () =>
    ({
      nodes: ids.map((id) => card(id, made.has(id) ? { assetId: id } : {})),
      edges,
    }) as unknown as CanvasDocument;
  return { made, readDocument: async () => document() };
}

test('a fault names its card and ends no other, except those that are made from it', async () => {
  const { made, readDocument } = board([['bad', 'film']], 'one', 'bad', 'film', 'two');
  const batches = createNodeBatches();
  const shown: string[] = [];
  batches.subscribeNodeBatches(() => {
    const batch = batches.nodeBatchOf('b');
    // The batch is taken off the list before the last notice, so the listener finds nothing then.
    if (batch) shown.push(`${batch.done + 1}/${batch.nodeIds.length} ${batch.current}`);
  });
  const request = {
    id: 'b',
    projectId: 'p',
    nodeIds: ['one', 'bad', 'film', 'two'],
    again: new Set<string>(),
    routes: new Map(),
    readDocument,
    async generate(id: string) {
      if (id === 'bad') throw new Error('comfy_unavailable');
      made.add(id);
    },
  };
  // Both starts use the id b. The first enters its batch before it waits for anything, so the
  // second finds it and answers an empty list at once.
  const [faults, second] = await Promise.all([batches.runNodeBatch(request), batches.runNodeBatch(request)]);
  // The film is linked from bad, which has a fault and no media, so it is refused before generate
  // is called. The card two has no such link and is still made.
  assert.deepEqual([[...made], second, batches.nodeBatches()], [['one', 'two'], [], []]);
  // The count of done cards is the position in the list, and cards that failed count too: at two
  // it is 3, shown as 4/4.
  assert.ok(shown.includes('4/4 two'));
  const [first, other] = messageFor(batchFailure(faults)!, 'en').split('\n');
  assert.match(first!, /^“bad”: /);
  assert.match(other!, /^“film”: “bad” was not made/);
  // Two faults with the same reason become one sentence with a count instead of one line for each
  // card.
  const alike = ['one', 'two'].map((name) => ({ name, reason: finding('clip_model_required') }));
  assert.equal(
    messageFor(batchFailure(alike)!, 'en'),
    '2 were not made: First choose a video model for this shot.',
  );
});

test('after a stop the card at work is finished, and what came meanwhile is not made again', async () => {
  const batches = createNodeBatches();
  // Answers which cards were ordered when end is called during the third. Both runs can use the id
  // b, since a batch leaves the list when it ends.
  const orderedUntil = async (end: () => void) => {
    const { made, readDocument } = board([], 'one', 'two', 'three', 'four');
    const ordered: string[] = [];
    await batches.runNodeBatch({
      id: 'b',
      projectId: 'p',
      nodeIds: ['one', 'two', 'three', 'four'],
      again: new Set(),
      routes: new Map(),
      readDocument,
      async generate(id) {
        ordered.push(id);
        // Also marks two as finished while one is at work, as if somebody else had made it. The
        // batch reads the document again before two and passes over it.
        made.add(id).add('two');
        if (id === 'three') end();
      },
    });
    return ordered;
  };
  // The stop comes while three is at work. That card is finished, and the flag is seen before four
  // is begun.
  assert.deepEqual(await orderedUntil(() => batches.stopNodeBatch('b')), ['one', 'three']);
  // So it is after a no to what a workflow would run.
  const refuse = () => {
    throw failure('comfy_nodes_unread');
  };
  // Here three itself fails, but it was noted before the throw. This kind of failure sets the
  // batch to stopping, so four is never ordered.
  assert.deepEqual(await orderedUntil(refuse), ['one', 'three']);
});

test('a card that was given a paid model after its user agreed to the batch is not ordered', async () => {
  const ordered: string[] = [];
  const nodes = [card('free'), card('paid', { mediaRoute: CLOUD }), card('dear', { mediaRoute: CLOUD })];
  // The routes are what the user agreed to. Only dear went from a local model to a cloud one, and
  // it alone is refused; free went the other way and is still ordered.
  const faults = await createNodeBatches().runNodeBatch({
    id: 'b',
    projectId: 'p',
    nodeIds: ['free', 'paid', 'dear'],
    again: new Set(),
    routes: new Map(
      Object.entries({ free: CLOUD, paid: CLOUD, dear: LOCAL }) as Iterable<[string, MediaRoute]>,
    ),
    readDocument: async () => ({ nodes, edges: [] }) as unknown as CanvasDocument,
    generate: async (id) => ordered.push(id),
  });
  assert.deepEqual(ordered, ['free', 'paid']);
  assert.deepEqual(
    faults.map(({ name, reason }) => [name, reason.code]),
    [['dear', 'GENERATION_SETTINGS_CHANGED']],
  );
});

test('what is missing is made at once; finished cards and several paid orders are asked about', async () => {
  const asked: ChoiceOptions[] = [];
  const choose = async (options: ChoiceOptions) => {
    // Questions pile up over the whole test, so the third value that plan answers is a running
    // total, not the count for one call.
    asked.push(options);
    return ['a'];
  };
  const plan = async (...nodes: CanvasNode[]) => {
    const found = await planBatch({ nodes, edges: [] } as unknown as CanvasDocument, nodes, choose);
    return [found?.nodeIds, [...(found?.again ?? [])], asked.length];
  };
  const done = { assetId: 'x' };
  // Local cards without media need no question, and the finished one is left out.
  assert.deepEqual(await plan(card('a', done), card('b'), card('c')), [['b', 'c'], [], 0]);
  // With nothing missing the user is asked. The chosen card then stands in both lists, because it
  // is to be made although it is finished.
  assert.deepEqual(await plan(card('a', done), card('b', done)), [['a'], ['a'], 1]);
  assert.deepEqual(
    await plan(card('a', { mediaRoute: CLOUD })),
    [['a'], [], 2],
    'one alone costs money, too',
  );
  const again = await plan(card('a', { ...done, mediaRoute: CLOUD }));
  assert.deepEqual(again, [['a'], ['a'], 3]);
  // Taking this question off the list brings the total back to two, so the next plan counts three
  // again and its question stands at index 2.
  assert.deepEqual(asked.pop()!.text, finding('generation_batch_costs', { count: 1 }), 'so does another one');
  const paid = [card('a', { mediaRoute: CLOUD }), card('b', { mediaRoute: CLOUD }), card('c', done)];
  assert.deepEqual(await plan(...paid), [['a'], [], 3]);
  assert.deepEqual(
    asked[2]!.choices.map(({ label, isChosen }) => [label, isChosen]),
    [
      ['a', true],
      ['b', true],
      ['c', false],
    ],
  );
  // Who has got a group from somebody reads how long its songs would be.
  const song = { ...card('song', { mediaRoute: CLOUD, duration: 300 }), type: 'audio' } as CanvasNode;
  // The chooser answers a, which is neither of these cards; only the notes in the question matter
  // here. A duration of 0 leaves the bare model name.
  await plan(song, card('film', { mediaRoute: CLOUD, duration: 0 }));
  assert.deepEqual(
    asked.at(-1)!.choices.map(({ note }) => note),
    [finding('clip_order_length', { model: 'gen4_turbo', seconds: 300 }), 'gen4_turbo'],
  );
});
