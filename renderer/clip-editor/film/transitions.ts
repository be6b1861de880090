// How one clip becomes the next. A transition lies before the cut, and the clip that comes in stands still meanwhile.
import { newId } from '../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import { endOf, type Film, type FilmClip, type FilmTrack, type FilmTransition, touches } from './film.ts';

const SHORTEST = 0.04;
const USUAL = 0.5;

export interface Cut {
  readonly track: FilmTrack;
  readonly from: FilmClip;
  readonly to: FilmClip;
}

export const cutsOf = (film: Film): Cut[] =>
  film
    .filter(({ type }) => type === 'video')
    .flatMap((track) => track.clips.slice(1).map((to, index) => ({ track, from: track.clips[index]!, to })));

/** As long as the film shows it. */
export const transitionLength = ({ duration }: FilmTransition, from: FilmClip, to: FilmClip): number =>
  Math.max(
    SHORTEST,
    Math.min(duration, Math.max(SHORTEST, from.duration) / 2, Math.max(SHORTEST, to.duration) / 2),
  );

export const transitionInto = ({ transitions }: FilmTrack, from: FilmClip, to: FilmClip) =>
  transitions.find(({ clipAId, clipBId }) => clipAId === from.id && clipBId === to.id);

/** The transition that is meant where only its two clips are chosen. */
export function chosenTransition(film: Film, chosen: ReadonlySet<string>): Cut | undefined {
  if (chosen.size !== 2) return undefined;
  const isMeant = ({ track, from, to }: Cut) =>
    chosen.has(from.id) && chosen.has(to.id) && transitionInto(track, from, to) !== undefined;
  return cutsOf(film).find(isMeant);
}

/** Only clips that touch can go over into each other. Each transition stands on the track of its clips. */
export function joined(film: Film): Film {
  const all = film.flatMap(({ transitions }) => transitions);
  if (all.length === 0) return film;
  return film.map((track) => {
    const follows = new Map(
      track.clips.slice(1).flatMap((to, index) => {
        const from = track.clips[index]!;
        return touches(from, to) ? [[from.id, to.id]] : [];
      }),
    );
    const own = all.filter(({ clipAId, clipBId }) => follows.get(clipAId) === clipBId);
    const isSame =
      own.length === track.transitions.length && own.every((each) => track.transitions.includes(each));
    return isSame ? track : { ...track, transitions: own };
  });
}

/** Those that somebody at this time means: between the chosen clips that aren't joined yet, else the nearest. */
export function cutsMeant(film: Film, time: number, chosen: ReadonlySet<string>): Cut[] {
  const cuts = cutsOf(film).filter(({ track }) => track.locked !== true);
  const own = cuts.filter(
    ({ track, from, to }) => chosen.has(from.id) && chosen.has(to.id) && !transitionInto(track, from, to),
  );
  if (own.length > 0) return own;
  const distance = ({ from, to }: Cut) => time - within(time, endOf(from), to.startTime);
  const far = (cut: Cut) => Math.abs(distance(cut));
  return cuts.toSorted((one, other) => far(one) - far(other)).slice(0, 1);
}

export function setTransition(film: Film, { from, to }: Cut, change: Partial<FilmTransition>): Film {
  return film.map((track) => {
    if (track.id !== from.trackId || track.locked === true) return track;
    const before = transitionInto(track, from, to);
    const others = track.transitions.filter((each) => each !== before);
    const usual = { id: newId('transition', undefined), type: 'crossfade', duration: USUAL };
    const next = { ...usual, ...before, ...change, clipAId: from.id, clipBId: to.id };
    return { ...track, transitions: next.type === 'cut' ? others : [...others, next] };
  });
}
