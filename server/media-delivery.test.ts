// Stored media on its way to those who look at it and play it, against the real server.
import assert from 'node:assert/strict';
import { appendFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { TestMedia } from '../local-backend/media/test-media.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { TestServer } from './test-server.ts';

let host: TestMediaServer;
let server: TestServer;
let media: TestMedia;
let projectId: string;

before(async () => {
  host = await startTestMediaServer();
  // The parentheses are needed: without them the line would begin a block and not an assignment to
  // the variables above.
  ({ server, media, projectId } = host);
});
after(() => host.remove());

/**
 * A plain fetch that adds no token. Callers pass the header where a path needs it, and leaving it
 * out shows which paths do without.
 */
const read = (path: string, headers: Record<string, string> = {}, method = 'GET') =>
  fetch(server.origin + path, { method, headers });

test('a film plays under a handle, in ranges, until it is changed or let go', async () => {
  const film = await host.imported('video', media.film('film.mp4', { seconds: 2 }));
  const node = film.answer.document.nodes.at(-1);
  // The duration is rounded, since an encoded film needn't last exactly two seconds.
  assert.deepEqual([node.data.width, node.data.height, Math.round(node.data.duration)], [320, 180, 2]);
  const handles = '/api/media/project-streams';
  assert.equal((await read(handles, {}, 'POST')).status, 401);
  const wanted = { projectId, assetKey: `${projectId}:${film.assetId}` };
  const stream = await server.ask(handles, wanted);
  const { streamPath, streamId, size } = stream;
  assert.equal(streamPath, `/files/project-streams/${streamId}`);

  // A negative range asks for the last bytes: of a file of size bytes, 200 of them run from size -
  // 200 to size - 1. No token is sent, so the handle in the path is enough.
  const tail = await read(streamPath, { range: 'bytes=-200' });
  assert.deepEqual(
    [tail.status, tail.headers.get('content-range'), (await tail.arrayBuffer()).byteLength],
    [206, `bytes ${size - 200}-${size - 1}/${size}`, 200],
  );
  // In turn: a start behind the end, two ranges at once, no numbers, a tail of zero bytes, and an
  // end before the start. None of them falls back to the whole file.
  for (const range of [`bytes=${size}-`, 'bytes=0-1,5-6', 'bytes=-', 'bytes=-0', 'bytes=9-2']) {
    assert.equal((await read(streamPath, { range })).status, 416, range);
  }
  assert.equal((await read(`${streamPath}?x`)).status, 404);
  const { headers } = await read(streamPath, {}, 'HEAD');
  assert.equal(headers.get('content-type'), 'video/mp4');
  assert.equal(headers.get('content-security-policy'), 'sandbox');

  // A second handle for the same film, so that letting it go leaves the first one usable for the
  // steps below. Another project can't release it, even if it knows the id.
  const other = await server.ask(handles, wanted);
  const foreign = await server.ask(handles, { projectId: 'other', streamId: other.streamId }, 'DELETE');
  assert.equal(foreign.error, 'project_media_scope_mismatch');
  assert.equal((await server.ask(handles, { projectId, streamId: other.streamId }, 'DELETE')).ok, true);
  assert.equal((await read(other.streamPath)).status, 404);

  // One more byte is enough for the film to count as changed. The first read reports that and
  // gives up the handle, so the second finds no stream at all.
  appendFileSync(film.path, 'x');
  const changed = await read(streamPath);
  assert.deepEqual([changed.status, (await changed.json()).error], [409, 'project_media_changed']);
  assert.equal((await (await read(streamPath)).json()).error, 'project_media_stream_unavailable');
  assert.equal(
    (await server.ask(`/files/id/${film.assetId}?projectId=${projectId}`)).error,
    'asset_integrity_mismatch',
  );
});

test('a stored page is sent as what it is, and can run nothing', async () => {
  const path = join(media.folder, 'page.html');
  // The script tag has 18 characters and 500 more follow, 518 in all. Each of the 500 takes three
  // bytes in UTF-8, so the previews below show that characters are counted, not bytes.
  writeFileSync(path, `<script>1</script>${'字'.repeat(500)}`);
  const { assetId } = await host.imported('file', path);
  const answer = await read(`/files/id/${assetId}?projectId=${projectId}`, {
    'x-quillion-token': server.token,
  });
  assert.match(String(answer.headers.get('content-type')), /^text\/html/);
  assert.equal(answer.headers.get('content-security-policy'), 'sandbox');
  assert.equal(answer.headers.get('x-content-type-options'), 'nosniff');

  // Zero gives the default of 200, a negative number is raised to 1, a fraction is cut to 7, and a
  // number beyond the end gives all 518, the one case that isn't truncated.
  const previews: [chars: string, length: number][] = [
    ['0', 200],
    ['-5', 1],
    ['7.9', 7],
    ['10000', 518],
  ];
  for (const [chars, length] of previews) {
    const preview = await server.ask(
      `/api/asset/text-preview?projectId=${projectId}&assetId=${assetId}&chars=${chars}`,
    );
    assert.deepEqual([preview.text.length, preview.truncated], [length, length < 518], chars);
  }
  const observed = await server.ask('/api/media/readability', {
    projectId,
    inputs: [assetId, 'asset:gone', assetId],
  });
  // Three inputs give two answers, because the asset named twice is reported once. A missing asset
  // gets a reason, while the malformed 'x' below has the whole request refused.
  assert.deepEqual(
    observed.map(({ readable, reason }: { readable: boolean; reason?: string }) => reason ?? readable),
    [true, 'asset_not_found'],
  );
  const refused = await server.ask('/api/media/readability', { projectId, inputs: [assetId, 'x'] });
  assert.equal(refused.error, 'media_readability_inputs_invalid');
  const thumbnail = await server.ask(`/api/thumbnail/id/${assetId}?projectId=${projectId}`);
  assert.equal(thumbnail.error, 'asset_thumbnail_unavailable');
});

test('while a large file is checked, others are served', async () => {
  const path = join(media.folder, 'large.bin');
  writeFileSync(path, 'large');
  // Lengthens the file to 96 MiB, filled up with zeros, without writing that much from here.
  truncateSync(path, 96 * 1024 ** 2);
  const { assetId } = await host.imported('file', path);
  let isDone = false;
  // Not awaited, so that the loop can run beside it. Just ten bytes are asked for, but the whole
  // file has to be checked before they are sent.
  const delivered = read(`/files/id/${assetId}?projectId=${projectId}`, {
    'x-quillion-token': server.token,
    range: 'bytes=0-9',
  }).finally(() => {
    // Set on failure too, or the loop below would never end.
    isDone = true;
  });
  let served = 0;
  // If the check held up the server, the first health request would wait until it was over, and
  // hardly any would be counted. More than two show that others get their turn in between.
  while (!isDone) {
    await (await read('/agent/health')).arrayBuffer();
    served += 1;
    await sleep(1);
  }
  assert.equal((await delivered).status, 206);
  assert.ok(served > 2, `${served} others were served`);
});
