// The timeline as an XMEML sequence of version 5: its tracks with their clips, and the captions as markers.
import {
  captionText,
  finiteTimelineNumber as finite,
} from '../../../config/contracts/media/clip-caption-presentation.ts';
import type { DocumentPlan } from './export-plan.ts';
import {
  AUDIO_TRACK,
  assetIdOf,
  type ClipTimelineItem,
  endOf,
  type NormalizedClipTimeline,
  pathOfAsset,
  VIDEO_TRACK,
} from './export-timeline.ts';
import { byStart, documentPlan, interchangeOf } from './interchange.ts';
import { element, fileUrl, textElement, xmlDocument } from './xml-text.ts';

/**
 * Floor for the playback speed: a speed of 0 or below would otherwise put the out point of a clip
 * at or before its in point.
 */
const SLOWEST = 0.1;

export function buildPremiereXml(
  timeline: NormalizedClipTimeline,
  assetPaths: ReadonlyMap<string, string>,
): DocumentPlan {
  const listed = interchangeOf(timeline);
  const { name, media, captions, assets, frames, framesOf } = listed;
  const ids = [...assets.keys()];
  // The timebase is a whole number, since `interchangeOf` rounds the rate (29.97 becomes 30). That
  // is why `ntsc` is FALSE here.
  const rate = element('rate', {}, textElement('timebase', listed.rate), textElement('ntsc', 'FALSE'));

  // The id comes from the place of the asset in `ids`, so clips cut from the same asset name the
  // same file: the first asset used is `file-1` wherever it turns up.
  const fileOf = (item: ClipTimelineItem) => {
    const assetId = assetIdOf(item);
    return element(
      'file',
      { id: `file-${ids.indexOf(assetId) + 1}` },
      textElement('name', item.media?.name),
      textElement('pathurl', fileUrl(pathOfAsset(assetPaths, assetId))),
      textElement('duration', framesOf(item.media!)),
      rate,
    );
  };
  // `start` and `end` are places on the timeline, `in` and `out` places in the source. With
  // cropStart 2, duration 4 and speed 2 at 24 frames, the clip reads from 48 to 240 (2 s to 10 s)
  // but fills only 96 frames of the timeline.
  const clipOf = (item: ClipTimelineItem) => {
    const start = finite(item.cropStart);
    const end = start + finite(item.duration) * Math.max(SLOWEST, finite(item.speed, 1));
    return element(
      'clipitem',
      { id: `clipitem-${item.id ?? ''}` },
      textElement('name', item.title || item.media?.name),
      textElement('start', frames(item.startTime)),
      textElement('end', frames(endOf(item))),
      textElement('in', frames(start)),
      textElement('out', frames(end)),
      fileOf(item),
    );
  };
  // Tracks come out in the order in which `media` first names them, not sorted by name; only the
  // clips within a track are sorted. Without a matching track the section is still written, but
  // empty.
  const tracksOf = (section: string, kind: RegExp) => {
    const tracks = Map.groupBy(
      media.filter(({ track }) => kind.test(track)),
      ({ track }) => track,
    );
    const written = [...tracks.values()].map((items) =>
      element(
        'track',
        {},
        ...items.toSorted(byStart).map(clipOf),
        textElement('enabled', 'TRUE'),
        textElement('locked', 'FALSE'),
      ),
    );
    return element(section, {}, ...written);
  };
  const markers = captions.map((item, index) =>
    element(
      'marker',
      {},
      textElement('name', `Caption ${index + 1}`),
      textElement('comment', captionText(item)),
      textElement('in', frames(item.startTime)),
      textElement('out', frames(endOf(item))),
    ),
  );
  const sequence = element(
    'sequence',
    { id: 'sequence-1' },
    textElement('name', name),
    textElement('duration', frames(timeline.duration)),
    rate,
    element('media', {}, tracksOf('video', VIDEO_TRACK), tracksOf('audio', AUDIO_TRACK)),
    ...markers,
  );
  return documentPlan(xmlDocument('xmeml', element('xmeml', { version: 5 }, sequence)), listed, timeline);
}
