/*
 * Runs runCanvasGroup on small hand-made documents and checks which nodes are generated, in what
 * order and with which options. The helpers build a group's members and a request whose callbacks
 * fail when called, so each test replaces just those it expects to be used. The generate callbacks
 * mostly record their calls in an array, which is compared at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { GenerationOptions } from '../../canvas-view/cards/canvas-cards.ts';
import { createNodeBatches } from '../../media-generation/batches/node-batches.ts';
import { resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';
import { rememberLastUsedMediaRoute } from '../../settings/chosen-media-routes.ts';
import { type GroupRunRequest, runCanvasGroup } from './group-runs.ts';

/**
 * Each member has the parent 'group', the id that run passes to runCanvasGroup.
 */
const member = (id: string, type: string, data: object) => ({ id, type, data, parentId: 'group' });
const canvas = (...nodes: object[]) => ({ nodes, edges: [] }) as unknown as CanvasDocument;
const place = { projectId: 'film', canvasId: 'film' };

const run = (document: CanvasDocument, request: Partial<GroupRunRequest>) =>
  runCanvasGroup(
    'group',
    {
      ...place,
      document,
      // None of these runs may need to ask the user which nodes to make.
      choose: async () => assert.fail(),
      readDocument: async () => document,
      generate: assert.fail,
      tellFailure: assert.fail,
      ...request,
    },
    createNodeBatches(),
  );

// Two of the five remain: 'busy' is already generating, 'finished' has its asset, and 'empty' has
// no words and nothing that feeds it. As both are audio they share a batch, and only the second is
// marked as last.
test('the sounds that a group lacks are made one after another, as one batch', async () => {
  const made: unknown[] = [];
  const document = canvas(
    member('one', 'audio', { text: 'hello' }),
    member('busy', 'audio', { text: 'hello', status: 'generating' }),
    member('finished', 'audio', { text: 'hello', assetId: 'a' }),
    member('empty', 'audio', {}),
    member('two', 'audio', { text: 'again' }),
  );
  await run(document, {
    async generate(id, _, __, { audioBatch, scope }: GenerationOptions) {
      assert.deepEqual(scope, place, 'wherever the user has gone meanwhile');
      made.push([id, audioBatch?.last]);
    },
  });
  assert.deepEqual(made, [
    ['one', false],
    ['two', true],
  ]);
});

// The film stands first in the document, but the edge from the picture puts it on a later level,
// so the picture is made first.
test('a node is made after those that feed it, from what they have just become', async () => {
  const made: string[] = [];
  // Built anew at each read: made[0] is undefined until the picture is made, and then serves as
  // the picture's asset id.
  const now = (): CanvasDocument => ({
    ...canvas(
      member('film', 'video', { prompt: 'it runs' }),
      member('picture', 'image', { prompt: 'a fox', assetId: made[0] }),
    ),
    edges: [{ id: 'e', sourceNodeId: 'picture', targetNodeId: 'film' }] as CanvasDocument['edges'],
  });
  await run(now(), {
    readDocument: async () => now(),
    async generate(id, _, { nodes }) {
      // nodes[1] is the picture, so each entry records what the picture had become when that
      // node's turn came.
      made.push(`${id} from ${nodes[1]!.data.assetId}`);
    },
  });
  assert.deepEqual(made, ['picture from undefined', 'film from picture from undefined']);
});

// Only 'one' both has a workflow and lacks a result, so it alone goes to the server; 'plain' is
// generated here.
test('workflows of a group are handed to the server, and a refusal is told', async () => {
  const asked: unknown[] = [];
  const told: unknown[] = [];
  const made: string[] = [];
  const document = canvas(
    member('one', 'image', { prompt: 'a fox', workflowId: 'w' }),
    member('finished', 'image', { prompt: 'a fox', workflowId: 'w', assetId: 'a' }),
    member('plain', 'image', { prompt: 'a fox' }),
  );
  await run(document, {
    generate: async (id) => made.push(id),
    // The answer is ok as a whole and still refuses one node. That refusal has to reach
    // tellFailure without keeping 'plain' from being made.
    async executionRun({ nodeIds }) {
      asked.push(nodeIds);
      return { ok: true, refused: [{ nodeId: 'one', error: 'comfy_output_missing' }] };
    },
    tellFailure: (error) => told.push(failureOf(error).code),
  });
  assert.deepEqual([asked, made, told], [[['one']], ['plain'], ['comfy_output_missing']]);

  const here: string[] = [];
  // Without executionRun the workflow node is generated like the others. Sorting leaves the order
  // out of this check.
  await run(document, { generate: async (id) => here.push(id) });
  assert.deepEqual(here.sort(), ['one', 'plain']);
});

// generate and tellFailure keep their failing defaults, so the test passes only if the
// cancellation ends the run before 'plain' begins and is not reported.
test('who stops a group is told nothing, and nothing more of it begins', async () => {
  const document = canvas(
    member('one', 'image', { prompt: 'a fox', workflowId: 'w' }),
    member('plain', 'image', { prompt: 'a fox' }),
  );
  await run(document, {
    executionRun: async () => Promise.reject(new Error('canvas_execution_cancelled')),
  });
});

test('a group also runs in a page that was not fetched safely, where the platform makes no ids', async (t) => {
  // An own property hides the method that crypto inherits from its prototype, so deleting it
  // afterwards brings the method back.
  Object.defineProperty(crypto, 'randomUUID', { value: undefined, configurable: true });
  t.after(() => Reflect.deleteProperty(crypto, 'randomUUID'));
  const made: string[] = [];
  await run(canvas(member('one', 'image', { prompt: 'a fox' })), { generate: async (id) => made.push(id) });
  assert.deepEqual(made, ['one']);
});

// The routes are settled when the run is planned. 'two' must keep the local model although the
// last used route has changed by its turn; 'own' names its route itself.
test('a group that costs nothing goes on so, whichever model its user has paid for elsewhere meanwhile', async (t) => {
  const local = { source: 'local', providerId: 'comfyui', modelId: 'sketch' } as const;
  const paid = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' } as const;
  // Answers with the route it was just given, so that this becomes the last used one.
  const localBackend = testBackend({
    comfyConnectionWrite: async ({
      lastUsedMediaRoute: { kind, route },
    }: {
      lastUsedMediaRoute: { kind: string; route: object };
    }) => ({
      mediaModelRoutes: { lastUsed: { [kind]: route } },
    }),
  });
  Object.assign(globalThis, { window: { localBackend } });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  await rememberLastUsedMediaRoute('image', local);
  const document = canvas(
    member('one', 'image', { prompt: 'a fox' }),
    member('two', 'image', { prompt: 'an owl' }),
    member('own', 'image', { prompt: 'a cat', mediaRoute: local }),
  );
  const made: unknown[] = [];
  await run(document, {
    async generate(id, node, { nodes }) {
      // The batch may pass no node of its own; then the one in the document counts.
      const card = node ?? nodes.find((each) => each.id === id)!;
      made.push([id, resolveNodeMediaRoute(card, {})?.modelId]);
      // Switches to the paid model after each node, which a later node would pick up if it looked
      // for its route only then.
      await rememberLastUsedMediaRoute('image', paid);
    },
  });
  assert.deepEqual(made, [
    ['one', 'sketch'],
    ['two', 'sketch'],
    ['own', 'sketch'],
  ]);
});
