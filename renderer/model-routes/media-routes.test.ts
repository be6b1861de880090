/*
 * Checks how a node finds the model that it generates with. Plain objects stand in for canvas
 * nodes, and routes are resolved from the node's own data, the models chosen for products and the
 * last one used, in that order. Further tests cover the same answer for a whole canvas, the kind
 * of media that a node makes, and which menu option a stored route belongs to. The last one goes
 * through the store of the backend, where no routes are passed by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MediaRoute } from '../../config/contracts/models/media-routes.ts';
import { testBackend } from '../backend/test-backend.ts';
import type { GenerationModelOption, NodeModelProduct } from '../media-actions/generation-model-option.ts';
import { mediaModelRoutesStoreFor } from '../settings/chosen-media-routes.ts';
import {
  createNodeMediaRoutes,
  mediaKindOfNode,
  mediaRouteFromOption,
  modelOptionMatchesRoute,
  resolveNodeMediaRoute,
} from './media-routes.ts';

const local = (modelId: string, more: Partial<MediaRoute> = {}): MediaRoute => ({
  source: 'local',
  providerId: 'comfyui',
  modelId,
  ...more,
});

/**
 * Type and data are what the functions under test are given of a node.
 */
const node = (type: string, data: Record<string, unknown> = {}) => ({ type, data });

test('a node generates with its own model, else with that of its product, else with the last one used', () => {
  const product = { mediaProductSelection: { productId: 'p' } };
  // Differs from the routes in the cases, so a result shows by its model id where it came from.
  const lastUsed = { image: local('last', { workflowId: 'w' }), video: local('film') };
  // A choice counts for a product when its model id or its `productId` is `p`; one for `q` is
  // passed over in favour of the last used. A route without a `modelId` is treated as absent.
  const cases: [
    string,
    Record<string, unknown>,
    mediaRoutes: unknown,
    MediaRoute | undefined,
    kind?: 'video',
  ][] = [
    ['its own', { mediaRoute: local('own'), ...product }, { image: local('p') }, local('own')],
    ['half a route is none', { mediaRoute: { source: 'local', providerId: 'x' } }, {}, lastUsed.image],
    ['the product’s', product, { image: local('p') }, local('p', { productId: 'p' })],
    ['by its product id', product, { image: local('m', { productId: 'p' }) }, local('m', { productId: 'p' })],
    ['another product’s choice', product, { image: local('q') }, lastUsed.image],
    ['a choice without a product', {}, { image: local('q') }, lastUsed.image],
    [
      'another kind',
      { mediaRoute: local('own'), ...product },
      { video: local('p') },
      lastUsed.video,
      'video',
    ],
  ];
  for (const [name, data, mediaRoutes, expected, kind] of cases) {
    // The node is an image in every row. Where a kind is given it decides instead, so in the last
    // row the node's own image route is ignored.
    const found = resolveNodeMediaRoute(node('image', data), { mediaRoutes }, kind, lastUsed);
    assert.deepEqual(found, expected, name);
  }
  // The last used model is the product itself but carries a workflow that isn't the product's. The
  // result must name the product and leave that workflow out.
  const stored = { image: local('p', { workflowId: 'of another product' }) };
  assert.deepEqual(
    resolveNodeMediaRoute(node('image', product), {}, undefined, stored),
    local('p', { productId: 'p' }),
  );
  // A text node makes no media, so not even a stored route applies.
  assert.equal(resolveNodeMediaRoute(node('text'), {}, undefined, stored), undefined);
});

test('the routes of a canvas follow its nodes, and the choice of other models', () => {
  // One function serves all rows, and `chosen` and `other` are the same objects throughout. An
  // answer wrongly kept from an earlier row would therefore show, which makes the order of the
  // rows matter.
  const routesOf = createNodeMediaRoutes();
  const chosen = node('image', { mediaProductSelection: { productId: 'p' } });
  const other = node('image');
  const settings = { mediaRoutes: { image: local('p') } };
  const product = local('p', { productId: 'p' });
  // From row to row the nodes, the last used models or the settings change. Results stand at the
  // places of their nodes, with undefined where a node has no route.
  const cases: [ReturnType<typeof node>[], object, Parameters<typeof routesOf>[2], unknown[]][] = [
    [[chosen, other], settings, undefined, [product, undefined]],
    [[node('image', { mediaRoute: local('own') }), chosen], settings, {}, [local('own'), product]],
    [[chosen, other], settings, { image: local('last') }, [product, local('last')]],
    [[chosen, other], {}, { image: local('last') }, [local('last'), local('last')]],
  ];
  for (const [nodes, chosenModels, lastUsed, expected] of cases) {
    assert.deepEqual(routesOf(nodes, chosenModels, lastUsed), expected);
  }
});

