// Connects to a target by the first way that works: directly, or through one of the user's proxies. What it stands on takes longer
// to load than most of the application, so it is imported with the first request.
import { lookup } from 'node:dns/promises';
import { isIP, type Socket } from 'node:net';
import { SocksClient } from 'socks';
import { Agent, buildConnector, type Dispatcher, Pool } from 'undici';
import { failure } from '../../config/contracts/failure.ts';
import { errorCode } from '../files/error-code.ts';
import type { ProxyPath } from './proxy-rule.ts';

export interface DesktopProxyTransport {
  dispatch: Dispatcher['dispatch'];
  close(): Promise<void>;
}

type Target = buildConnector.Options;

const CONNECT_MS = 10_000;
const UNAVAILABLE = 'DESKTOP_PROXY_CONNECTION_FAILED';
/** After these the next way is tried. Nothing has been sent to the target by then, so nothing is sent twice. */
const RECOVERABLE = new Set([
  UNAVAILABLE,
  'ECONNREFUSED',
  'ECONNRESET',
  'EAI_AGAIN',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_SOCKET',
]);

/**
 * Serves direct connections, those to a proxy, and TLS within a tunnel, so each of these steps has
 * its own ten seconds.
 */
const connectDirectly = buildConnector({ timeout: CONNECT_MS, allowH2: false });

/**
 * The agent handles the requests and asks connectByFirst whenever it needs a new connection. The
 * ways are therefore tried per connection, not per request: one that is kept open is used again
 * without a new search.
 */
export function createDesktopProxyTransport(
  paths: readonly ProxyPath[],
  options: Pick<Agent.Options, 'headersTimeout' | 'bodyTimeout'> = {},
): DesktopProxyTransport {
  const pools = new Map<ProxyPath, Pool>();

  function poolFor(proxy: ProxyPath): Pool {
    let pool = pools.get(proxy);
    if (!pool) {
      const name = bareHost(new URL(proxy).hostname);
      const servername = isIP(name) ? undefined : name;
      // The proxy proves its own name, not that of the target.
      const connect: buildConnector.connector = (proxyTarget, done) =>
        connectDirectly({ ...proxyTarget, servername }, done);
      // Limits the wait for the proxy's answer to CONNECT. The caller's own timeouts, which may be
      // 0, apply to the target alone.
      pool = new Pool(proxy, { connect, headersTimeout: CONNECT_MS });
      pools.set(proxy, pool);
    }
    return pool;
  }

  function connectBy(path: ProxyPath, target: Target): Promise<Socket> {
    if (path === 'direct') return connected(target);
    if (path === 'unusable') return Promise.reject(failure('DESKTOP_PROXY_SCHEME_UNAVAILABLE'));
    return path.startsWith('socks') ? throughSocks(path, target) : throughTunnel(poolFor(path), target);
  }

  async function connectByFirst(target: Target): Promise<Socket> {
    // The last way stands outside the loop: no other follows it, so its error goes to the caller
    // whatever its code.
    for (const path of paths.slice(0, -1)) {
      try {
        return await connectBy(path, target);
      } catch (error) {
        // A refusal such as DESKTOP_PROXY_HTTP_407, or an "unusable" way, stops the search here;
        // going on would pass over a proxy that the settings put first.
        if (!RECOVERABLE.has(errorCode(error) ?? '')) throw error;
      }
    }
    // An empty list fails as "unusable" instead of quietly going direct.
    return connectBy(paths.at(-1) ?? 'unusable', target);
  }

  const agent = new Agent({
    ...options,
    connect(target: Target, done: buildConnector.Callback) {
      connectByFirst(target).then(
        (socket) => done(null, socket),
        (error) => done(error, null),
      );
    },
  });
  return Object.freeze({
    dispatch: agent.dispatch.bind(agent),
    async close() {
      // The agent waits for its requests, and these may still need a tunnel, so the proxies' pools
      // close after it.
      await agent.close();
      await Promise.all([...pools.values()].map((pool) => pool.close()));
    },
  });
}

function connected(target: Target): Promise<Socket> {
  return new Promise((resolve, reject) => {
    connectDirectly(target, (error, socket) => (error ? reject(error) : resolve(socket as Socket)));
  });
}

/** A target that speaks TLS does so within the tunnel, and proves its own name there. */
function overTunnel(socket: Socket, target: Target): Promise<Socket> | Socket {
  return target.protocol === 'https:' ? connected({ ...target, httpSocket: socket }) : socket;
}

async function throughTunnel(pool: Pool, target: Target): Promise<Socket> {
  const host = target.host ?? target.hostname;
  // `host` already includes a port that was written out, as in far.test:8080. Without one the
  // default is added, since CONNECT needs it: far.test becomes far.test:80.
  const path = target.port ? host : `${host}:${portOf(target)}`;
  const { socket, statusCode } = await pool.connect({ path, headers: { host: path } }).catch((cause) => {
    // A proxy that can't be reached gets one common code, with the reason as its cause. Other
    // errors, such as a bad certificate, pass unchanged and end the search.
    throw RECOVERABLE.has(errorCode(cause) ?? '') ? failure(UNAVAILABLE, {}, { cause }) : cause;
  });
  if (statusCode !== 200) {
    // The empty listener catches a late error of the socket, which would otherwise be thrown as
    // unhandled.
    socket.on('error', () => {}).destroy();
    throw failure(`DESKTOP_PROXY_HTTP_${statusCode}`);
  }
  return overTunnel(socket as Socket, target);
}

async function throughSocks(proxy: ProxyPath, target: Target): Promise<Socket> {
  const { protocol, hostname, port } = new URL(proxy);
  const type = protocol === 'socks5:' ? 5 : 4;
  let socket: Socket;
  try {
    const name = bareHost(target.hostname);
    // SOCKS 4 takes only an IPv4 address, so the name is looked up on this machine. With SOCKS 5
    // the proxy gets the name and looks it up itself.
    const host = type === 5 ? name : (await lookup(name, { family: 4 })).address;
    const made = await SocksClient.createConnection({
      proxy: { host: bareHost(hostname), port: Number(port), type },
      command: 'connect',
      destination: { host, port: portOf(target) },
      timeout: CONNECT_MS,
    });
    socket = made.socket;
  } catch (cause) {
    // Covers the lookup and a refusal by the proxy too, so after any failure here the next way is
    // tried, unlike after an HTTP proxy's refusal.
    throw failure(UNAVAILABLE, {}, { cause });
  }
  // Outside the try, so that a TLS error of the target isn't reported as a proxy that is away.
  return overTunnel(socket, target);
}

/**
 * An empty port becomes 0 and falls through to the protocol's default.
 */
function portOf({ port, protocol }: Target): number {
  return Number(port) || (protocol === 'https:' ? 443 : 80);
}

/**
 * URLs write IPv6 in brackets, while sockets and lookups want it without: [::1] becomes ::1.
 */
function bareHost(host: string): string {
  return host.replace(/^\[|\]$/g, '');
}
