// What the user has written himself, by digests. An agent may write other addresses onto his cards, and cards come from elsewhere: only
// his own are opened for it without a question. A text of several lines that he has pasted or dropped may be a letter from anybody, and
// speaks in nobody's name; a single paragraph counts as his own.
import { textsIn } from '../../config/contracts/json-values.ts';
import { sha256Hex } from '../../config/contracts/values/sha256.ts';
import { addressesIn, nameOf, namesOf } from '../../config/contracts/values/web-addresses.ts';
import { recallTexts, remember } from '../backend/stored-text.ts';

const KEY = 'quillion:written-addresses';
const MOST = 1000;
/** A list of files looks like one of addresses, and would take the place of all that he has written before. */
const MOST_AT_ONCE = 100;
const PASTED = 'quillion:pasted-texts';
const BROUGHT = 'quillion:brought-texts';
const LEFT = 'quillion:left-texts';
const ADDED = 'quillion:added-texts';
const LINES = 'quillion:pasted-lines';
const MOST_TEXTS = 100;
/** So many words in a row are no accident. */
const RUN = 4;
/** So many of these are the text itself. Fewer are what anybody may ask for. */
const [LEAST_RUNS, MANY_RUNS] = [3, 6];
/** Of a longer text some are enough: all that stands between them belongs to it. */
const MOST_RUNS = 200;

const digestOf = (address: string): string => sha256Hex(nameOf(address));

/** Whoever opens one tells its owner the signs at its end, too: they could spell anything. */
export const isWrittenByUser = (address: string): boolean => recallTexts(KEY).includes(digestOf(address));

/** In the place of what it was before. */
function keep(
  key: string,
  marks: readonly string[],
  before: readonly string[] = [],
  most = MOST_TEXTS,
): void {
  const others = recallTexts(key).filter((each) => !(marks.includes(each) || before.includes(each)));
  remember(key, JSON.stringify([...others, ...marks].slice(-most)));
}

/** With each letter an address is another one: only the last of them is kept. */
function noteAddresses(found: ReadonlySet<string>, before: ReadonlySet<string> = new Set()): void {
  if (found.size === 0) return;
  const marksOf = (addresses: ReadonlySet<string>) => [
    ...new Set([...addresses].slice(0, MOST_AT_ONCE).flatMap(namesOf).map(sha256Hex)),
  ];
  keep(KEY, marksOf(found), marksOf(before), MOST);
}

export const withoutBlanks = (text: string): string => text.replaceAll(/\s/g, '');
const words = new Intl.Segmenter('zh', { granularity: 'word' });
const hasLines = (text: string): boolean => /[\r\n]/.test(text.trim());

function runsIn(text: string) {
  // What is typed right before a text stays a word of its own: "this:Hi".
  const plain = text.replaceAll(/[^\p{L}\p{M}\p{N}]/gu, ({ length }) => ' '.repeat(length));
  const all = [...words.segment(plain)].filter(({ isWordLike }) => isWordLike);
  return all.slice(RUN - 1).map(({ index, segment }, at) => ({
    start: all[at]!.index,
    end: index + segment.length,
    words: all.slice(at, at + RUN).map((word) => word.segment),
  }));
}

const markOf = (run: { readonly words: readonly string[] }): string =>
  sha256Hex(run.words.join(' ')).slice(0, 8);

function noteRuns(key: string, text: string, least = 1): void {
  const runs = runsIn(text);
  if (runs.length < least) return;
  const step = Math.ceil(runs.length / MOST_RUNS);
  const marks = runs
    .filter((_, at) => at % step === 0 || at === runs.length - 1)
    .map(markOf)
    .join(' ');
  keep(key, [marks]);
}

/** So many of a text are enough to know it by, also once he has written on it. */
const MOST_LINES = 3;
const markOfLine = (line: string): string => sha256Hex(withoutBlanks(line)).slice(0, 16);

/** Also what a press of his has put into a message, and others have written. */
export function notePasted(text: string): void {
  if (!hasLines(text)) return;
  noteRuns(PASTED, text);
  const longest = text.split(/[\r\n]+/).sort((one, other) => other.length - one.length);
  keep(LINES, longest.slice(0, MOST_LINES).map(markOfLine), [], MOST);
}

/** Of the data of cards, which are other objects once they have changed: a canvas may hold very many lines. */
const marksOfCards = new WeakMap<object, readonly string[]>();

