// What one can do to the film with a button or a key.
import type { JsonObject } from '../../config/contracts/json-values.ts';
import type { TimelineMediaEntry } from '../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  type EditorTrackType,
  editorClip,
} from '../../config/contracts/plugins/clip-project/editor-records.ts';
import { newId } from '../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { addSubtitles, addTitle, chosenLine, type SpokenLine, withTrack } from './film/captions.ts';
import { clipsUnder, type Edge, setLength, splitClips, trimClip, withSource } from './film/cutting.ts';
import {
  clipIn,
  clipsOf,
  endOf,
  type FilmClip,
  type FilmEdit,
  type FilmTrack,
  filmOf,
  picturesEnd,
  soundsBehind,
  touches,
  withFilm,
} from './film/film.ts';
import { markersOf, toggledMarker } from './film/markers.ts';
import { withMedium } from './film/media-items.ts';
import { closeGaps, insertClips, moveClips, onFrame, pullUp, removeClips } from './film/placing.ts';
import { edgesOf } from './film/snapping.ts';
import { spokenLines } from './film/spoken-lines.ts';
import { chosenTransition, cutsMeant, setTransition } from './film/transitions.ts';
import type { HostLink } from './host-link.ts';

/** Of something that is put in. Without a time, pictures follow the film and sounds begin with it. */
export interface Place {
  readonly at?: number;
  readonly trackId?: string;
}

/** Of a picture, in seconds. */
const STILL = 5;

export type Commands = ReturnType<typeof createCommands>;

