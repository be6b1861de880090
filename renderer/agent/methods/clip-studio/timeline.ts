// The timeline of a clip editor's card while an agent edits it: a copy of its own, in which clips and tracks are found by what
// they are called.
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import {
  type DezuDezuruTimeline,
  endOfClips,
} from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';

/** The same one gives the same names again: a dry run and the real one agree. */
export interface EditIdentity {
  readonly appliedAt: number;
  readonly seed: string;
  /**
   * Shared by all that is made in one edit and raised by newId, so the names depend on the order
   * in which things are made.
   */
  counter: number;
}

/**
 * The index is the place in the clip's own track and holds until that track is changed.
 */
export interface FoundClip {
  readonly key: string;
  readonly index: number;
  readonly clip: JsonObject;
}

const SHORTEST_REFERENCE = 4;
/** Pictures of any other kind lie beside the films. */
const KIND_LETTERS: Readonly<Record<string, string>> = { audio: 'a', text: 't' };
const KIND_NAMES: Readonly<Record<string, string>> = { v: 'Video', a: 'Audio', t: 'Captions' };
const COLOURS: Readonly<Record<string, string>> = { a: '#facc15', t: '#f97316' };
/** What only says how the editor stands. */
const VIEW = ['currentTime', 'isPlaying', 'selectedClipIds', 'selectedTrackIds'];

/**
 * With the seed `ab` and the counter at 3, the prefix `marker` gives `marker_ab_3`, and the next
 * id ends in 4 whatever its prefix.
 */
export const newId = (prefix: string, identity: EditIdentity): string => {
  const id = `${prefix}_${identity.seed}_${identity.counter}`;
  identity.counter += 1;
  return id;
};

export const endOf = ({ startTime, duration }: JsonObject): number => finite(startTime) + finite(duration);

/**
 * Cloned before anything is deleted, so neither this nor later edits reach the state it was given.
 * Lists that are missing become empty and entries that aren't objects are dropped, so the other
 * functions can go through them unchecked.
 */
export function workingCopy(state: JsonObject): DezuDezuruTimeline {
  const draft = structuredClone(state);
  for (const name of VIEW) delete draft[name];
  const tracks = Object.entries(objectOf(draft.tracks)).map(([key, clips]) => [
    key,
    listOf(clips).filter(isObject),
  ]);
  return {
    ...draft,
    tracks: Object.fromEntries(tracks),
    mediaLibrary: listOf(draft.mediaLibrary).filter(isObject),
    transitions: listOf(draft.transitions).filter(isObject),
    markers: listOf(draft.markers).filter(isObject),
    trackStates: objectOf(draft.trackStates),
    trackNames: objectOf(draft.trackNames),
  };
}

export const allClips = ({ tracks }: Pick<DezuDezuruTimeline, 'tracks'>): FoundClip[] =>
  Object.entries(tracks).flatMap(([key, clips]) => clips.map((clip, index) => ({ key, index, clip })));

/** By its whole id, or by a beginning that no other one has. */
export function clipNamed(
  state: Pick<DezuDezuruTimeline, 'tracks'>,
  reference: unknown,
): FoundClip | undefined {
  if (!isText(reference) || reference === '') return undefined;
  const clips = allClips(state);
  const exact = clips.find(({ clip }) => clip.id === reference);
  // A whole id wins even if others begin with it: `clip_1` is found beside `clip_12`. Below four
  // characters a beginning doesn't count.
  if (exact || reference.length < SHORTEST_REFERENCE) return exact;
  const [only, ...others] = clips.filter(({ clip }) => String(clip.id).startsWith(reference));
  // Several matches give undefined just as none does, so a caller can't tell the two apart.
  return others.length === 0 ? only : undefined;
}

/**
 * Captions count too. An empty timeline lasts 0.
 */
export const durationOf = ({ tracks }: Pick<DezuDezuruTimeline, 'tracks'>): number =>
  Math.max(0, endOfClips(Object.values(tracks).flat()));

export const isLocked = ({ trackStates }: DezuDezuruTimeline, key: string): boolean =>
  objectOf(objectOf(trackStates)[key]).locked === true;

/**
 * Hands back the list held by the state, so pushing to it changes the timeline. An existing track
 * or name is left alone.
 */
