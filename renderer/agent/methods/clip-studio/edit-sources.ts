// What a batch of edits needs from outside before it can be done: the media of cards, and where a clip is silent.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  type JsonObject,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import type { SilenceRequest } from '../../../../config/contracts/media/desktop-media.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { mediaKindOfNode } from '../../../model-routes/media-routes.ts';
import type { MethodCall } from '../agent-method.ts';
import { runClipEditBatch } from './edit-batch.ts';
import { clipNamed } from './timeline.ts';
import { type MediaSource, operationName } from './timeline-operations.ts';

const UNKNOWN_SECONDS = 5;
const SILENCE = { thresholdDb: -40, minSilenceSec: 0.5, padSec: 0.1 };

export async function sourcesFor(
  operations: readonly JsonObject[],
  document: CanvasDocument,
  { backend, place }: MethodCall,
): Promise<MediaSource[]> {
  if (!operations.some((each) => operationName(each) === 'import_media')) return [];
  const models = await backend.projectReadModels?.({ projectId: place.projectId });
  const assets: JsonObject = models?.assets ?? {};
  return document.nodes.flatMap((node) => {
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

/** Each clip is heard as the edits before have left it. */
export async function withSilences(
  given: JsonObject,
  operations: readonly JsonObject[],
  sources: readonly MediaSource[],
  { backend, signal }: MethodCall,
): Promise<JsonObject[]> {
  const prepared: JsonObject[] = [];
  for (const operation of operations) {
    if (operationName(operation) !== 'cut_silences') {
      prepared.push(operation);
      continue;
    }
    if (!backend.analyzeSilences) {
      throw failure('SILENCE_ANALYZER_UNAVAILABLE', { text: 'Silences are found in the desktop app only.' });
    }
    const identity = { appliedAt: 0, seed: 'prepared' };
    const before = prepared.length > 0 && runClipEditBatch(given, prepared, sources, identity).state;
    const { mediaLibrary, tracks } = before || runClipEditBatch(given, [], sources, identity).state!;
    const clip = clipNamed({ tracks }, operation.clipId)?.clip;
    const media = mediaLibrary.find(({ id }) => id === clip?.mediaId);
    const videoUrl = [media?.path, clip?.videoUrl, clip?.audioUrl].find(isNonBlank);
    if (!clip || !videoUrl) {
      throw failure('SILENCE_SOURCE_UNAVAILABLE', { text: `no clip with a sound is ${operation.clipId}` });
    }
    signal.throwIfAborted();
    const part = pick(clip, ['cropStart', 'cropEnd', 'duration']);
    const asked = pick(operation, ['thresholdDb', 'minSilenceSec', 'padSec']);
    const request = { ...SILENCE, ...asked, ...part, videoUrl } as SilenceRequest;
    const { ranges } = await backend.analyzeSilences(request);
    prepared.push({ ...operation, clipId: clip.id, ranges });
  }
  return prepared;
}
