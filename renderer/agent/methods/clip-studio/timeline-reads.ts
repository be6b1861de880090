// What an agent gets to know of a timeline: as much of it as it asks for, and what is wrong with it.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  hasOnly,
  isBoolean,
  isPositiveWhole,
  isText,
  type JsonObject,
  objectOf,
  pick,
} from '../../../../config/contracts/json-values.ts';
import {
  captionText,
  finiteTimelineNumber as finite,
} from '../../../../config/contracts/media/clip-caption-presentation.ts';
import type { ReadabilityObservation } from '../../../../config/contracts/media/desktop-media.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { toMilliseconds } from '../../../../config/contracts/values/number-grid.ts';
import { clipTimelineSummary } from './edit-batch.ts';
import { allClips, clipNamed, endOf, type FoundClip, isLocked } from './timeline.ts';

/** Of the text of a list: what a model gets to read at once is bounded. */
const MAX_LENGTH = 6000;
const TOLD = ['title', 'speed', 'cropStart', 'cropEnd', 'volume', 'subtitle'] as const;
const DETAILS = ['mediaId', 'subtitleStyle', 'layerTransform', 'effects', 'keyframes', 'reverse'] as const;
const SHORTEST = 0.1;
/** Seconds that nobody sees. */
const SLACK = 0.02;

export function timelineView(
  state: DezuDezuruTimeline,
  { view = 'full', trackId, clipId, fromSec, toSec }: JsonObject,
) {
  const key = isText(trackId) ? trackId.toLowerCase() : undefined;
  const named = clipId === undefined ? undefined : clipNamed(state, clipId)?.clip;
  const [from, to] = [finite(fromSec), finite(toSec, Number.POSITIVE_INFINITY)];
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
  const shown = fitting(clips.map(told(clipId)));
  return {
    summary: clipTimelineSummary(state),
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

/** What a clip shows or sounds like: its file. Captions have none. */
export function clipMediaInputs(state: DezuDezuruTimeline): string[] {
  const inputs = allClips(state).map(({ clip }) => inputOf(state, clip));
  return [...new Set(inputs.filter((input) => input !== undefined))];
}

function inputOf({ mediaLibrary }: DezuDezuruTimeline, { mediaId, videoUrl, audioUrl }: JsonObject) {
  const { assetId, path } = objectOf(mediaLibrary.find(({ id }) => id === mediaId));
  const isAsset = isText(assetId) && assetId.startsWith('asset:');
  return [isAsset ? assetId : undefined, path, assetId, videoUrl, audioUrl].find(
    (each): each is string => isText(each) && each.trim() !== '',
  );
}

export function timelineDiagnostics(state: DezuDezuruTimeline, observations: Observations): JsonObject[] {
  const found: JsonObject[] = [];
  const pictures = Object.entries(state.tracks).filter(([key]) => !key.startsWith('t'));
  const end = Math.max(0, ...pictures.flatMap(([, clips]) => clips.map(endOf)));
  for (const [trackId, clips] of Object.entries(state.tracks)) {
    const isCaptions = trackId.startsWith('t');
    if (clips.length === 0) found.push({ kind: 'empty_track', trackId });
    const ordered = clips.toSorted((one, other) => finite(one.startTime) - finite(other.startTime));
    let last = 0;
    let before: JsonObject | undefined;
    for (const clip of ordered) {
      const start = finite(clip.startTime);
      const place = { trackId, clipId: clip.id, atSec: toMilliseconds(start) };
      if (start > last + SLACK && trackId.startsWith('v')) {
        found.push({
          kind: 'gap',
          ...place,
          atSec: toMilliseconds(last),
          durationSec: toMilliseconds(start - last),
        });
      }
      if (before && start < last - SLACK) {
        found.push({ kind: isCaptions ? 'caption_conflict' : 'overlap', ...place, otherClipId: before.id });
      }
      if (finite(clip.duration) < SHORTEST) found.push({ kind: 'tiny_clip', ...place });
      if (isCaptions && endOf(clip) > end + SLACK) found.push({ kind: 'caption_out_of_range', ...place });
      const input = isCaptions || clip.graphic ? '' : inputOf(state, clip);
      if (input === undefined || observations.get(input)?.readable === false)
        found.push({ kind: 'missing_media', ...place });
      if (isCaptions && captionText(clip) === '') found.push({ kind: 'empty_caption', ...place });
      if (endOf(clip) >= last) before = clip;
      last = Math.max(last, endOf(clip));
    }
  }
  return found;
}

type Observations = ReadonlyMap<string, ReadabilityObservation>;

/** An answer about other files, or about some of them only, says nothing of a timeline. */
export function checkMediaObservations(inputs: readonly string[], observations: unknown): Observations {
  const refused = (text: string) =>
    failure('INVALID_MEDIA_AUTHORITY_ACK', { text: `INVALID_MEDIA_AUTHORITY_ACK: ${text}` });
  if (!Array.isArray(observations) || observations.length !== inputs.length) {
    throw refused('observation count mismatch');
  }
  const found = new Map<string, ReadabilityObservation>();
  for (const [index, observation] of observations.entries()) {
    if (!hasOnly(observation, ['input', 'readable', 'path', 'bytes', 'reason'])) {
      throw refused(`observations[${index}]`);
    }
    const { input, readable, bytes } = observation;
    if (!isText(input) || !inputs.includes(input) || found.has(input) || !isBoolean(readable)) {
      throw refused(`observations[${index}] identity`);
    }
    if (readable && !isPositiveWhole(bytes)) {
      throw refused(`observations[${index}] has no byte evidence`);
    }
    found.set(input, observation as unknown as ReadabilityObservation);
  }
  return found;
}
