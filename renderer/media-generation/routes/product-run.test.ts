import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { readProductRun } from './product-run.ts';

test('an edit works on the picture of the node; what it was made from comes along where there is a place', async () => {
  const source: ConnectedMediaReference = { nodeId: 'a', title: 'a', kind: 'image', assetId: 'asset:a' };
  const node = { id: 'n', type: 'image', data: { assetId: 'asset:n' } } as unknown as CanvasNode;
  // The connected picture has no role, so it counts as a reference and fits the input.
  const fedBy = async (maximum: number) => {
    const inputs = [{ id: 'picture', kind: 'image', role: 'reference', minimum: 1, maximum }];
    const mode = { id: 'change', label: 'change', operation: 'edit', inputs, outputs: [], controls: [] };
    const product = {
      id: 'paint',
      nodeKind: 'image',
      status: 'indexed',
      defaultLoras: [],
      dependencies: [],
      capabilityProfile: { id: 'p', controls: [], modes: [mode] },
      executionProfile: { templateBindings: {} },
    };
    const productRegistry = { status: 'valid', configurationDigest: 'd', products: [product], loras: [] };
    const backend = { modelCatalog: async () => ({ productRegistry }) } as unknown as LocalBackend;
    const { selection } = await readProductRun(backend, 'paint', { node, operation: 'edit' }, [source]);
    return selection.inputs?.map(({ sourceNodeId }) => sourceNodeId);
  };
  // With one place only the node's own picture goes in; with two the connected one follows it.
  assert.deepEqual(await fedBy(1), ['n']);
  assert.deepEqual(await fedBy(2), ['n', 'a']);
});
