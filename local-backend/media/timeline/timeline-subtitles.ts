// The captions of a timeline as a SubRip file.
import {
  captionText,
  finiteTimelineNumber as finite,
} from '../../../config/contracts/media/clip-caption-presentation.ts';
import { exportSRT } from '../../../config/contracts/media/subtitle-codec.ts';
import type { DocumentPlan } from './export-plan.ts';
import { captionItemsOf, type NormalizedClipTimeline } from './export-timeline.ts';
import { byStart, byText, documentPlan } from './interchange.ts';

const SHORTEST_SECONDS = 0.001;

export function buildSrt(timeline: NormalizedClipTimeline): DocumentPlan {
  const captions = captionItemsOf(timeline.items).toSorted(
    (one, other) => byStart(one, other) || byText(one.id, other.id),
  );
  if (captions.length === 0) throw new Error('clip_subtitle_track_empty');
  const cues = captions.map((item) => {
    const startTime = finite(item.startTime);
    const endTime = startTime + Math.max(SHORTEST_SECONDS, finite(item.duration));
    return { startTime, endTime, text: captionText(item).replaceAll('\r\n', '\n').trim() };
  });
  return documentPlan(`${exportSRT(cues)}\n`, { media: [], captions }, timeline);
}
