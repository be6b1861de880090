/*
 * Checks the way from a reference draft to the request for a new picture, with plain objects
 * standing for the canvas. The first test runs generateReferenceImage together with
 * referenceImageGeneration and then feeds it requests that must be refused. The second hands in
 * its own callback to see which aspect ratio is asked for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { createCanvasNode } from '../../../canvas-engine/edits/node-factory.ts';
import type { CanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { generateReferenceImage, referenceImageGeneration } from './generate-reference-image.ts';

const data = { title: '人像', aspectRatio: '3:4', assetId: 'asset:photo' };
const source = createCanvasNode('image', { x: 0, y: 0 }, data, { id: 'photo' });
const route = { source: 'cloud', providerId: 'studio', modelId: 'draw' } as const;

test('the new picture stands linked beside its source before it is generated', async () => {
  // Reassigned by addNodes below, so getDocument gives the canvas with the new node once it has
  // been added.
  let document = { version: 1, title: '', nodes: [source], edges: [] } as unknown as CanvasDocument;
  const generated: { node: CanvasNode; document: CanvasDocument }[] = [];
  const cards = {
    locked: false,
    editing: { getDocument: () => document },
    edits: {
      addNodes(nodes: CanvasNode[], edges: []) {
        document = { ...document, nodes: [...document.nodes, ...nodes], edges };
        // True lets the generation go on; after a false answer referenceImageGeneration asks for
        // no picture.
        return true;
      },
    },
    host: {
      // The document handed over is kept too, so that the edge found in it proves the link was
      // there before generation began.
      onGenerateMedia: async (_: string, node: CanvasNode, given: CanvasDocument) =>
        generated.push({ node, document: given }),
    },
  } as unknown as CanvasCards;
  const request = {
    node: source,
    route,
    document,
    draft: { original: 'asset:photo', clothing: 'asset:coat' },
    onGenerateReferenceImage: referenceImageGeneration(cards, source),
  };
  await generateReferenceImage(request);
  const [made] = generated;
  assert.equal(made!.node.data.title, '人像 · 换装');
  assert.equal(made!.node.data.aspectRatio, '3:4');
  assert.deepEqual(made!.node.data.imageReferenceDraft, request.draft);
  assert.deepEqual(
    made!.document.edges.map(({ sourceNodeId, targetNodeId }) => [sourceNodeId, targetNodeId]),
    [['photo', made!.node.id]],
  );

  // Another picture under the same node id must be refused as well as a node that is gone: the
  // draft names the asset it was made from.
  const other = { ...source, data: { ...source.data, assetId: 'asset:other' } };
  const changed = [
    { document: { ...document, nodes: [other] } },
    { document: { ...document, nodes: [] } },
    { route: undefined },
    { onGenerateReferenceImage: undefined },
  ];
  // Each change is laid over the request that succeeded above, so that change alone causes the
  // refusal.
  for (const each of changed) {
    await assert.rejects(generateReferenceImage({ ...request, ...each }), /当前图片或模型已变化/);
  }
  // Still the one from the first request: a refused one never reaches the host.
  assert.equal(generated.length, 1);
});

test('the new picture gets the shape of its source, as near as the model can paint it', async () => {
  const gemini = { source: 'cloud', providerId: 'google-gemini', modelId: 'gemini-2.5-flash-image' } as const;
  const ratioFor = async (width: number, height: number, aspectRatio: string) => {
    // The stored ratio differs from the measured size on purpose or cannot be painted, so a result
    // taken from it would show.
    const shown = { ...source, data: { ...data, aspectRatio, mediaDimensions: { width, height } } };
    const asked: unknown[] = [];
    await generateReferenceImage({
      node: shown,
      route: gemini,
      draft: { original: 'asset:photo', clothing: 'asset:coat' },
      document: { version: 1, title: '', nodes: [shown], edges: [] } as unknown as CanvasDocument,
      onGenerateReferenceImage: async (request) => asked.push(request.aspectRatio),
    });
    return asked[0];
  };
  // 1344 / 768 is 1.75, exactly 7:4; 16:9 is about 1.78 and therefore the nearest ratio offered.
  assert.equal(await ratioFor(1344, 768, '7:4'), '16:9');
  // 3024 / 4032 is 0.75, so the pixels decide and the stored 16:9 is passed over.
  assert.equal(
    await ratioFor(3024, 4032, '16:9'),
    '3:4',
    'what nobody has measured is taken for a film still',
  );
});
