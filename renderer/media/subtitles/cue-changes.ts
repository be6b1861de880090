// Cues that are added, split, joined and deleted. Times stay in order, and no cue gets none.
import {
  DEFAULT_SUBTITLE_STYLE,
  generateSubtitleId,
  type SubtitleCue,
} from '../../../config/contracts/media/subtitle-codec.ts';
import { toMilliseconds } from '../../../config/contracts/values/number-grid.ts';

/** Answers all cues anew, in the order of the file. */
export type CueChange = (cues: readonly SubtitleCue[], index: number) => SubtitleCue[];

const USUAL_SECONDS = 2;
const SHORTEST_SECONDS = 0.3;

const middleOf = ({ startTime, endTime }: SubtitleCue, share = 0.5): number =>
  toMilliseconds(startTime + (endTime - startTime) * share);

const newCue = (text: string, startTime: number, endTime: number): SubtitleCue => ({
  id: generateSubtitleId(),
  text,
  startTime,
  endTime,
  style: DEFAULT_SUBTITLE_STYLE,
});

/** An empty one after it: in the gap, or in the second half of its time where there is none. */
export const addedAfter =
  (filmEnd = Number.POSITIVE_INFINITY): CueChange =>
  (cues, index) => {
    const cue = cues[index]!;
    const later = cues.map(({ startTime }) => startTime).filter((start) => start >= cue.endTime);
    const end = toMilliseconds(Math.min(cue.endTime + USUAL_SECONDS, filmEnd, ...later));
    const hasRoom = end - cue.endTime >= SHORTEST_SECONDS;
    const middle = middleOf(cue);
    const added = hasRoom ? newCue('', cue.endTime, end) : newCue('', middle, cue.endTime);
    return cues.toSpliced(index, 1, hasRoom ? cue : { ...cue, endTime: middle }, added);
  };

/** Each half gets its share of the time. Nothing happens where one would have no words. */
export const splitAt =
  (place: number): CueChange =>
  (cues, index) => {
    const cue = cues[index]!;
    const [before, after] = [cue.text.slice(0, place).trim(), cue.text.slice(place).trim()];
    if (before === '' || after === '') return [...cues];
    const middle = middleOf(cue, before.length / (before.length + after.length));
    const halves = [{ ...cue, text: before, endTime: middle }, newCue(after, middle, cue.endTime)];
    return cues.toSpliced(index, 1, ...halves);
  };

export const joinedWithNext: CueChange = (cues, index) => {
  const [cue, next] = [cues[index]!, cues[index + 1]];
  if (!next) return [...cues];
  const startTime = Math.min(cue.startTime, next.startTime);
  const endTime = Math.max(cue.endTime, next.endTime);
  return cues.toSpliced(index, 2, { ...cue, startTime, endTime, text: `${cue.text}\n${next.text}` });
};

/** A file without any cue could not be opened again. */
export const deleted: CueChange = (cues, index) => (cues.length > 1 ? cues.toSpliced(index, 1) : [...cues]);