test('a drawing plays as a film, and a 3D file is made as one', () => {
  // A file node is judged by its custom type or the ending of its name. `constructor` is a name
  // that plain objects inherit, so a careless lookup by type would find something for it.
  const cases: [ReturnType<typeof node>, string | undefined][] = [
    [node('file', { customNodeTypeId: 'builtin-drawing-animation' }), 'video'],
    [node('file', { name: 'chair.glb' }), '3d'],
    [node('file', { name: 'notes.pdf' }), undefined],
    [node('voice_change'), 'audio'],
    [node('clip'), 'video'],
    [node('constructor'), undefined],
  ];
  for (const [given, kind] of cases) assert.equal(mediaKindOfNode(given), kind);
});

test('an option stands for the routes of its earlier ids, a product for those of its workflows', () => {
  const option = (fields: Partial<GenerationModelOption>): GenerationModelOption => ({
    id: 'm',
    label: 'M',
    category: 'image',
    providerId: 'comfyui',
    origin: 'local',
    ...fields,
  });
  // The one workflow bound to this product is `w`, which decides the rows below that carry a
  // `workflowId`.
  const product = {
    id: 'p',
    executionProfile: { templateBindings: { draw: { workflowId: 'w' } } },
  } as unknown as NodeModelProduct;
  const ofProduct = option({ id: 'p', product, compatibilityModelIds: ['old'] });
  const native = option({ id: 'n', providerId: 'codex-cli-image', compatibilityModelIds: ['earlier'] });
  const asked = (modelId: string) => local(modelId, { providerId: 'codex-cli-image' });
  // The provider has to agree first. The product's own id matches whatever the workflow, but its
  // earlier id `old` fails with a foreign workflow or another `productId`. A ComfyUI option
  // without a product doesn't answer to earlier ids, while a native one does. `codex-native-image`
  // fits a native option as long as it is the sole one; with a second, the route would be
  // ambiguous.
  const cases: [GenerationModelOption, MediaRoute | undefined, boolean, GenerationModelOption[]?][] = [
    [ofProduct, undefined, false],
    [ofProduct, local('p', { providerId: 'local-adapter' }), false],
    [ofProduct, local('p', { workflowId: 'any' }), true],
    [ofProduct, local('old'), true],
    [ofProduct, local('old', { productId: 'q' }), false],
    [ofProduct, local('old', { workflowId: 'w' }), true],
    [ofProduct, local('old', { workflowId: 'other' }), false],
    [option({ compatibilityModelIds: ['old'] }), local('old'), false],
    [native, asked('earlier'), true],
    [native, asked('codex-native-image'), true],
    [native, asked('codex-native-image'), false, [native, option({ ...native, id: 'second' })]],
  ];
  for (const [given, route, expected, options = [given]] of cases) {
    assert.equal(modelOptionMatchesRoute(given, route, options), expected, JSON.stringify(route));
  }
  // A route made from an option must lead back to it, or a saved choice would not be shown as
  // selected.
  assert.equal(modelOptionMatchesRoute(ofProduct, mediaRouteFromOption(ofProduct), [ofProduct]), true);
});

test('a node runs the model that its card shows: the one chosen for all canvases, for a product that it has settings of', async (context) => {
  // Selection and last used name different models, so the two results below can't be mixed up.
  const selection = { video: local('p', { productId: 'p' }) };
  const mediaModelRoutes = { selection, lastUsed: { video: local('q') } };
  const localBackend = testBackend({ comfyConnectionRead: async () => ({ mediaModelRoutes }) });
  // The calls below pass no last used routes, so these have to be found through the backend on
  // `window`, which Node doesn't have.
  Object.assign(globalThis, { window: { localBackend } });
  // Removed again even if the test fails, so that later tests don't meet this backend.
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  // The store must have read the routes before a node is resolved, since resolving is synchronous
  // and can't wait for them.
  await mediaModelRoutesStoreFor(localBackend).refresh();
  const film = node('video', { mediaProductSelection: { productId: 'p' } });
  assert.deepEqual(resolveNodeMediaRoute(film, {}), selection.video);
  // Without a product the selection for `p` doesn't apply, and the last used model is taken.
  assert.deepEqual(resolveNodeMediaRoute(node('video'), {}), local('q'));
});
