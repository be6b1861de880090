// The film, picture or sound that a card shows, as a timeline takes it in: the same from wherever it is put there.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { isFiniteNumber, isNonBlank, isNonEmptyText, objectOf, textOf } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import type { TimelineMediaEntry } from '../../contracts/plugins/clip-project/clip-timeline.ts';
import { currentProjectMediaAssetId } from './media-references.ts';

export interface CardMedium {
  readonly type: TimelineMediaEntry['type'];
  /** None of a card whose medium lies elsewhere. */
  readonly assetId: string | undefined;
  /** As its user calls it. */
  readonly name: string | undefined;
  readonly path: string | undefined;
  /** In seconds, where the card knows it. */
  readonly duration: number | undefined;
}

/** Of a medium that nobody has measured, in seconds. */
export const UNKNOWN_SECONDS = 5;

const KINDS: readonly [type: CardMedium['type'], nodeTypes: readonly string[]][] = [
  ['audio', ['audio', 'audio_edit', 'voice_change']],
  ['image', ['image', 'image_edit']],
  ['video', ['video', 'clip', 'output']],
];

/** Nothing for a card that shows no medium of these kinds. */
export function cardMedium(node: CanvasNode): CardMedium | undefined {
  const data = dataOf(node);
  const type = KINDS.find(
    ([kind, nodeTypes]) => nodeTypes.includes(node.type) || textOf(data.mimeType).startsWith(`${kind}/`),
  )?.[0];
  if (!type) return undefined;
  const { artifactPath, path, finalVideoUrl, videoUrl, audioUrl, imageUrl, url } = data;
  const { title, clipTitle, fileName, name } = data;
  const lasts = data.duration ?? objectOf(node.data).totalDuration;
  return {
    type,
    assetId: currentProjectMediaAssetId(node) || undefined,
    name: [title, clipTitle, fileName, name].find(isNonBlank),
    path: [artifactPath, path, finalVideoUrl, videoUrl, audioUrl, imageUrl, url].find(isNonEmptyText),
    duration: isFiniteNumber(lasts) && lasts > 0 ? lasts : undefined,
  };
}
