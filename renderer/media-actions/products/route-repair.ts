// Older routes name a model by an alias. Before a run they name the product itself, and one of its modes.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, finding } from '../../../config/contracts/failure.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { nodeProductSelection, productSelectionForExecution } from './product-selection.ts';
import { readNodeModelProduct } from './read-product.ts';

interface RoutedRequest {
  kind: string;
  operation: string;
  route?: MediaRoute;
  node: CanvasNode;
}

/**
 * Returns the request itself when there is nothing to repair, and otherwise a copy whose route and
 * node agree on product and mode. Faults are thrown before anything is changed.
 */
export async function resolveRepairedNodeTarget<Request extends RoutedRequest>(
  backend: LocalBackend,
  request: Request,
): Promise<Request> {
  const { kind, operation, route, node } = request;
  if (route?.source !== 'local' || route.providerId !== 'comfyui') return request;
  const snapshot = await backend.modelProductConfiguration();
  const aliases = snapshot?.status === 'valid' ? snapshot.configuration.aliases : [];
  const alias = aliases.find(({ id }) => id === route.modelId);
  // The route's own productId goes first. An alias without a primary artifact is not followed, as
  // the identity check below would have nothing to compare.
  const productId = route.productId ?? (alias?.primaryArtifactId ? alias.productId : undefined);
  if (!productId) return request;

  const product = await readNodeModelProduct(backend, productId);
  // The alias has to mean the same weights as the product does now, or the run would quietly use
  // another model.
  if (product.nodeKind !== kind || (alias && alias.primaryArtifactId !== product.primaryArtifactId)) {
    throw failure('MODEL_PRODUCT_ALIAS_IDENTITY_MISMATCH');
  }
  const given = dataOf(node);
  const { mediaProductSelection: stored } = given;
  // A stored selection may name the alias or the product. Any third name contradicts the route.
  if (stored?.productId && stored.productId !== route.modelId && stored.productId !== productId) {
    throw failure('MODEL_PRODUCT_ALIAS_SELECTION_MISMATCH');
  }
  const own = stored?.productId === productId ? stored : undefined;
  const candidates = product.capabilityProfile.modes.filter((mode) => mode.operation === operation);
  const ofVideo = kind === 'video' ? nodeProductSelection(product, own, given) : undefined;
  // For video the connected inputs have settled the mode, and it must fit the operation. Other
  // kinds take the stored mode, or the only one there is.
  const mode = ofVideo
    ? candidates.find(({ id }) => id === ofVideo.modeId)
    : (candidates.find(({ id }) => id === own?.modeId) ??
      (candidates.length === 1 ? candidates[0] : undefined));
  if (!mode) {
    throw failure('MODEL_PRODUCT_MODE_SELECTION_REQUIRED', { reason: finding('model_mode_required') });
  }

  const repaired = { ...route, modelId: productId, productId };
  const data = {
    ...given,
    mediaRoute: repaired,
    mediaProductSelection: {
      ...own,
      productId,
      modeId: mode.id,
      expectedConfigurationDigest: product.configurationDigest,
      parameters: own?.parameters ?? {},
      loras: own?.loras ?? ofVideo?.loras ?? [],
    },
  };
  // Works on the repaired data, so that the values are resolved for the mode just found.
  const mediaProductSelection = productSelectionForExecution(product, data, operation);
  return {
    ...request,
    route: repaired,
    node: withData(node, { mediaRoute: repaired, mediaProductSelection }),
  };
}

/** Waits for something that may be given up before it was submitted anywhere. */
export function untilCancelled<Value>(pending: Promise<Value>, signal?: AbortSignal): Promise<Value> {
  if (!signal) return pending;
  return new Promise((resolve, reject) => {
    const cancel = () => reject(failure('SURFACE_ABORTED', { text: '本次任务已取消，尚未开始生成。' }));
    // A signal that is already aborted fires no further event, so the listener alone would wait in
    // vain.
    if (signal.aborted) cancel();
    signal.addEventListener('abort', cancel, { once: true });
    // Cancelling ends the waiting, not the pending work, whose later outcome is ignored. Removing
    // the listener keeps a long-lived signal from collecting them.
    pending.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel));
  });
}
