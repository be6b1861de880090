/*
 * Counts the requests that reach the backend, to show that equal readings are shared only while
 * they are under way.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../backend/test-backend.ts';
import { forgetComfyReadings, readComfyNodes } from './comfy-nodes.ts';

test('ComfyUI is asked once by all who want to know the same at the same time', async () => {
  const asked: unknown[] = [];
  let isThere = true;
  const backend = testBackend({
    async comfyProxyRequest(request: object) {
      asked.push(request);
      if (!isThere) throw new Error('fetch failed');
      return { serviceId: 's', json: { KSampler: {} } };
    },
  });
  const path = '/object_info';
  const some = { nodeTypes: ['KSampler'] };
  const answers = await Promise.all([some, some, {}].map((request) => readComfyNodes(backend, request)));
  // Three calls make two requests, as the key is the request's JSON. Taking the entries out also
  // starts the later count from zero.
  assert.deepEqual(asked.splice(0), [{ ...some, path }, { path }]);
  for (const answer of answers) assert.deepEqual(answer, { serviceId: 's', nodes: { KSampler: {} } });

  // Nothing is kept, neither an answer nor a failure, and a change makes what is under way worthless.
  isThere = false;
  await assert.rejects(Promise.all([readComfyNodes(backend), readComfyNodes(backend)]), /fetch failed/);
  isThere = true;
  const early = readComfyNodes(backend);
  // Drops the shared readings while early is still pending, so the next call can't join it.
  forgetComfyReadings(backend);
  await Promise.all([early, readComfyNodes(backend)]);
  // One for the shared failure, one for early, one after forgetting.
  assert.equal(asked.length, 3);
});
