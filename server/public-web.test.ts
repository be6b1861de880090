// The real server in a small internet: what it fetches, from where, and what it leaves alone.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo, Server } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import { createDesktopProxyResolver } from '../desktop/shared/proxy-resolver.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { startTestServer, type TestServer } from './test-server.ts';

const internet = enterSmallInternet({
  addresses: ['11.0.0.1'],
  hosts: [
    ['site.test', '11.0.0.1'],
    ['www.bing.com', '11.0.0.1'],
    ['www.baidu.com', '11.0.0.1'],
    ['docs.python.org', '11.0.0.1'],
    ['mixed.test', '11.0.0.1'],
    ['mixed.test', '127.0.0.1'],
  ],
});
const options = { skip: internet ? false : 'this machine makes no namespaces' };

/**
 * The resolver gets this through a closure, so a test can change the rule while the server runs.
 * beforeEach does not reset it: a test added after the search would start with the refusing proxy.
 */
let rule = 'DIRECT';
const resolver = createDesktopProxyResolver(async () => rule);
let requests: string[] = [];
const answerRequest: RequestListener = (request, response) => {
  requests.push(`${request.socket.localAddress} ${request.headers.host}${request.url}`);
  const path = request.url ?? '';
  // The digit is the number of redirects still to come: /hops/4 leads over 3, 2 and 1 to /, which
  // makes four.
  const hops = /^\/hops\/(\d)$/.exec(path)?.[1];
  if (hops)
    return void response.writeHead(302, { Location: `/${hops === '1' ? '' : `hops/${+hops - 1}`}` }).end();
  if (path === '/inside') return void response.writeHead(302, { Location: 'http://127.0.0.1/' }).end();
  if (path.startsWith('/link?'))
    return void response.writeHead(302, { Location: path.slice('/link?'.length) }).end();
  if (path === '/picture') return void response.writeHead(200, { 'Content-Type': 'image/png' }).end('x');
  // This is 2,097,153 bytes, one more than 2 MiB.
  if (path === '/large')
    return void response.writeHead(200, { 'Content-Type': 'text/plain' }).end('x'.repeat(2 ** 21 + 1));
  if (path === '/gone') return void response.writeHead(404).end();
  // The odd capitals and the charset are deliberate input: the first test expects plain
  // "text/html" back.
  response.setHeader('Content-Type', 'Text/HTML; charset=utf-8');
  const item = '<item><title>Found</title><link>https://site.test/a</link></item>';
  response.end(path.startsWith('/search') ? item : '<title>Site</title><p>Words');
};
const site = createServer(answerRequest);
const secureSite = createSecureServer(answerRequest);
/**
 * Node hands a CONNECT request to this event and not to the request listener, so the refusal is
 * written to the raw socket.
 */
const refusingProxy = createServer().on('connect', (_request, socket) =>
  socket.end('HTTP/1.1 407 No\r\n\r\n'),
);

let server: TestServer;
before(async () => {
  if (!internet) return;
  // The secure server was made without a certificate, because the paths of key and certificate are
  // known only where the small internet exists. They have to be in place before the first
  // handshake.
  secureSite.setSecureContext({
    key: readFileSync(internet.key),
    cert: readFileSync(internet.certificate),
  });
  const ports: [Server, number][] = [
    [site, 80],
    [secureSite, 443],
    [refusingProxy, 0],
  ];
  for (const [listener, port] of ports) await once(listener.listen(port, '0.0.0.0'), 'listening');
  server = await startTestServer(await resolver.environment());
});
beforeEach(() => {
  requests = [];
});
after(() => {
  // The server is undefined when the tests were skipped, since the set-up then returns early.
  server?.remove();
  resolver.close();
  for (const listener of [site, secureSite, refusingProxy]) {
    listener.closeAllConnections();
    listener.close();
  }
});

const read = (url: string) => server.ask(`/api/web/fetch?url=${encodeURIComponent(url)}`);

