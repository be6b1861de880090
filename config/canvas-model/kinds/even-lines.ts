// Captions break where their lines get much the same length, also without blanks.
import { textLines } from './text-lines.ts';
import { estimatedEms } from './text-measure.ts';

/** Stands for what takes no room while lines are measured. */
export const WITHOUT_ROOM = '\ue000';

const WITHOUT_BLANKS = /[\p{Ideographic}\p{Script=Hiragana}\p{Script=Katakana}]/u;

/** ffmpeg breaks the others itself, by the true width of their letters. */
export const hasWordsWithoutBlanks = (text: string): boolean => WITHOUT_BLANKS.test(text);

/** One line, or as many of much the same length as it takes. Lengths are in heights of the letters. */
export function evenLines(text: string, room: number, widthOf = estimatedWidth): string[] {
  const linesWithin = (length: number) => [...textLines(text, length, widthOf)].map((line) => line.text);
  const fewest = linesWithin(room);
  if (fewest.length === 1) return fewest;
  for (let length = Math.ceil(widthOf(text) / fewest.length); length < room; length += 1) {
    const lines = linesWithin(length);
    if (lines.length === fewest.length) return lines;
  }
  return fewest;
}

const estimatedWidth = (text: string): number => estimatedEms(text.replaceAll(WITHOUT_ROOM, ''));
