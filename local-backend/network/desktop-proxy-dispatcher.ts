// Sends the server's requests the way that the desktop's proxy settings give, asked anew for each request.
import { request } from 'node:http';
import { text } from 'node:stream/consumers';
import { Client, Dispatcher, getGlobalDispatcher, setGlobalDispatcher } from 'undici';
import { failure } from '../../config/contracts/failure.ts';
import { proxyPaths } from './proxy-rule.ts';
import { createDesktopProxyTransport, type DesktopProxyTransport } from './proxy-transport.ts';

export interface DesktopProxyResolver {
  port: number;
  token: string;
}

const RESOLVER_MS = 5000;
const MAX_ANSWER = 8192;
const MAX_TRANSPORTS = 16;

/** Answers how to uninstall it. */
export function installDispatcher(resolver: DesktopProxyResolver): () => Promise<void> {
  const previous = getGlobalDispatcher();
  const installed = new DesktopProxyDispatcher(resolver, previous);
  setGlobalDispatcher(installed);
  return async () => {
    // A dispatcher that was set after this one stays in place; only the transports made here are
    // closed.
    if (getGlobalDispatcher() === installed) setGlobalDispatcher(previous);
    await installed.close();
  };
}

class DesktopProxyDispatcher extends Dispatcher {
  readonly #resolver: DesktopProxyResolver;
  readonly #direct: Dispatcher;
  readonly #transports = new Map<string, DesktopProxyTransport>();

  constructor(resolver: DesktopProxyResolver, direct: Dispatcher) {
    super();
    this.#resolver = resolver;
    this.#direct = direct;
  }

  /**
   * Returns before the route is known, so a failure can't be thrown to the caller: it reaches the
   * handler by way of failingRoute.
   */
  override dispatch(options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandler): boolean {
    this.#routeTo(`${options.origin ?? ''}${options.path}`)
      .catch((error) => failingRoute(error))
      .then((route) => route.dispatch(options, handler));
    return true;
  }

  /**
   * The dispatcher for direct requests was there before and is not closed with the rest.
   */
  override async close(): Promise<void> {
    const transports = [...this.#transports.values()];
    this.#transports.clear();
    await Promise.all(transports.map((transport) => transport.close()));
  }

  override destroy(): Promise<void> {
    return this.close();
  }

  async #routeTo(url: string): Promise<Pick<Dispatcher, 'dispatch'>> {
    const paths = proxyPaths(await resolvedRule(this.#resolver, new URL(url).href));
    // Only a lone "direct" goes back to the earlier dispatcher. With "PROXY a:1; DIRECT" the
    // transport makes the direct connection itself, as its second way.
    if (paths.length === 1 && paths[0] === 'direct') return this.#direct;
    // The key is made of the paths as read, so "PROXY a:80" and "proxy a" share a transport.
    // Nothing is awaited from here to the set, so two requests at once can't both make one.
    const key = JSON.stringify(paths);
    const known = this.#transports.get(key);
    if (known) return known;
    // A Map keeps the order of insertion: this is the transport made first, even if it was used a
    // moment ago. The 17th list of paths pushes it out.
    const [oldest] = this.#transports;
    if (oldest && this.#transports.size >= MAX_TRANSPORTS) {
      this.#transports.delete(oldest[0]);
      // Not awaited, so that the new request needn't wait until the old transport's requests are
      // done.
      oldest[1].close().catch(() => {});
    }
    const transport = createDesktopProxyTransport(paths);
    this.#transports.set(key, transport);
    return transport;
  }
}

/** Hands the error to a request in the order in which its handler expects to be called. */
function failingRoute(error: Error): Pick<Dispatcher, 'dispatch'> {
  // The connector fails at once with the given error, so the name is never looked up.
  return new Client('http://unreachable.invalid', { connect: (_target, done) => done(error, null) });
}

/**
 * Asks through node:http, which undici's global dispatcher doesn't touch; with fetch the question
 * would itself need a route.
 */
async function resolvedRule({ port, token }: DesktopProxyResolver, url: string): Promise<string> {
  const answer = await new Promise<string>((resolve, reject) => {
    const asking = request({
      host: '127.0.0.1',
      port,
      path: `/proxy?${new URLSearchParams({ url })}`,
      headers: { Authorization: `Bearer ${token}` },
      timeout: RESOLVER_MS,
    });
    // The timeout event alone ends nothing. Destroying the request raises the error that rejects
    // the promise.
    asking.on('timeout', () => asking.destroy(failure('DESKTOP_PROXY_RESOLUTION_TIMEOUT')));
    asking.on('error', reject);
    asking.on('response', (response) => {
      if (response.statusCode !== 200) {
        response.resume();
        return reject(failure('DESKTOP_PROXY_RESOLUTION_FAILED'));
      }
      let length = 0;
      response.on('data', (chunk: Buffer) => {
        length += chunk.length;
        // Destroying the response with an error makes text() below reject with that same error.
        if (length > MAX_ANSWER) response.destroy(failure('DESKTOP_PROXY_RESPONSE_INVALID'));
      });
      text(response).then(resolve, reject);
    });
    asking.end();
  });
  try {
    // The answer is JSON: "DIRECT" comes with its quotation marks, and they are taken off here.
    return String(JSON.parse(answer));
  } catch {
    throw failure('DESKTOP_PROXY_RESPONSE_INVALID');
  }
}
