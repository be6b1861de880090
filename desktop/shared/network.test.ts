import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { createNetwork, systemProxy } from '../runtime/system/network.ts';
import { getDesktopNetworkResource, probeNetworkServices } from './network-probe.ts';
import { createDesktopProxyResolver } from './proxy-resolver.ts';

const seen: string[] = [];
const server = createServer((request, response) => {
  seen.push(String(request.url));
  if (request.url?.endsWith('/redirect')) response.writeHead(302, { location: '/' });
  if (!request.url?.endsWith('/silent')) response.end('x'.repeat(10));
});
let address: string;
before(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  address = `127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(() => {
  server.closeAllConnections();
  server.close();
});

test('requests take the way that the user has set, and loopback stays direct', async () => {
  const network = createNetwork(async () => ({ http: address, https: address, bypass: ['*.inner.test'] }));
  const get = (url: string) => getDesktopNetworkResource(network, url, { timeoutMs: 30_000 });
  try {
    assert.equal(await network.resolveProxy('http://example.test/'), 'DIRECT');
    await network.setProxyMode('auto');
    await get('http://example.test/a');
    await get(`http://${address}/b`);
    assert.deepEqual(seen, ['http://example.test/a', '/b']);
    const routes = ['https://example.test/', 'http://a.inner.test/', 'http://[::1]:1/'];
    assert.deepEqual(await Promise.all(routes.map(network.resolveProxy)), [
      `PROXY ${address}`,
      'DIRECT',
      'DIRECT',
    ]);
  } finally {
    await network.setProxyMode('direct');
  }
  await assert.rejects(get('http://example.test/a'), { code: 'ENOTFOUND' });
});

test('the system’s exceptions are names, “*” anywhere and ranges of addresses', async () => {
  const cases: [exception: string, direct: string[], proxied: string[]][] = [
    ['192.168.*', ['192.168.1.20'], ['192.169.1.20']],
    ['192.168.0.0/16', ['192.168.255.1'], ['192.169.0.1', 'nas']],
    ['fd00::/8', ['[fd12::1]'], ['[2001:db8::1]']],
    ['10.*.7', ['10.1.2.7'], ['10.1.2.8']],
    ['*.inner.test', ['a.inner.test', 'inner.test'], ['inner.test.org']],
    ['nas*', ['nas-2'], ['my-nas']],
    ['<local>', ['nas'], ['nas.test', '[fd12::1]']],
    ['not/a/range', [], ['a']],
  ];
  for (const [exception, direct, proxied] of cases) {
    const network = createNetwork(async () => ({ http: address, bypass: [exception] }));
    try {
      await network.setProxyMode('system');
      const route = (host: string) => network.resolveProxy(`http://${host}:8188/queue`);
      const routes = await Promise.all([...direct, ...proxied].map(route));
      const expected = [...direct.map(() => 'DIRECT'), ...proxied.map(() => `PROXY ${address}`)];
      assert.deepEqual(routes, expected, exception);
    } finally {
      await network.setProxyMode('direct');
    }
  }
  // The host's own requests go by the same list.
  for (const exception of ['127.0.0.*', '127.0.0.0/29']) {
    const network = createNetwork(async () => ({ http: address, bypass: [exception] }));
    try {
      await network.setProxyMode('system');
      const nobody = `http://127.0.0.2:${address.split(':')[1]}/`;
      await assert.rejects(getDesktopNetworkResource(network, nobody, { timeoutMs: 30_000 }));
    } finally {
      await network.setProxyMode('direct');
    }
  }
});

test('a proxy that cannot be used or read is none', async () => {
  const proxies = await systemProxy({
    http_proxy: 'http://user:no#escape@proxy.test:3128',
    https_proxy: 'proxy.test:3128',
    all_proxy: 'socks5://127.0.0.1:1080',
  });
  assert.deepEqual(proxies, { http: undefined, https: 'proxy.test:3128', bypass: [] });
});

test('a resource is read within its bounds', async () => {
  const get = (path: string, options: object) =>
    getDesktopNetworkResource({ fetch }, `http://${address}${path}`, { timeoutMs: 30_000, ...options });
  assert.deepEqual(await get('/', { maxBodyBytes: 10 }), { status: 200, body: 'x'.repeat(10) });
  await assert.rejects(get('/', { maxBodyBytes: 9 }), /^Error: DESKTOP_NETWORK_RESPONSE_TOO_LARGE$/);
  await assert.rejects(get('/silent', { timeoutMs: 50 }), /^Error: DESKTOP_NETWORK_TIMEOUT$/);
  await assert.rejects(get('/redirect', { denyRedirects: true }));
});

test('a probe asks each allowed service once', async () => {
  const asked: string[] = [];
  const request = async (url: string) => {
    asked.push(url);
    if (url.endsWith('/down')) throw new Error('no');
    return { status: 404 };
  };
  const urls = ['https://u:p@a.test', ' https://a.test/ ', 'http://localhost:1/down', ''];
  assert.deepEqual(await probeNetworkServices(urls, request), [
    { url: 'https://a.test/', reachable: true, status: 404 },
    { url: 'http://localhost:1/down', reachable: false, error: 'no' },
  ]);
  asked.length = 0;
  const forbidden = probeNetworkServices(['https://a.test', 'http://192.168.0.1'], request);
  await assert.rejects(forbidden, /^Error: network_probe_url_not_allowed$/);
  assert.deepEqual(asked, []);
});

test('only the server child learns the route to an address', async () => {
  const resolver = createDesktopProxyResolver(async (url) => `PROXY for ${url}`);
  const [first, second] = await Promise.all([resolver.environment(), resolver.environment()]);
  assert.equal(first, second);
  const token = first.FABRIO_DESKTOP_PROXY_TOKEN;
  const ask = async (url: string, authorization = `Bearer ${token}`, method = 'GET') => {
    const query = url && `?url=${encodeURIComponent(url)}`;
    const service = `http://127.0.0.1:${first.FABRIO_DESKTOP_PROXY_PORT}/proxy${query}`;
    return fetch(service, { method, headers: { authorization } });
  };
  assert.equal(await (await ask('https://a.test/b')).json(), 'PROXY for https://a.test/b');
  const refused: [number, ...Parameters<typeof ask>][] = [
    [403, 'https://a.test', token],
    [403, 'https://a.test', `Bearer ${token.toUpperCase()}`],
    [404, 'https://a.test', undefined, 'POST'],
    [404, ''],
    [502, 'nothing'],
    [400, 'ftp://a.test'],
    [400, 'https://u@a.test'],
  ];
  for (const [status, ...request] of refused)
    assert.equal((await ask(...request)).status, status, request[0]);
  resolver.close();
});