export function ensureTrack(state: DezuDezuruTimeline, key: string): JsonObject[] {
  state.tracks[key] ??= [];
  const names = objectOf(state.trackNames);
  // `a2` is called `Audio 2`. A key without a number counts as the first.
  names[key] ??= `${KIND_NAMES[key[0]!] ?? 'Video'} ${Number(key.slice(1)) || 1}`;
  return state.tracks[key];
}

export function freeTrack({ tracks }: DezuDezuruTimeline, kind: unknown): string {
  // Kinds other than audio and text, a missing one included, get the letter of films.
  const letter = KIND_LETTERS[String(kind)] ?? 'v';
  let number = 1;
  // Takes the lowest number that is free, so gaps are filled: beside v1 and v3 it gives v2. The
  // track itself isn't made.
  while (Object.hasOwn(tracks, `${letter}${number}`)) number += 1;
  return `${letter}${number}`;
}

export interface ClipSource {
  readonly title: string;
  readonly start: number;
  readonly duration: number;
  readonly subtitle?: string;
  readonly path?: string;
  readonly type?: string;
  readonly mediaId?: string;
  readonly cropStart?: number;
}

export function addClip(
  state: DezuDezuruTimeline,
  key: string,
  source: ClipSource,
  identity: EditIdentity,
): JsonObject {
  // Comes first, since the clip's index is counted from this list and the clip is pushed to it. It
  // goes to the end, whatever its start.
  const clips = ensureTrack(state, key);
  const { title, start, duration, subtitle, path, type, mediaId, cropStart = 0 } = source;
  const isSound = type === 'audio';
  // cropEnd can be cropStart plus the duration because the speed starts at 1. A path becomes
  // audioUrl for sounds and videoUrl for the rest, but a caption track takes no videoUrl.
  const clip: JsonObject = {
    id: newId(key, identity),
    clipIndex: clips.length + 1,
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
  clips.push(clip);
  return clip;
}

/** The part of a clip from one time on the timeline to another. */
export function pieceOf(clip: JsonObject, from: number, to: number): JsonObject {
  const speed = finite(clip.speed, 1);
  // Time on the timeline counts `speed` times in the medium. Of a clip at 10 with cropStart 4 and
  // speed 2, the part from 12 to 15 gets cropStart 4 + 2 × 2 = 8 and cropEnd 8 + 3 × 2 = 14. A
  // start before that of the clip can make cropStart negative. The id stays the same, so a second
  // part needs a new one.
  const cropStart = finite(clip.cropStart) + (from - finite(clip.startTime)) * speed;
  return {
    ...clip,
    startTime: from,
    duration: to - from,
    cropStart,
    cropEnd: cropStart + (to - from) * speed,
  };
}

/** What follows a clip in a transition follows its last part. */
export function endsIn(state: DezuDezuruTimeline, clip: JsonObject, last: JsonObject): void {
  // Transitions that lead into the clip keep its id, which its first part still has.
  state.transitions = listOf(state.transitions)
    .filter(isObject)
    .map((each) => (each.clipAId === clip.id ? { ...each, clipAId: last.id } : each));
}

/** With `ripple` what comes later follows. Locked tracks stay as they are. */
export function removeRange(
  state: DezuDezuruTimeline,
  keys: readonly string[],
  [from, to]: readonly [from: number, to: number],
  identity: EditIdentity,
  ripple = true,
): void {
  const shift = ripple ? to - from : 0;
  for (const key of keys.filter((each) => !isLocked(state, each))) {
    // A key that has no track gets an empty one. Each clip is replaced by none, one or two.
    state.tracks[key] = (state.tracks[key] ?? []).flatMap((clip) => {
      const [start, end] = [finite(clip.startTime), endOf(clip)];
      // Clips that merely touch the range are outside of it: one that ends at `from` stays, one
      // that starts at `to` is moved as a whole.
      if (end <= from) return [clip];
      if (start >= to) return [{ ...clip, startTime: start - shift }];
      const head = start < from ? [pieceOf(clip, start, from)] : [];
      const rest = end > to ? pieceOf(clip, to, end) : undefined;
      // Moved after it was cut, since pieceOf works out the crop from the place on the timeline.
      // Taking 4–6 out of a clip at 2–10 leaves 2–4 and, with ripple, the old 6–10 at 4–8.
      const tail = rest && { ...rest, id: newId(String(clip.id), identity), startTime: ripple ? from : to };
      if (tail) endsIn(state, clip, tail);
      // A clip that lies wholly within the range leaves nothing behind. Its transitions aren't
      // removed here.
      return tail ? [...head, tail] : head;
    });
  }
}
