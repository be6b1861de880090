// Where clips go: none lies on another of its track. What is in the way moves on, and no further than it has to. What is heard and
// written over a picture goes along with it.
import { TOUCH } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import {
  byTime,
  clipIn,
  clipsOf,
  endOf,
  type Film,
  type FilmClip,
  type FilmTrack,
  withClips,
} from './film.ts';
import { joined } from './transitions.ts';

/** Dropped on another clip they go to the cut that is nearer, before it or behind it. */
export function placed(others: readonly FilmClip[], given: readonly FilmClip[]): FilmClip[] {
  const first = Math.min(...given.map(({ startTime }) => startTime));
  const under = others.find((clip) => clip.startTime + TOUCH < first && first < endOf(clip) - TOUCH);
  const isNearStart = under && first - under.startTime < endOf(under) - first;
  const by = under ? (isNearStart ? under.startTime : endOf(under)) - first : 0;
  const own = given.map((clip) => movedTo(clip, clip.startTime + by));
  return pushed(others, own);
}

/** The clips that stand fast, or were moved by them, push what comes later. */
export function pushed(others: readonly FilmClip[], own: readonly FilmClip[]): FilmClip[] {
  const isOwn = new Set<FilmClip>(own);
  const order = [...own, ...others].sort((one, other) => byTime(one, other));
  let [last, lastPushing] = [0, 0];
  return order.map((clip) => {
    const least = isOwn.has(clip) ? last : lastPushing;
    const start = clip.startTime < least - TOUCH ? least : clip.startTime;
    const next = movedTo(clip, start);
    last = Math.max(last, endOf(next));
    if (isOwn.has(clip) || next !== clip) lastPushing = Math.max(lastPushing, endOf(next));
    return next;
  });
}

/** The lowest track that has some: what the others stand over. */
const picturesOf = (film: Film): FilmTrack | undefined =>
  film.findLast(({ type, clips }) => type === 'video' && clips.length > 0);

/** To be called with every edit that may move pictures: lines and titles stay over theirs. */
export function settled(before: Film, after: Film): Film {
  const pictures = picturesOf(before);
  const starts = new Map(clipsOf(after).map(({ id, startTime }) => [id, startTime]));
  const by = (clip: FilmClip) => (starts.get(clip.id) ?? clip.startTime) - clip.startTime;
  const moved = pictures?.clips.filter(by) ?? [];
  if (moved.length === 0) return joined(after);
  const shifts = new Map<string, number>();
  for (const track of before) {
    if (track === pictures) continue;
    let at = 0;
    for (const clip of track.clips) {
      while (moved[at] && endOf(moved[at]!) <= clip.startTime + TOUCH) at += 1;
      const under = moved[at];
      // Music that only begins over a picture isn't its own; a line that goes on over the next one is.
      const isMostlyOver = (each: FilmClip) =>
        clip.duration <= each.duration || clip.startTime + clip.duration / 2 < endOf(each);
      const isBegun = under && clip.startTime >= under.startTime - TOUCH;
      const isOwn = isBegun && isMostlyOver(under) && by(clip) === 0;
      if (isOwn) shifts.set(clip.id, by(under));
    }
  }
  const next = withClips(after, (track) => {
    const along = track.clips.filter(({ id }) => shifts.has(id));
    if (along.length === 0 || !isOpen(track)) return track.clips;
    const others = track.clips.filter(({ id }) => !shifts.has(id));
    return pushed(
      others,
      along.map((clip) => movedTo(clip, clip.startTime + shifts.get(clip.id)!)),
    );
  });
  return joined(next);
}

export const movedTo = (clip: FilmClip, startTime: number): FilmClip =>
  clip.startTime === startTime ? clip : { ...clip, startTime };

const isOpen = ({ locked }: FilmTrack) => locked !== true;

/** `tracks` counts steps among the tracks of the same kind; where one of the clips finds none, all stay on theirs. */
export function moveClips(film: Film, ids: ReadonlySet<string>, by: number, tracks = 0): Film {
  const moving = film.filter(isOpen).flatMap(({ clips }) => clips.filter(({ id }) => ids.has(id)));
  if (moving.length === 0) return film;
  const shift = Math.max(by, -Math.min(...moving.map(({ startTime }) => startTime)));
  const targets = new Map(moving.map((clip) => [clip, neighbour(film, clip, tracks)]));
  const canChange = [...targets.values()].every((target) => target && isOpen(target));
  const targetOf = (clip: FilmClip) => (canChange ? targets.get(clip)!.id : clip.trackId);
  const next = withClips(film, (track) => {
    const coming = moving
      .filter((clip) => targetOf(clip) === track.id)
      .map((clip) => ({ ...clip, trackId: track.id, startTime: clip.startTime + shift }));
    const others = track.clips.filter((clip) => !moving.includes(clip));
    if (coming.length === 0) return others;
    const next = placed(others, coming);
    return (track === picturesOf(film) && swapped(track.clips, next, coming)) || next;
  });
  return settled(film, next);
}

