// The track that a film is told on. Where a clip of it gets shorter or longer, what comes later moves along, on every track that
// isn't locked: a hole would be black in the film, and no export joins a track with transitions over one.
import { isObject, type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import {
  type DezuDezuruTimeline,
  endOfClips,
  TOUCH,
} from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  allClips,
  endOf,
  type FoundClip,
  isLocked,
  pieceOf,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';

export const touches = (one: number, other: number): boolean => Math.abs(one - other) <= TOUCH;

/** The lowest one that is seen and has clips. */
export function filmTrack({ tracks, trackStates }: DezuDezuruTimeline): string | undefined {
  const isSeen = (key: string) => objectOf(objectOf(trackStates)[key]).hidden !== true;
  const [lowest] = Object.keys(tracks)
    .filter((key) => /^v\d+$/.test(key) && isSeen(key) && tracks[key]!.length > 0)
    .sort((one, other) => Number(one.slice(1)) - Number(other.slice(1)));
  return lowest;
}

/** `clip` is what it was, `now` what it has become. Nothing is taken away. */
export function moveAlong(
  timeline: DezuDezuruTimeline,
  { key, clip }: Pick<FoundClip, 'key' | 'clip'>,
  now: JsonObject,
): void {
  if (key !== filmTrack(timeline)) return;
  const [start, end] = [finite(clip.startTime), endOf(clip)];
  const others = timeline.tracks[key]!.filter(({ id }) => id !== clip.id);
  const isJoined = touches(start, 0) || others.some((each) => touches(endOf(each), start));
  const isFollowed = others.some((each) => touches(finite(each.startTime), end));
  const back = isJoined ? finite(now.startTime) - start : 0;
  const later = isFollowed ? endOf(now) - back - end : 0;
  const shown = Math.max(start, finite(now.startTime));
  const shiftOf = (each: JsonObject): number => {
    if (each.id === clip.id) return -back;
    const from = finite(each.startTime) + TOUCH;
    if (from >= end) return later;
    return from >= shown ? -back : 0;
  };
  for (const track of Object.keys(timeline.tracks).filter((each) => !isLocked(timeline, each))) {
    timeline.tracks[track] = timeline.tracks[track]!.map((each) => {
      const shift = shiftOf(each);
      return shift === 0 ? each : { ...each, startTime: Math.max(0, finite(each.startTime) + shift) };
    });
  }
}

export const endOfPictures = ({ tracks }: DezuDezuruTimeline): number =>
  endOfClips(Object.entries(tracks).flatMap(([key, clips]) => (key.startsWith('v') ? clips : [])));

/** Music that was cut off where the film ended still ends there: behind the last picture there would be nothing but black. */
export function endWithFilm(before: DezuDezuruTimeline, timeline: DezuDezuruTimeline): void {
  const [old, now] = [endOfPictures(before), endOfPictures(timeline)];
  if (touches(old, now) || now === 0) return;
  const cutOff = new Set(
    allClips(before).flatMap(({ key, clip }) => {
      const left = wholeOf(before, clip) - finite(clip.cropEnd);
      return key.startsWith('a') && touches(endOf(clip), old) && left > TOUCH ? [clip.id] : [];
    }),
  );
  for (const { key, index, clip } of allClips(timeline)) {
    if (!cutOff.has(clip.id) || isLocked(timeline, key)) continue;
    const start = finite(clip.startTime);
    const most = (wholeOf(timeline, clip) - finite(clip.cropStart)) / finite(clip.speed, 1);
    const end = Math.min(now, start + most);
    if (end > start) timeline.tracks[key]![index] = pieceOf(clip, start, end);
  }
}

const wholeOf = ({ mediaLibrary }: DezuDezuruTimeline, { mediaId }: JsonObject): number =>
  finite(mediaLibrary.find(({ id }) => id === mediaId)?.duration);

/** A transition between clips that an edit has parted would show nothing, and stop an export. */
export function dropPartedTransitions(before: DezuDezuruTimeline, timeline: DezuDezuruTimeline): void {
  const placesIn = (state: DezuDezuruTimeline) =>
    new Map(allClips(state).map(({ key, clip }) => [clip.id, { key, clip }]));
  const [old, now] = [placesIn(before), placesIn(timeline)];
  const isJoined = (places: typeof old, { clipAId, clipBId }: JsonObject) => {
    const [from, to] = [places.get(clipAId), places.get(clipBId)];
    return from && to && from.key === to.key && touches(endOf(from.clip), finite(to.clip.startTime));
  };
  timeline.transitions = listOf(timeline.transitions)
    .filter(isObject)
    .filter((each) => isJoined(now, each) || !isJoined(old, each));
}
