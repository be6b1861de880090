// Pauses are cut out of one recording, or a stretch out of a whole film. What lies beside it stays beside its words, and none of it is chopped.
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import {
  captionIdOf,
  type DezuDezuruTimeline,
  TOUCH,
} from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  allClips,
  type EditIdentity,
  endOf,
  type FoundClip,
  isLocked,
  pieceOf,
  removeTimelineRange,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { endOfPictures, filmTrack } from './film-track.ts';

/** Of the timeline, in seconds. */
type Stretch = readonly [from: number, to: number];

interface PauseCut {
  readonly recording: FoundClip;
  /** In the order of time. */
  readonly pauses: readonly Stretch[];
  /** Tracks with what was recorded together with it. */
  readonly alike: readonly string[];
  readonly identity: EditIdentity | undefined;
}

/** Sound and picture of one recording may be a frame apart. */
const IN_STEP = 0.05;
/** Music may fade out before the last picture does. */
const NEAR_END = 1;
/** Of what is left of a pause, or of a clip in it. */
const SHORTEST = 0.01;

/**
 * A film that is told on the recording gets shorter as a whole. Over the pictures of a film only the recording does, and its
 * captions with it: the pictures keep their own time.
 */
export function cutPauses(
  timeline: DezuDezuruTimeline,
  { recording: { key, clip }, pauses, alike, identity }: PauseCut,
): void {
  const cut = [...new Set([key, ...alike, ...tracksOfSame(timeline, clip)])];
  const others = Object.keys(timeline.tracks).filter(
    (track) => !cut.includes(track) && !isLocked(timeline, track),
  );
  if (cut.includes(filmTrack(timeline) ?? key)) {
    const beside = allClips(timeline).filter((each) => others.includes(each.key));
    const gone = pauses.flatMap((pause) => quietParts(pause, beside));
    change(timeline, others, (each) => movedUp(each, gone));
    for (const stretch of gone.toReversed()) removeTimelineRange(timeline, cut, stretch, identity);
    return;
  }
  const [start, end] = [finite(clip.startTime), endOf(clip)];
  const isLater = (each: JsonObject) => finite(each.startTime) >= end - TOUCH;
  const isSaid = (each: JsonObject) =>
    finite(each.startTime) >= start - TOUCH && endOf(each) <= end + TOUCH && !isOfOther(each, clip);
  const captions = others.filter((track) => track.startsWith('t'));
  change(timeline, captions, (each) => (isSaid(each) ? movedUp(each, pauses) : each));
  for (const track of cut) {
    const clips = timeline.tracks[track]!;
    timeline.tracks[track] = clips.filter((each) => !isLater(each));
    for (const pause of pauses.toReversed()) removeTimelineRange(timeline, [track], pause, identity);
    timeline.tracks[track].push(...clips.filter(isLater));
  }
}

/** A stretch of the film goes on all tracks. Music that plays below it to the end plays on, and ends with the film. */
export function cutStretch(
  timeline: DezuDezuruTimeline,
  keys: readonly string[],
  stretch: Stretch,
  identity: EditIdentity | undefined,
): void {
  const [from, to] = stretch;
  const filmEnd = endOfPictures(timeline);
  const playsOn = ({ key, clip }: FoundClip) =>
    /^a/.test(key) &&
    keys.includes(key) &&
    !isLocked(timeline, key) &&
    finite(clip.startTime) <= from + TOUCH &&
    endOf(clip) > to + TOUCH &&
    endOf(clip) >= filmEnd - NEAR_END &&
    !tracksOfSame(timeline, clip).some((track) => track.startsWith('v'));
  const music = allClips(timeline).filter(playsOn);
  for (const { key, clip } of music)
    timeline.tracks[key] = timeline.tracks[key]!.filter(({ id }) => id !== clip.id);
  removeTimelineRange(timeline, keys, stretch, identity);
  for (const { key, clip } of music) timeline.tracks[key]!.push(movedUp(clip, [stretch]));
}

function change(
  { tracks }: DezuDezuruTimeline,
  keys: readonly string[],
  changed: (clip: JsonObject) => JsonObject,
): void {
  for (const key of keys) tracks[key] = tracks[key]!.map(changed);
}

/** What a story writes over a shot belongs to that shot. */
const isOfOther = ({ id }: JsonObject, clip: JsonObject): boolean =>
  String(id).startsWith(captionIdOf('')) && id !== captionIdOf(clip.id);

/** Picture and sound of a film may lie apart. */
function tracksOfSame(timeline: DezuDezuruTimeline, clip: JsonObject): string[] {
  const beginOf = ({ startTime, cropStart, speed }: JsonObject) =>
    finite(startTime) - finite(cropStart) / finite(speed, 1);
  const isSame = (each: JsonObject) =>
    clip.mediaId !== undefined &&
    each.mediaId === clip.mediaId &&
    finite(each.speed, 1) === finite(clip.speed, 1) &&
    Math.abs(beginOf(each) - beginOf(clip)) <= IN_STEP &&
    finite(each.startTime) < endOf(clip) &&
    endOf(each) > finite(clip.startTime);
  return allClips(timeline).flatMap((each) => (isSame(each.clip) ? each.key : []));
}

/** Somebody else may answer in a pause, or a title stand there: that isn't cut away. */
function quietParts([from, to]: Stretch, beside: readonly FoundClip[]): Stretch[] {
  const busy = beside.filter(({ key, clip }) => {
    const [start, end] = [finite(clip.startTime), endOf(clip)];
    const isWithin = start >= from - TOUCH && end <= to + TOUCH;
    const isThrough = start <= from && end >= to;
    return isWithin || (key.startsWith('a') && start < to && end > from && !isThrough);
  });
  return busy.reduce<Stretch[]>(
    (parts, { clip }) =>
      parts
        .flatMap(([one, other]): Stretch[] => [
          [one, Math.min(other, finite(clip.startTime))],
          [Math.max(one, endOf(clip)), other],
        ])
        .filter(([one, other]) => other - one > SHORTEST),
    [[from, to]],
  );
}

/** It begins and ends beside the same words as before. Music plays on, and ends sooner. */
function movedUp(clip: JsonObject, gone: readonly Stretch[]): JsonObject {
  const after = (time: number) =>
    time - gone.reduce((sum, [from, to]) => sum + Math.max(0, Math.min(time, to) - from), 0);
  const [start, end] = [finite(clip.startTime), endOf(clip)];
  const startTime = after(start);
  const duration = after(end) - startTime;
  const isWhole = duration < SHORTEST || end - start - duration < TOUCH;
  return { ...(isWhole ? clip : pieceOf(clip, start, start + duration)), startTime };
}
