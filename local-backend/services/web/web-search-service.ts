// Asks a public search engine, and answers a short list.
import { failure } from '../../../config/contracts/failure.ts';
import type { WebSearchResponse, WebSearchResult } from '../../../config/contracts/web-answers.ts';
import { decodeNumericEntities, inOneLine, withoutTags } from './html-text.ts';

export interface WebSearchOptions {
  fetchImpl?: typeof fetch;
  now?: () => string;
  timeoutMs?: number;
}

const SEARCH_ORIGIN = 'https://www.bing.com';
const DEFAULT_MAX_RESULTS = 6;
const MAX_RESULTS = 10;
const MAX_QUERY_LENGTH = 300;
const MAX_TITLE = 300;
const MAX_SNIPPET = 1000;
const REQUEST_HEADERS = {
  Accept: 'application/rss+xml, application/xml;q=0.9, text/xml;q=0.8',
  'User-Agent': 'Fabrio/0.2 WebSearch',
};

export function createWebSearchService({
  fetchImpl = globalThis.fetch,
  now = () => new Date().toISOString(),
  timeoutMs = 15_000,
}: WebSearchOptions = {}) {
  // The default is undefined in a runtime without a global fetch, so this fails on creation and
  // not at the first search.
  if (typeof fetchImpl !== 'function') throw failure('WEB_SEARCH_FETCH_UNAVAILABLE');
  return Object.freeze({
    async search(request: { query?: unknown; maxResults?: unknown } = {}): Promise<WebSearchResponse> {
      const { query, maxResults } = normalizeRequest(request);
      const response = await fetchImpl(`${SEARCH_ORIGIN}/search?format=rss&q=${encodeURIComponent(query)}`, {
        headers: REQUEST_HEADERS,
        redirect: 'follow',
        signal: AbortSignal.timeout(timeoutMs),
      }).catch((error) => {
        // "fetch failed" says nothing; what failed is its cause.
        throw error.cause ?? error;
      });
      if (!response.ok) {
        const text = `WEB_SEARCH_UPSTREAM_${response.status || 0}`;
        throw failure('WEB_SEARCH_UPSTREAM_ERROR', { text });
      }
      // The timeout signal also covers reading the body, so a feed that stalls halfway is aborted
      // as well.
      const results = parseBingRss(await response.text(), maxResults);
      return { source: 'bing-rss', query, searchedAt: now(), results };
    },
  });
}

export function normalizeRequest(request: { query?: unknown; maxResults?: unknown }) {
  const query = inOneLine(String(request.query ?? ''));
  if (query === '') throw failure('WEB_SEARCH_QUERY_REQUIRED');
  if (query.length > MAX_QUERY_LENGTH) {
    throw failure('WEB_SEARCH_QUERY_TOO_LONG', { text: `WEB_SEARCH_QUERY_TOO_LONG:${MAX_QUERY_LENGTH}` });
  }
  // Missing or null becomes NaN and so takes the default, since `Number(null)` would give 0.
  const given = Number(request.maxResults ?? Number.NaN);
  const wanted = Number.isFinite(given) ? Math.trunc(given) : DEFAULT_MAX_RESULTS;
  // Out-of-range numbers are clamped, not refused: 0 becomes 1, 3.9 becomes 3 and 50 becomes 10,
  // while "abc" gives the default of 6.
  return { query, maxResults: Math.min(MAX_RESULTS, Math.max(1, wanted)) };
}

export function parseBingRss(feed: string, maxResults = DEFAULT_MAX_RESULTS): WebSearchResult[] {
  const results: WebSearchResult[] = [];
  let rest = feed;
  for (let item = element(rest, 'item'); item && results.length < maxResults; item = element(rest, 'item')) {
    // Moves past the item before it is judged. An unusable one is skipped without counting towards
    // `maxResults`, so later items can fill its place.
    rest = rest.slice(item.end);
    const result = resultOf(item.content);
    if (result) results.push(result);
  }
  return results;
}

function resultOf(item: string): WebSearchResult | undefined {
  // Removes one layer of escaping; `plain` removes a second and then the tags. So
  // `&amp;lt;b&amp;gt;` becomes `&lt;b&gt;`, then `<b>`, which is dropped.
  const text = (name: string) => decodeXml(element(item, name)?.content ?? '').trim();
  // The engine escapes markup once more within the element.
  const plain = (name: string) => inOneLine(withoutTags(decodeXml(text(name)), ' '));
  const url = URL.parse(text('link'));
  const title = plain('title');
  // A result needs a title and a web link; other schemes, such as `javascript:`, are left out.
  if (!url || title === '' || !/^https?:$/.test(url.protocol)) return undefined;
  const publishedAt = text('pubDate');
  return {
    title: title.slice(0, MAX_TITLE),
    url: url.href,
    snippet: plain('description').slice(0, MAX_SNIPPET),
    ...(publishedAt !== '' && { publishedAt }),
  };
}

/** The first element of this name, written without attributes, and where it ends. */
function element(text: string, name: string): { content: string; end: number } | undefined {
  const start = text.search(new RegExp(`<${name}>`, 'i'));
  if (start < 0) return undefined;
  const content = text.slice(start + name.length + 2);
  const length = content.search(new RegExp(`</${name}>`, 'i'));
  if (length < 0) return undefined;
  // The 5 stands for the brackets and the slash of both tags. For `<item>ab</item>` that is 0 + 2
  // + 8 + 5 = 15, the position just after the closing tag.
  return { content: content.slice(0, length), end: start + length + 2 * name.length + 5 };
}

function decodeXml(text: string): string {
  // The ampersand is decoded last, so that a call takes off a single layer: `&amp;lt;` ends as
  // `&lt;`. Done earlier, it would turn into `<`.
  return decodeNumericEntities(text.replace(/^<!\[CDATA\[/, '').replace(/\]\]>$/, ''))
    .replaceAll('&quot;', '"')
    .replaceAll('&apos;', "'")
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&');
}
