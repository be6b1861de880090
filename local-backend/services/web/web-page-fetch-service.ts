// Reads one public page as text, for people and agents.

import { lookup } from 'node:dns/promises';
import { failure } from '../../../config/contracts/failure.ts';
import { isUnheard } from '../../../config/contracts/values/known-pages.ts';
import { mimeEssence } from '../../../config/contracts/values/mime-essence.ts';
import type { WebPageFetchResult } from '../../../config/contracts/web-answers.ts';
import { decodeHtml, inOneLine, readableText, titleMarkup } from './html-text.ts';
import { linksOf } from './page-links.ts';
import { type LookupHost, normalizeUrl, resolvePublicAddress } from './web-address.ts';
import { normalizeProxyUrl, requestPinned, requestViaProxy, type WebPageAnswer } from './web-page-request.ts';

/**
 * The network, the clock and the limits can be replaced, so that the service can run without
 * either a real host or real time.
 */
export interface WebPageFetchOptions {
  lookupImpl?: LookupHost;
  requestImpl?: typeof requestPinned;
  proxyUrl?: string;
  now?: () => string;
  timeoutMs?: number;
  maxBytes?: number;
}

export type WebPageFetchService = ReturnType<typeof createWebPageFetchService>;

const MAX_BYTES = 2 * 1024 * 1024;
const MAX_CHARS = 30_000;
const MIN_CHARS = 1000;
const DEFAULT_CHARS = 12_000;
const MAX_REDIRECTS = 4;
const MAX_TITLE = 300;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);
/**
 * Has no flag for capitals, so the header must be put in small letters first.
 */
const ALLOWED_CONTENT = /^(?:text\/(?:html|plain|xml)|application\/(?:json|xml|xhtml\+xml))(?:;|$)/;

export function createWebPageFetchService({
  lookupImpl = (host) => lookup(host, { all: true, order: 'verbatim' }),
  requestImpl = requestPinned,
  proxyUrl = process.env.QUILLION_WEB_PROXY,
  now = () => new Date().toISOString(),
  timeoutMs = 15_000,
  maxBytes = MAX_BYTES,
}: WebPageFetchOptions = {}) {
  // Settled once when the service is made. A later change of the environment variable has no
  // effect on it.
  const proxy = normalizeProxyUrl(proxyUrl);
  const limits = { timeoutMs, maxBytes };

  // With a proxy, the injected lookup and request go unused. Without one, the host is resolved
  // first, and the request receives the very address that was checked.
  async function request(url: URL): Promise<WebPageAnswer> {
    if (proxy) return requestViaProxy(url, proxy, limits);
    return requestImpl(url, await resolvePublicAddress(url, lookupImpl), limits);
  }

  // Redirects are followed by hand so that each new address passes the same checks as the first.
  // The address returned is the one that finally answered.
  async function requestFollowed(first: URL): Promise<{ url: URL; answer: WebPageAnswer }> {
    let url = first;
    for (let redirects = 0; ; redirects += 1) {
      const answer = await request(url);
      if (!REDIRECTS.has(answer.status)) return { url, answer };
      const { location } = answer.headers;
      // Four redirects may be followed, which makes five requests at most. If the fifth answer
      // redirects again, it is refused.
      if (!location || redirects === MAX_REDIRECTS) throw failure('WEB_FETCH_REDIRECT_INVALID');
      // A relative location goes by the address that sent it. Going through normalizeUrl again
      // applies the rules on scheme, port and local names to this step too.
      const next = normalizeUrl(new URL(location, url).href);
      // Whoever is free to open the first hasn't been asked about the second, and its owner hears of it.
      if (isUnheard(url.href) && !isUnheard(next.href))
        throw failure('WEB_FETCH_LEADS_ELSEWHERE', { address: next.href });
      url = next;
    }
  }

  return Object.freeze({
    async fetchPage(request: { url?: unknown; maxChars?: unknown } = {}): Promise<WebPageFetchResult> {
      // Missing, zero or unreadable numbers give 12,000. Others are held between the bounds: 50
      // becomes 1000 and 99,999 becomes 30,000.
      const maxChars = Math.min(
        MAX_CHARS,
        Math.max(MIN_CHARS, Math.trunc(Number(request.maxChars) || DEFAULT_CHARS)),
      );
      const { url, answer } = await requestFollowed(normalizeUrl(request.url));
      const { status, headers, body } = answer;
      if (status < 200 || status > 299) throw failure(`WEB_FETCH_UPSTREAM_${status}`);
      // A missing header becomes an empty text, which the check below refuses.
      const type = (headers['content-type'] ?? '').toLowerCase();
      if (!ALLOWED_CONTENT.test(type)) throw failure('WEB_FETCH_CONTENT_TYPE_UNSUPPORTED');
      const { title, content } = readablePage(body, type, maxChars);
      // Links are resolved against the address after redirects, since that is the page they stand
      // on. The test takes in XHTML as well.
      const links = /html/.test(type) ? linksOf(body, url) : [];
      return {
        url: url.href,
        title,
        // What is long is cut off behind.
        ...(links.length > 0 && { links }),
        contentType: mimeEssence(type),
        fetchedAt: now(),
        content,
        truncated: content.length >= maxChars,
      };
    },
  });
}

/**
 * The limits apply to the finished text, not to the markup, so a page with much markup still fills
 * them with words.
 */
export function readablePage(body: string, contentType: string, maxChars: number) {
  if (!/html/i.test(contentType)) return { title: '', content: inOneLine(body).slice(0, maxChars) };
  return {
    title: inOneLine(decodeHtml(titleMarkup(body))).slice(0, MAX_TITLE),
    content: readableText(body).slice(0, maxChars),
  };
}
