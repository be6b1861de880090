// Which films a queue would make, in which order, and what keeps it from beginning.

import { withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isDrawingAnimationNode } from '../../../config/contracts/drawing/drawing-scene.ts';
import { isNonBlank, objectOf } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';

/**
 * What a look at the canvas found. The lists of obstacles are drawn from nodes and may overlap,
 * since one film can lack a prompt and a usable route at once; skipped shares no film with nodes.
 */
export interface VideoQueuePlan {
  readonly nodes: readonly CanvasNode[];
  /** They have a film already. */
  readonly skipped: readonly CanvasNode[];
  readonly missingPrompt: readonly CanvasNode[];
  /** What became of an earlier attempt isn't settled. */
  readonly retained: readonly CanvasNode[];
  readonly unsupported: readonly CanvasNode[];
  /**
   * False also when there is nothing to make, so an empty selection can't begin a queue.
   */
  readonly ready: boolean;
}

const WAITING = ['queued', 'generating'];
const UNSETTLED = ['outcome-unknown', 'submitted', 'recoverable-output'];

/**
 * Any asset or address on the node itself is enough. Otherwise only the current slot counts, and
 * it must be ready: with a finished slot 0 and an empty slot 1, currentSlotIndex 1 gives false.
 */
export function hasNodeMedia(node: CanvasNode): boolean {
  const { slots = [], currentSlotIndex = 0, assetId, videoUrl, fileUrl, url } = dataOf(node);
  const slot = slots[currentSlotIndex];
  const isMade = slot?.status === 'ready' && (slot.assetId || slot.url);
  return Boolean(assetId || videoUrl || fileUrl || url || isMade);
}

export function planVideoQueue(
  document: CanvasDocument,
  selectedIds: readonly string[],
  routeOf: (node: CanvasNode) => MediaRoute | undefined = (node) =>
    resolveNodeMediaRoute(node, objectOf(document.settings), 'video'),
): VideoQueuePlan {
  const selected = withDescendants(document, selectedIds);
  const films = document.nodes.filter(
    // An output holds a film as well, but nothing generates it.
    (node) => selected.has(node.id) && mediaKindOfNode(node) === 'video' && !isDrawingAnimationNode(node),
  );
  // From top to bottom, and from left to right at the same height: (300, 0), (0, 100), (0, 0)
  // become (0, 0), (300, 0), (0, 100). The filter has made a new array, so sorting leaves the
  // document's own order alone.
  const nodes = films
    .filter((node) => !hasNodeMedia(node))
    .sort(({ position: one }, { position: other }) => one.y - other.y || one.x - other.x);
  // A route with a productId may go without a prompt.
  const missingPrompt = nodes.filter((node) => !isNonBlank(dataOf(node).prompt) && !routeOf(node)?.productId);
  // The status field is read only where generationStatus is empty. A failure holds the film back
  // if its outcome is open or it names an output that can be recovered, since another order could
  // make the same film twice.
  const retained = nodes.filter((node) => {
    const { generationStatus, status = '', generationFailure: failure } = dataOf(node);
    return (
      WAITING.includes(generationStatus || status) ||
      UNSETTLED.includes(failure?.status ?? '') ||
      Boolean(failure?.recoverableOutputPath)
    );
  });
  // A film without any route lands here as well.
  const unsupported = nodes.filter((node) => routeOf(node)?.providerId !== 'comfyui');
  return {
    nodes,
    skipped: films.filter(hasNodeMedia),
    missingPrompt,
    retained,
    unsupported,
    ready: nodes.length > 0 && [missingPrompt, retained, unsupported].every(({ length }) => length === 0),
  };
}
