/*
 * Runs sendLocalBinary behind a real HTTP server and reads its answers with fetch. A table of
 * Range headers is checked for status, headers and exact bytes. At the end a file shorter than its
 * announced size must make the client fail instead of wait.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sendLocalBinary } from './binary-response.ts';

test('a file is sent whole or in one range', async (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-binary-'));
  // Each byte equals its own position, so a range that is off by one shows in the content.
  const content = Buffer.from(Array.from({ length: 100 }, (_, index) => index));
  writeFileSync(join(folder, 'clip'), content);
  writeFileSync(join(folder, 'empty'), '');
  writeFileSync(join(folder, 'shortened'), content);
  const server = createServer((req, res) => {
    const name = req.url!.slice(1);
    // The announced size, not a measured one: 'shortened' claims 200 bytes but holds 100.
    const size = { clip: 100, shortened: 200 }[name] ?? 0;
    sendLocalBinary(req, res, { filePath: join(folder, name), size, mimeType: 'video/mp4', sha256: 'ab' });
  });
  context.after(() => {
    server.close();
    rmSync(folder, { recursive: true });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;

  const cases: [
    name: string,
    range: string,
    status: number,
    contentRange: string | null,
    first?: number,
    last?: number,
  ][] = [
    ['clip', '', 200, null, 0, 99],
    ['clip', 'bytes=0-', 206, 'bytes 0-99/100', 0, 99],
    ['clip', 'bytes=-', 206, 'bytes 0-99/100', 0, 99],
    ['clip', 'bytes=10-5000', 206, 'bytes 10-99/100', 10, 99],
    ['clip', 'bytes=7-7', 206, 'bytes 7-7/100', 7, 7],
    ['clip', 'bytes=-3', 206, 'bytes 97-99/100', 97, 99],
    ['clip', 'bytes=-500', 206, 'bytes 0-99/100', 0, 99],
    ['clip', 'bytes=-0', 416, 'bytes */100'],
    ['clip', 'bytes=100-', 416, 'bytes */100'],
    ['clip', 'bytes=50-10', 416, 'bytes */100'],
    ['clip', 'bytes=0-1,5-6', 416, 'bytes */100'],
    ['clip', 'bytes=99999999999999999999-', 416, 'bytes */100'],
    ['empty', '', 200, null],
    ['empty', 'bytes=0-', 416, 'bytes */0'],
  ];
  for (const [name, range, status, contentRange, first, last] of cases) {
    const answer = await fetch(`http://127.0.0.1:${port}/${name}`, { headers: range ? { range } : {} });
    // `last` is inclusive and subarray's end is not: for 97 to 99 it takes subarray(97, 100),
    // three bytes.
    const expected = first === undefined ? Buffer.alloc(0) : content.subarray(first, last! + 1);
    assert.equal(answer.status, status, range);
    assert.equal(answer.headers.get('content-range'), contentRange);
    assert.equal(answer.headers.get('etag'), '"sha256-ab"');
    assert.deepEqual(Buffer.from(await answer.arrayBuffer()), expected, range);
  }

  // It was measured before somebody cut it: the client hears at once that nothing more will come.
  for (const headers of [undefined, { range: 'bytes=50-' }]) {
    // The range announces 150 bytes, 50 to 199, of which only 50 exist.
    const request: RequestInit = { signal: AbortSignal.timeout(30_000), ...(headers && { headers }) };
    const content = fetch(`http://127.0.0.1:${port}/shortened`, request).then((answer) => answer.bytes());
    // fetch reports a broken connection as a TypeError. The timeout would reject with a
    // TimeoutError, so a client left waiting fails the test.
    await assert.rejects(content, { name: 'TypeError' });
  }
});
