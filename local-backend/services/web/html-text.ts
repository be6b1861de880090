// What a page says, without its markup. The text comes from anywhere: each step takes time in proportion to its length.

const UNREAD = ['script', 'style', 'noscript', 'svg', 'template'];
const BLOCK_END = /<\s*br\s*\/?>|<\/(?:p|div|li|h[1-6]|section|article|main|header|footer)>/gi;
const NAMED_ENTITIES: readonly [name: RegExp, character: string][] = [
  [/&nbsp;/gi, ' '],
  [/&quot;/gi, '"'],
  [/&apos;|&#39;/gi, "'"],
  [/&lt;/gi, '<'],
  [/&gt;/gi, '>'],
  [/&amp;/gi, '&'],
];
const LAST_CODE_POINT = 0x10ffff;

export function readableText(html: string): string {
  const spoken = withoutElements(html, UNREAD).replace(BLOCK_END, '\n');
  return decodeHtml(withoutTags(spoken, ' '))
    .replace(/[ \t]+/g, ' ')
    .replace(/\n\s+/g, '\n')
    .trim();
}

/** What stands in the first title element; its markup is still in it. */
export function titleMarkup(html: string, closing = /<\/title>/i): string {
  const opening = /<title(?:\s[^>]*)?>/i.exec(upToLastTag(html));
  if (!opening) return '';
  const rest = html.slice(opening.index + opening[0].length);
  return rest.slice(0, Math.max(0, rest.search(closing)));
}

/** Each of these elements becomes a space, from its opening tag to the next closing tag of any of them. */
export function withoutElements(html: string, names: readonly string[]): string {
  const opening = new RegExp(`<(?:${names.join('|')})(?=[\\s/>])`, 'gi');
  const closing = new RegExp(`</(?:${names.join('|')})\\s*>`, 'gi');
  let kept = '';
  let position = 0;
  for (let start = opening.exec(html); start; start = opening.exec(html)) {
    closing.lastIndex = opening.lastIndex;
    if (!closing.exec(html)) break;
    kept += `${html.slice(position, start.index)} `;
    position = closing.lastIndex;
    opening.lastIndex = position;
  }
  return kept + html.slice(position);
}

export function withoutComments(html: string): string {
  let kept = '';
  let position = 0;
  for (let start = html.indexOf('<!--'); start >= 0; start = html.indexOf('<!--', position)) {
    const end = html.indexOf('-->', start + 4);
    if (end < 0) break;
    kept += html.slice(position, start);
    position = end + 3;
  }
  return kept + html.slice(position);
}

export function withoutTags(html: string, replacement = ''): string {
  const marked = upToLastTag(html);
  return marked.replace(/<[^>]*>/g, replacement) + html.slice(marked.length);
}

export function decodeHtml(text: string): string {
  return NAMED_ENTITIES.reduce(
    (decoded, [name, character]) => decoded.replace(name, character),
    decodeNumericEntities(text),
  );
}

/** A number that stands for no character becomes nothing. */
export function decodeNumericEntities(text: string, first = 0): string {
  return text.replace(/&#(?:x([\da-f]+)|(\d+));/gi, (_, hexadecimal?: string, decimal?: string) => {
    const code = hexadecimal ? Number.parseInt(hexadecimal, 16) : Number(decimal);
    return code >= first && code <= LAST_CODE_POINT ? String.fromCodePoint(code) : '';
  });
}

export function inOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** Behind the last ">" no tag ends, and a search for one would begin anew at every "<". */
export function upToLastTag(html: string): string {
  return html.slice(0, html.lastIndexOf('>') + 1);
}
