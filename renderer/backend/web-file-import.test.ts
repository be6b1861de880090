/*
 * Imports two files through a send that records each request and accepts it, then compares the
 * names uploaded with the labels committed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importWebFiles } from './web-file-import.ts';

test('a file comes in under its whole name, however long that is', async () => {
  // 90 characters of three bytes and the ending make 274 bytes, over the limit of 240, so the name
  // is cut and the label carries the whole one.
  const name = `${'片'.repeat(90)}.mp4`;
  const sent: { path: string; body: Record<string, unknown> }[] = [];
  const send = async (request: object) => {
    sent.push(request as (typeof sent)[number]);
    return { ok: true, path: 'staged' };
  };
  const files = [new File(['x'], name), new File(['x'], 'b.png')];
  const items = files.map((file) => ({ file }));
  await importWebFiles(send, { expectedRevision: 1, items }, false);
  const uploaded = sent.filter(({ path }) => path === '/api/upload').map(({ body }) => String(body.name));
  assert.deepEqual(uploaded, [`${'片'.repeat(60)}.mp4`, 'b.png']);
  const { body } = sent.find(({ path }) => path === '/api/upload/commit')!;
  assert.deepEqual(
    (body.items as Record<string, unknown>[]).map(({ label }) => label),
    [name, undefined],
  );
});
