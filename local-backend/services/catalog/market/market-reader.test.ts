import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { createMarketReader } from './market-reader.ts';

test('a market that leads elsewhere, floods or never ends is left', async (context) => {
  const part = Buffer.alloc(64 * 1024);
  const market = createServer((request, response) => {
    if (request.url === '/away') return response.writeHead(302, { location: '/good' }).end();
    if (request.url === '/good') return response.end('good');
    if (request.url === '/announced')
      return response.writeHead(200, { 'content-length': 2 ** 21 }).flushHeaders();
    const flood = () => {
      while (request.url === '/flood' && !response.destroyed && response.write(part));
    };
    response.on('drain', flood).write('[');
    return flood();
  }).listen(0, '127.0.0.1');
  await once(market, 'listening');
  context.after(() => {
    market.close();
    market.closeAllConnections();
  });
  const read = (path: string, timeoutMs = 30_000) =>
    createMarketReader(fetch)(`http://127.0.0.1:${(market.address() as AddressInfo).port}${path}`, {
      timeoutMs,
    });
  assert.equal(String(await read('/good')), 'good');
  await assert.rejects(read('/away'));
  for (const path of ['/announced', '/flood']) {
    await assert.rejects(read(path), { message: 'skill_market_index_too_large' });
  }
  await assert.rejects(read('/silent', 200), { name: 'AbortError' });
});
