// A markdown text without its marks, as a preview shows it.
import type { Nodes } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';

const MAX_LENGTH = 4000;
const MAX_CACHED = 64;
/**
 * Nested nodes each add their own break, so a list item that holds one paragraph ends with two.
 */
const ENDS_LINE = ['paragraph', 'heading', 'listItem', 'tableRow', 'code', 'break'];

const cache = new Map<string, string>();

/**
 * The key is the whole source, though just its first MAX_LENGTH characters are parsed: two long
 * texts that differ further on take two places in the cache.
 */
export function markdownPlainText(source: string): string {
  const known = cache.get(source);
  if (known !== undefined) return known;
  const text = plainText(fromMarkdown(source.slice(0, MAX_LENGTH)));
  cache.set(source, text);
  // A Map lists its keys in the order they were set, and a hit does not move a key. So the 65th
  // text drops the one that was stored first, even if that was read a moment ago.
  const [oldest] = cache.keys();
  if (cache.size > MAX_CACHED && oldest !== undefined) cache.delete(oldest);
  return text;
}

function plainText(node: Nodes): string {
  if (node.type === 'html') return '';
  const own = 'value' in node ? node.value : node.type === 'image' ? (node.alt ?? '') : '';
  const inner = 'children' in node ? node.children.map(plainText).join('') : '';
  // A tab follows each table cell, so that the words of neighbouring cells do not run together.
  const end = node.type === 'tableCell' ? '\t' : ENDS_LINE.includes(node.type) ? '\n' : '';
  return own + inner + end;
}
