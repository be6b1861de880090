// Hands a request on to a server on this machine and its answer back, both as they stream.
import {
  type Agent,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  request,
  type ServerResponse,
} from 'node:http';
import { pipeline } from 'node:stream/promises';
import { failureOf } from '../../config/contracts/failure.ts';
import { withoutPairingCookie } from './phone-clients.ts';
import { refuse } from './refuse.ts';

export interface Upstream {
  origin: URL;
  /** With the query. */
  path: string;
  /** In place of the phone's own; undefined for those that stay behind. */
  headers: OutgoingHttpHeaders;
  agent?: Agent;
  /** Takes over an answer that is not to pass as it is. */
  takes?(answer: IncomingMessage): boolean;
}

/** These speak of one connection, and each of the two has its own. */
const OF_THE_CONNECTION = [
  'connection',
  'keep-alive',
  'proxy-connection',
  'te',
  'trailer',
  'upgrade',
  'expect',
];

export function proxyTo(req: IncomingMessage, res: ServerResponse, upstream: Upstream): Promise<void> {
  const { origin, path, agent, takes = () => false } = upstream;
  const { promise, resolve } = Promise.withResolvers<void>();
  const hasBody = req.method !== 'GET' && req.method !== 'HEAD';
  const sent = request({
    host: origin.hostname,
    port: origin.port || 80,
    method: req.method,
    path,
    agent,
    headers: headersFor(req.headers, upstream, hasBody),
  });
  const leave = () => sent.destroy();
  res.once('close', leave);
  sent.on('response', async (answer) => {
    try {
      if (takes(answer)) return;
      const headers = ownHeaders(answer.headers);
      res.writeHead(answer.statusCode ?? 502, headers);
      // An agent's answer begins long before its first word.
      if (headers['content-type']?.startsWith('text/event-stream')) res.flushHeaders();
      await pipeline(answer, res);
    } catch {
      // Either side has gone, and the other must not take half an answer for a whole one.
      res.destroy();
    } finally {
      resolve();
    }
  });
  sent.on('error', (error) => {
    if (res.headersSent) res.destroy();
    else if (!res.destroyed) refuse(req, res, 502, 'phone_upstream_failed', { reason: failureOf(error) });
    resolve();
  });
  if (hasBody) pipeline(req, sent).catch(() => {});
  else sent.end();
  return promise;
}

function headersFor(
  given: IncomingHttpHeaders,
  { origin, headers }: Upstream,
  hasBody: boolean,
): OutgoingHttpHeaders {
  const { 'x-quillion-workspace-grant': _, ...own } = without(given, OF_THE_CONNECTION);
  // Without its length a body would read like a request of its own.
  const framing = hasBody ? {} : { 'content-length': undefined, 'transfer-encoding': undefined };
  const cookie = withoutPairingCookie(given.cookie);
  const all = { ...own, cookie, ...framing, ...headers, host: origin.host };
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined));
}

/** Those of an answer that are about it, whatever way it goes on. */
export function ownHeaders(given: IncomingHttpHeaders): IncomingHttpHeaders {
  const { 'transfer-encoding': _, ...headers } = without(given, OF_THE_CONNECTION);
  return headers;
}

const without = (headers: IncomingHttpHeaders, names: readonly string[]): IncomingHttpHeaders =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name)));
