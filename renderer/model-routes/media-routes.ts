// Which model makes a node's picture, film or sound: the node's own choice, then that of the settings, then the one that
// was used last.

import { remembered } from '../../config/canvas-model/document/document-index.ts';
import { isModelFileNode } from '../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import { isDrawingAnimationNode } from '../../config/contracts/drawingAnimation.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import {
  completeMediaRoute,
  type MediaRoute,
  type MediaRouteMap,
} from '../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import type { GenerationModelOption } from '../media-actions/generation-model-option.ts';
import { currentMediaModelRoutes } from '../settings/chosen-media-routes.ts';

/** What these rules read of a node. */
export type RoutedNode = Pick<CanvasNode, 'type' | 'data'>;

const KINDS: Readonly<Record<string, CloudMediaKind>> = {
  image: 'image',
  image_edit: 'image',
  audio: 'audio',
  audio_edit: 'audio',
  voice_change: 'audio',
  video: 'video',
  clip: 'video',
};

/** The route that the node generates media of this kind with; nothing while there is no choice. */
export function resolveNodeMediaRoute(
  node: RoutedNode,
  settings: { readonly mediaRoutes?: unknown },
  kind?: CloudMediaKind,
  lastUsed: MediaRouteMap | undefined = currentMediaModelRoutes()?.lastUsed,
): MediaRoute | undefined {
  const ownKind = mediaKindOfNode(node);
  const wanted = kind ?? ownKind;
  const isOwn = kind === undefined || kind === ownKind;
  const route =
    (isOwn && (nodeOwnMediaRoute(node) ?? selectedProductRoute(node, settings, wanted))) ||
    completeMediaRoute(wanted && lastUsed?.[wanted]);
  return route && normalizeComfyProductRoute(node, route);
}

/**
 * Answers the routes of all nodes of a canvas, whatever each makes. Nodes are immutable, so after an edit only the changed
 * ones are looked at, until other models are chosen.
 */
export function createNodeMediaRoutes() {
  let basis = '';
  let known = new WeakMap<RoutedNode, { readonly route: MediaRoute | undefined }>();
  return (
    nodes: readonly RoutedNode[],
    settings: { readonly mediaRoutes?: unknown },
    lastUsed: MediaRouteMap = {},
  ): (MediaRoute | undefined)[] => {
    const chosen = JSON.stringify([settings.mediaRoutes, lastUsed]);
    if (chosen !== basis) known = new WeakMap();
    basis = chosen;
    const routeOf = (node: RoutedNode) => resolveNodeMediaRoute(node, settings, undefined, lastUsed);
    return nodes.map((node) => remembered(known, node, () => ({ route: routeOf(node) })).route);
  };
}

/** What the node makes; nothing for one that holds no media. */
export function mediaKindOfNode(node: RoutedNode): CloudMediaKind | undefined {
  if (isDrawingAnimationNode(node)) return 'video';
  if (isModelFileNode(node)) return '3d';
  return Object.hasOwn(KINDS, node.type) ? KINDS[node.type] : undefined;
}

export function nodeOwnMediaRoute(node: RoutedNode): MediaRoute | undefined {
  const route = completeMediaRoute(dataOf(node).mediaRoute);
  return route && { ...route };
}

/** A route that names a product's model gets the product, and no workflow beside it. */
export function normalizeComfyProductRoute(node: RoutedNode, route: MediaRoute): MediaRoute {
  const isProduct =
    !route.productId &&
    route.source === 'local' &&
    route.providerId === 'comfyui' &&
    selectedProductId(node) === route.modelId;
  if (!isProduct) return route;
  const { workflowId: _ofAnotherTime, ...rest } = route;
  return { ...rest, productId: route.modelId };
}

export function mediaRouteFromOption({
  id,
  providerId,
  origin,
  product,
  workflowId,
  workflowApi,
}: GenerationModelOption): MediaRoute {
  return {
    source: origin === 'local' ? 'local' : 'cloud',
    providerId,
    modelId: id,
    ...(product && { productId: product.id }),
    ...(workflowId && { workflowId }),
    ...(workflowApi && { workflowApi }),
  };
}

/** Whether the option stands for the route, also one stored under an earlier id of its model. */
export function modelOptionMatchesRoute(
  option: GenerationModelOption,
  route: MediaRoute | undefined,
  options: readonly GenerationModelOption[],
): boolean {
  if (!route || option.providerId !== route.providerId) return false;
  if (option.id === route.modelId) return true;
  const wasCalledSo = option.compatibilityModelIds?.includes(route.modelId) ?? false;
  if (route.source === 'local' && route.providerId === 'comfyui') {
    return wasCalledSo && isOfProduct(option, route);
  }
  if (route.providerId !== 'codex-cli-image') return false;
  return wasCalledSo || (route.modelId === 'codex-native-image' && isOnlyNativeImage(option, options));
}

const selectedProductId = (node: RoutedNode): string | undefined =>
  dataOf(node).mediaProductSelection?.productId;

/** The choice for all canvases, else for this one, when it is for the product that the node has selected. */
function selectedProductRoute(
  node: RoutedNode,
  settings: { readonly mediaRoutes?: unknown },
  kind: CloudMediaKind | undefined,
): MediaRoute | undefined {
  const productId = selectedProductId(node);
  const mediaRoutes = currentMediaModelRoutes()?.selection ?? settings.mediaRoutes;
  const route = kind && completeMediaRoute(objectOf(mediaRoutes)[kind]);
  return productId && route && (route.productId || route.modelId) === productId ? route : undefined;
}

function isOfProduct({ product }: GenerationModelOption, { productId, workflowId }: MediaRoute): boolean {
  if (!product || (productId && productId !== product.id)) return false;
  const bindings = Object.values(product.executionProfile.templateBindings ?? {});
  return !workflowId || bindings.some((binding) => binding.workflowId === workflowId);
}

function isOnlyNativeImage(
  { category }: GenerationModelOption,
  options: readonly GenerationModelOption[],
): boolean {
  const native = options.filter(
    (option) => option.providerId === 'codex-cli-image' && option.category === 'image',
  );
  return category === 'image' && native.length === 1;
}
