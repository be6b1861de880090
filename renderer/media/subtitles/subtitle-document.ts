// A subtitle file as its editor and the player use it. It is written back in the format that it had.
import { failure } from '../../../config/contracts/failure.ts';
import {
  exportSRT,
  formatSRTTimestamp,
  parseSRT,
  type SubtitleCue,
  subtitleMarkupToText,
  type TimedText,
} from '../../../config/contracts/media/subtitle-codec.ts';

export interface SubtitleDocument {
  format: 'srt' | 'vtt';
  cues: SubtitleCue[];
}

export type SubtitleTimePart = keyof typeof PART_MS;

const PART_MS = { hours: 3_600_000, minutes: 60_000, seconds: 1000, milliseconds: 1 };

/** A file of which a part can't be read is refused: writing it back would lose that part. */
export function parseSubtitleDocument(text: string): SubtitleDocument {
  const { success, subtitles } = parseSRT(text);
  if (!success || subtitles.length === 0) throw failure('subtitle_file_invalid');
  return { format: /^\uFEFF?\s*WEBVTT/.test(text) ? 'vtt' : 'srt', cues: subtitles };
}

export function serializeSubtitleDocument({ format, cues }: SubtitleDocument): string {
  validateSubtitleCues(cues);
  if (format === 'vtt') return subtitleWebVtt(cues);
  // Most players show a reference as it stands, so only text that would be taken for markup has any.
  const written = cues.map((cue) =>
    subtitleMarkupToText(cue.text) === cue.text ? cue : { ...cue, text: withReferences(cue.text) },
  );
  return `${exportSRT(written)}\n`;
}

export function subtitleWebVtt(cues: readonly TimedText[]): string {
  const time = (seconds: number) => formatSRTTimestamp(seconds).replace(',', '.');
  const blocks = cues
    .toSorted((one, other) => one.startTime - other.startTime)
    .map(
      ({ text, startTime, endTime }) => `${time(startTime)} --> ${time(endTime)}\n${withReferences(text)}`,
    );
  return `${['WEBVTT', ...blocks].join('\n\n')}\n`;
}

/** What is too much for a part goes over into the next larger one. */
export function setSubtitleTimePart(seconds: number, part: SubtitleTimePart, value: number): number {
  const total = Math.round(seconds * 1000);
  const { hours, minutes, ...small } = PART_MS;
  const parts = {
    hours: Math.floor(total / hours),
    minutes: Math.floor(total / minutes) % 60,
    seconds: Math.floor(total / small.seconds) % 60,
    milliseconds: total % 1000,
    [part]: Math.max(0, Math.trunc(value)),
  };
  const names = Object.keys(PART_MS) as SubtitleTimePart[];
  return names.reduce((sum, name) => sum + parts[name] * PART_MS[name], 0) / 1000;
}

export function validateSubtitleCues(cues: readonly TimedText[]): void {
  for (const { text, startTime, endTime } of cues) {
    const isTimed = Number.isFinite(startTime) && Number.isFinite(endTime);
    if (!isTimed || startTime < 0 || endTime <= startTime) throw failure('subtitle_time_invalid');
    if (text.trim() === '' || /\n\s*\n/.test(text) || text.includes('\0')) {
      throw failure('subtitle_text_invalid');
    }
  }
}

const withReferences = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
