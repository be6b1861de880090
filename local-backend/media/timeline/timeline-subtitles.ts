// The captions of a timeline as a SubRip file.
import {
  captionText,
  finiteTimelineNumber as finite,
} from '../../../config/contracts/media/clip-caption-presentation.ts';
import { exportSRT } from '../../../config/contracts/media/subtitle-codec.ts';
import { shownVersions } from '../../../config/contracts/plugins/clip-project/caption-versions.ts';
import type { DocumentPlan } from './export-plan.ts';
import {
  type ClipTimelineItem,
  captionItemsOf,
  createExportTrackPolicy,
  type NormalizedClipTimeline,
} from './export-timeline.ts';
import { byStart, byText, documentPlan } from './interchange.ts';

const SHORTEST_SECONDS = 0.001;

/**
 * Fails when no caption is left, rather than planning an empty file.
 */
export function buildSrt(timeline: NormalizedClipTimeline): DocumentPlan {
  // Captions that start together are ordered by id, so their order doesn't hang on that of the
  // items.
  const captions = inOneLanguage(timeline).toSorted(
    (one, other) => byStart(one, other) || byText(one.id, other.id),
  );
  if (captions.length === 0) throw new Error('clip_subtitle_track_empty');
  const cues = captions.map((item) => {
    const startTime = finite(item.startTime);
    // A caption without length still ends after it starts: at 2 s with a duration of 0, it lasts
    // until 2.001 s.
    const endTime = startTime + Math.max(SHORTEST_SECONDS, finite(item.duration));
    return { startTime, endTime, text: captionText(item).replaceAll('\r\n', '\n').trim() };
  });
  return documentPlan(`${exportSRT(cues)}\n`, { media: [], captions }, timeline);
}

/** Captions that are only kept out of the picture belong to the file; those of another language have one of their own. */
function inOneLanguage({ items, state }: NormalizedClipTimeline): ClipTimelineItem[] {
  const captions = captionItemsOf(items);
  const { visible } = createExportTrackPolicy(state);
  // Hidden tracks are passed on with their mark instead of being left out, as the choice between
  // versions takes visibility and start times into account.
  const tracks = [...Map.groupBy(captions, ({ track }) => track)].map(([key, own]) => ({
    key,
    isHidden: !visible(key),
    starts: own.map(({ startTime }) => startTime),
  }));
  // Only tracks that a shown version lists under `instead` are dropped; a hidden track that none
  // lists keeps its captions.
  const others = new Set(shownVersions(tracks).flatMap(({ instead }) => instead.map(({ key }) => key)));
  return captions.filter(({ track }) => !others.has(track));
}
