// Where captions break into lines. ffmpeg does it by itself, but only at blanks, and Chinese has none.
import { textLines } from '../../../config/canvas-model/kinds/text-lines.ts';
import { estimatedEms } from '../../../config/canvas-model/kinds/text-measure.ts';

const WITHOUT_BLANKS = /[\p{Ideographic}\p{Script=Hiragana}\p{Script=Katakana}]/u;
/** What a subtitle file says about the look of its words. */
const MARKUP = /<[^<>]*>|\{[^{}]*\}/g;
/** Stands for it while lines are measured: it takes no room. */
const MARK = '\ue000';

/** `room` is the length of a line, in heights of its letters. What is too long becomes lines of much the same length. */
export const brokenCaption = (text: string, room: number): string =>
  text
    .split(/\r?\n/)
    .flatMap((line) => (WITHOUT_BLANKS.test(line) ? evenLines(line, room) : line))
    .join('\n');

/** Of a SubRip or WebVTT file. */
export function withBrokenCaptions(subtitles: string, room: number): string {
  let isCaption = false;
  const lines = subtitles.split(/\r?\n/).map((line) => {
    const isTiming = line.includes('-->');
    isCaption = isTiming || (isCaption && line.trim() !== '');
    if (isTiming || !isCaption) return line;
    const markup = line.match(MARKUP) ?? [];
    return brokenCaption(line.replaceAll(MARKUP, MARK), room).replaceAll(MARK, () => markup.shift()!);
  });
  return lines.join('\n');
}

/** One line, or as many of much the same length as it takes. */
export function evenLines(text: string, room: number): string[] {
  const linesWithin = (length: number) => [...textLines(text, length, widthOf)].map((line) => line.text);
  const fewest = linesWithin(room);
  if (fewest.length === 1) return fewest;
  for (let length = Math.ceil(widthOf(text) / fewest.length); length < room; length += 1) {
    const lines = linesWithin(length);
    if (lines.length === fewest.length) return lines;
  }
  return fewest;
}

const widthOf = (text: string): number => estimatedEms(text.replaceAll(MARK, ''));
