// Where a page leads within its own site. Who has read it need not guess what else is there.
import type { WebPageLink } from '../../../config/contracts/web-answers.ts';
import { decodeHtml, inOneLine, upToLastTag, withoutElements, withoutTags } from './html-text.ts';

/** Most menus are shorter. Whoever may choose among many could tell something by which he opens. */
const MOST = 20;
const MAX_TEXT = 60;
const MAX_PATH = 200;
/** Behind its opening tag; a longer one is there to keep the search busy. */
const MAX_MARKUP = 2000;
const HREF = /(?:^|\s)href\s?=\s?(?:"([^"]*)"|'([^']*)'|([^\s"']+))/i;

export function linksOf(html: string, page: URL): WebPageLink[] {
  const found = new Map<string, string>();
  const shown = upToLastTag(withoutElements(html, ['script', 'style', 'template']));
  for (const { 0: tag, 1: attributes = '', index } of shown.matchAll(/<a\s([^<>]*)>/gi)) {
    const [, ...values] = HREF.exec(attributes.slice(0, MAX_MARKUP)) ?? [];
    const url = URL.parse(decodeHtml(values.find((value) => value !== undefined) ?? ''), page);
    if (url?.origin !== page.origin) continue;
    const path = url.pathname + url.search;
    if (path === page.pathname + page.search || path.length > MAX_PATH || found.has(path)) continue;
    const start = index + tag.length;
    const [inner = ''] = shown.slice(start, start + MAX_MARKUP).split(/<\/a/i, 1);
    found.set(path, inOneLine(decodeHtml(withoutTags(inner, ' '))).slice(0, MAX_TEXT));
    if (found.size === MOST) break;
  }
  return [...found].map(([path, text]) => ({ text, path }));
}
