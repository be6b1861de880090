// Tells the local server, which knows no proxies, which way the desktop takes to an address.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface DesktopProxyResolver {
  /** The variables by which a child finds the service; the first call starts it. */
  environment(): Promise<{ FABRIO_DESKTOP_PROXY_PORT: string; FABRIO_DESKTOP_PROXY_TOKEN: string }>;
  close(): void;
}

/**
 * Both limits cover how long a client may take to send its request; the time that resolveProxy
 * needs for its answer isn't bounded by them.
 */
const REQUEST_MS = 5000;

export function createDesktopProxyResolver(
  resolveProxy: (url: string) => Promise<string>,
): DesktopProxyResolver {
  const token = randomBytes(32).toString('hex');
  let server: Server | undefined;
  let started: ReturnType<DesktopProxyResolver['environment']> | undefined;

  async function start() {
    server = createServer((request, response) => void answer(request, response, token, resolveProxy));
    server.requestTimeout = REQUEST_MS;
    server.headersTimeout = REQUEST_MS;
    // A listening server would otherwise keep the process alive by itself.
    server.unref();
    // Port 0 lets the system pick a free one, read back below. If listening fails, once rejects on
    // the error event, and environment() passes that on.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const { port } = server.address() as AddressInfo;
    return { FABRIO_DESKTOP_PROXY_PORT: String(port), FABRIO_DESKTOP_PROXY_TOKEN: token };
  }

  return Object.freeze({
    environment() {
      // Calls that come while the server starts share one promise, so there is one port and one
      // token. A failed start is forgotten, and the next call tries again.
      started ??= start().catch((error) => {
        started = undefined;
        throw error;
      });
      return started;
    },
    close() {
      server?.close();
      server?.closeAllConnections();
    },
  });
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  token: string,
  resolveProxy: (url: string) => Promise<string>,
): Promise<void> {
  const end = (status: number) => response.writeHead(status).end();
  const expected = Buffer.from(`Bearer ${token}`);
  const given = Buffer.from(request.headers.authorization ?? '');
  // timingSafeEqual throws on buffers of unequal length, so the lengths are compared first.
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return void end(403);
  try {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://127.0.0.1');
    const url = searchParams.get('url');
    if (request.method !== 'GET' || pathname !== '/proxy' || !url) return void end(404);
    const target = new URL(url);
    const isPlain = /^https?:$/.test(target.protocol) && !target.username && !target.password;
    if (!isPlain) return void end(400);
    const route = await resolveProxy(url);
    response.writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
    // The route goes out as a JSON string: DIRECT arrives with its quotes and has to be parsed.
    response.end(JSON.stringify(route));
  } catch {
    end(502);
  }
}
