// Captions break where their lines get much the same length, also without blanks.
import { textLines } from './text-lines.ts';
import { estimatedEms } from './text-measure.ts';

/** Stands for what takes no room while lines are measured. */
export const WITHOUT_ROOM = '\ue000';

const WITHOUT_BLANKS = /[\p{Ideographic}\p{Script=Hiragana}\p{Script=Katakana}]/u;

/** ffmpeg breaks the others itself, by the true width of their letters. */
export const hasWordsWithoutBlanks = (text: string): boolean => WITHOUT_BLANKS.test(text);

/** One line, or as many of much the same length as it takes. Lengths are in heights of the letters. */
export function evenLines(text: string, room: number): string[] {
  const linesWithin = (length: number) =>
    [...textLines(text, length, estimatedWidth)].map((line) => line.text);
  const fewest = linesWithin(room);
  if (fewest.length === 1) return fewest;
  for (let length = Math.ceil(estimatedWidth(text) / fewest.length); length < room; length += 1) {
    const lines = linesWithin(length);
    if (lines.length === fewest.length) return lines;
  }
  return fewest;
}

/** As ffmpeg breaks words by their true width: the last one goes to the next line while that makes the two more alike. */
export function balancedLines(text: string, room: number, widthOf: (text: string) => number): string[] {
  const lines = [...textLines(text, room, widthOf)].map((line) => line.text);
  const apart = (one: string, other: string) => Math.abs(widthOf(one) - widthOf(other));
  for (let at = 0; at < lines.length - 1; at += 1) {
    const [upper, lower] = [lines[at]!, lines[at + 1]!];
    const blank = upper.lastIndexOf(' ');
    const [shorter, longer] = [upper.slice(0, blank).trimEnd(), `${upper.slice(blank + 1)} ${lower}`];
    if (blank < 0 || apart(shorter, longer) >= apart(upper, lower)) continue;
    lines.splice(at, 2, shorter, longer);
    // Those above may give a word more.
    at = -1;
  }
  return lines;
}

const estimatedWidth = (text: string): number => estimatedEms(text.replaceAll(WITHOUT_ROOM, ''));
