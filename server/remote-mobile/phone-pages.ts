// The page for a phone: from the build, or from the development server that has it.
import { createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import type { Agent, IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import {
  cacheControlOf,
  findPageFile,
  isWorkspacePage,
  MIME_TYPES,
  PAGE_POLICY,
  type PageFile,
  sendFile,
} from '../page-files.ts';
import type { RequestTarget } from '../request-target.ts';
import { newPairingCookie, pairingClientOf } from './phone-clients.ts';
import { patchHtmlForMobileGateway, policyForPhone } from './phone-page.ts';
import { ownHeaders, proxyTo } from './proxy-request.ts';
import { refuse } from './refuse.ts';

export interface PhonePageOptions {
  distDir: string;
  uiUpstreamUrl?: string;
  agent: Agent;
}

export interface PhonePages {
  answer(req: IncomingMessage, res: ServerResponse, target: RequestTarget): Promise<void>;
}

/**
 * A file has to be larger than this to be packed: a script of 4096 bytes goes out plain, one of
 * 4097 goes out as gzip if the phone accepts it.
 */
const LEAST_PACKED = 4096;
/**
 * All of these mean the one workspace page. The development server is asked for "/" in their
 * place, so "/mobile/?a=1" reaches it as "/?a=1".
 */
const PAGE_PATHS = ['/', '/mobile', '/mobile/'];

export function createPhonePages({ distDir, uiUpstreamUrl, agent }: PhonePageOptions): PhonePages {
  async function answerFromBuild(req: IncomingMessage, res: ServerResponse, path: string): Promise<void> {
    const found = findPageFile(distDir, path);
    if (found === 'outside') return refuse(req, res, 403, 'page_path_outside');
    if (found === 'not-built') return refuse(req, res, 503, 'page_not_built');
    if (!isWorkspacePage(found)) {
      if (isWorthPacking(req, found)) await sendPacked(res, found);
      else sendFile(req, res, found);
      return;
    }
    // Read whole instead of streamed, since the markup is patched before it goes out. The policy
    // travels as a header, which sendPage then widens for the host that was asked.
    sendPage(req, res, await readFile(found.path, 'utf8'), 200, { 'content-security-policy': PAGE_POLICY });
  }

  async function answerFromUpstream(
    req: IncomingMessage,
    res: ServerResponse,
    { path, url }: RequestTarget,
  ): Promise<void> {
    const isPage = req.method === 'GET' && (PAGE_PATHS.includes(path) || path.endsWith('.html'));
    // The query goes along unchanged and the desktop's token header stays behind. For a page,
    // accept-encoding stays behind too: the answer is read as UTF-8 text, and a packed one
    // couldn't be patched.
    await proxyTo(req, res, {
      origin: new URL(uiUpstreamUrl!),
      path: (PAGE_PATHS.includes(path) ? '/' : path) + url.search,
      headers: { 'x-quillion-token': undefined, ...(isPage && { 'accept-encoding': undefined }) },
      agent,
      // With false the answer streams through untouched, as for scripts or a HEAD. With true
      // nobody else ends the response, so it has to be finished or destroyed here.
      takes(answer) {
        if (!isPage || !answer.headers['content-type']?.includes('text/html')) return false;
        // Both would describe the text before patching; with tags added, the old length would cut
        // the page short.
        const { 'content-length': _, 'content-encoding': __, ...headers } = ownHeaders(answer.headers);
        // Not awaited, as takes has to answer at once. The promise of proxyTo therefore resolves
        // before the page has gone out.
        buffer(answer).then(
          (html) => sendPage(req, res, html.toString('utf8'), answer.statusCode, headers),
          () => res.destroy(),
        );
        return true;
      },
    });
  }

  return Object.freeze({
    // Chosen by the same value that answerFromUpstream takes for granted when it builds its URL.
    answer: (req, res, target) =>
      uiUpstreamUrl ? answerFromUpstream(req, res, target) : answerFromBuild(req, res, target.path),
  } satisfies PhonePages);
}

/** Through the air a script takes three times as long as it has to; between programs of one machine it doesn't matter. */
const isWorthPacking = (
  { method, headers }: IncomingMessage,
  { mimeType, size, isPage }: PageFile,
): boolean =>
  method === 'GET' &&
  !isPage &&
  size > LEAST_PACKED &&
  /^text\/|^application\/(?:json|javascript|wasm)|\+xml/.test(mimeType) &&
  /\bgzip\b/.test(String(headers['accept-encoding']));

/**
 * Sends no length, since the packed size is known only at the end. Vary keeps a cache from giving
 * the packed copy to a client that didn't ask for gzip.
 */
async function sendPacked(res: ServerResponse, { path, mimeType, ...file }: PageFile): Promise<void> {
  res.writeHead(200, {
    'Content-Type': mimeType,
    'Cache-Control': cacheControlOf(file),
    'Content-Encoding': 'gzip',
    Vary: 'Accept-Encoding',
  });
  // Whoever leaves in the middle gets no end that looks like one.
  await pipeline(createReadStream(path), createGzip(), res).catch(() => res.destroy());
}

function sendPage(
  req: IncomingMessage,
  res: ServerResponse,
  html: string,
  status = 200,
  headers: IncomingHttpHeaders = {},
): void {
  const { host } = req.headers;
  const policy = headers['content-security-policy'];
  // These go first, so that the page's own type, cache rule and policy replace those of the same
  // name. Undefined values are dropped because setHeader throws on them.
  res.setHeaders(
    new Map(Object.entries(headers).filter(([, value]) => value !== undefined) as [string, string][]),
  );
  if (policy) res.setHeader('Content-Security-Policy', policyForPhone(String(policy), host));
  res.setHeader('Content-Type', MIME_TYPES['.html']!);
  res.setHeader('Cache-Control', 'no-store');
  // Appended, so that a cookie set by the development server survives beside it.
  if (!pairingClientOf(req)) res.appendHeader('Set-Cookie', newPairingCookie());
  res.writeHead(status).end(patchHtmlForMobileGateway(html, host));
}
