// What is seen and heard at a time of the film: the same as in the exported one.
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { fadeOf } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import { speedOf } from './cutting.ts';
import { endOf, type Film, type FilmClip, type FilmTrack, touches } from './film.ts';
import { transitionInto, transitionLength } from './transitions.ts';

export interface SeenClip {
  readonly clip: FilmClip;
  /** In its source, in seconds. */
  readonly sourceTime: number;
}

export interface SeenLayer extends SeenClip {
  /** The clip that comes in over it, and how far it is, from 0 to 1. */
  readonly next?: SeenClip & { readonly type: string; readonly progress: number };
}

export function sourceTimeAt(clip: FilmClip, time: number): number {
  const passed = Math.max(0, time - clip.startTime) * speedOf(clip);
  const inPoint = finite(clip.inPoint);
  return clip.reversed === true ? inPoint + clip.duration * speedOf(clip) - passed : inPoint + passed;
}

/** How much of a clip is there while it fades, from 0 to 1. */
export function presenceAt(clip: FilmClip, time: number): number {
  const [into, out] = [
    fadeOf(clip.effects, 'fade-in', clip.duration),
    fadeOf(clip.effects, 'fade-out', clip.duration),
  ];
  const [begun, left] = [time - clip.startTime, endOf(clip) - time];
  return within(Math.min(into > 0 ? begun / into : 1, out > 0 ? left / out : 1), 0, 1);
}

const clipAt = ({ clips }: FilmTrack, time: number) =>
  clips.findLast((clip) => clip.startTime <= time && time < endOf(clip));

/** From back to front. The last frame of a transition shows a little less than its end. */
export function layersAt(film: Film, time: number, frame: number): SeenLayer[] {
  return film
    .filter(({ type, hidden }) => type === 'video' && hidden !== true)
    .toReversed()
    .flatMap((track) => {
      const clip = clipAt(track, time);
      if (!clip) return [];
      const layer = { clip, sourceTime: sourceTimeAt(clip, time) };
      const to = track.clips[track.clips.indexOf(clip) + 1];
      const transition = to && touches(clip, to) ? transitionInto(track, clip, to) : undefined;
      if (!to || !transition) return [layer];
      const length = transitionLength(transition, clip, to);
      const passed = length - (to.startTime - time);
      if (passed < 0) return [layer];
      const progress = Math.min(1, passed / Math.max(frame / 2, length - frame / 2));
      const next = { clip: to, sourceTime: sourceTimeAt(to, to.startTime), type: transition.type, progress };
      return [{ ...layer, next }];
    });
}

export const captionsAt = (film: Film, time: number): FilmClip[] =>
  film
    .filter(({ type, hidden }) => type === 'text' && hidden !== true)
    .toReversed()
    .flatMap(({ clips }) => clips.filter((clip) => clip.startTime <= time && time < endOf(clip)));

export function isAudible(film: Film, { type, muted, solo }: FilmTrack): boolean {
  if (type === 'text' || muted === true) return false;
  return solo === true || !film.some((track) => track.type !== 'text' && track.solo === true);
}

export const soundsAt = (film: Film, time: number): SeenClip[] =>
  film
    .filter((track) => isAudible(film, track))
    .flatMap(({ clips }) => clips.filter((clip) => clip.startTime <= time && time < endOf(clip)))
    .map((clip) => ({ clip, sourceTime: sourceTimeAt(clip, time) }));
