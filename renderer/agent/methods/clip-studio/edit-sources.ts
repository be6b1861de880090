// The media of cards that a batch of edits may put on the timeline.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isNonBlank,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { mediaKindOfNode } from '../../../model-routes/media-routes.ts';
import type { MethodCall } from '../agent-method.ts';
import { type MediaSource, operationName } from './timeline-operations.ts';

/**
 * Collects, for batches that import media, one source for every card that has a path and is a
 * video, audio or image. What the project knows of an asset goes before what the card says. This
 * length in seconds stands in where neither gives a usable one.
 */
const UNKNOWN_SECONDS = 5;

export async function sourcesFor(
  operations: readonly JsonObject[],
  document: CanvasDocument,
  { backend, place }: MethodCall,
): Promise<MediaSource[]> {
  // Spares the backend a read when nothing is imported.
  if (!operations.some((each) => operationName(each) === 'import_media')) return [];
  const models = await backend.projectReadModels?.({ projectId: place.projectId });
  const assets: JsonObject = models?.assets ?? {};
  return document.nodes.flatMap((node) => {
    // A card without an asset id passes undefined on, and `sourceOf` then names it `node:` plus
    // its own id.
    const assetId = [dataOf(node).assetId, node.assetId].find(isNonBlank);
    return sourceOf(node, assetId, assets[assetId ?? ''] as ProjectAsset | undefined) ?? [];
  });
}

function sourceOf(
  node: CanvasNode,
  assetId = `node:${node.id}`,
  asset?: ProjectAsset,
): MediaSource | undefined {
  const { videoUrl, audioUrl, imageUrl, url, title, duration } = node.data;
  const type = mediaKindOfNode(node);
  const path = [asset?.artifactPath, videoUrl, audioUrl, imageUrl, url].find(isNonBlank);
  if (!path || (type !== 'video' && type !== 'audio' && type !== 'image')) return undefined;
  // Zero and missing lengths are passed over: an asset with 0 and metadata with 12.5 gives 12.5.
  const lasts = [asset?.duration, objectOf(asset?.metadata).duration, duration].find(
    (each): each is number => isFiniteNumber(each) && each > 0,
  );
  return {
    assetId,
    aliases: [assetId, `node:${node.id}`, node.id],
    name: asset?.label || textOf(title) || node.id,
    path,
    type,
    duration: lasts ?? UNKNOWN_SECONDS,
  };
}
