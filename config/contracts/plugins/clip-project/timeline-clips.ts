// The timeline of a clip editor's card while an agent edits it: clips and tracks are found by what they are called, and clips are
// replaced, never changed, so that the timeline before the edit stays as it was.
import { isObject, isText, type JsonObject, listOf, objectOf } from '../../json-values.ts';
import { finiteTimelineNumber as finite } from '../../media/clip-caption-presentation.ts';
import { type DezuDezuruTimeline, endOfClips, type TimelineClip } from './clip-timeline.ts';

/** The same one gives the same names again: a dry run and the real one agree. */
export interface EditIdentity {
  readonly appliedAt: number;
  readonly seed: string;
  counter: number;
}

export interface FoundClip {
  readonly key: string;
  readonly index: number;
  readonly clip: JsonObject;
}

const SHORTEST_REFERENCE = 4;
const KIND_LETTERS: Readonly<Record<string, string>> = { video: 'v', audio: 'a', text: 't', image: 'i' };
const KIND_NAMES: Readonly<Record<string, string>> = {
  v: 'Video',
  a: 'Audio',
  t: 'Captions',
  i: 'Image',
  g: 'Graphic',
};
const COLOURS: Readonly<Record<string, string>> = { a: '#facc15', t: '#f97316' };
/** What only says how the editor stands. */
const VIEW = ['currentTime', 'isPlaying', 'selectedClipIds', 'selectedTrackIds'];

export const randomMark = (length: number): string =>
  Math.random()
    .toString(36)
    .slice(2, 2 + length)
    .padEnd(length, '0');

/** A part of a part of a clip would have a name that no operation takes any more. */
const LONGEST_PREFIX = 80;

export function newId(given: string, identity: EditIdentity | undefined): string {
  const prefix = given.slice(0, LONGEST_PREFIX);
  if (!identity) return `${prefix}_${Date.now()}_${randomMark(5)}`;
  const id = `${prefix}_${identity.seed}_${identity.counter}`;
  identity.counter += 1;
  return id;
}

export const endOf = ({ startTime, duration }: JsonObject): number => finite(startTime) + finite(duration);

/** With lists of its own: their records still belong to the given one. */
export function workingCopy(given: JsonObject): DezuDezuruTimeline {
  const kept = Object.entries(given).filter(([name]) => !VIEW.includes(name));
  const tracks = Object.entries(objectOf(given.tracks)).map(([key, clips]) => [
    key,
    listOf(clips).filter(isObject),
  ]);
  return {
    ...Object.fromEntries(kept),
    tracks: Object.fromEntries(tracks),
    mediaLibrary: listOf(given.mediaLibrary).filter(isObject),
    transitions: listOf(given.transitions).filter(isObject),
    markers: listOf(given.markers).filter(isObject),
    trackStates: { ...objectOf(given.trackStates) },
    trackNames: { ...objectOf(given.trackNames) },
    operationHistory: listOf(given.operationHistory).filter(isObject),
  };
}

type Tracks = Pick<DezuDezuruTimeline, 'tracks'>;

export const allClips = ({ tracks }: Tracks): FoundClip[] =>
  Object.entries(tracks).flatMap(([key, clips]) => clips.map((clip, index) => ({ key, index, clip })));

/** The one that is called so, or the only one whose name begins so. */
export function namedBy<Named>(
  things: readonly Named[],
  nameOf: (thing: Named) => unknown,
  reference: unknown,
): Named | undefined {
  if (!isText(reference) || reference === '') return undefined;
  const exact = things.find((thing) => nameOf(thing) === reference);
  if (exact || reference.length < SHORTEST_REFERENCE) return exact;
  const [only, ...others] = things.filter((thing) => String(nameOf(thing)).startsWith(reference));
  return others.length === 0 ? only : undefined;
}

export const clipNamed = (timeline: Tracks, reference: unknown): FoundClip | undefined =>
  namedBy(allClips(timeline), ({ clip }) => clip.id, reference);

export const trackNamed = ({ tracks }: Tracks, reference: unknown): string | undefined =>
  namedBy(Object.keys(tracks), (key) => key, reference);

export const durationOf = ({ tracks }: Tracks): number =>
  Math.max(0, endOfClips(Object.values(tracks).flat()));

export const isLocked = ({ trackStates }: DezuDezuruTimeline, key: string): boolean =>
  objectOf(objectOf(trackStates)[key]).locked === true;

