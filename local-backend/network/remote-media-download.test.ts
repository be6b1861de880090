/*
 * Runs downloads and lookups against real servers inside a network of the test's own, so that
 * address checks, redirects, timeouts and file handling are tried together. A web server on port
 * 80 plays the pages, and a TLS server on port 443 plays both public name services. They note what
 * they were asked in `requests` and `names`, which are emptied before each test, as is the one
 * target path that the downloads share. The tests therefore have to run one after another. Where
 * the network can't be made, only the test of URLs by their look still runs.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { publicLookup } from './public-lookup.ts';
import {
  downloadRemoteMedia,
  type RemoteMediaProgress,
  type RemoteMediaRequest,
} from './remote-media-download.ts';
import { validateRemoteUrl } from './remote-url.ts';
import { enterSmallInternet } from './test-public-network.ts';

const internet = enterSmallInternet({
  addresses: ['11.0.0.1', '1.1.1.1', '223.5.5.5'],
  hosts: [
    ['media.test', '11.0.0.1'],
    ['mixed.test', '11.0.0.1'],
    ['mixed.test', '10.0.0.1'],
    ['inner.test', '127.0.0.1'],
    ['behind-proxy.test', '198.18.0.7'],
    ['moved.test', '11.0.0.9'],
  ],
});
const options = { skip: internet ? false : 'this machine makes no namespaces' };

const folder = mkdtempSync(join(tmpdir(), 'fabrio-download-'));
const targetPath = join(folder, 'media');
const requests: IncomingMessage[] = [];
const names: string[] = [];

/**
 * A path without an entry gets no answer at all, just like '/silent'. '/stalled' sends its head
 * and five bytes, then neither goes on nor ends.
 */
const PAGES: Record<string, (response: ServerResponse) => void> = {
  '/picture': (response) => response.writeHead(200, { 'Content-Type': 'Image/PNG; x=1' }).end('0123456789'),
  '/packed': (response) =>
    response.writeHead(200, { 'Content-Encoding': 'gzip' }).end(gzipSync('a'.repeat(5000))),
  '/odd': (response) => response.writeHead(200, { 'Content-Encoding': 'zstd' }).end('x'),
  '/empty': (response) => response.end(),
  '/gone': (response) => response.writeHead(404).end('gone'),
  '/nowhere': (response) => response.writeHead(302).end(),
  '/inside': (response) => response.writeHead(302, { Location: 'http://127.0.0.1/picture' }).end('x'),
  '/inside-by-name': (response) => response.writeHead(302, { Location: 'http://inner.test/picture' }).end(),
  '/half': (response) => response.writeHead(206, { 'Content-Range': 'bytes 0-4/10' }).end('01234'),
  '/whole': (response) => response.writeHead(206, { 'Content-Range': 'bytes 0-4/5' }).end('01234'),
  '/silent': () => {},
  '/stalled': (response) => void response.writeHead(200).write('begin'),
  '/slow': async (response) => {
    for (const part of '0123456789') {
      response.write(part);
      // Under the mocked clock of the long transfer test this wait ends only when the downloading
      // side reports progress and so moves the clock.
      await new Promise((resolve) => setTimeout(resolve, 10_000));
    }
    response.end();
  },
};

const server = createServer((request, response) => {
  requests.push(request);
  const [, count] = /^\/hops\/(\d)$/.exec(request.url ?? '') ?? [];
  if (count === undefined) return void PAGES[request.url ?? '']?.(response);
  // '/hops/3' leads over 2, 1 and 0 to '/picture': four redirects and five requests.
  const next = count === '0' ? '/picture' : `/hops/${Number(count) - 1}`;
  response.writeHead(307, { Location: next }).end('moved');
});
const nameService = createSecureServer((request, response) => {
  const name = new URL(request.url ?? '', 'https://dns').searchParams.get('name') ?? '';
  // The local address tells which of the two name services was asked, since one server plays both.
  names.push(`${request.socket.localAddress} ${name}`);
  // Every name gets the same answer. The alias record comes first, so a lookup that didn't filter
  // by type would pick up a name in place of an address.
  response.end(
    JSON.stringify({
      Status: 0,
      Answer: [
        { type: 5, data: 'alias.test.' },
        { type: 1, data: '11.0.0.1' },
      ],
    }),
  );
});

