/*
 * Checks how a chosen model spreads over the clips of one document. Small documents are built from
 * bare data objects, run through `withSharedModel`, and read back as lists of routes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { withSharedModel } from './shared-model.ts';

const ROUTE = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' };
/**
 * Each shot starts at its own index, so the order of the arguments is also the order in time.
 */
const documentOf = (...shots: object[]) =>
  ({
    nodes: shots.map((data, at) => ({ id: `shot-${at}`, type: 'clip', data: { startTime: at, ...data } })),
    edges: [],
  }) as unknown as CanvasDocument;
const routesIn = ({ nodes }: CanvasDocument) => nodes.map(({ data }) => data.mediaRoute);

test('shots without a model take that of the shot that has one', () => {
  const own = { ...ROUTE, modelId: 'gen4.5' };
  const document = documentOf(
    {},
    { mediaRoute: ROUTE, ratio: '9:16' },
    { mediaRoute: own },
    { ratio: '16:9' },
  );
  const shared = withSharedModel(document);
  assert.deepEqual(routesIn(shared), [ROUTE, ROUTE, own, ROUTE]);
  // The ratio comes along with the model: this shot's own 16:9 gives way to the 9:16 of the shot
  // that was copied.
  assert.equal(shared.nodes[3]!.data.ratio, '9:16');
  // With nobody lacking a model, the very same object comes back, not an equal copy.
  assert.equal(withSharedModel(shared), shared);
});

test('where no shot has a model it is asked for once', () => {
  assert.throws(() => withSharedModel(documentOf({}, {})), { code: 'clip_models_required' });
  assert.doesNotThrow(() => withSharedModel(documentOf()));
});
