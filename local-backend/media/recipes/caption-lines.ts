// Where captions break into lines. ffmpeg does it by itself, but only at blanks, and Chinese has none.
import {
  evenLines,
  hasWordsWithoutBlanks,
  WITHOUT_ROOM,
} from '../../../config/canvas-model/kinds/even-lines.ts';

export { evenLines };

/** What a subtitle file says about the look of its words. */
const MARKUP = /<[^<>]*>|\{[^{}]*\}/g;

/** `room` is the length of a line, in heights of its letters. What is too long becomes lines of much the same length. */
export const brokenCaption = (text: string, room: number): string =>
  text
    .split(/\r?\n/)
    .flatMap((line) => (hasWordsWithoutBlanks(line) ? evenLines(line, room) : line))
    .join('\n');

/** Of a SubRip or WebVTT file. */
export function withBrokenCaptions(subtitles: string, room: number): string {
  let isCaption = false;
  const lines = subtitles.split(/\r?\n/).map((line) => {
    const isTiming = line.includes('-->');
    isCaption = isTiming || (isCaption && line.trim() !== '');
    if (isTiming || !isCaption) return line;
    const markup = line.match(MARKUP) ?? [];
    return brokenCaption(line.replaceAll(MARKUP, WITHOUT_ROOM), room).replaceAll(
      WITHOUT_ROOM,
      () => markup.shift()!,
    );
  });
  return lines.join('\n');
}
