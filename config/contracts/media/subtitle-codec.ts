// Subtitle files: SubRip and WebVTT are read, SubRip is written.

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

export type TimedText = Pick<SubtitleCue, 'text' | 'startTime' | 'endTime'>;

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
const TIMING = /^(.+?)\s*-->\s*(.+?)(?:\s.*)?$/;
const COMMENT = /^(?:(?:WEBVTT|NOTE)(?:\s|$)|(?:STYLE|REGION)$)/i;
const REFERENCES: Readonly<Record<string, string>> = {
  nbsp: ' ',
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  apos: "'",
};

export function parseSRT(content: string): ParsedSubtitles {
  const text = withPlainLineEnds(content);
  const isWebVtt = text.trimStart().startsWith('WEBVTT');
  const subtitles: SubtitleCue[] = [];
  const errors: SubtitleFault[] = [];
  let line = 1;
  const blocks = text.split(/\n{2,}/).filter((block) => block.trim() !== '');
  for (const [index, block] of blocks.entries()) {
    const lines = block.trim().split('\n');
    const read = readBlock(lines, isWebVtt);
    if (read && 'fault' in read) {
      errors.push({ line: line + read.at, message: read.fault, segment: index + 1 });
    } else if (read) {
      subtitles.push({ id: generateSubtitleId(), ...read, style: DEFAULT_SUBTITLE_STYLE });
    }
    line += lines.length + 1;
  }
  return { success: errors.length === 0, subtitles, errors };
}

/** In the order of their times; cues that begin together keep theirs. */
export function exportSRT(cues: readonly TimedText[]): string {
  return cues
    .toSorted((one, other) => one.startTime - other.startTime)
    .map(({ text, startTime, endTime }, index) => {
      const timing = `${formatSRTTimestamp(startTime)} --> ${formatSRTTimestamp(endTime)}`;
      return `${index + 1}\n${timing}\n${text}`;
    })
    .join('\n\n');
}

export function parseSRTTimestamp(text: string): number | null {
  const parts = TIMESTAMP.exec(text.trim());
  if (!parts) return null;
  const [hours, minutes, seconds] = [parts[1] ?? 0, parts[2], parts[3]].map(Number) as [
    number,
    number,
    number,
  ];
  if (minutes >= 60 || seconds >= 60) return null;
  return hours * 3600 + minutes * 60 + seconds + Number(parts[4]!.padEnd(3, '0')) / 1000;
}

export function formatSRTTimestamp(seconds: number): string {
  const total = Number.isFinite(seconds) && seconds > 0 ? Math.round(seconds * 1000) : 0;
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0');
  const clock = [total / 3_600_000, (total / 60_000) % 60, (total / 1000) % 60].map(two).join(':');
  return `${clock},${String(total % 1000).padStart(3, '0')}`;
}

export function subtitleMarkupToText(markup: string): string {
  return markup
    .replaceAll(/<br\s*\/?>/gi, '\n')
    .replaceAll(/<[^>]+>/g, '')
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
  if (COMMENT.test(first)) return null;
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
  const text = subtitleMarkupToText(lines.slice(at + 1).join('\n'));
  return text === '' ? { fault: 'Empty subtitle text', at: at + 1 } : { text, startTime, endTime };
}