/** With its usual name, unless it has one. */
export function ensureTrack(timeline: DezuDezuruTimeline, key: string): JsonObject[] {
  timeline.tracks[key] ??= [];
  const names = objectOf(timeline.trackNames);
  names[key] ??= `${KIND_NAMES[key[0]!] ?? 'Video'} ${Number(key.slice(1)) || 1}`;
  return timeline.tracks[key];
}

export function freeTrack({ tracks }: Tracks, kind: unknown): string {
  const letter = KIND_LETTERS[String(kind)] ?? 'g';
  let number = 1;
  while (Object.hasOwn(tracks, `${letter}${number}`)) number += 1;
  return `${letter}${number}`;
}

export interface ClipSource {
  readonly id?: string;
  readonly title: string;
  readonly start: number;
  readonly duration: number;
  readonly subtitle?: string;
  readonly path?: string;
  readonly type?: string;
  readonly mediaId?: string;
  readonly cropStart?: number;
}

export function newClip(
  { tracks }: Tracks,
  key: string,
  source: ClipSource,
  identity?: EditIdentity,
): TimelineClip {
  const { id, title, start, duration, subtitle, path, type, mediaId, cropStart = 0 } = source;
  const isSound = type === 'audio';
  return {
    id: id ?? newId(key, identity),
    clipIndex: (tracks[key]?.length ?? 0) + 1,
    title,
    startTime: start,
    duration,
    track: key.toUpperCase(),
    speed: 1,
    cropStart,
    cropEnd: cropStart + duration,
    transition: 'cut',
    color: COLOURS[key[0]!] ?? '#3b82f6',
    ...(subtitle !== undefined && { subtitle }),
    ...(path && (isSound ? { audioUrl: path } : key[0] !== 't' && { videoUrl: path })),
    ...(mediaId && { mediaId }),
  };
}

/** The part of a clip from one time on the timeline to another. */
export function pieceOf(clip: JsonObject, from: number, to: number): JsonObject {
  const speed = finite(clip.speed, 1);
  const cropStart = finite(clip.cropStart) + (from - finite(clip.startTime)) * speed;
  return {
    ...clip,
    startTime: from,
    duration: to - from,
    cropStart,
    cropEnd: cropStart + (to - from) * speed,
  };
}

/** The end of a clip, as a clip of its own. */
function lastPart(
  clip: JsonObject,
  duration: number,
  startTime: number,
  identity?: EditIdentity,
): JsonObject {
  const speed = finite(clip.speed, 1);
  const cropEnd = finite(clip.cropEnd, finite(clip.cropStart) + finite(clip.duration) * speed);
  const cropStart = cropEnd - duration * speed;
  return { ...clip, id: newId(String(clip.id), identity), startTime, duration, cropStart, cropEnd };
}

/** What follows a clip in a transition follows its last part. */
export function endsIn(timeline: DezuDezuruTimeline, clip: JsonObject, last: JsonObject): void {
  timeline.transitions = listOf(timeline.transitions)
    .filter(isObject)
    .map((each) => (each.clipAId === clip.id ? { ...each, clipAId: last.id } : each));
}

/** Those that name a clip which is gone would stop an export. */
export function dropLooseTransitions(timeline: DezuDezuruTimeline): void {
  const left = new Set(Object.values(timeline.tracks).flatMap((clips) => clips.map(({ id }) => id)));
  timeline.transitions = listOf(timeline.transitions)
    .filter(isObject)
    .filter(({ clipAId, clipBId }) => left.has(clipAId) && left.has(clipBId));
}

/** With `ripple` what comes later follows. Locked tracks stay as they are. */
export function removeTimelineRange(
  timeline: DezuDezuruTimeline,
  keys: readonly string[],
  [from, to]: readonly [from: number, to: number],
  identity?: EditIdentity,
  ripple = true,
): void {
  const shift = ripple ? to - from : 0;
  for (const key of keys.filter((each) => !isLocked(timeline, each))) {
    timeline.tracks[key] = (timeline.tracks[key] ?? []).flatMap((clip) => {
      const [start, end] = [finite(clip.startTime), endOf(clip)];
      if (end <= from) return [clip];
      if (start >= to) return [{ ...clip, startTime: start - shift }];
      const head = start < from ? [pieceOf(clip, start, from)] : [];
      const tail = end > to ? lastPart(clip, end - to, ripple ? from : to, identity) : undefined;
      if (tail) endsIn(timeline, clip, tail);
      return tail ? [...head, tail] : head;
    });
  }
}