before(async () => {
  if (!internet) return;
  nameService.setSecureContext({
    key: readFileSync(internet.key),
    cert: readFileSync(internet.certificate),
  });
  await Promise.all([
    once(server.listen(80, '0.0.0.0'), 'listening'),
    once(nameService.listen(443, '0.0.0.0'), 'listening'),
  ]);
});
beforeEach(() => {
  rmSync(targetPath, { force: true });
  // Emptied in place, because the server callbacks hold on to these same arrays.
  requests.length = 0;
  names.length = 0;
});
after(() => {
  for (const running of [server, nameService]) {
    // The silent and stalled pages leave responses open, which `close` alone would wait for.
    running.closeAllConnections();
    running.close();
  }
  rmSync(folder, { recursive: true, force: true });
});

const download = (url: string, more: Partial<RemoteMediaRequest> = {}) =>
  downloadRemoteMedia({ url: url.startsWith('/') ? `http://media.test${url}` : url, targetPath, ...more });

test('what is no address of the open internet is refused by its look', () => {
  const refused: Record<string, string[]> = {
    BROWSER_IMPORT_MEDIA_URL_INVALID: [
      'media.test/a',
      'ftp://media.test/',
      'http://user@media.test/',
      `http://media.test/${'a'.repeat(8193 - 18)}`,
    ],
    BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED: [
      'http://printer.local/',
      'http://LOCALHOST./',
      'http://192.0.0.1/',
      'http://2130706433/',
      'http://[::ffff:127.0.0.1]/',
    ],
  };
  for (const [code, urls] of Object.entries(refused)) {
    for (const url of urls) assert.throws(() => validateRemoteUrl(url), { code }, url);
  }
  assert.equal(validateRemoteUrl('https://media.test/a?b').href, 'https://media.test/a?b');
});

test('a file arrives whole, with its type, its progress and the address it came from', options, async () => {
  const progress: RemoteMediaProgress[] = [];
  const referer = 'https://page.test/secret?token=1';
  const media = await download('/hops/3', { referer, onProgress: (event) => progress.push(event) });
  const finalUrl = 'http://media.test/picture';
  assert.deepEqual(media, { filePath: targetPath, size: 10, mimeType: 'image/png', finalUrl });
  assert.equal(readFileSync(targetPath, 'utf8'), '0123456789');
  // The page sends its head before its length is known, so no `totalBytes` may appear.
  assert.deepEqual(progress.at(-1), { receivedBytes: 10, mimeType: 'image/png' });
  assert.equal(requests.length, 5);
  assert.equal(requests.at(-1)?.headers.referer, 'https://page.test/');
  assert.equal(requests.at(-1)?.headers.host, 'media.test');
});

test('a packed file is stored unpacked, and counted so', options, async () => {
  assert.equal((await download('/packed')).size, 5000);
  assert.equal(readFileSync(targetPath, 'utf8'), 'a'.repeat(5000));
  // Without this the second download would fail with EEXIST before it reached its limit.
  rmSync(targetPath);
  await assert.rejects(download('/packed', { maxBytes: 4999 }), { code: 'BROWSER_IMPORT_MEDIA_TOO_LARGE' });
});

