/*
 * Sends real requests through the installed proxy support and looks at which way they took. A
 * target, an HTTP proxy and a small SOCKS server listen on local ports, and a resolver answers
 * with whatever `rule` holds at the moment. `get` sets the rule, empties the three records and
 * fetches; the tests then compare what the resolver was asked, what arrived and which tunnels were
 * wanted. Rule and records are shared, so requests have to run one after another.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import {
  type AddressInfo,
  connect,
  createServer as createTcpServer,
  type Server,
  type Socket,
} from 'node:net';
import { after, before, test } from 'node:test';
import { createDesktopProxyResolver } from '../../desktop/shared/proxy-resolver.ts';
import { installDesktopProxy } from './desktop-proxy.ts';
import { desktopProxyEndpoint, proxyPaths } from './proxy-rule.ts';

let rule = 'DIRECT';
let asked: string[] = [];
/**
 * Called for each question, so a changed `rule` holds from the next request on, with nothing
 * installed anew.
 */
const resolver = createDesktopProxyResolver(async (url) => {
  asked.push(url);
  return rule;
});

/** Who came to the target, and what the proxy was asked for. */
let arrived: string[] = [];
let tunnels: string[] = [];
const target = createServer((request: IncomingMessage, response) => {
  arrived.push(`${request.method} ${request.url}`);
  request.resume().on('end', () => response.end('here'));
});
const proxy = createServer().on('connect', (request: IncomingMessage, socket: Socket) => {
  tunnels.push(`${request.url} ${request.headers.host}`);
  if (request.url?.startsWith('refused.test')) return void socket.end('HTTP/1.1 407 No\r\n\r\n');
  // Whatever name the tunnel is for, it ends at the target. So far.test needs no entry in any name
  // service.
  const onward = connect(portOf(target), '127.0.0.1', () => {
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    onward.pipe(socket).pipe(onward);
  });
});
/** As little of SOCKS 5 as a connection by name needs. */
const socks = createTcpServer((socket) => {
  // The client sends its greeting first and names its target only after the answer, hence one
  // listener within the other.
  socket.once('data', () => {
    socket.write(Buffer.from([5, 0]));
    socket.once('data', (wanted: Buffer) => {
      // Byte 4 holds the length of the name and the name follows: far.test, 8 long, is bytes 5 to
      // 12.
      tunnels.push(`socks ${wanted.subarray(5, 5 + Number(wanted[4]))}`);
      const onward = connect(portOf(target), '127.0.0.1', () => {
        socket.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
        onward.pipe(socket).pipe(onward);
      });
    });
  });
});

let uninstall: (() => Promise<void>) | undefined;
before(async () => {
  for (const server of [target, proxy, socks]) {
    await once((server as Server).listen(0, '127.0.0.1'), 'listening');
  }
  uninstall = installDesktopProxy(await resolver.environment());
});
after(async () => {
  // Goes first, while the resolver and the servers are still there for the transports that are
  // being closed.
  await uninstall?.();
  resolver.close();
  target.closeAllConnections();
  proxy.closeAllConnections();
  for (const server of [target, proxy, socks]) server.close();
});

const portOf = (server: Server) => (server.address() as AddressInfo).port;
async function get(wanted: string, url = `http://127.0.0.1:${portOf(target)}/a`, init?: RequestInit) {
  rule = wanted;
  [asked, arrived, tunnels] = [[], [], []];
  return (await fetch(url, init)).text();
}
/**
 * fetch rejects with an error of its own and keeps the one from the connection as its cause.
 */
const failing = (code: string) => (error: Error) => (error.cause as { code?: string })?.code === code;

