// One request for a page: to an address that was checked, or through the proxy on this machine.

import { type ClientRequest, request as httpRequest, type IncomingHttpHeaders } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { isIP, type Socket } from 'node:net';
import { connect as connectTls } from 'node:tls';
import { failure } from '../../../config/contracts/failure.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';
import { errorCode } from '../../files/error-code.ts';
import { pinnedRequest, type ResolvedAddress } from '../../network/pinned-request.ts';
import { bareHost } from '../../network/remote-url.ts';
import { publicAddress } from './web-address.ts';

export interface WebPageAnswer {
  status: number;
  headers: IncomingHttpHeaders;
  body: string;
}

export interface WebPageRequestLimits {
  timeoutMs: number;
  maxBytes: number;
}

export interface LocalProxy {
  host: string;
  port: number;
}

const REQUEST_HEADERS = {
  Accept: 'text/html, text/plain, application/json, application/xml;q=0.8',
  'Accept-Encoding': 'identity',
  'User-Agent': 'Fabrio/0.2 WebFetch',
};

/**
 * The caller picks the address, so whatever was checked before is what gets passed on. Limits and
 * failure codes match those of the proxy path, because both end in `answerOf`.
 */
export function requestPinned(
  url: URL,
  address: ResolvedAddress,
  limits: WebPageRequestLimits,
): Promise<WebPageAnswer> {
  return answerOf(pinnedRequest(url, address, { headers: REQUEST_HEADERS }), limits);
}

/** Without a setting, no proxy. Any other than one on this machine would see every page that is read. */
export function normalizeProxyUrl(setting: string | undefined): LocalProxy | undefined {
  if (!setting) return undefined;
  const url = URL.parse(setting);
  // `URL.parse` gives null for text it cannot read instead of throwing, so a malformed setting
  // ends in the same failure as a remote proxy.
  const isLocal = url?.protocol === 'http:' && isLoopbackHost(url.hostname);
  if (!isLocal || url.username || url.password || !url.port) throw failure('WEB_FETCH_PROXY_INVALID');
  return { host: bareHost(url), port: Number(url.port) };
}

/** The proxy looks names up itself; an address in the URL is still checked here. */
export async function requestViaProxy(
  url: URL,
  proxy: LocalProxy,
  limits: WebPageRequestLimits,
): Promise<WebPageAnswer> {
  const host = bareHost(url);
  if (isIP(host) && !publicAddress(host)) throw failure('WEB_FETCH_PRIVATE_ADDRESS');
  if (url.protocol === 'http:') {
    // A plain HTTP proxy expects the full URL as the path. Host is set by hand, since Node would
    // otherwise fill in the proxy's own.
    const headers = { ...REQUEST_HEADERS, Host: url.host };
    return answerOf(httpRequest({ ...proxy, agent: false, path: url.href, headers }), limits);
  }
  const tunnel = await openedTunnel(url, proxy, limits.timeoutMs);
  // TLS is spoken with the site itself through the tunnel, so the certificate is checked against
  // `host` and not the proxy. Server names may not be IP addresses, hence undefined for those.
  const createConnection = () =>
    connectTls({ socket: tunnel, host, servername: isIP(host) ? undefined : host });
  return answerOf(httpsRequest(url, { agent: false, createConnection, headers: REQUEST_HEADERS }), limits);
}

function openedTunnel(url: URL, proxy: LocalProxy, timeoutMs: number): Promise<Socket> {
  const path = `${url.hostname}:${url.port || 443}`;
  return new Promise((resolve, reject) => {
    const asking = httpRequest({ ...proxy, agent: false, method: 'CONNECT', path, headers: { Host: path } });
    asking.setTimeout(timeoutMs, () => asking.destroy(failure('WEB_FETCH_TIMEOUT')));
    asking.on('error', reject);
    // Node reports the reply to CONNECT through this event, not through `response`, and from then
    // on the socket belongs to this code. That is why a refusal has to destroy it.
    asking.on('connect', ({ statusCode }, socket, head) => {
      if (statusCode !== 200) {
        socket.destroy();
        return reject(failure(`WEB_FETCH_PROXY_${statusCode ?? 0}`));
      }
      // Bytes that arrived together with the proxy's reply go back in front, or the TLS handshake
      // would miss them.
      if (head.length > 0) socket.unshift(head);
      resolve(socket as Socket);
    });
    asking.end();
  });
}

async function answerOf(
  request: ClientRequest,
  { timeoutMs, maxBytes }: WebPageRequestLimits,
): Promise<WebPageAnswer> {
  // The timer measures silence on the socket, so a slow page that keeps sending is not cut off by
  // it.
  request.setTimeout(timeoutMs, () => request.destroy(failure('WEB_FETCH_TIMEOUT')));
  return new Promise((resolve, reject) => {
    request.on('error', reject);
    request.on('response', (response) => {
      const chunks: Buffer[] = [];
      let size = 0;
      response.on('data', (chunk: Buffer) => {
        size += chunk.length;
        // The size is counted before the chunk is kept, so a body of exactly `maxBytes` passes.
        // Destroying with the failure raises the `error` event below, which rejects.
        if (size > maxBytes) response.destroy(failure('WEB_FETCH_BODY_TOO_LARGE'));
        else chunks.push(chunk);
      });
      response.on('error', (error) =>
        reject(errorCode(error) === 'ECONNRESET' ? failure('WEB_FETCH_RESPONSE_ABORTED') : error),
      );
      response.on('end', () => {
        // Decoding waits for all chunks, because a multi-byte character may be split between two
        // of them.
        const body = Buffer.concat(chunks).toString('utf8');
        resolve({ status: response.statusCode ?? 0, headers: response.headers, body });
      });
    });
    request.end();
  });
}
