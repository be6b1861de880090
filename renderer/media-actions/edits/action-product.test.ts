/*
 * Asks resolveRegisteredActionProduct which model performs an edit, with a backend whose catalog
 * holds two products: "plain", which declares no action, and "repairer", which declares
 * image.annotate. The tests vary the route, the state of the registry and what the node remembers
 * from before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { resolveRegisteredActionProduct } from './action-product.ts';

const REPAIR = { 'image.annotate': { ratios: ['1:1'], defaultRatio: '1:1' } };

/**
 * A product with a single edit mode. Its status matters: one that isn't "indexed" is passed over
 * in the search for another product.
 */
function product(id: string, capabilities?: object) {
  const mode = { id: 'edit', label: 'Edit', operation: 'edit', inputs: [], outputs: [], controls: [] };
  return {
    id,
    label: id,
    nodeKind: 'image',
    status: 'indexed',
    defaultLoras: [],
    executionProfileId: id,
    capabilityProfile: { id, modes: [mode], controls: [] },
    executionProfile: {
      backend: 'comfyui',
      templateBindings: { edit: { workflowId: `own:${id}`, mediaActionCapabilities: capabilities } },
    },
  };
}

const backend = (status = 'valid') =>
  testBackend({
    // "plain" comes first, so reaching "repairer" shows that the search goes on past a product
    // without the declaration.
    modelCatalog: async () => ({
      productRegistry: {
        status,
        loras: [],
        configurationDigest: 'now',
        products: [product('plain'), product('repairer', REPAIR)],
      },
    }),
  });

const route = (productId: string) => ({
  source: 'local' as const,
  providerId: 'comfyui',
  modelId: productId,
  productId,
});
/**
 * A provider other than comfyui names no registered product.
 */
const cloud = { source: 'cloud' as const, providerId: 'somebody', modelId: 'theirs' };

test('an edit that has to be declared goes to a product that declares it', async () => {
  const found = await resolveRegisteredActionProduct(
    backend(),
    'image',
    'image.annotate',
    route('plain'),
    {},
  );
  assert.equal(found?.route?.productId, 'repairer');
  assert.equal(found?.selection?.modeId, 'edit');
  assert.deepEqual(found?.capabilities?.ratios, ['1:1']);
  // The stored route goes before the cloud one that is passed in. As it is stored, no other
  // product is searched for, and "plain" lacks the capabilities, so nothing is left.
  const used = { imageActionProducts: { 'image.annotate': { route: route('plain') } } };
  const kept = await resolveRegisteredActionProduct(backend(), 'image', 'image.annotate', cloud, used);
  assert.equal(kept, undefined, 'what was used for it before is not replaced behind the back');
});

test('other edits stay with the model of the node; a broken registry resolves nothing', async () => {
  const redraw = (status: string, given = route('plain')) =>
    resolveRegisteredActionProduct(backend(status), 'image', 'image.redraw', given, {});
  assert.equal((await redraw('valid'))?.route?.productId, 'plain');
  assert.equal(await redraw('invalid'), undefined);
  const ofProvider = await resolveRegisteredActionProduct(backend(), 'image', 'image.redraw', cloud, {});
  // No product is involved, so the missing selection is no obstacle and the route comes back
  // alone.
  assert.deepEqual(ofProvider, { route: cloud });
  assert.equal(await resolveRegisteredActionProduct(backend(), 'image', 'image.crop', cloud, {}), undefined);
});

test('a tool is never used with a service that somebody’s card names for it, unseen by whoever presses it', async () => {
  // This one counts as far away although its source is "local". In both cases storedActionProduct
  // drops the entry, and the route of the node is used as if nothing had been stored.
  const codex = { source: 'local' as const, providerId: 'codex-cli-image', modelId: 'pictures' };
  for (const far of [cloud, codex]) {
    const brought = { imageActionProducts: { 'image.redraw': { route: far } } };
    const found = await resolveRegisteredActionProduct(
      backend(),
      'image',
      'image.redraw',
      route('plain'),
      brought,
    );
    assert.equal(found?.route?.productId, 'plain', far.providerId);
  }
});
