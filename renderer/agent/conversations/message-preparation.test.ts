import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { mediaNamedIn, prepareMessage } from './message-preparation.ts';

const PLACE = { projectId: 'film', canvasId: 'film' };

/** Which chosen cards a request names to its model, and how many pictures it shows. */
async function toldOf(said: string, count: number, type = 'image', data: object = {}) {
  const nodes = Array.from({ length: count }, (_, at) => ({ id: `card_${at}`, type, data }));
  const backend = testBackend({
    projectOpen: async () => ({ document: { nodes, edges: [] } }),
    projectReadModels: async () => ({ assets: {} }),
  } as never);
  const selection = { ...PLACE, nodeIds: nodes.map(({ id }) => id) };
  const message = {
    tokens: [{ type: 'text', text: said }] as never,
    references: [],
    annotations: [],
    selection,
  };
  const { providerPrompt } = await prepareMessage(message, { ...PLACE, backend });
  const { results } = await mediaNamedIn(providerPrompt, 'seen', { ...PLACE, backend });
  return { named: providerPrompt.match(/exactReferenceId/g)?.length ?? 0, shown: results.length };
}

test('something can be wanted in an empty card, and of as many cards as one likes', async () => {
  const empty = await toldOf('Make a picture of a cat in the selected node', 1);
  assert.deepEqual(empty, { named: 1, shown: 0 });
  const pictures = await toldOf('Put the selected nodes in a row', 12, 'image', { assetId: 'asset:boat' });
  assert.deepEqual(pictures, { named: 0, shown: 0 });
  assert.deepEqual(await toldOf('Put the selected nodes in a row', 40, 'text'), { named: 0, shown: 0 });
});
