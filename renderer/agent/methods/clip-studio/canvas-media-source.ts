// The media of cards that an edit may put on the timeline.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { TimelineMediaEntry } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';

export interface CanvasMediaSource extends Pick<TimelineMediaEntry, 'type'> {
  readonly assetId: string;
  readonly nodeId: string;
  /** By which an edit may name it. */
  readonly aliases: readonly string[];
  readonly name: string;
  readonly path: string;
  readonly duration: number;
}

export const UNKNOWN_SECONDS = 5;
const KINDS: readonly [type: CanvasMediaSource['type'], nodeTypes: readonly string[]][] = [
  ['audio', ['audio', 'audio_edit', 'voice_change']],
  ['image', ['image', 'image_edit']],
  ['video', ['video', 'clip', 'output']],
];

/** By its asset or its card, where one is named; else by its file. */
export function findCanvasMediaSource(
  { nodes }: CanvasDocument,
  assetId: string | undefined,
  path: string | undefined,
): CanvasMediaSource | undefined {
  if (assetId === undefined && path === undefined) return undefined;
  for (const node of nodes) {
    const source = sourceOf(node);
    const isMeant = assetId === undefined ? source?.path === path : source?.aliases.includes(assetId);
    if (isMeant) return source;
  }
  return undefined;
}

/** As an edit names it: cards are also called by their plain id. */
export const mediaSourceFor = (
  document: CanvasDocument,
  { assetId, path }: { readonly assetId?: string; readonly path?: string },
): CanvasMediaSource | undefined =>
  findCanvasMediaSource(document, assetId, path) ??
  (assetId === undefined ? undefined : findCanvasMediaSource(document, `node:${assetId}`, undefined));

function sourceOf(node: CanvasNode): CanvasMediaSource | undefined {
  const data = dataOf(node);
  const { artifactPath, finalVideoUrl, videoUrl, audioUrl, url, mimeType } = data;
  const path = [artifactPath, data.path, finalVideoUrl, videoUrl, audioUrl, url].find(isNonEmptyText);
  const type = KINDS.find(
    ([kind, nodeTypes]) => nodeTypes.includes(node.type) || textOf(mimeType).startsWith(`${kind}/`),
  )?.[0];
  if (!path || !type) return undefined;
  const card = `node:${node.id}`;
  const { webAssetKey, sourceAssetId } = node.meta ?? {};
  const ids = [data.assetId, node.assetId, data.assetSourceId, webAssetKey, sourceAssetId];
  const assetId = ids.find(isNonBlank) ?? card;
  const lasts = data.duration ?? objectOf(node.data).totalDuration;
  return {
    assetId,
    nodeId: node.id,
    aliases: [card, assetId],
    name: textOf(data.title) || textOf(data.clipTitle) || node.id,
    path,
    type,
    duration: isFiniteNumber(lasts) && lasts > 0 ? lasts : UNKNOWN_SECONDS,
  };
}
