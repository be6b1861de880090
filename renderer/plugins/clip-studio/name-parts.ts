import { estimatedEms } from '../../../config/canvas-model/kinds/text-measure.ts';

interface NameParts {
  readonly begin: string;
  readonly end: string;
}

/** Of a line in the list, in heights of its letters. */
const LINE = 6.8;
const ENDING = /\.\w{2,4}$/;
const BETWEEN_WORDS = /[\s_\-，。、：；！？]$/;

/**
 * In two lines. What doesn't fit in them loses its middle: recordings of one day and takes of one scene begin alike, and the end
 * of a name is what tells them apart. It begins with a word where it can, and rather goes without ".jpg" than part one.
 */
export function nameParts(name: string): NameParts {
  const whole = partsOf(name);
  if (isInWords(whole)) return whole;
  const short = partsOf(name.replace(ENDING, ''));
  return isInWords(short) ? short : whole;
}

const isInWords = ({ begin, end }: NameParts): boolean =>
  begin === '' || end.startsWith('.') || BETWEEN_WORDS.test(begin);

function partsOf(name: string): NameParts {
  const letters = [...name];
  const ems = letters.map(estimatedEms);
  const whole = ems.reduce((sum, each) => sum + each, 0);
  if (whole <= LINE) return { begin: '', end: name };
  const places: { at: number; isWord: boolean; behind: number }[] = [];
  for (let at = letters.length - 1, behind = ems[at]!; at > 0 && behind <= LINE; at -= 1) {
    places.push({ at, behind, isWord: BETWEEN_WORDS.test(letters[at - 1]!) });
    behind += ems[at - 1]!;
  }
  const words = places.filter(({ isWord }) => isWord);
  const near = ({ behind }: (typeof places)[number]) => Math.abs(behind - whole / 2);
  const fits = ({ behind }: (typeof places)[number]) => whole - behind <= LINE;
  // A name of one word is better parted from its ending than in its middle.
  const ending = places.find(({ at }) => letters[at] === '.');
  const fitting = (words.length > 0 ? words : ending && fits(ending) ? [ending] : places).filter(fits);
  const { at } =
    fitting.toSorted((one, other) => near(one) - near(other))[0] ?? words.at(-1) ?? places.at(-1)!;
  return { begin: letters.slice(0, at).join(''), end: letters.slice(at).join('') };
}
