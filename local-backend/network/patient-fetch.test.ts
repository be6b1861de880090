/*
 * Checks that createPatientFetch takes the way its resolver names and sends a body once. A local
 * target records method and body, and a proxy records the tunnels it is asked for and leads them
 * all to that target. The same fetch is used for a direct request and then for one by proxy.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { test } from 'node:test';
import { createPatientFetch } from './patient-fetch.ts';

test('a request goes the way that the system names, and is sent once', async (context) => {
  const seen: string[] = [];
  const target = createServer(async (request, response) => {
    seen.push(`${request.method} ${Buffer.concat(await request.toArray())}`);
    response.end('made');
  }).listen(0, '127.0.0.1');
  const portOf = (server: typeof target) => (server.address() as AddressInfo).port;
  const tunnels: (string | undefined)[] = [];
  const proxy = createServer().on('connect', (request: IncomingMessage, socket: Socket) => {
    tunnels.push(request.url);
    const onward = connect(portOf(target), '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      onward.pipe(socket).pipe(onward);
    });
  });
  proxy.listen(0, '127.0.0.1');
  await Promise.all([once(target, 'listening'), once(proxy, 'listening')]);
  context.after(() => {
    for (const server of [target, proxy]) {
      server.close();
      server.closeAllConnections();
    }
  });
  // The resolver reads this variable at each request, so a new value changes the way of the next
  // one.
  let rule = 'DIRECT';
  const send = createPatientFetch(async () => rule);
  const post = async (url: string) => (await send(url, { method: 'POST', body: 'film' })).text();
  assert.equal(await post(`http://127.0.0.1:${portOf(target)}/`), 'made');
  // Nothing is expected to listen at the first proxy, so the second has to carry the request.
  rule = `PROXY 127.0.0.1:9; PROXY 127.0.0.1:${portOf(proxy)}`;
  assert.equal(await post('http://provider.test/'), 'made');
  // Two requests, two arrivals: the failed first proxy caused no second POST. Only the request by
  // name went through a tunnel.
  assert.deepEqual([seen, tunnels], [['POST film', 'POST film'], ['provider.test:80']]);
});
