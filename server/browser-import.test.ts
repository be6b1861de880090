// Takes what a browser sent from a small internet into a project.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

const internet = enterSmallInternet({ addresses: ['11.0.0.1'], hosts: [['site.test', '11.0.0.1']] });
const options = { skip: internet ? false : 'this machine makes no namespaces' };

const media = createTestMedia({ after });
/**
 * What the site serves, by request path. The tests fill it as they go, and a path that isn't in it
 * answers 404.
 */
const files = new Map<string, [type: string, path: string]>();
const waiting: ServerResponse[] = [];
const site = createServer(({ url = '' }, response) => {
  const [type, path] = files.get(url) ?? [];
  if (url === '/endless') {
    waiting.push(response);
    // Announces 1000 bytes, sends the 5 of "begin" and never ends, so a download of it hangs until
    // one side breaks it off.
    response.writeHead(200, { 'Content-Type': 'video/mp4', 'Content-Length': 1000 }).write('begin');
  } else if (type && path) response.writeHead(200, { 'Content-Type': type }).end(readFileSync(path));
  else response.writeHead(404).end();
});

let server: TestServer;
before(async () => {
  if (!internet) return;
  await once(site.listen(80, '11.0.0.1'), 'listening');
  server = await startTestServer({ QUILLION_PROJECT_ROOT: media.folder });
  const initialDocument = { version: '1', nodes: [], edges: [], viewport: { x: 0, y: 0, zoom: 1 } };
  await server.ask('/api/projects', { projectId: 'film', expectedRevision: 0, initialDocument });
});
after(() => {
  // The server is undefined when the setup returned early, hence the question mark. Connections
  // are closed by force before the site, because close alone would wait for the response of
  // /endless that never ends.
  server?.remove();
  site.closeAllConnections();
  site.close();
});

const open = (): Promise<Answer> => server.ask('/api/projects/film');
const pending = (): Promise<Answer[]> => server.ask('/api/browser-import/pending');
const send = (id: string, fields: Record<string, string>): Promise<Answer> => {
  const query = new URLSearchParams({ v: '1', id, source: 'http://site.test/page', ...fields });
  return server.ask('/api/browser-import/enqueue', { url: `fabrio://import?${query}` });
};
/**
 * Reads the current revision just before it asks, so a test needn't follow the changes of earlier
 * ones. What is in more comes last and wins: expectedRevision 99 replaces the revision that was
 * read.
 */
const approve = async (requestId: string, more = {}): Promise<Answer> =>
  server.ask('/api/browser-import/approve', {
    requestId,
    projectId: 'film',
    expectedRevision: (await open()).revision,
    position: { x: 0, y: 0 },
    avoidOverlap: true,
    ...more,
  });
/**
 * The names left in the staging folder. A folder that was never made counts as empty.
 */
const staged = () => {
  const folder = join(media.folder, '.quillion', 'projects', '_browser-import-staging');
  return existsSync(folder) ? readdirSync(folder) : [];
};

test('a text waits until it is taken, and is taken once', options, async () => {
  assert.equal((await send('text-one', { kind: 'text', text: 'Fog' })).accepted, true);
  assert.equal((await send('text-one', { kind: 'text', text: 'Fog' })).duplicate, true);
  // A refusal for a wrong revision must not use up the entry: it is still pending afterwards, and
  // the next approval with the right revision takes it.
  assert.equal((await approve('text-one', { expectedRevision: 99 })).error, 'revision_conflict');
  assert.equal((await pending()).length, 1);
  const taken = await approve('text-one');
  assert.deepEqual([taken.ok, taken.nodeId], [true, 'browser_text_text-one']);
  assert.equal((await pending()).length, 0);
  assert.equal((await open()).document.nodes[0].data.text, 'Fog');
  // An id that was already taken isn't queued again. Sending it answers with the node made the
  // first time, and approving it once more is refused.
  assert.equal((await send('text-one', { kind: 'text', text: 'Fog' })).completed.nodeId, taken.nodeId);
  assert.equal((await approve('text-one')).error, 'BROWSER_IMPORT_NOT_AUTHORIZED');
});