export function createCommands(
  { editor, media }: Pick<HostLink, 'editor' | 'media'>,
  say: (text: string) => void,
) {
  let copied: readonly FilmClip[] = [];
  const film = () => editor.view.getState().film;
  const chosen = () => editor.view.getState().chosen;
  const now = () => editor.playhead.getState();
  const frame = () => 1 / editor.frameRate();
  const chosenClips = () => clipsOf(film()).filter(({ id }) => chosen().has(id));

  const sourceLength = ({ mediaId }: FilmClip) => media.get(mediaId)?.duration ?? Number.POSITIVE_INFINITY;

  function trim(id: string, edge: Edge, to: number) {
    const clip = clipIn(film(), id);
    const options = { sourceLength: clip ? sourceLength(clip) : 0, frame: frame() };
    return (before: Parameters<typeof trimClip>[0]) => trimClip(before, id, edge, to, options);
  }

  /** On the lowest track that takes it; answers its end. `listed` puts a new file among the media of the project. */
  function add(
    mediaId: string,
    { at, trackId }: Place,
    listed = (project: JsonObject) => project,
  ): number | undefined {
    const medium = media.get(mediaId);
    if (!medium) return undefined;
    const isSound = medium.kind === 'audio';
    const type = isSound ? 'audio' : 'video';
    const pictures = picturesEnd(film());
    const startTime = at ?? (isSound ? 0 : pictures);
    const whole = Number.isFinite(medium.duration) ? onFrame(medium.duration, editor.frameRate()) : STILL;
    // Behind the last picture there would be nothing but black; what is said is heard to its end all the same.
    const duration =
      isSound && !medium.words && pictures > startTime ? Math.min(whole, pictures - startTime) : whole;
    const end = startTime + duration;
    const source = {
      id: newId('clip', undefined),
      mediaId,
      startTime,
      duration,
      cropStart: 0,
      cropEnd: duration,
    };
    // Sounds are heard together: they push nobody away.
    const takes = ({ clips }: FilmTrack) =>
      !isSound || clips.every((clip) => endOf(clip) <= startTime || clip.startTime >= end);
    const insert: FilmEdit = (before) => {
      const open = before.filter((track) => track.type === type && track.locked !== true && takes(track));
      const own = open.find(({ id }) => id === trackId) ?? (isSound ? open[0] : open.at(-1));
      const target = own ? { film: before, track: own } : withTrack(before, type);
      return insertClips(target.film, [editorClip(source, target.track.id, editor.frame()) as FilmClip]);
    };
    editor.change((project) => withFilm(listed(project), insert(filmOf(project))));
    editor.choose([source.id]);
    return end;
  }

  function write(text: string, line: FilmClip | undefined): void {
    let id = '';
    editor.edit((before) => {
      const added = addTitle(before, { text, at: now(), line }, editor.frame());
      id = added.id;
      return added.film;
    });
    if (!clipIn(film(), id)) return;
    if (line) editor.seek(line.startTime);
    editor.choose([id]);
    editor.write(id);
  }

  const linesOfFilm = () =>
    film()
      .filter(({ type, muted }) => type === 'audio' && muted !== true)
      .flatMap(({ clips }) => clips)
      .flatMap((clip) => spokenLines(clip, media.get(clip.mediaId)));

  /** They are chosen then, to be read over or put into another language. */
  function putSubtitles(lines: readonly SpokenLine[], isAllThatIsSaid: boolean): void {
    let ids: readonly string[] = [];
    editor.edit((before) => {
      const added = addSubtitles(before, lines, editor.frame(), isAllThatIsSaid);
      ids = added.ids;
      return added.film;
    });
    editor.choose(ids);
  }

  const markers = () => markersOf(editor.view.getState().project).map(({ time }) => time);

  return Object.freeze({
    trim,
    /** Where something begins or ends, and whatever else is worth to stop at. */
    edges: (without: ReadonlySet<string>) => [...edgesOf(film(), without), ...markers(), now()],
    mark: () => editor.change((project) => toggledMarker(project, now(), frame())),
    addTrack: (type: EditorTrackType) => editor.edit((before) => withTrack(before, type).film),
    removeTrack: (id: string) => editor.edit((before) => before.filter((track) => track.id !== id)),
    trimToPlayhead(edge: Edge) {
      const clips = clipsUnder(film(), now(), chosen());
      editor.edit((before) => clips.reduce((next, { id }) => trim(id, edge, now())(next), before));
    },
    setLength: (clips: readonly FilmClip[], seconds: number) =>
      editor.edit((before) =>
        clips.reduce((next, clip) => {
          const options = { sourceLength: sourceLength(clip), frame: frame() };
          return setLength(next, clip.id, onFrame(seconds, editor.frameRate()), options);
        }, before),
      ),
    split: () => editor.edit((before) => splitClips(before, now(), chosen())),
    /** What the settings show: a transition first, and its clips only once it is gone. */
    remove: () =>
      editor.edit((before) => {
        const joint = chosenTransition(before, chosen());
        return joint ? setTransition(before, joint, { type: 'cut' }) : removeClips(before, chosen());
      }),
    closeGaps: () => editor.edit((before) => closeGaps(before, chosen())),
    /** Whatever is chosen. */
    joinPictures: () => editor.edit((before) => closeGaps(before, new Set())),
    nudge: (frames: number, tracks: number) =>
      editor.edit((before) => moveClips(before, chosen(), frames * frame(), tracks)),
    crossfade() {
      const cuts = cutsMeant(film(), now(), chosen());
      const [first] = cuts;
      if (!first) return say('叠化需要同一轨道上的两个片段。');
      editor.edit((before) =>
        cuts.reduce((earlier, { from, to, ...cut }) => {
          // Over a gap there is nothing to fade: what follows comes up to the cut first.
          const next = touches(from, to) ? earlier : pullUp(earlier, from.id);
          return setTransition(next, { ...cut, from: clipIn(next, from.id)!, to: clipIn(next, to.id)! }, {});
        }, before),
      );
      if (cuts.length === 1) editor.choose([first.from.id, first.to.id]);
    },
    add,
    replace(id: string, mediaId: string, listed: (project: JsonObject) => JsonObject): void {
      const length = media.get(mediaId)?.duration ?? 0;
      const whole = Number.isFinite(length) ? onFrame(length, editor.frameRate()) : length;
      editor.change((project) => withFilm(listed(project), withSource(filmOf(project), id, mediaId, whole)));
    },
    /**
     * Where it was dropped, or else at the playhead, which goes on to its end: the next one follows it. A sound begins with a film
     * that is over.
     */
    insert(medium: TimelineMediaEntry, place?: Place): void {
      const isSound = media.get(medium.id)?.kind === 'audio';
      const isOver = now() >= picturesEnd(film()) - 2 * frame();
      const listed = (project: JsonObject) => withMedium(project, medium, editor.frameRate());
      const end = add(medium.id, place ?? { at: isSound && isOver ? 0 : now() }, listed);
      // Its last picture is still seen.
      if (end !== undefined && !isSound && !place) editor.seek(end - frame());
    },
    /** Sounds that go on behind the last picture end with it. */
    endWithPictures() {
      const end = picturesEnd(film());
      editor.edit((before) =>
        soundsBehind(before, end).reduce((next, { id }) => trim(id, 'end', end)(next), before),
      );
    },
    /** At the playhead, whatever is chosen: music still is once it was put in. */
    title: (text: string) => write(text, undefined),
    /** Of the sound that is chosen: what is said in it, where that is known. A single line is offered for writing at once. */
    subtitle(text: string) {
      const line = chosenLine(film(), chosen());
      const lines = line ? spokenLines(line, media.get(line.mediaId)) : [];
      if (lines.length < 2) return write(lines[0]?.text ?? text, line);
      putSubtitles(lines, linesOfFilm().length === lines.length);
      editor.seek(lines[0]!.startTime);
    },
    /** Of all that is said in the film. */
    subtitles() {
      const lines = linesOfFilm();
      if (lines.length === 0) return say('视频里还没有配音台词。');
      putSubtitles(lines, true);
    },
    chooseAll: () => editor.choose(clipsOf(film()).map(({ id }) => id)),
    copy() {
      copied = chosenClips();
    },
    paste() {
      if (copied.length === 0) return;
      const first = Math.min(...copied.map(({ startTime }) => startTime));
      const clips = copied.map((clip) => ({
        ...clip,
        id: newId(clip.id, undefined),
        startTime: clip.startTime - first + now(),
      }));
      editor.edit((before) => insertClips(before, clips));
      editor.choose(clips.map(({ id }) => id));
    },
    /** To the next place where something begins or ends. */
    jump(direction: 1 | -1) {
      const edges = [...edgesOf(film()), ...markers()];
      const behind = edges.filter((edge) => (edge - now()) * direction > frame() / 2);
      if (behind.length > 0) editor.seek(direction > 0 ? Math.min(...behind) : Math.max(...behind));
    },
    step: (frames: number) => editor.seek(now() + frames * frame()),
  });
}
