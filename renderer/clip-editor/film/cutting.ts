// What becomes of the part of its source that a clip shows when it is trimmed, split or played at another speed.
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { withoutFade } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { TOUCH } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { newId } from '../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import {
  changedClip,
  clipIn,
  endOf,
  type Film,
  type FilmClip,
  type FilmTrack,
  touches,
  trackOf,
  withClips,
} from './film.ts';
import { pulledUp, pushed, roomOf, settled } from './placing.ts';
import { joined } from './transitions.ts';

export type Edge = 'start' | 'end';

export const SPEED = { least: 0.1, most: 20 };

export const speedOf = ({ speed }: FilmClip): number => within(finite(speed, 1), SPEED.least, SPEED.most);
/** Captions have no source, and pictures one without an end. */
const hasSource = (clip: FilmClip) => 'mediaId' in clip;

/** The part of a clip from one time on the timeline to another. Played backwards it begins at the end of its source. */
export function partOf(clip: FilmClip, from: number, to: number): FilmClip {
  const part = { ...clip, startTime: from, duration: to - from };
  if (!hasSource(clip)) return part;
  const speed = speedOf(clip);
  const [before, behind] = [(from - clip.startTime) * speed, (endOf(clip) - to) * speed];
  const inPoint = finite(clip.inPoint) + (clip.reversed === true ? behind : before);
  return { ...part, inPoint, outPoint: inPoint + (to - from) * speed };
}

/** Up to its neighbours, and as far as its source goes. `sourceLength` is without end for pictures. */
export function trimClip(
  film: Film,
  id: string,
  edge: Edge,
  to: number,
  { sourceLength, frame }: { sourceLength: number; frame: number },
): Film {
  const clip = clipIn(film, id);
  if (!clip || trackOf(film, clip).locked === true) return film;
  const room = roomOf(trackOf(film, clip), clip);
  const speed = speedOf(clip);
  const inPoint = finite(clip.inPoint);
  const length = Math.max(sourceLength, inPoint + clip.duration * speed);
  const [first, last] = [inPoint / speed, (length - inPoint) / speed - clip.duration];
  const [before, behind] = clip.reversed === true ? [last, first] : [first, last];
  const isBounded = hasSource(clip) && Number.isFinite(sourceLength);
  const next =
    edge === 'start'
      ? partOf(
          clip,
          within(to, Math.max(room.from, isBounded ? clip.startTime - before : 0), endOf(clip) - frame),
          endOf(clip),
        )
      : partOf(
          clip,
          clip.startTime,
          within(to, clip.startTime + frame, Math.min(room.to, isBounded ? endOf(clip) + behind : room.to)),
        );
  // A picture has no beginning that one could run out of.
  const whole =
    isBounded || !hasSource(clip) ? next : { ...next, inPoint: 0, outPoint: next.duration * speed };
  return joined(changedClip(film, id, () => whole));
}

/** What touches it goes on doing so. */
export function setLength(
  film: Film,
  id: string,
  seconds: number,
  options: { sourceLength: number; frame: number },
): Film {
  const clip = clipIn(film, id);
  if (!clip || trackOf(film, clip).locked === true) return film;
  const { clips } = trackOf(film, clip);
  const others = clips.filter((each) => each !== clip);
  const alone = withClips(film, (track) => (track.id === clip.trackId ? [clip] : track.clips));
  const changed = clipIn(trimClip(alone, id, 'end', clip.startTime + seconds, options), id)!;
  const next = withClips(film, (track) =>
    track.id === clip.trackId ? pushed(others, [changed]) : track.clips,
  );
  return followed(film, next, id);
}

const isUnder = (clip: FilmClip, time: number) => clip.startTime + TOUCH < time && time < endOf(clip) - TOUCH;

/** The chosen clips under that time, or all. */
export function clipsUnder(film: Film, time: number, chosen: ReadonlySet<string>): FilmClip[] {
  const all = film
    .filter(({ locked }) => locked !== true)
    .flatMap(({ clips }) => clips.filter((clip) => isUnder(clip, time)));
  const own = all.filter(({ id }) => chosen.has(id));
  return own.length > 0 ? own : all;
}

export function splitClips(film: Film, time: number, chosen: ReadonlySet<string>): Film {
  const cut = new Set(clipsUnder(film, time, chosen));
  if (cut.size === 0) return film;
  const lastParts = new Map<string, string>();
  const next = withClips(film, ({ clips }) =>
    clips.flatMap((clip) => {
      if (!cut.has(clip)) return [clip];
      const last = { ...partOf(clip, time, endOf(clip)), id: newId(clip.id, undefined) };
      lastParts.set(clip.id, last.id);
      return [withoutFade(partOf(clip, clip.startTime, time), 'fade-out'), withoutFade(last, 'fade-in')];
    }),
  );
  // What a clip went over into follows its last part.
  const follow = (track: FilmTrack): FilmTrack => ({
    ...track,
    transitions: track.transitions.map((each) => {
      const last = lastParts.get(each.clipAId);
      return last ? { ...each, clipAId: last } : each;
    }),
  });
  return joined(next.map((track) => (track.transitions.length > 0 ? follow(track) : track)));
}

/** The same part of the source, in another time; what touches it goes on doing so. */
export function setSpeed(film: Film, id: string, speed: number, frame: number): Film {
  const next = withClips(film, (track) => {
    const clip = track.clips.find((each) => each.id === id);
    if (!clip) return track.clips;
    const inPoint = finite(clip.inPoint);
    // Not what its length in frames comes to: tried at several speeds, the part would grow beyond its source.
    const outPoint = finite(clip.outPoint, inPoint + clip.duration * speedOf(clip));
    const duration = Math.max(frame, Math.round((outPoint - inPoint) / speed / frame) * frame);
    const changed = { ...clip, speed, duration, outPoint };
    return pushed(
      track.clips.filter((each) => each !== clip),
      [changed],
    );
  });
  return followed(film, next, id);
}

/** Another file in the place of its own, with all that is set; shorter only where that one is over before. */
export function withSource(film: Film, id: string, mediaId: string, sourceLength: number): Film {
  const clip = clipIn(film, id);
  if (!clip || trackOf(film, clip).locked === true) return film;
  const speed = speedOf(clip);
  const duration = Math.min(clip.duration, sourceLength / speed);
  const source = { mediaId, duration, inPoint: 0, outPoint: duration * speed };
  return followed(
    film,
    changedClip(film, id, (before) => ({ ...before, ...source })),
    id,
  );
}

/** Whatever came right after a clip comes up to its new end. */
function followed(film: Film, next: Film, id: string): Film {
  const clip = clipIn(film, id);
  const isFollowed = clip && trackOf(film, clip).clips.some((each) => touches(clip, each));
  return settled(film, isFollowed ? pulledUp(next, id) : next);
}