function marksOfCard(data: object): readonly string[] {
  const known = marksOfCards.get(data);
  if (known) return known;
  const lines = textsIn(data).flatMap((text) => (hasLines(text) ? text.split(/[\r\n]+/) : []));
  const marks = lines.filter((line) => line.trim() !== '').map(markOfLine);
  marksOfCards.set(data, marks);
  return marks;
}

/** Whether one of his cards holds a text that he has pasted: his own script, or a letter from anybody. */
export function holdPasted(cards: readonly { readonly data: object }[]): boolean {
  const pasted = new Set(recallTexts(LINES));
  return pasted.size > 0 && cards.some(({ data }) => marksOfCard(data).some((mark) => pasted.has(mark)));
}

/** It has come along with somebody's project, and waits to be sent. He hasn't even chosen it: a single paragraph isn't his own either. */
export function noteBrought(text: string): void {
  if (!recallTexts(LEFT).includes(sha256Hex(text))) noteRuns(BROUGHT, text, LEAST_RUNS);
}

/** He has written this in place of what stood in the field before, and may send it, or ask it again, only after the next start. */
export function noteLeft(text: string, before: string): void {
  if (text.trim() !== '') keep(LEFT, [sha256Hex(text)], [sha256Hex(before)]);
}

/** A press of his has added this to a message, for the agent. */
export const noteAdded = (text: string): void => keep(ADDED, [sha256Hex(text)], [], MOST);

/** Of what came from others he sees every word. */
export const isAddedHere = (text: string): boolean => recallTexts(ADDED).includes(sha256Hex(text));

/** What he has typed around texts that were pasted or brought. Who changes some words of these makes them no more his own. */
export function withoutPasted(text: string): string {
  const brought = recallTexts(BROUGHT);
  const texts = [...brought, ...(hasLines(text) ? recallTexts(PASTED) : [])];
  if (texts.length === 0) return text;
  const runs = runsIn(text).map((run) => ({ ...run, mark: markOf(run) }));
  let own = text;
  for (const [at, marks] of texts.map((each) => new Set(each.split(' '))).entries()) {
    const found = runs.filter(({ mark }) => marks.has(mark));
    const [start, end] = [found[0]?.start ?? 0, found.at(-1)?.end ?? 0];
    const isIn =
      at < brought.length
        ? found.length >= Math.min(marks.size, MANY_RUNS)
        : hasLines(text.slice(start, end));
    if (!isIn) continue;
    const closing = /^[^\p{L}\p{N}\s]*/u.exec(text.slice(end))![0].length;
    own = own.slice(0, start) + '\n'.repeat(end + closing - start) + own.slice(end + closing);
  }
  if (own === text) return text;
  return /[\p{L}\p{N}]/u.test(own) ? own.replaceAll(/\n+/g, '\n').trim() : '';
}

export function followUserWriting(page: Window): void {
  let before: ReadonlySet<string> = new Set();
  /** Within the message that he writes: these lines come from nowhere else. */
  let moved = '';
  for (const name of ['copy', 'cut', 'dragstart'] as const) {
    page.addEventListener(
      name,
      ({ target }) => {
        moved = (target as Node).parentElement?.closest('.chat-composer') ? String(getSelection()) : '';
      },
      true,
    );
  }
  function hear({ isTrusted }: Event, brought: DataTransfer | null): void {
    if (!isTrusted) return;
    const text = brought?.getData('text/plain') ?? '';
    noteAddresses(addressesIn(text));
    if (withoutBlanks(text) !== withoutBlanks(moved)) notePasted(text);
  }
  page.addEventListener('paste', (event) => hear(event, event.clipboardData), true);
  page.addEventListener('drop', (event) => hear(event, event.dataTransfer), true);
  page.addEventListener(
    'beforeinput',
    ({ isTrusted, target }) => {
      if (isTrusted) before = addressesIn(textIn(target));
    },
    true,
  );
  page.addEventListener(
    'input',
    ({ isTrusted, target }) => {
      if (!isTrusted) return;
      const now = addressesIn(textIn(target));
      const gone = before.difference(now);
      // One letter more makes nobody else's address his own.
      if ([...gone].every(isWrittenByUser)) noteAddresses(now.difference(before), gone);
    },
    true,
  );
}

function textIn(target: EventTarget | null): string {
  const { type, value, textContent } = target as HTMLInputElement;
  return type === 'password' ? '' : (value ?? textContent ?? '');
}