test('a download that fails says why and leaves no file', options, async () => {
  // The codes stand without their common prefix. '/half' announces bytes 0 to 4 of 10, so it's
  // partial, and '/picture' is one byte over its limit of 9.
  const cases: [string, string, Partial<RemoteMediaRequest>?][] = [
    ['/hops/4', 'TOO_MANY_REDIRECTS'],
    ['/inside', 'PRIVATE_ADDRESS_BLOCKED'],
    ['/inside-by-name', 'PRIVATE_ADDRESS_BLOCKED'],
    ['http://mixed.test/picture', 'PRIVATE_ADDRESS_BLOCKED'],
    ['/picture', 'MEDIA_TOO_LARGE', { maxBytes: 9 }],
    ['/odd', 'CONTENT_ENCODING_UNSUPPORTED'],
    ['/empty', 'MEDIA_EMPTY'],
    ['/gone', 'MEDIA_HTTP_404'],
    ['/nowhere', 'MEDIA_HTTP_302'],
    ['/half', 'MEDIA_PARTIAL', { inactivityOnly: true }],
    ['/silent', 'MEDIA_CONNECT_TIMEOUT', { timeoutMs: 200 }],
  ];
  for (const [url, code, more] of cases) {
    await assert.rejects(download(url, more), { code: `BROWSER_IMPORT_${code}` }, `${url} ${code}`);
    assert.ok(!existsSync(targetPath), url);
  }
  // `requests` still holds those of all cases above, as it's emptied per test and not per case.
  assert.ok(!requests.some(({ socket }) => socket.localAddress === '127.0.0.1'));
});

test('a long transfer may run as long as data keeps flowing', options, async ({ mock: { timers } }) => {
  timers.enable({ apis: ['setTimeout'] });
  // Ten seconds pass with each part that arrives.
  const slowly = { timeoutMs: 30_000, onProgress: () => timers.tick(10_000) };
  await assert.rejects(download('/slow', slowly), { code: 'BROWSER_IMPORT_MEDIA_TIMEOUT' });
  assert.ok(!existsSync(targetPath));
  assert.equal((await download('/slow', { ...slowly, inactivityOnly: true })).size, 10);
  rmSync(targetPath);
  // The mocked clock stands still here, so it's the idle limit of the connection that ends this
  // one.
  const stalled = download('/stalled', { timeoutMs: 200, inactivityOnly: true });
  await assert.rejects(stalled, { code: 'BROWSER_IMPORT_MEDIA_TIMEOUT' });
  assert.ok(!existsSync(targetPath));
  assert.equal((await download('/whole', { inactivityOnly: true })).size, 5);
});

test('a file that is there already stays as it is', options, async () => {
  writeFileSync(targetPath, 'mine');
  // The refusal must not trigger the cleanup either, which would delete a file that the download
  // didn't make.
  await assert.rejects(download('/picture'), { code: 'EEXIST' });
  assert.equal(readFileSync(targetPath, 'utf8'), 'mine');
});

test('a download that is called off ends with the caller’s reason', options, async () => {
  const caller = new AbortController();
  const reason = new Error('cancelled');
  // The first report already calls it off, before the file is opened, so the file made afterwards
  // has to be removed again.
  const onProgress = () => caller.abort(reason);
  await assert.rejects(download('/stalled', { signal: caller.signal, onProgress }), reason);
  assert.ok(!existsSync(targetPath));
});

test('names that a local proxy hides are asked for elsewhere', options, async () => {
  assert.equal((await download('http://behind-proxy.test/picture')).size, 10);
  // One entry shows that the system's fake answer led to a single question to the primary service.
  assert.deepEqual(names, ['1.1.1.1 behind-proxy.test']);
  const blocked = { code: 'BROWSER_IMPORT_PROXY_DNS_ADDRESS_BLOCKED' };
  await assert.rejects(publicLookup('behind-proxy.test', { dnsMode: 'system' }), blocked);
  // The public service is still asked, but the fake address is returned so that the proxy can
  // carry the connection.
  const trusted = await publicLookup('behind-proxy.test', { trustedProxyRoute: true });
  assert.deepEqual(trusted, { address: '198.18.0.7', family: 4 });
  const unknown = { code: 'BROWSER_IMPORT_DNS_MODE_INVALID' };
  await assert.rejects(publicLookup('media.test', { dnsMode: 'other' as 'auto' }), unknown);
});

test('a host that can’t be reached gets a second chance at another address', options, async () => {
  assert.equal((await download('http://moved.test/picture')).size, 10);
  assert.deepEqual(names, ['223.5.5.5 moved.test']);
});
