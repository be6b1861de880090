// Titles and captions: text over the film, at the top, in the middle or at the bottom.
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import {
  DEFAULT_CAPTION_FONT,
  finiteTimelineNumber as finite,
} from '../../../config/contracts/media/clip-caption-presentation.ts';
import { isQuieted } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { captionPositionOfTextClip } from '../../../config/contracts/plugins/clip-project/clip-state-from-project.ts';
import { TOUCH } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  type EditorTrackType,
  editorCaption,
  editorTrack,
  type FrameSize,
} from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { newId } from '../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { nextKey } from '../../../config/contracts/plugins/clip-project/track-identity.ts';
import { clipsOf, endOf, type Film, type FilmClip, type FilmTrack } from './film.ts';
import { insertClips } from './placing.ts';

export interface CaptionLook {
  readonly text: string;
  readonly position: 'top' | 'center' | 'bottom';
  readonly fontSize: number;
  readonly color: string;
  readonly fontFamily: string;
}

const TITLE = { seconds: 3, position: 'center', fontSizePx: 96 };
const LETTERS: Readonly<Record<EditorTrackType, string>> = { audio: 'a', text: 't', video: 'v' };

export const isCaption = (clip: FilmClip): boolean => !('mediaId' in clip);

export function captionLook(clip: FilmClip, frame: FrameSize): CaptionLook {
  const { fontSize, color, fontFamily } = objectOf(clip.style);
  return {
    text: textOf(clip.text),
    position: captionPositionOfTextClip(clip, frame.height),
    fontSize: finite(fontSize, 48),
    color: textOf(color) || '#ffffff',
    fontFamily: textOf(fontFamily) || DEFAULT_CAPTION_FONT,
  };
}

/** What else is known of its style stays. */
export function withLook(clip: FilmClip, change: Partial<CaptionLook>, frame: FrameSize): FilmClip {
  const { text, position, fontSize, color, fontFamily } = { ...captionLook(clip, frame), ...change };
  const subtitleStyle = { position, fontSizePx: fontSize, color, fontFamily };
  const next = editorCaption({ ...clip, subtitle: text, subtitleStyle }, clip.trackId, frame);
  return {
    ...clip,
    ...next,
    style: { ...objectOf(next.style), ...objectOf(clip.style), fontSize, color, fontFamily },
  };
}

/** Behind those of its kind; captions come first, since they are in front. */
export function withTrack(film: Film, type: EditorTrackType): { film: Film; track: FilmTrack } {
  const taken = new Set(film.map(({ id }) => id.toLowerCase()));
  const track = editorTrack(nextKey(LETTERS[type], taken), type) as FilmTrack;
  const place = film.findIndex((each) => each.type === type);
  const first =
    type === 'text' ? 0 : type === 'audio' ? film.length : film.filter((each) => each.type === 'text').length;
  // A new track of pictures lies over the others, a new one of sounds below them.
  const at = type === 'audio' || place < 0 ? first : place;
  return { film: film.toSpliced(at, 0, track), track };
}

/** Nothing unless it is a single sound. Music that makes room for speech is none. */
export function chosenLine(film: Film, chosen: ReadonlySet<string>): FilmClip | undefined {
  if (chosen.size !== 1) return undefined;
  return clipsOf(film.filter(({ type }) => type === 'audio')).find(
    ({ id, effects }) => chosen.has(id) && !isQuieted(effects),
  );
}

/** On the first track of captions that has room. As long as a line that is said it is its subtitle, at the bottom. */
export function addTitle(
  film: Film,
  { text, at, line }: { text: string; at: number; line: FilmClip | undefined },
  frame: FrameSize,
): { film: Film; id: string } {
  const id = newId('title', undefined);
  const { startTime, duration } = line ?? { startTime: at, duration: TITLE.seconds };
  const isFree = ({ clips }: FilmTrack) =>
    clips.every((clip) => endOf(clip) <= startTime + TOUCH || clip.startTime >= startTime + duration - TOUCH);
  const open = film.find((track) => track.type === 'text' && track.locked !== true && isFree(track));
  const target = open ? { film, track: open } : withTrack(film, 'text');
  const clip = { id, startTime, duration, subtitle: text, ...(!line && { subtitleStyle: TITLE }) };
  const title = editorCaption(clip, target.track.id, frame) as FilmClip;
  return { film: insertClips(target.film, [title]), id };
}

export interface SpokenLine {
  readonly startTime: number;
  readonly duration: number;
  readonly text: string;
}

/**
 * On a track of their own, at the bottom. What lies there was said before, or in another language: it is hidden, unless there
 * are lines of other sounds beside it.
 */
export function addSubtitles(
  film: Film,
  lines: readonly SpokenLine[],
  frame: FrameSize,
  isAllThatIsSaid = true,
) {
  const empty = film.find(
    ({ type, clips, locked, hidden }) => type === 'text' && clips.length === 0 && !locked && !hidden,
  );
  const { film: wider, track } = empty ? { film, track: empty } : withTrack(film, 'text');
  const captions = lines.map(({ text, ...span }) =>
    editorCaption({ id: newId('subtitle', undefined), ...span, subtitle: text }, track.id, frame),
  ) as FilmClip[];
  const isUnder = (clip: FilmClip) =>
    captions.some((line) => clip.startTime < endOf(line) - TOUCH && endOf(clip) > line.startTime + TOUCH);
  const isSaidBefore = ({ type, clips }: FilmTrack) =>
    type === 'text' &&
    clips.every((clip) => captionLook(clip, frame).position === 'bottom') &&
    clips.some(isUnder) &&
    (isAllThatIsSaid || clips.every(isUnder));
  const alone = wider.map((each) => (isSaidBefore(each) ? { ...each, hidden: true } : each));
  return { film: insertClips(alone, captions), ids: captions.map(({ id }) => id) };
}