test('a public page is read as text, also after redirects', options, async () => {
  // The time differs with each run, so it is taken out before the exact comparison. The expected
  // address is the last one of the chain, without the fragment.
  const { fetchedAt, ...page } = await read('http://site.test/hops/4#part');
  assert.ok(Date.parse(fetchedAt) > 0);
  assert.deepEqual(page, {
    url: 'http://site.test/',
    title: 'Site',
    contentType: 'text/html',
    content: 'Site Words',
    truncated: false,
  });
  // An address without a scheme is taken as https, so this one is answered by the secure listener.
  assert.equal((await read('site.test')).url, 'https://site.test/');
});

test('nothing of the user’s own network is read, by whatever name', options, async () => {
  const addresses = [
    '127.0.0.1',
    'http://[::ffff:7f00:1]/',
    'http://[::1]/',
    'http://10.1.2.3/',
    'a.local',
    'localhost',
    'http://mixed.test/',
  ];
  for (const address of [...addresses, 'http://198.18.0.7/', 'http://203.0.77.1/']) {
    assert.equal((await read(address)).error, 'WEB_FETCH_PRIVATE_ADDRESS', address);
  }
  // The refusals come before any request is sent, also for mixed.test, whose public address would
  // have answered.
  assert.deepEqual(requests, []);
  assert.equal((await read('http://site.test/inside')).error, 'WEB_FETCH_PRIVATE_ADDRESS');
  // The public page itself is asked once. Its redirect to loopback is checked again and not
  // followed.
  assert.deepEqual(requests, ['11.0.0.1 site.test/inside']);
});

test('a page that is read without a question leads to no owner who would hear of it', options, async () => {
  // The redirect to site.test is reported with its target and not followed, as the single request
  // shows. The one to docs.python.org further down is followed.
  const elsewhere = await read('http://www.baidu.com/link?http://site.test/4');
  assert.match(elsewhere.error, /^WEB_FETCH_LEADS_ELSEWHERE.* http:\/\/site\.test\/4$/);
  assert.deepEqual(requests, ['11.0.0.1 www.baidu.com/link?http://site.test/4']);
  const known = await read('http://www.baidu.com/link?http://docs.python.org/3/');
  assert.equal(known.url, 'http://docs.python.org/3/');
});

test('what is no page is refused with its reason', options, async () => {
  // /hops/5 needs five redirects and is refused, while the first test reads /hops/4 with its four.
  const cases = {
    'ftp://site.test/': 'URL_INVALID',
    'http://user@site.test/': 'URL_INVALID',
    'http://site.test:8080/': 'URL_INVALID',
    'http://site.test/hops/5': 'REDIRECT_INVALID',
    'http://site.test/gone': 'UPSTREAM_404',
    'http://site.test/picture': 'CONTENT_TYPE_UNSUPPORTED',
    'http://site.test/large': 'BODY_TOO_LARGE',
  };
  for (const [url, code] of Object.entries(cases)) assert.equal((await read(url)).error, `WEB_FETCH_${code}`);
});

test('a search goes the way of the desktop’s proxy settings', options, async () => {
  const search = () => server.ask('/api/web/search?q=fox%20%26%20hen&maxResults=3');
  rule = 'PROXY 127.0.0.1:1; DIRECT';
  const { searchedAt, ...found } = await search();
  assert.ok(Date.parse(searchedAt) > 0);
  // The snippet is empty because the item served above has no description.
  const results = [{ title: 'Found', url: 'https://site.test/a', snippet: '' }];
  assert.deepEqual(found, { source: 'bing-rss', query: 'fox & hen', results });
  assert.deepEqual(requests, ['11.0.0.1 www.bing.com/search?format=rss&q=fox%20%26%20hen']);
  // This proxy does answer, with a 407. That counts as a result: DIRECT is not tried, and the
  // number of requests stays at one.
  rule = `PROXY 127.0.0.1:${(refusingProxy.address() as AddressInfo).port}; DIRECT`;
  assert.match(JSON.stringify(await search()), /DESKTOP_PROXY_HTTP_407/);
  assert.equal(requests.length, 1);
});
