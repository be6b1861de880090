// The project of the clip editor as tracks with clips. Captions are kept apart in it; here they lie on their tracks like all
// others. Whatever else a record holds stays with it.
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { endOfClips, TOUCH } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import type { EditorTrackType } from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { editorTracksOf } from '../../../config/contracts/plugins/clip-project/track-identity.ts';

/**
 * These four fields can be relied on because filmOf puts them right. Whatever else a clip holds
 * comes from the project unchecked.
 */
export interface FilmClip extends JsonObject {
  readonly id: string;
  readonly trackId: string;
  readonly startTime: number;
  readonly duration: number;
}

export interface FilmTransition extends JsonObject {
  readonly id: string;
  readonly clipAId: string;
  readonly clipBId: string;
  readonly type: string;
  readonly duration: number;
}

export interface FilmTrack extends JsonObject {
  readonly id: string;
  readonly type: EditorTrackType;
  /** In the order of their time. */
  readonly clips: readonly FilmClip[];
  /**
   * Filtered for being records but not checked further: their ids may name clips that aren't
   * there.
   */
  readonly transitions: readonly FilmTransition[];
}

/** From front to back. */
export type Film = readonly FilmTrack[];
export type FilmEdit = (film: Film) => Film;

export const endOf = ({ startTime, duration }: FilmClip): number => startTime + duration;
/**
 * `one` has to be the earlier clip. An overlap of more than TOUCH doesn't count as touching
 * either.
 */
export const touches = (one: FilmClip, next: FilmClip): boolean =>
  Math.abs(next.startTime - endOf(one)) <= TOUCH;
export const byTime = (one: FilmClip, other: FilmClip): number => one.startTime - other.startTime;

export const clipsOf = (film: Film): FilmClip[] => film.flatMap(({ clips }) => clips);
export const lengthOf = (film: Film): number => endOfClips(clipsOf(film));
export const clipIn = (film: Film, id: string | undefined): FilmClip | undefined =>
  clipsOf(film).find((clip) => clip.id === id);
/**
 * The clip must come from this film. For a track id that isn't in it, the result is undefined in
 * spite of the type.
 */
export const trackOf = (film: Film, { trackId }: FilmClip): FilmTrack =>
  film.find(({ id }) => id === trackId)!;

/** The same project gives the same film: what hasn't changed isn't drawn again. */
const films = new WeakMap<JsonObject, Film>();

/**
 * Known films are found by the project object itself, so a project must be replaced and never
 * changed in place: a change inside it would go unnoticed here.
 */
export function filmOf(project: JsonObject): Film {
  const known = films.get(project);
  if (known) return known;
  const texts = listOf(project.textClips).filter(isObject);
  const film = editorTracksOf(project).map((track): FilmTrack => {
    const { id, type } = track;
    // The clips of a text track's own record are passed over, as captions come from textClips. Ids
    // are compared before they are made strings, so a number matches just the same number.
    const own = type === 'text' ? texts.filter(({ trackId }) => trackId === id) : listOf(track.clips);
    const clips = own.filter(isObject).map((clip) => soundClip(clip, String(id)));
    return {
      ...track,
      id: String(id),
      type: type === 'text' || type === 'audio' ? type : 'video',
      clips: clips.toSorted(byTime),
      transitions: listOf(track.transitions).filter(isObject) as FilmTransition[],
    };
  });
  films.set(project, film);
  return film;
}

/**
 * A clip that is already right is handed back as the same object, which lets later comparisons by
 * identity see that nothing changed. An id of 7 becomes '7' in a copy.
 */
function soundClip(clip: JsonObject, trackId: string): FilmClip {
  const [id, startTime, duration] = [String(clip.id), finite(clip.startTime), finite(clip.duration)];
  const isSound =
    clip.id === id && clip.trackId === trackId && clip.startTime === startTime && clip.duration === duration;
  return (isSound ? clip : { ...clip, id, trackId, startTime, duration }) as FilmClip;
}

/**
 * The way back from filmOf: captions leave their tracks for textClips, and the length of the film
 * is worked out anew.
 */
export function withFilm(project: JsonObject, film: Film): JsonObject {
  const known = new Set(film.filter(({ type }) => type === 'text').map(({ id }) => id));
  // Captions whose track isn't a text track of the film never got into it. Without this they would
  // be lost with the first edit.
  const loose = listOf(project.textClips).filter((clip) => !known.has(textOf(objectOf(clip).trackId)));
  const next = {
    ...project,
    timeline: {
      ...objectOf(project.timeline),
      tracks: film.map((track) => (track.type === 'text' ? { ...track, clips: [] } : track)),
      duration: lengthOf(film),
    },
    textClips: [...film.flatMap(({ type, clips }) => (type === 'text' ? clips : [])), ...loose],
    modifiedAt: Date.now(),
  };
  // The next filmOf then returns this very film instead of building one, and tracks that didn't
  // change keep their identity.
  films.set(next, film);
  return next;
}

/** When the last picture is over. */
export const picturesEnd = (film: Film): number => lengthOf(film.filter(({ type }) => type === 'video'));

/** Where nothing is seen before the last picture, with the clip behind it. */
export function gapsOf(film: Film): { readonly from: number; readonly next: FilmClip }[] {
  // clipsOf goes track by track, so the clips of several tracks have to be put in order of time
  // first.
  const pictures = clipsOf(film.filter(({ type }) => type === 'video')).toSorted(byTime);
  let end = 0;
  return pictures.flatMap((next) => {
    const from = end;
    // A short clip may end before a longer one below it: after 0 to 4 and 1 to 2 the end stays at
    // 4.
    end = Math.max(end, endOf(next));
    return next.startTime > from + TOUCH ? [{ from, next }] : [];
  });
}

export const blackTime = (film: Film): number =>
  gapsOf(film).reduce((sum, { from, next }) => sum + next.startTime - from, 0);

/** Sounds under the pictures that are still heard after this time. */
export const soundsBehind = (film: Film, time: number): FilmClip[] =>
  clipsOf(film.filter(({ type }) => type === 'audio')).filter(
    (clip) => clip.startTime < time - TOUCH && endOf(clip) > time + TOUCH,
  );

/** Tracks that stay as they are stay the same. */
export function withClips(film: Film, change: (track: FilmTrack) => readonly FilmClip[]): Film {
  return film.map((track) => {
    // The clips may come back in any order, since a changed track is sorted again. Its transitions
    // are taken over as they are, so edits that part clips have to sort those out themselves.
    const clips = change(track);
    // Compared by identity: a change that copies a clip without altering it still makes a new
    // track.
    const isSame =
      clips.length === track.clips.length && clips.every((clip, index) => clip === track.clips[index]);
    return isSame ? track : { ...track, clips: clips.toSorted(byTime) };
  });
}

/**
 * Locks aren't looked at here, unlike in changedClips, so a caller has to respect them.
 */
export const changedClip = (film: Film, id: string, change: (clip: FilmClip) => FilmClip): Film =>
  withClips(film, ({ clips }) => clips.map((clip) => (clip.id === id ? change(clip) : clip)));

/** Those of tracks that are locked stay. */
export const changedClips =
  (clips: readonly FilmClip[], change: (clip: FilmClip) => FilmClip): FilmEdit =>
  (film) => {
    // Going by id lets the caller pass clips from an earlier state of the film: `change` gets the
    // present record.
    const ids = new Set(clips.map(({ id }) => id));
    return withClips(film, (track) =>
      track.locked === true
        ? track.clips
        : track.clips.map((clip) => (ids.has(clip.id) ? change(clip) : clip)),
    );
  };