test('a rule is read as the ways to a target, in their order', () => {
  // The SOCKS5 entry has no port and gets 1080; the gap between the two semicolons is dropped. An
  // unknown keyword and port 0 each keep a place as "unusable", so that the order stays true.
  const rule = 'PROXY 10.0.0.2:3128; socks5 [::1];HTTPS proxy.test ; SOCKS a:9;; QUIC a:1; PROXY a:0; direct';
  const paths = 'http://10.0.0.2:3128 socks5://[::1]:1080 https://proxy.test:443 socks4://a:9';
  assert.deepEqual(proxyPaths(rule), [...paths.split(' '), 'unusable', 'unusable', 'direct']);
  assert.throws(() => desktopProxyEndpoint('PROXY a b'), { code: 'DESKTOP_PROXY_SCHEME_UNAVAILABLE' });
});

test('without a resolver that can be asked, requests go their own way', async () => {
  const { FABRIO_DESKTOP_PROXY_TOKEN: token, FABRIO_DESKTOP_PROXY_PORT: port } = await resolver.environment();
  // A token one character short, one with a capital letter, port 0, and nothing at all. The
  // replaced first character makes sure of a capital even if the token were all digits.
  for (const [givenPort, givenToken] of [
    [port, token.slice(1)],
    [port, token.toUpperCase().replace(/^./, 'A')],
    ['0', token],
    [undefined, undefined],
  ]) {
    const environment = { FABRIO_DESKTOP_PROXY_PORT: givenPort, FABRIO_DESKTOP_PROXY_TOKEN: givenToken };
    assert.equal(installDesktopProxy(environment), undefined);
  }
});

test('requests go directly, through a proxy, or past one that is away', async () => {
  const url = `http://127.0.0.1:${portOf(target)}/a`;
  assert.equal(await get('DIRECT'), 'here');
  assert.deepEqual([asked, arrived, tunnels], [[url], ['GET /a'], []]);
  const body = { method: 'POST', body: 'words' };
  // Port 1 refuses the connection, which lets the next way be tried. A single POST in `arrived`
  // shows that the body wasn't sent twice.
  assert.equal(await get('PROXY 127.0.0.1:1; DIRECT', url, body), 'here');
  assert.deepEqual([arrived, tunnels], [['POST /a'], []]);
  assert.equal(await get(`PROXY 127.0.0.1:${portOf(proxy)}`, 'http://far.test/b'), 'here');
  assert.deepEqual([arrived, tunnels], [['GET /b'], ['far.test:80 far.test:80']]);
  assert.equal(await get(`SOCKS5 127.0.0.1:${portOf(socks)}`, 'http://far.test/c'), 'here');
  assert.deepEqual([arrived, tunnels], [['GET /c'], ['socks far.test']]);
});

test('a way that can’t be read or that refuses ends the request', async () => {
  // A 407 is an answer, not a failure to connect, so the DIRECT after it is not tried.
  const refusing = `PROXY 127.0.0.1:${portOf(proxy)}; DIRECT`;
  await assert.rejects(get(refusing, 'http://refused.test/'), failing('DESKTOP_PROXY_HTTP_407'));
  // The first has an unusable way in front, which ends the search before DIRECT; the other two
  // hold no directive at all.
  for (const unreadable of ['QUIC a:1; DIRECT', ';', '']) {
    await assert.rejects(get(unreadable), failing('DESKTOP_PROXY_SCHEME_UNAVAILABLE'));
  }
  await assert.rejects(get('PROXY 127.0.0.1:1'), failing('DESKTOP_PROXY_CONNECTION_FAILED'));
  // 9000 characters are more than the 8192 bytes that the dispatcher accepts as an answer.
  await assert.rejects(get('D'.repeat(9000)), failing('DESKTOP_PROXY_RESPONSE_INVALID'));
  assert.deepEqual(arrived, []);
  assert.equal(await get('DIRECT'), 'here');
});

test('many different rules in a row all work', async () => {
  // 18 rules are more than the 16 transports that are kept, so early ones are closed along the
  // way.
  for (let index = 1; index <= 18; index += 1) {
    assert.equal(await get(`PROXY 127.0.0.1:${index}; DIRECT`), 'here');
  }
  // This rule's transport has been pushed out by now and has to be made again.
  assert.equal(await get('PROXY 127.0.0.1:1; DIRECT'), 'here');
});
