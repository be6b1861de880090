// The tones of single sentences, and how they stay with their sentences while the text is edited.
import {
  AUDIO_DIALOGUE_MAX_CUES,
  type AudioDialogueLine,
  type DialogueSentence,
  dialogueSentenceRanges,
  type TextSpan,
} from '../../../config/contracts/media/dialogue-draft.ts';

type Cues = Pick<AudioDialogueLine, 'cues' | 'cueRanges'>;

/** What the line's cues are once it says `text`. Those of sentences that the edit cut into are dropped. */
export function remapDialogueCues({ text: old, cues, cueRanges }: AudioDialogueLine, text: string): Cues {
  if (text === old) return { cues, cueRanges };
  if (!cues) return asCues([]);
  const edit = editBetween(old, text);
  const before = dialogueSentenceRanges(old);
  const after = dialogueSentenceRanges(text);
  const moved = Object.entries(cues).flatMap(([key, label]) => {
    const sentence = before[Number(key)];
    const to = sentence && movedSentence(sentence, edit);
    const index = to ? after.findIndex((each) => isSameSentence(each, to, edit)) : -1;
    if (!sentence || index < 0) return [];
    const range = cueRanges?.[key];
    return [{ index, label, range: range && movedRange(range, sentence, after[index]!, edit) }];
  });
  return asCues(moved);
}

interface Cue {
  readonly index: number;
  readonly label: string;
  readonly range?: TextSpan | undefined;
}

/** Absent in place of empty. */
function asCues(list: readonly Cue[]): Cues {
  const ranges = list.flatMap(({ index, range }) => (range ? [[index, range] as const] : []));
  return {
    cues: list.length > 0 ? Object.fromEntries(list.map(({ index, label }) => [index, label])) : undefined,
    cueRanges: ranges.length > 0 ? Object.fromEntries(ranges) : undefined,
  };
}

/** What is typed on at the edge of a sentence belongs to it. */
const isSameSentence = (found: DialogueSentence, { start, end }: TextSpan, edit: Edit): boolean => {
  const grown = Math.max(0, edit.by);
  return (
    (found.start === start || (edit.end === edit.start && found.start === start - grown)) &&
    (found.end === end || (edit.end === edit.start && found.end === end + grown))
  );
};

interface Edit extends TextSpan {
  /** By how much what follows has moved. */
  readonly by: number;
}

function editBetween(old: string, text: string): Edit {
  const shorter = Math.min(old.length, text.length);
  let start = 0;
  while (start < shorter && old[start] === text[start]) start += 1;
  let kept = 0;
  while (kept < shorter - start && old.at(-1 - kept) === text.at(-1 - kept)) kept += 1;
  return { start, end: old.length - kept, by: text.length - old.length };
}

function movedSentence({ start, end }: DialogueSentence, edit: Edit): TextSpan | undefined {
  const overlaps = start < edit.end && end > edit.start;
  const isInside = edit.start >= start && edit.end <= end;
  if (overlaps && !isInside) return undefined;
  return {
    start: start >= edit.end ? start + edit.by : start,
    end: end <= edit.start ? end : end + edit.by,
  };
}

function movedRange(
  range: TextSpan,
  from: DialogueSentence,
  to: DialogueSentence,
  edit: Edit,
): TextSpan | undefined {
  const [start, end] = [from.start + range.start, from.start + range.end];
  const isIn = (at: number) => at > edit.start && at < edit.end;
  const movedStart = isIn(start) ? edit.start : start >= edit.end ? start + edit.by : start;
  const movedEnd = isIn(end) ? edit.end + edit.by : end <= edit.start ? end : end + edit.by;
  const moved = { start: movedStart - to.start, end: movedEnd - to.start };
  return moved.start >= 0 && moved.start < moved.end && moved.end <= to.end - to.start ? moved : undefined;
}

/**
 * Sets the tone of one sentence, or clears it. That of the first takes the place of the line's own. A line with as many as it can
 * have stays as it is: with one more the script could not be saved.
 */
export function withSentenceCue(
  line: AudioDialogueLine,
  index: number,
  label: string | undefined,
  range?: TextSpan,
): AudioDialogueLine {
  const others = Object.entries(line.cues ?? {})
    .filter(([key]) => Number(key) !== index)
    .map(([key, text]) => ({ index: Number(key), label: text, range: line.cueRanges?.[key] }));
  if (label && others.length >= AUDIO_DIALOGUE_MAX_CUES) return line;
  const own = label ? [{ index, label, range }] : [];
  return { ...line, ...asCues([...others, ...own]), ...(index === 0 && { direction: '' }) };
}
