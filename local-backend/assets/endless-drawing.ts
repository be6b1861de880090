// A drawing (SVG) may repeat a part of itself that repeats others. Two kilobytes are a hundred million shapes then, and the window that
// shows them stands still for good, at each start.

/** More than the colours and signs of any map. So many are drawn in some seconds. */
const MOST_REPEATED = 1_000_000;

interface Part {
  shapes: number;
  /** What stands in it, and what it repeats by its name. */
  readonly holds: (Part | string)[];
}

const TAG = /<[^"'>]*(?:"[^"]*"[^"'>]*|'[^']*'[^"'>]*)*>/y;
const NAME = /\sid\s*=\s*(?:"([^"]*)"|'([^']*)')/;
const REPEATED = /(?:href\s*=\s*["']\s*|url\(\s*["']?)#([^"')]+)/g;
/** A piece of text under a name, and that shapes or other names may stand in it. */
const NAMED_TEXT = /<!ENTITY[^>]*/g;
const MARKUP = /["'][^"'>]*[<&#]/;
const SIGN = /&#(x?)([0-9a-f]{1,6});/gi;
const UNREAD = [
  ['<!--', '-->'],
  ['<![CDATA[', ']]>'],
  ['<?', '?>'],
] as const;

export function isEndlessDrawing(text: string): boolean {
  if ((text.match(NAMED_TEXT) ?? []).some((named) => MARKUP.test(named))) return true;
  const whole: Part = { shapes: 0, holds: [] };
  const named = new Map<string, Part>();
  const open = [whole];
  for (const tag of tagsOf(text)) {
    if (tag.startsWith('</')) {
      if (open.length > 1) open.pop();
      continue;
    }
    const part: Part = { shapes: 1, holds: [...tag.matchAll(REPEATED)].map(([, name]) => name!) };
    const [, one, other] = NAME.exec(tag) ?? [];
    named.set(one ?? other ?? '', part);
    open.at(-1)!.holds.push(part);
    if (!tag.endsWith('/>')) open.push(part);
  }
  return shapesIn(whole, named) > MOST_REPEATED + shapesOnce(text);
}

const shapesOnce = (text: string): number => text.split('<').length;

/** Those of a file that breaks off end there: nothing shows it. */
function* tagsOf(text: string): Generator<string, void, undefined> {
  let at = text.indexOf('<');
  while (at >= 0) {
    const [, end] = UNREAD.find(([begin]) => text.startsWith(begin, at)) ?? [];
    TAG.lastIndex = at;
    const tag = end === undefined ? TAG.exec(text)?.[0] : undefined;
    if (tag && !tag.startsWith('<!'))
      yield tag.replaceAll(SIGN, (_, hex, code) => signOf(code, hex ? 16 : 10));
    const close = end === undefined ? at + (tag?.length ?? 0) : text.indexOf(end, at) + end.length;
    if (close <= at) return;
    at = text.indexOf('<', close);
  }
}

const signOf = (code: string, base: number): string =>
  String.fromCodePoint(Math.min(Number.parseInt(code, base) || 0, 0x10_ff_ff));

/** Without a call within a call: parts may stand in each other as deep as their writer likes. */
function shapesIn(whole: Part, named: ReadonlyMap<string, Part>): number {
  const known = new Map<Part, number>();
  const begun = new Set<Part>();
  const waiting = [whole];
  const heldBy = ({ holds }: Part) =>
    holds.flatMap((held) => (typeof held === 'string' ? (named.get(held) ?? []) : held));
  while (waiting.length > 0) {
    const part = waiting.at(-1)!;
    const held = heldBy(part);
    const unknown = begun.has(part) ? [] : held.filter((each) => !known.has(each) && !begun.has(each));
    begun.add(part);
    if (unknown.length > 0) {
      for (const each of unknown) waiting.push(each);
      continue;
    }
    waiting.pop();
    // What repeats itself isn't shown.
    known.set(
      part,
      held.reduce((sum, each) => sum + (known.get(each) ?? 0), part.shapes),
    );
  }
  return known.get(whole)!;
}
