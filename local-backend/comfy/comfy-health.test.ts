/*
 * Checks the HTTP probing of ComfyUI against small servers on ports that the system picks. The
 * first test runs its server in a worker, since a server on this thread would stand still along
 * with the client that is being tested. The second test serves a large queue from the same thread
 * and checks the verdict that comes out of both requests.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { Worker } from 'node:worker_threads';
import { probeComfy, requestJson } from './comfy-health.ts';

/** Tells of each request, and answers a moment later, or never. */
const SERVER = `
  const { parentPort } = require('node:worker_threads');
  const server = require('node:http').createServer((request, response) => {
    parentPort.postMessage('asked');
    if (request.url !== '/silent') setTimeout(() => response.end('{"answered":true}'), 50);
  });
  server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port));
`;

test('a ComfyUI that is silent is given up, but not for the time in which the computer stood still', async (context) => {
  const server = new Worker(SERVER, { eval: true });
  context.after(() => server.terminate());
  const [port] = await once(server, 'message');
  // Blocks this thread for 1200 ms, longer than the limit of 1000, once the request has arrived.
  // The worker answers after 50 ms; on waking, the blocked time counts as one step of 100 ms, so
  // the answer still gets through.
  server.once('message', () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1200));
  assert.deepEqual(await requestJson(port, '/queue', 1000), { answered: true });
  await assert.rejects(requestJson(port, '/silent', 100), /^Error: HEALTH_TIMEOUT$/);
});

test('a ComfyUI with a long queue is at work, not silent: each entry holds its whole graph', async (context) => {
  const graph = { 1: { class_type: 'CLIPTextEncode', inputs: { text: 'x'.repeat(30_000) } } };
  // About 1.8 million characters in 60 entries, which must be read whole to parse.
  const pending = Array.from({ length: 60 }, (_, index) => [index, `p${index}`, graph, {}, []]);
  const answers: Record<string, object> = {
    '/queue': { queue_running: [], queue_pending: pending },
    '/system_stats': { system: { comfyui_version: '1.2.3' } },
  };
  const server = createServer(({ url }, response) => response.end(JSON.stringify(answers[url ?? ''])));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  context.after(() => server.close());
  const { ready, busy } = await probeComfy((server.address() as AddressInfo).port);
  assert.deepEqual([ready, busy], [true, true]);
});
