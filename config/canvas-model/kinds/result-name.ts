// What a made medium is called: as the card that it was made for, else by the first words that it was made from. The file of a
// run says nothing to anybody.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { nodeTypeLabel } from './node-catalog.ts';

const MAX_WORDS = 24;
const RUN_FILE = /(?:^generated-|_\d{5}_?\.\w{2,5}$)/;

/** Nothing while neither says anything. */
export function nameOfResult(source: CanvasNode | undefined): string {
  if (!source) return '';
  const { title = '', clipTitle = '', prompt = '', text = '' } = dataOf(source);
  const isGiven = (name: string) => name !== nodeTypeLabel(source.type) && !RUN_FILE.test(name);
  const given = [title.trim(), clipTitle.trim()].find((name) => name !== '' && isGiven(name));
  if (given) return given;
  const [words = ''] = (prompt.trim() || text.trim()).split('\n', 1);
  return words.length > MAX_WORDS ? `${words.slice(0, MAX_WORDS).trim()}…` : words;
}
