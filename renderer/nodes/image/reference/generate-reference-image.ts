// Makes a new picture of the person in a picture, in another pose or in other clothes.
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import { mediaPixelSize } from '../../../../config/canvas-model/kinds/media-size.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { nearestRatio } from '../../../../config/contracts/values/aspect-ratio.ts';
import { type CanvasCards, generationHere } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ImageReferenceDraft } from '../../../media/references/image-reference-draft.ts';
import { providerMediaCapabilities } from '../../../model-routes/capabilities/model-capabilities.ts';
import { nodeBeside } from '../../media/derived-node.ts';

export interface ReferenceImageRequest {
  node: CanvasNode;
  draft: ImageReferenceDraft;
  /** The canvas as it is now: preparing the references takes a while. */
  document: CanvasDocument;
  route: MediaRoute | undefined;
  onGenerateReferenceImage: ((request: JsonObject) => Promise<unknown>) | undefined;
}

/** Ends when the picture is there. */
export async function generateReferenceImage(request: ReferenceImageRequest): Promise<void> {
  const { node, draft, document, route, onGenerateReferenceImage } = request;
  const newest = document.nodes.find(({ id }) => id === node.id);
  const isCurrent = newest && draft.original && draft.original === currentProjectMediaAssetId(newest);
  if (!route || !onGenerateReferenceImage || !isCurrent) {
    throw failure('reference_picture_source_changed');
  }
  const { title, aspectRatio: stored } = dataOf(node);
  const size = mediaPixelSize(node);
  const { providerId, modelId: id } = route;
  const aspectRatio = size
    ? nearestRatio(size, providerMediaCapabilities('image', { id, providerId })?.ratios)
    : stored;
  const change = draft.clothing ? '换装' : '姿势调整';
  await onGenerateReferenceImage({
    title: `${title || '图像'} · ${change}`,
    imageReferenceDraft: draft,
    mediaRoute: route,
    operation: 'generate',
    aspectRatio,
    prompt: '',
  });
}

/** Gives the new picture a node beside the one that it is made from; absent where nothing can be generated. */
export function referenceImageGeneration(
  cards: CanvasCards,
  source: CanvasNode,
): ReferenceImageRequest['onGenerateReferenceImage'] {
  const { editing, edits, locked, host } = cards;
  if (locked || !host.onGenerateMedia) return undefined;
  return async (request) => {
    const { node, edges } = nodeBeside(editing.getDocument(), source, 'image', request);
    if (edits.addNodes([node], edges)) await generationHere(cards)?.(node.id, node);
  };
}
