// Subtitle files: SubRip and WebVTT are read, SubRip is written. And how captions look and break.

export interface SubtitleStyle {
  fontFamily: string;
  fontSize: number;
  color: string;
  backgroundColor: string;
  position: 'bottom' | 'top' | 'center';
}

export interface SubtitleCue {
  id: string;
  text: string;
  /** In seconds. */
  startTime: number;
  endTime: number;
  style: SubtitleStyle;
}

export interface TimedText extends Pick<SubtitleCue, 'text' | 'startTime' | 'endTime'> {
  /** Where it stands; at the bottom unless its file says something else. */
  position?: 'top' | 'center';
}

export interface SubtitleFault {
  /** Exact where single blank lines part the blocks. */
  line: number;
  message: string;
  /** The place of the block among all of them, from 1. */
  segment: number;
}

export interface ParsedSubtitles {
  /** Whether every block was read. */
  success: boolean;
  subtitles: SubtitleCue[];
  errors: SubtitleFault[];
}

export const DEFAULT_SUBTITLE_STYLE: SubtitleStyle = Object.freeze({
  fontFamily: 'Arial',
  fontSize: 24,
  color: '#ffffff',
  backgroundColor: 'rgba(0, 0, 0, 0.75)',
  position: 'bottom',
});

const TIMESTAMP = /^(?:(\d{1,3}):)?(\d{2}):(\d{2})[,.](\d{1,3})$/;
const TIMING = /^(.+?)(?<!\s)\s*-->\s*(.+?)(?:\s.*)?$/;
const COMMENT = /^(?:(?:WEBVTT|NOTE)(?:\s|$)|(?:STYLE|REGION)$)/i;
/** SubRip files may hold commands of another format, such as "{\an8}". */
const COMMANDS = /\{\\[^{}]*\}/g;
const PLACE = /\{[^{}]*\\an([4-9])[^{}]*\}/;
const REFERENCES: Readonly<Record<string, string>> = {
  nbsp: ' ',
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  apos: "'",
};

/** Some programs leave blanks in the line between two cues. */
const BETWEEN_BLOCKS = /\n(?:[^\S\n]*\n)+/;

/** A part of a file between blank lines: a cue, what is wrong with it, or nothing to be shown. */
export interface SubtitleBlock {
  lines: readonly string[];
  cue: TimedText | { fault: string; at: number } | null;
}

/** One at a time: of a long file only what is wanted stays in memory. */
export function* readSubtitleBlocks(content: string): Generator<SubtitleBlock> {
  const text = withPlainLineEnds(content);
  const isWebVtt = text.trimStart().startsWith('WEBVTT');
  for (const part of text.split(BETWEEN_BLOCKS)) {
    const block = part.trim();
    if (block === '') continue;
    const lines = block.split('\n');
    yield { lines, cue: readBlock(lines, isWebVtt) };
  }
}

export function parseSRT(content: string): ParsedSubtitles {
  const subtitles: SubtitleCue[] = [];
  const errors: SubtitleFault[] = [];
  let line = 1;
  let segment = 0;
  for (const { lines, cue } of readSubtitleBlocks(content)) {
    segment += 1;
    if (cue && 'fault' in cue) errors.push({ line: line + cue.at, message: cue.fault, segment });
    else if (cue) subtitles.push(cueOf(cue));
    line += lines.length + 1;
  }
  return { success: errors.length === 0, subtitles, errors };
}

export const cueOf = (cue: TimedText): SubtitleCue & TimedText => ({
  id: generateSubtitleId(),
  ...cue,
  style: cue.position ? { ...DEFAULT_SUBTITLE_STYLE, position: cue.position } : DEFAULT_SUBTITLE_STYLE,
});

/** In the order of their times; cues that begin together keep theirs. */
export function exportSRT(cues: readonly TimedText[]): string {
  return cues
    .toSorted((one, other) => one.startTime - other.startTime)
    .map(({ text, startTime, endTime }, index) => {
      const timing = `${formatSRTTimestamp(startTime)} --> ${formatSRTTimestamp(endTime)}`;
      return `${index + 1}\n${timing}\n${withoutBlankLines(text)}`;
    })
    .join('\n\n');
}

/** One would end the caption, and what follows it would be read as another. */
const withoutBlankLines = (text: string): string =>
  text.includes('\n')
    ? text
        .split('\n')
        .filter((line) => line.trim() !== '')
        .join('\n')
    : text;

export function parseSRTTimestamp(text: string): number | null {
  const parts = TIMESTAMP.exec(text.trim());
  if (!parts) return null;
  const [minutes, seconds] = [Number(parts[2]), Number(parts[3])];
  if (minutes >= 60 || seconds >= 60) return null;
  return Number(parts[1] ?? 0) * 3600 + minutes * 60 + seconds + Number(`0.${parts[4]}`);
}

export function formatSRTTimestamp(seconds: number): string {
  const total = Number.isFinite(seconds) && seconds > 0 ? Math.round(seconds * 1000) : 0;
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0');
  const clock = [total / 3_600_000, (total / 60_000) % 60, (total / 1000) % 60].map(two).join(':');
  return `${clock},${String(total % 1000).padStart(3, '0')}`;
}

export function subtitleMarkupToText(markup: string): string {
  if (!/[<&{]/.test(markup)) return markup.trim();
  return markup
    .replaceAll(COMMANDS, '')
    .replaceAll(/<br\s*\/?>/gi, '\n')
    .replaceAll(/<[^<>]+>/g, '')
    .replaceAll(/&(nbsp|amp|lt|gt|quot|#39|apos);/gi, (_, name: string) => REFERENCES[name.toLowerCase()]!)
    .trim();
}

export const generateSubtitleId = (): string =>
  `subtitle-${Date.now()}-${Math.random().toString(36).slice(2, 11)}`;

const withPlainLineEnds = (text: string): string => text.replace(/^\uFEFF/, '').replaceAll(/\r\n?/g, '\n');

/** Nothing for a block that holds no cue. */
function readBlock(
  lines: readonly string[],
  isWebVtt: boolean,
): TimedText | { fault: string; at: number } | null {
  const first = lines[0]!.trim();
  // A cue may be called "Note 1".
  if (COMMENT.test(first) && !lines[1]?.includes('-->')) return null;
  const at = lines.findIndex((line) => line.includes('-->'));
  if (at < 0) {
    const isShort = lines.length === 1;
    return {
      fault: isShort ? 'Invalid subtitle block: insufficient lines' : 'Missing subtitle timestamp',
      at: 0,
    };
  }
  if (!isWebVtt && at > 0 && !/^\d+$/.test(first)) {
    return { fault: `Invalid subtitle index: "${first}"`, at: 0 };
  }
  const timing = lines[at]!.trim();
  const [, start, end] = TIMING.exec(timing) ?? [];
  if (!start || !end) return { fault: `Invalid timestamp format: "${timing}"`, at };
  const startTime = parseSRTTimestamp(start);
  if (startTime === null) return { fault: `Invalid start timestamp: "${start}"`, at };
  const endTime = parseSRTTimestamp(end);
  if (endTime === null) return { fault: `Invalid end timestamp: "${end}"`, at };
  if (endTime <= startTime) return { fault: 'End time must be greater than start time', at };
  const markup = lines.slice(at + 1).join('\n');
  const text = subtitleMarkupToText(markup);
  if (text === '') return { fault: 'Empty subtitle text', at: at + 1 };
  // As on the keys for numbers: the upper three stand on top.
  const place = Number(PLACE.exec(markup)?.[1]);
  return { text, startTime, endTime, ...(place && { position: place > 6 ? 'top' : 'center' }) };
}
