// What an agent gets to know of a timeline: as much of it as it asks for, and what is wrong with it.
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { type JsonObject, objectOf, pick } from '../../../../config/contracts/json-values.ts';
import {
  captionText,
  finiteTimelineNumber as finite,
} from '../../../../config/contracts/media/clip-caption-presentation.ts';
import { frameOf } from '../../../../config/contracts/plugins/clip-project/editor-records.ts';
import {
  allClips,
  clipNamed,
  endOf,
  type FoundClip,
  isLocked,
  workingCopy,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import type { TimelineReading } from '../../../../config/contracts/plugins/clip-studio-methods.ts';
import { toMilliseconds } from '../../../../config/contracts/values/number-grid.ts';
import { clipTimelineSummary } from './edit-batch.ts';
import { clipInputs, type MediaObservations } from './media-evidence.ts';
import { clipNodeIn, timelineIn } from './timeline-edit.ts';

/** Of the text of a list: what a model gets to read at once is bounded. */
const MAX_LENGTH = 6000;
const TOLD = ['title', 'speed', 'cropStart', 'cropEnd', 'volume', 'subtitle'] as const;
const DETAILS = ['mediaId', 'subtitleStyle', 'layerTransform', 'effects', 'keyframes', 'reverse'] as const;
/**
 * In seconds: a clip of 0.05 is reported as tiny, one of 0.1 isn't.
 */
const SHORTEST = 0.1;
/** Seconds that nobody sees. */
const SLACK = 0.02;

export function timelineView(
  document: CanvasDocument,
  { view = 'full', trackId, clipId, fromSec, toSec }: TimelineReading,
) {
  const state = timelineIn(document);
  const key = trackId?.toLowerCase();
  // A name that finds no clip leaves this undefined. No clip equals that, so the answer then has
  // an empty list and not the whole timeline.
  const named = clipId === undefined ? undefined : clipNamed(state, clipId)?.clip;
  // Without times the range is open to the end.
  const [from, to] = [finite(fromSec), finite(toSec, Number.POSITIVE_INFINITY)];
  // Clips are compared as objects, which works because both lookups walk the same state. The edges
  // belong to the range: a clip from 0 to 5 is still shown when fromSec is 5.
  const isAsked = ({ key: own, clip }: FoundClip) =>
    (key === undefined || own === key) &&
    (clipId === undefined || clip === named) &&
    finite(clip.startTime) <= to &&
    endOf(clip) >= from;
  const clips = view === 'summary' || view === 'tracks' ? [] : allClips(state).filter(isAsked);
  const tracks = Object.entries(state.tracks).map(([track, own]) => ({
    trackId: track,
    name: objectOf(state.trackNames)[track],
    locked: isLocked(state, track),
    clipCount: own.length,
  }));
  const isWhole = view === 'full';
  // What doesn't fit is missing from the end of the list, so the difference in length gives the
  // number of clips left out.
  const shown = fitting(clips.map(told(clipId)));
  return {
    // Where its preview stands is the editor's own matter.
    summary: { ...clipTimelineSummary(document), playheadSec: 0 },
    frame: frameOf(objectOf(state.brevloProject)),
    ...(view !== 'clips' && { tracks }),
    ...(view !== 'summary' && view !== 'tracks' && { clips: shown }),
    ...(clips.length > shown.length && {
      omittedClips: clips.length - shown.length,
      instruction: 'Read the others by trackId, fromSec and toSec.',
    }),
    ...(isWhole && {
      transitions: state.transitions,
      markers: state.markers,
      media: fitting(
        state.mediaLibrary.map((media) => pick(media, ['id', 'assetId', 'name', 'type', 'duration'])),
        MAX_LENGTH / 2,
      ),
    }),
  };
}

function fitting(list: readonly JsonObject[], most = MAX_LENGTH): JsonObject[] {
  let length = 0;
  // The sum goes on growing past what is dropped, so the result is an unbroken beginning of the
  // list. Of texts of 4000, 3000 and 100 characters the sums are 4000, 7000 and 7100: with a limit
  // of 6000 just the first stays. A first one that is too long leaves nothing.
  return list.filter((each) => {
    length += JSON.stringify(each).length;
    return length <= most;
  });
}

/** One that is asked for by its name is told whole. */
const told =
  (clipId: unknown) =>
  ({ key, clip }: FoundClip): JsonObject => ({
    clipId: clip.id,
    trackId: key,
    fromSec: toMilliseconds(finite(clip.startTime)),
    toSec: toMilliseconds(endOf(clip)),
    ...pick(clip, clipId === undefined ? TOLD : [...TOLD, ...DETAILS]),
  });

export function timelineDiagnostics(document: CanvasDocument, observations: MediaObservations): JsonObject[] {
  // The document must hold a clip node; this isn't checked here.
  const node = clipNodeIn(document)!;
  const state = workingCopy(node.data);
  const inputs = clipInputs(document, node);
  const found: JsonObject[] = [];
  // Sounds are in here as well: everything but captions.
  const pictures = Object.entries(state.tracks).filter(([key]) => !key.startsWith('t'));
  // Where the last picture or sound ends, which is what captions are measured against. The 0 keeps
  // it finite when there are no clips.
  const end = Math.max(0, ...pictures.flatMap(([, clips]) => clips.map(endOf)));
  for (const [trackId, clips] of Object.entries(state.tracks)) {
    const isCaptions = trackId.startsWith('t');
    if (clips.length === 0) found.push({ kind: 'empty_track', trackId });
    // Gaps and overlaps are found by one walk in order of time, which the stored order need not
    // follow. Sorting makes a new list.
    const ordered = clips.toSorted((one, other) => finite(one.startTime) - finite(other.startTime));
    // The furthest end reached so far; `before` is the clip that reaches it.
    let last = 0;
    let before: JsonObject | undefined;
    for (const clip of ordered) {
      const start = finite(clip.startTime);
      const place = { trackId, clipId: clip.id, atSec: toMilliseconds(start) };
      // Looked for on film tracks alone, and from 0 on: a first clip at 2 gives a gap at 0 of 2
      // seconds. The report names the clip after the gap, but its time is where the gap begins.
      if (start > last + SLACK && trackId.startsWith('v')) {
        found.push({
          kind: 'gap',
          ...place,
          atSec: toMilliseconds(last),
          durationSec: toMilliseconds(start - last),
        });
      }
      // Measured against the furthest end and not the previous clip. With clips at 0–10, 2–4 and
      // 5–6, the third overlaps the first, although the second is over by then.
      if (before && start < last - SLACK) {
        found.push({ kind: isCaptions ? 'caption_conflict' : 'overlap', ...place, otherClipId: before.id });
      }
      if (finite(clip.duration) < SHORTEST) found.push({ kind: 'tiny_clip', ...place });
      if (isCaptions && endOf(clip) > end + SLACK) found.push({ kind: 'caption_out_of_range', ...place });
      const input = inputs.get(clip);
      // A medium that hasn't been observed isn't held against the clip; it takes an explicit
      // `readable: false`.
      const isMissing = input === undefined || observations.get(input)?.readable === false;
      if (isMissing && !isCaptions && !clip.graphic) found.push({ kind: 'missing_media', ...place });
      if (isCaptions && captionText(clip) === '') found.push({ kind: 'empty_caption', ...place });
      // Has to come before `last` is raised, as it compares with the old value. A short clip
      // inside a longer one doesn't take its place.
      if (endOf(clip) >= last) before = clip;
      last = Math.max(last, endOf(clip));
    }
  }
  return found;
}