/** Carried to a cut behind later pictures, clips change places with these: no hole stays where they were. */
function swapped(
  before: readonly FilmClip[],
  after: readonly FilmClip[],
  carried: readonly FilmClip[],
): FilmClip[] | undefined {
  const ids = new Set(carried.map(({ id }) => id));
  const [own, others] = [before.filter(({ id }) => ids.has(id)), before.filter(({ id }) => !ids.has(id))];
  if (own.length !== carried.length) return undefined;
  const [from, to] = [own[0]!.startTime, endOf(own.at(-1)!)];
  const cut = after.find(({ id }) => ids.has(id))!.startTime;
  const passed = others.filter((clip) => clip.startTime >= to - TOUCH && endOf(clip) <= cut + TOUCH);
  const isRow = own.every((clip, index) => index === 0 || clip.startTime - endOf(own[index - 1]!) <= TOUCH);
  const isJoined =
    passed.length > 0 && passed[0]!.startTime - to <= TOUCH && cut - endOf(passed.at(-1)!) <= TOUCH;
  if (!isRow || !isJoined) return undefined;
  const by = cut - to;
  return before.map((clip) => {
    if (ids.has(clip.id)) return movedTo(clip, clip.startTime + by);
    return passed.includes(clip) ? movedTo(clip, clip.startTime - (to - from)) : clip;
  });
}

function neighbour(film: Film, { trackId }: FilmClip, steps: number): FilmTrack | undefined {
  const type = film.find(({ id }) => id === trackId)?.type;
  const same = film.filter((track) => track.type === type);
  return same[same.findIndex(({ id }) => id === trackId) + steps];
}

export function insertClips(film: Film, clips: readonly FilmClip[]): Film {
  const next = withClips(film, (track) => {
    const coming = clips.filter(({ trackId }) => trackId === track.id);
    return coming.length > 0 && isOpen(track) ? placed(track.clips, coming) : track.clips;
  });
  return settled(film, next);
}

export function removeClips(film: Film, ids: ReadonlySet<string>): Film {
  return joined(
    withClips(film, (track) => (isOpen(track) ? track.clips.filter(({ id }) => !ids.has(id)) : track.clips)),
  );
}

/** On the tracks of these clips, or on all that show pictures. */
export function closeGaps(film: Film, ids: ReadonlySet<string>): Film {
  const chosen = film.filter(({ clips }) => clips.some(({ id }) => ids.has(id)));
  const meant = chosen.length > 0 ? chosen : film.filter(({ type }) => type === 'video');
  const next = withClips(film, (track) => {
    if (!meant.includes(track) || !isOpen(track)) return track.clips;
    let end = 0;
    return track.clips.map((clip) => {
      const next = clip.startTime > end ? movedTo(clip, end) : clip;
      end = Math.max(end, endOf(next));
      return next;
    });
  });
  return settled(film, next);
}

/** What follows a clip on its track comes up to its end. */
export const pullUp = (film: Film, id: string): Film => settled(film, pulledUp(film, id));

/** Not settled yet: a transition would be gone before its clips touch again. */
export function pulledUp(film: Film, id: string): Film {
  const clip = clipIn(film, id);
  if (!clip) return film;
  return withClips(film, (track) => {
    const later = track.clips.filter((each) => track.id === clip.trackId && each.startTime > clip.startTime);
    const gap = later.length > 0 ? later[0]!.startTime - endOf(clip) : 0;
    return gap <= TOUCH
      ? track.clips
      : track.clips.map((each) => (later.includes(each) ? movedTo(each, each.startTime - gap) : each));
  });
}

/** How far the clips next to it leave room. */
export function roomOf({ clips }: FilmTrack, clip: FilmClip): { from: number; to: number } {
  const others = clips.filter(({ id }) => id !== clip.id);
  const before = others.filter((other) => endOf(other) <= clip.startTime + TOUCH).map(endOf);
  const behind = others.filter(({ startTime }) => startTime >= endOf(clip) - TOUCH);
  return {
    from: Math.max(0, ...before),
    to: Math.min(Number.POSITIVE_INFINITY, ...behind.map(({ startTime }) => startTime)),
  };
}

export const onFrame = (seconds: number, frameRate: number): number =>
  within(Math.round(seconds * frameRate), 0, Number.MAX_SAFE_INTEGER) / frameRate;
