// Reads the tags of a page as a browser does, and changes its text at single places.

export interface Tag {
  name: string;
  start: number;
  end: number;
}

export interface Attribute {
  name: string;
  /** As it is written, without its quotes. */
  value: string;
  valueStart: number;
  quote: '"' | "'" | '';
}

export interface TextEdit {
  start: number;
  end: number;
  text: string;
}

/** What stands in these is text, whatever it looks like. */
const RAW_TEXT = new Set([
  ...['script', 'style', 'textarea', 'title', 'noscript', 'template', 'xmp', 'iframe', 'noembed', 'noframes'],
]);
/** A quote that never ends takes the rest of the page with it. */
const ATTRIBUTE =
  /[\s/]*([^\s/>][^\s/>=]*)(?:\s*=\s*(?:"([^"]*)(?:"|$)|'([^']*)(?:'|$)|([^\s"'>][^\s>]*)?))?/y;

/** The tags outside comments and raw text. Takes time in proportion to the length, whatever the page holds. */
export function* tagsOf(html: string): Generator<Tag> {
  const named = /<([!/]?[a-z][^\s/<>]{0,40})/iy;
  const commentEnd = /-->|(?<!<!)--!>/g;
  let at = html.indexOf('<');
  while (at >= 0) {
    named.lastIndex = at;
    const name = named.exec(html)?.[1]?.toLowerCase();
    if (html.startsWith('<!--', at)) {
      commentEnd.lastIndex = at + 2;
      if (!commentEnd.test(html)) return;
      at = html.indexOf('<', commentEnd.lastIndex);
    } else if (name === undefined) {
      at = html.indexOf('<', at + 1);
    } else {
      const end = endOfTag(html, at, name);
      if (end === 0) return;
      yield { name, start: at, end };
      at = RAW_TEXT.has(name) ? endOfRawText(html, name, end) : html.indexOf('<', end);
    }
  }
}

export function* attributesOf(html: string, { name: tagName, start, end }: Tag): Generator<Attribute> {
  for (let at = start + 1 + tagName.length; at < end; at = ATTRIBUTE.lastIndex) {
    ATTRIBUTE.lastIndex = at;
    const found = ATTRIBUTE.exec(html);
    if (!found || ATTRIBUTE.lastIndex >= end) return;
    const [, name = '', double, single, bare = ''] = found;
    const quote = double !== undefined ? '"' : single !== undefined ? "'" : '';
    const value = double ?? single ?? bare;
    const valueStart = ATTRIBUTE.lastIndex - quote.length - value.length;
    yield { name: name.toLowerCase(), value, valueStart, quote };
  }
}

/** The edits stand in the order of the text, and none touches another. */
export function edited(text: string, edits: readonly TextEdit[]): string {
  const kept = edits.map((edit, index) => text.slice(edits[index - 1]?.end ?? 0, edit.start) + edit.text);
  return kept.join('') + text.slice(edits.at(-1)?.end ?? 0);
}

/** Behind its ">", which may stand in quotes as well; 0 when the page ends before. */
function endOfTag(html: string, start: number, name: string): number {
  let at = start + 1 + name.length;
  while (!name.startsWith('!')) {
    ATTRIBUTE.lastIndex = at;
    if (!ATTRIBUTE.test(html)) break;
    at = ATTRIBUTE.lastIndex;
  }
  return html.indexOf('>', at) + 1;
}

function endOfRawText(html: string, name: string, from: number): number {
  const closing = new RegExp(`</${name}[\\s/>]`, 'gi');
  closing.lastIndex = from;
  return closing.exec(html)?.index ?? -1;
}
