// What the documents for other editors have in common: whole frames, names, and which media and captions they list.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import type { DocumentPlan } from './export-plan.ts';
import {
  assetIdOf,
  type ClipTimelineItem,
  captionItemsOf,
  mediaItemsOf,
  type NormalizedClipTimeline,
} from './export-timeline.ts';

export interface InterchangeTimeline {
  readonly name: string;
  /** Frames in a second. */
  readonly rate: number;
  readonly media: readonly ClipTimelineItem[];
  readonly captions: readonly ClipTimelineItem[];
  /** Each asset once, in the order of first use, with the media that named it last. */
  readonly assets: ReadonlyMap<string, Readonly<JsonObject>>;
  frames(seconds: unknown): number;
  /** Of a media file, in frames. Pictures have none and last as long as the timeline. */
  framesOf(media: Readonly<JsonObject>): number;
}

export function interchangeOf({ state, items, duration }: NormalizedClipTimeline): InterchangeTimeline {
  const rate = Math.max(1, Math.round(finite(state.fps, 24)));
  const frames = (seconds: unknown) => Math.max(0, Math.round(finite(seconds) * rate));
  const media = mediaItemsOf(items);
  return {
    name: textOf(state.title) || 'Dezu Dezuru Export',
    rate,
    media,
    frames,
    captions: captionItemsOf(items),
    assets: new Map(media.map((item) => [assetIdOf(item), item.media!])),
    framesOf: (file) => frames(finite(file.duration) || duration),
  };
}

export const documentPlan = (
  content: string,
  { media, captions }: Pick<InterchangeTimeline, 'media' | 'captions'>,
  { duration }: NormalizedClipTimeline,
): DocumentPlan => ({
  content,
  sourceCount: media.length,
  captions: captions.length,
  duration,
  approximatedTransitions: [],
  renderedTransitions: [],
});

export const byStart = (one: ClipTimelineItem, other: ClipTimelineItem): number =>
  finite(one.startTime) - finite(other.startTime);

/** By character codes, whatever the language. */
export const byText = (one: unknown, other: unknown): number => {
  const [left, right] = [String(one), String(other)];
  return left < right ? -1 : Number(left > right);
};
