// What a made medium is called: as the card that it was made for, else by the first words that it was made from. The file of a
// run says nothing to anybody.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { objectOf, textOf } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { mediaKind } from './media-references.ts';
import { nodeTypeLabel } from './node-catalog.ts';
import { textBlocks, withoutMarks } from './text-headings.ts';

const MAX_WORDS = 24;
const RUN_FILE = /(?:^generated-|_\d{5}_?\.\w{2,5}$)/;

/** Nothing while neither says anything. */
export function nameOfResult(source: CanvasNode | undefined): string {
  if (!source) return '';
  const { title = '', clipTitle = '' } = dataOf(source);
  const isGiven = (name: string) =>
    name !== nodeTypeLabel(source.type) && !RUN_FILE.test(name) && name !== wordsOfRecipe(source);
  return [title.trim(), clipTitle.trim()].find((name) => name !== '' && isGiven(name)) ?? wordsOf(source);
}

/** The sound of a card is called by its own words: other words call the next one. */
export const isNamedByWords = (card: Pick<CanvasNode, 'data'>): boolean =>
  textOf(card.data.title) !== '' && card.data.title === wordsOfRecipe(card);

const wordsOfRecipe = ({ data }: Pick<CanvasNode, 'data'>): string =>
  wordsOf({ data: objectOf(objectOf(data.generationRecipe).data) });

/**
 * What a card makes while it shows a medium lies beside it, and isn't taken for it. An edit is called as what it has changed: the
 * words on the card may be about something else.
 */
export function nameOfFurtherResult(
  source: CanvasNode,
  nodes: readonly CanvasNode[],
  isEdit = dataOf(source).operation === 'edit' || Boolean(dataOf(source).mediaActionId),
): string {
  const name = (isEdit ? '' : wordsOf(source)) || nameOfResult(source);
  if (!name) return '';
  const taken = new Set(nodes.map((node) => dataOf(node).title));
  const stem = stemOf(name);
  const first = /^(.+) \d+$/.exec(stem)?.[1];
  // What is made from "hill 2" is one more hill.
  const counted = first && nodes.some((node) => stemOf(dataOf(node).title ?? '') === first) ? first : stem;
  let free = name;
  for (let count = 2; taken.has(free); count += 1) free = `${counted} ${count}`;
  return free;
}

const stemOf = (name: string): string => (mediaKind({ name }) === 'file' ? name : name.replace(/\.\w+$/, ''));

function wordsOf(source: Pick<CanvasNode, 'data'>): string {
  const { prompt = '', text = '' } = dataOf(source);
  const [line = ''] = (prompt.trim() || text.trim()).split('\n', 1);
  const [heading] = textBlocks(line);
  // The marks of headings and strong words are none of them.
  const words = withoutMarks(heading?.text ?? '');
  return words.length > MAX_WORDS ? `${words.slice(0, MAX_WORDS).trim()}…` : words;
}
