import { estimatedEms } from '../../../config/canvas-model/kinds/text-measure.ts';

/** Of a line in the list, in heights of its letters. */
const LINE = 7;

/** Recordings of one day and takes of one scene begin alike: the end of a name is what tells them apart. It begins with a word where it can. */
export function nameParts(name: string): { begin: string; end: string } {
  const letters = [...name];
  let from = letters.length;
  while (from > 0 && estimatedEms(letters.slice(from - 1).join('')) <= LINE) from -= 1;
  const word = letters.findIndex((_, at) => at >= from && /[\s_-]/.test(letters[at - 1] ?? ' '));
  const at = word < 0 ? from : word;
  return { begin: letters.slice(0, at).join(''), end: letters.slice(at).join('') };
}
