// A subtitle file as its editor and the player use it. It is written back in the format that it had, and whatever the
// editor doesn't show (fonts, places on the screen, comments) stays with the cue that it belongs to.
import { failure } from '../../../config/contracts/failure.ts';
import {
  cueOf,
  formatSRTTimestamp,
  readSubtitleBlocks,
  type SubtitleCue,
  subtitleMarkupToText,
  type TimedText,
} from '../../../config/contracts/media/subtitle-codec.ts';

export interface SubtitleDocument {
  format: 'srt' | 'vtt';
  cues: SubtitleCue[];
  /** How the cues stand in the file, by their ids. */
  written: ReadonlyMap<string, WrittenCue>;
  /** What stands before the first cue and after the last one. */
  head: string;
  tail: readonly string[];
}

interface WrittenCue {
  cue: TimedText;
  /** Blocks that hold no cue, and the name of this one. */
  comments: readonly string[];
  name: string;
  timing: string;
  markup: string;
}

export type SubtitleTimePart = keyof typeof PART_MS;

const PART_MS = { hours: 3_600_000, minutes: 60_000, seconds: 1000, milliseconds: 1 };
export const SUBTITLE_TIME_PARTS = Object.keys(PART_MS) as readonly SubtitleTimePart[];
/** No file can tell of a later moment: hours have three digits at most. */
const SUBTITLE_TIME_END = 3_600_000;
const LINES = { top: ' line:8%', center: ' line:50%,center' };
const BYTE_ORDER_MARK = '\uFEFF';
const WEBVTT = /^\uFEFF?\s*WEBVTT/;

/** A file of which a part can't be read is refused: writing it back would lose that part. */
export function parseSubtitleDocument(text: string): SubtitleDocument {
  const format = WEBVTT.test(text) ? 'vtt' : 'srt';
  const cues: SubtitleCue[] = [];
  const written = new Map<string, WrittenCue>();
  const head = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  let comments: string[] = [];
  for (const { lines, cue } of readSubtitleBlocks(text)) {
    if (cue && 'fault' in cue) throw failure('subtitle_file_invalid');
    if (!cue) {
      comments.push(lines.join('\n'));
      continue;
    }
    const at = lines.findIndex((line) => line.includes('-->'));
    const read = cueOf(cue);
    cues.push(read);
    written.set(read.id, {
      cue,
      comments,
      name: lines.slice(0, at).join('\n'),
      timing: lines[at]!,
      markup: lines.slice(at + 1).join('\n'),
    });
    comments = [];
  }
  const [first] = cues;
  if (!first) throw failure('subtitle_file_invalid');
  // The first line of a WebVTT file must stay the first one, whichever cue does.
  const above = format === 'vtt' ? written.get(first.id)!.comments : [];
  if (above.length > 0) written.set(first.id, { ...written.get(first.id)!, comments: [] });
  return {
    format,
    cues,
    written,
    head: head + above.map((block) => `${block}\n\n`).join(''),
    tail: comments,
  };
}

export function serializeSubtitleDocument({ format, cues, written, head, tail }: SubtitleDocument): string {
  validateSubtitleCues(cues, (cue) => keepsText(cue, written.get(cue.id)));
  const blocks = cues
    .toSorted((one, other) => one.startTime - other.startTime)
    .flatMap((cue, index) => {
      const before = written.get(cue.id);
      const name = format === 'srt' ? String(index + 1) : before?.name;
      const lines = [timingOf(format, cue, before), markupOf(format, cue, before)];
      return [...(before?.comments ?? []), [...(name ? [name] : []), ...lines].join('\n')];
    });
  return `${head}${[...blocks, ...tail].join('\n\n')}\n`;
}

function timingOf(format: string, cue: TimedText, before: WrittenCue | undefined): string {
  const isSame = before?.cue.startTime === cue.startTime && before.cue.endTime === cue.endTime;
  if (before && isSame) return before.timing;
  const time = format === 'vtt' ? webVttTime : formatSRTTimestamp;
  // Where on the screen the cue stands.
  const place = /-->\s*\S+(\s.*)?$/.exec(before?.timing ?? '')?.[1] ?? '';
  return `${time(cue.startTime)} --> ${time(cue.endTime)}${place}`;
}

const keepsText = ({ text }: TimedText, before: WrittenCue | undefined): before is WrittenCue =>
  before?.cue.text === text.trim();

function markupOf(format: string, cue: TimedText, before: WrittenCue | undefined): string {
  const place = /^\s*(\{\\an[1-9]\})/.exec(before?.markup ?? '')?.[1] ?? '';
  if (keepsText(cue, before)) return before.markup;
  // An empty line below the times would end the cue before its text.
  const text = cue.text.trim();
  // Most players show a reference as it stands, so only text that would be taken for markup has any.
  return place + (format === 'srt' && subtitleMarkupToText(text) === text ? text : withReferences(text));
}

export function subtitleWebVtt(cues: readonly TimedText[]): string {
  const blocks = cues
    .toSorted((one, other) => one.startTime - other.startTime)
    .map(
      ({ text, startTime, endTime, position }) =>
        `${webVttTime(startTime)} --> ${webVttTime(endTime)}${position ? LINES[position] : ''}\n${withReferences(text)}`,
    );
  return `${['WEBVTT', ...blocks].join('\n\n')}\n`;
}

/** What is too much for a part goes over into the next larger one. */
export function setSubtitleTimePart(seconds: number, part: SubtitleTimePart, value: number): number {
  const partOf = (name: SubtitleTimePart) =>
    name === part ? Math.max(0, Math.trunc(value)) : subtitleTimePart(seconds, name);
  return SUBTITLE_TIME_PARTS.reduce((sum, name) => sum + partOf(name) * PART_MS[name], 0) / 1000;
}

export function subtitleTimePart(seconds: number, part: SubtitleTimePart): number {
  const whole = Math.floor(Math.round(seconds * 1000) / PART_MS[part]);
  if (part === 'hours') return whole;
  return whole % (part === 'milliseconds' ? 1000 : 60);
}

/** A text that stands in the file already is no fault of whoever writes. */
export function validateSubtitleCues<Cue extends TimedText>(
  cues: readonly Cue[],
  isWritten: (cue: Cue) => boolean = () => false,
): void {
  for (const cue of cues) {
    const { text, startTime, endTime } = cue;
    const isTimed = Number.isFinite(startTime) && endTime < SUBTITLE_TIME_END;
    if (!isTimed || startTime < 0 || endTime <= startTime) throw failure('subtitle_time_invalid');
    const isText = text.trim() !== '' && !/\n\s*\n/.test(text) && !text.includes('\0');
    if (!isText && !isWritten(cue)) throw failure('subtitle_text_invalid');
  }
}

const withReferences = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

const webVttTime = (seconds: number): string => formatSRTTimestamp(seconds).replace(',', '.');
