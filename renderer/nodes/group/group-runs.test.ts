import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import type { GenerationOptions } from '../../canvas-view/cards/canvas-cards.ts';
import { createGroupRuns } from './group-runs.ts';

const member = (id: string, type: string, data: object) => ({ id, type, data, parentId: 'group' });
const canvas = (...nodes: object[]) => ({ nodes, edges: [] }) as unknown as CanvasDocument;
const place = { projectId: 'film', canvasId: 'film' };

test('sounds of a group are made one after another, as one batch', async () => {
  const runs = createGroupRuns();
  const made: unknown[] = [];
  const document = canvas(
    member('one', 'audio', { text: 'hello' }),
    member('busy', 'audio', { text: 'hello', status: 'generating' }),
    member('empty', 'audio', {}),
    member('two', 'audio', { text: 'again' }),
  );
  const request = {
    ...place,
    document,
    tellFailure: assert.fail,
    generate: async (
      id: string,
      _: undefined,
      __: CanvasDocument,
      { audioBatch, scope }: GenerationOptions,
    ) => {
      assert.deepEqual(scope, place, 'wherever the user has gone meanwhile');
      made.push([id, audioBatch?.last, runs.groupRunOf('group')?.phase]);
    },
  };
  await Promise.all([runs.runCanvasGroup('group', request), runs.runCanvasGroup('group', request)]);
  assert.deepEqual(made, [
    ['one', false, 'running'],
    ['two', true, 'running'],
  ]);
  assert.equal(runs.groupRunOf('group'), undefined);
});

test('a node is made after those that feed it, from what they have just become', async () => {
  const runs = createGroupRuns();
  const made: string[] = [];
  const now = (): CanvasDocument => ({
    ...canvas(
      member('film', 'video', { prompt: 'it runs' }),
      member('picture', 'image', { prompt: 'a fox', assetId: made[0] }),
    ),
    edges: [{ id: 'e', sourceNodeId: 'picture', targetNodeId: 'film' }] as CanvasDocument['edges'],
  });
  await runs.runCanvasGroup('group', {
    ...place,
    document: now(),
    tellFailure: assert.fail,
    readDocument: async () => now(),
    async generate(id, _, { nodes }) {
      made.push(`${id} from ${nodes[1]!.data.assetId}`);
    },
    // It runs workflows only, and these nodes have none.
    executionRun: async () => ({ ok: false, error: 'canvas_execution_no_comfy_task' }),
  });
  assert.deepEqual(made, ['picture from undefined', 'film from picture from undefined']);
  assert.equal(runs.groupRunOf('group'), undefined);
});

test('workflows of a group are handed to the server, and a refusal stays in sight', async () => {
  const runs = createGroupRuns();
  const asked: object[] = [];
  const followed: number[] = [];
  const told: unknown[] = [];
  const request = {
    ...place,
    document: canvas(member('one', 'image', { prompt: 'a fox', workflowId: 'w' })),
    generate: assert.fail,
    executionRun: async (given: object) => {
      asked.push(given);
      return asked.length === 1
        ? { ok: true, executionId: 'x', refused: [{ nodeId: 'two', error: 'comfy_output_missing' }] }
        : { ok: false, error: 'canvas_execution_no_comfy_task' };
    },
    followRuns: async () => followed.push(asked.length),
    tellFailure: (error: unknown) => told.push(error),
  };
  await runs.runCanvasGroup('group', request);
  assert.equal(runs.groupRunOf('group'), undefined);
  assert.equal(failureOf(told[0]).code, 'comfy_output_missing', 'one of them is not being made');
  await runs.runCanvasGroup('group', request);
  assert.deepEqual(runs.groupRunOf('group'), {
    phase: 'failed',
    message: finding('canvas_execution_no_comfy_task'),
  });
  assert.deepEqual([asked.length, told.length, followed], [2, 2, [1]]);
});

test('a group also runs in a page that was not fetched safely, where the platform makes no ids', async (t) => {
  Object.defineProperty(crypto, 'randomUUID', { value: undefined, configurable: true });
  t.after(() => Reflect.deleteProperty(crypto, 'randomUUID'));
  const runs = createGroupRuns();
  const made: string[] = [];
  const document = canvas(member('one', 'image', { prompt: 'a fox' }));
  const generate = async (id: string) => made.push(id);
  await runs.runCanvasGroup('group', { ...place, document, generate, tellFailure: assert.fail });
  assert.deepEqual([made, runs.groupRunOf('group')], [['one'], undefined]);
});