test('what is streamed in pieces becomes one file', options, async () => {
  const film = media.film('whole.mp4', { seconds: 6 });
  // HLS is cut at keyframes only, so -g 25 sets one at least every 25 frames; without it the film
  // might stay in a single piece and joining would go untested. The second case makes an init file
  // and .m4s pieces in place of .ts, the third has sound alone.
  const cases: [name: string, kind: string, ...args: string[]][] = [
    ['film', 'video', '-c:v', 'libx264', '-g', '25'],
    ['boxes', 'video', '-c:v', 'libx264', '-g', '25', '-hls_segment_type', 'fmp4'],
    ['song', 'audio', '-vn', '-c:a', 'aac'],
  ];
  for (const [name, kind, ...args] of cases) {
    media.make(`${name}.m3u8`, '-i', film, ...args, '-f', 'hls', '-hls_time', '2', '-hls_list_size', '0');
    // The folder is shared by the cases, so pieces of earlier ones are found and registered again,
    // which changes nothing. The init file is needed as well: .m4s pieces can't be read without
    // it.
    const pieces = readdirSync(media.folder).filter((file) => /\.(ts|m4s)$|^init/.test(file));
    for (const piece of pieces)
      files.set(`/${piece}`, ['application/octet-stream', join(media.folder, piece)]);
    files.set(`/${name}.m3u8`, ['application/vnd.apple.mpegurl', join(media.folder, `${name}.m3u8`)]);
    await send(`${name}-one`, { kind, media: `http://site.test/${name}.m3u8`, title: 'Harbour' });
    const taken = await approve(`${name}-one`);
    assert.equal(taken.ok, true, `${name}: ${JSON.stringify(taken)}`);
    const { data } = (await open()).document.nodes.find(({ id }: Answer) => id === taken.nodeId);
    assert.equal(data.title, 'Harbour');
    // The tolerance is far smaller than a piece of about two seconds, so a film that lacks one of
    // them fails here.
    assert.ok(Math.abs(data.duration - 6) < 0.2, `${name}: ${data.duration}`);
    assert.match(data.path, kind === 'video' ? /\.mp4$/ : /\.m4a$/);
  }
  assert.deepEqual(staged(), []);
});

test('what is encrypted, false or another playlist is refused, and can be taken later', options, async () => {
  const picture = media.picture('a.png', 'testsrc=s=16x16');
  // Writes the text to disk and registers it under its name, with whatever type the case wants to
  // claim.
  const serve = (name: string, type: string, text: string) => {
    files.set(`/${name}`, [type, join(media.folder, name)]);
    writeFileSync(join(media.folder, name), text);
  };
  // A playlist with one piece of two seconds. Lines that are passed in stand before that piece,
  // where a key has to stand to apply to it.
  const list = (...lines: string[]) =>
    ['#EXTM3U', ...lines, '#EXTINF:2,', 'piece.ts', '#EXT-X-ENDLIST'].join('\n');
  serve('secret.m3u8', 'text/plain', list('#EXT-X-KEY:METHOD=AES-128,URI="key"'));
  serve('nested.m3u8', 'text/plain', list());
  // The piece of nested.m3u8 is itself a playlist and names a path on this machine. The outer list
  // is well formed, so the refusal has to come from looking at what the piece holds.
  serve('piece.ts', 'video/mp2t', '#EXTM3U\n#EXTINF:1,\n/etc/passwd\n#EXT-X-ENDLIST');
  serve('false.png', 'image/png', 'no picture at all');
  // A real picture announced as a page, the reverse of false.png, which has the right type and
  // wrong bytes. So the type and the content are each refused on their own.
  files.set('/page.png', ['text/html', picture]);
  const cases: [kind: string, path: string, code: string][] = [
    ['video', 'secret.m3u8', 'BROWSER_IMPORT_HLS_UNSUPPORTED'],
    ['video', 'nested.m3u8', 'BROWSER_IMPORT_HLS_UNSUPPORTED'],
    ['image', 'page.png', 'BROWSER_IMPORT_MEDIA_TYPE_MISMATCH'],
    ['image', 'false.png', 'BROWSER_IMPORT_MEDIA_BYTES_INVALID'],
    ['image', 'gone.png', 'BROWSER_IMPORT_MEDIA_HTTP_404'],
  ];
  const { revision } = await open();
  for (const [index, [kind, path, code]] of cases.entries()) {
    await send(`refused-${index}`, { kind, media: `http://site.test/${path}` });
    assert.equal((await approve(`refused-${index}`)).error, code);
  }
  // Refused imports stay pending, so that they can be tried again, while the project keeps its
  // revision and nothing remains staged.
  assert.equal((await pending()).length, cases.length);
  assert.equal((await open()).revision, revision);
  assert.deepEqual(staged(), []);
  // The server is shared, and the next test looks at the first pending entry and expects none at
  // its end, so these five have to go.
  for (const [index] of cases.entries()) {
    await server.ask('/api/browser-import/reject', { requestId: `refused-${index}` });
  }
});

test('rejecting during the download leaves nothing behind', options, async () => {
  await send('endless-1', { kind: 'video', media: 'http://site.test/endless' });
  const before = await open();
  // Not awaited: this approval stays open for as long as the download hangs, and the steps below
  // happen meanwhile.
  const approval = approve('endless-1');
  // Five bytes are the whole of "begin". Once they are reported, the download is surely under way,
  // and the rejection can't come before it.
  await until(async () => (await pending())[0]?.progress?.receivedBytes === 5, 'five bytes');
  assert.equal((await approve('endless-1')).error, 'BROWSER_IMPORT_ALREADY_IMPORTING');
  assert.deepEqual(await server.ask('/api/browser-import/reject', { requestId: 'endless-1' }), {
    ok: true,
    rejected: true,
  });
  // The rejection also ends the approval that was waiting: it answers with the cancellation, and
  // neither the pending entry nor a staged file outlives it.
  assert.equal((await approval).error, 'BROWSER_IMPORT_CANCELLED');
  assert.deepEqual([await pending(), staged()], [[], []]);
  assert.equal((await open()).revision, before.revision);
});
