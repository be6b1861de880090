// The structure of films over HTTP, in a small internet: of the project, of the web, and of the pages of video platforms.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { downloadAgainst } from '../config/contracts/downloads/download-offer.ts';
import { failureOf } from '../config/contracts/failure.ts';
import { hashFile } from '../local-backend/files/file-identity.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { makeWheel } from '../stand-ins/python/wheel.ts';
import {
  type AnalysisInstallation,
  installVideoAnalysis,
} from '../stand-ins/video-analysis/analysis-installation.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import { type Answer, startTestServer } from './test-server.ts';

const internet = enterSmallInternet({
  addresses: ['11.0.0.1'],
  hosts: ['films.test', 'www.youtube.com', 'www.douyin.com'].map((name) => [name, '11.0.0.1']),
});
const options = { skip: internet ? false : 'this machine makes no namespaces' };

const PAGE = 'https://www.youtube.com/watch?v=abcdefghijk';
const FILM = 'http://films.test/film.mp4';

let host: TestMediaServer;
let installed: AnalysisInstallation;
let requests: IncomingMessage[] = [];
const site = createServer((request, response) => {
  requests.push(request);
  response.writeHead(200, { 'Content-Type': 'application/octet-stream' });
  response.end(readFileSync(`${host.media.folder}${request.url}`));
});

before(async () => {
  if (!internet) return;
  installed = installVideoAnalysis();
  await once(site.listen(80, '0.0.0.0'), 'listening');
  host = await startTestMediaServer(installed.env);
  host.media.filmOfColors('film.mp4', ['black', 'white'], 1);
});
beforeEach(() => {
  requests = [];
});
after(async () => {
  await host?.server.stop();
  host?.remove();
  installed?.remove();
  site.closeAllConnections();
  site.close();
});

const analyze = (request: object): Promise<Answer> =>
  host.server.ask('/api/media/vexlo-video', { projectId: host.projectId, ...request });

test(
  'A film of the project is taken apart into its shots, with four of its moments, and stays as it is',
  options,
  async () => {
    const { assetId, path } = await host.imported(
      'video',
      host.media.filmOfColors('song.mp4', ['black', 'white'], 3),
    );
    const { revision } = await host.open();
    const found = await analyze({ assetId, includeFrames: true });
    assert.ok(found.ok, found.error);
    assert.match(found.verdict, /共 2 个镜头/);
    assert.deepEqual(
      found.timeline.map(({ start, end, transition, label }: Answer) => [start, end, transition, label]),
      [
        [0, 0.5, 'start', '暗场'],
        [0.5, 1, 'cut', '屏幕内容'],
      ],
    );
    assert.deepEqual(found.audio, { hasAudio: true }, 'a steady tone has no beat');
    assert.deepEqual([found.frames.length, found.contentItems.length], [4, 4]);
    assert.equal(found.sourceSha256, hashFile(path).sha256);
    assert.equal((await host.open()).revision, revision);
    assert.match((await analyze({ assetId, lang: 'en' })).verdict, /2 shots/);
    for (const request of [
      {},
      { assetId, url: FILM },
      { assetId, includeFrames: 'yes' },
      { assetId, more: 1 },
    ]) {
      assert.equal((await analyze(request)).error, 'VEXLO_VIDEO_SOURCE_INVALID');
    }
    assert.deepEqual(
      readdirSync(host.media.folder).filter((name) => name.startsWith('Fabrio-vexlo-video-')),
      [],
    );
  },
);

test('Only links to public films are followed, and a page counts by its film alone', options, async () => {
  const refused: [url: string, error: string][] = [
    ['http://127.0.0.1/film.mp4', 'BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED'],
    ['http://ann:secret@films.test/film.mp4', 'VEXLO_VIDEO_LINK_UNSUPPORTED'],
    ['http://films.test/page', 'VEXLO_VIDEO_LINK_UNSUPPORTED'],
    [PAGE, 'VEXLO_VIDEO_PLATFORM_UNAVAILABLE'],
  ];
  for (const [url, error] of refused) assert.equal((await analyze({ url })).error, error, url);
  assert.equal(requests.length, 0);

  assert.equal((await analyze({ url: FILM })).shotCount, 2);
  installed.setPages({ [PAGE]: [FILM] });
  const watched = await analyze({ url: `${PAGE}&list=PL1&index=2&t=9` });
  assert.equal(watched.shotCount, 2, watched.error);
  assert.deepEqual(
    requests.map(({ headers }) => headers.referer),
    [undefined, 'https://www.youtube.com/'],
  );
  installed.setPages({ [PAGE]: [FILM, FILM] });
  assert.equal((await analyze({ url: PAGE })).error, 'VEXLO_VIDEO_PLATFORM_UNAVAILABLE');
});

test('A film that a person has brought from its page serves in place of the link', options, async () => {
  const url = 'https://www.douyin.com/video/123';
  const provenance = { source: 'browser-extension', sourceUrl: `${url}?from=share` };
  const { assetId } = await host.imported('video', `${host.media.folder}/film.mp4`, { provenance });
  const found = await analyze({ url });
  assert.deepEqual([found.reusedAssetId, found.shotCount], [assetId, 2], found.error);
  await host.imported('video', host.media.film('other.mp4', { seconds: 3 }), { provenance });
  assert.equal((await analyze({ url })).error, 'VEXLO_VIDEO_PLATFORM_UNAVAILABLE');
});

test(
  'A video page that was sent from the browser becomes one film, also where its sound lies apart',
  options,
  async () => {
    const { make, folder } = host.media;
    make('picture.mp4', '-i', `${folder}/film.mp4`, '-an', '-c', 'copy');
    make('sound.m4a', '-i', `${folder}/film.mp4`, '-vn', '-c', 'copy');
    installed.setPages({ [PAGE]: ['picture.mp4', 'sound.m4a'].map((name) => `http://films.test/${name}`) });
    const query = new URLSearchParams({
      v: '1',
      id: 'from-a-page',
      kind: 'video',
      source: PAGE,
      media: PAGE,
    });
    await host.server.ask('/api/browser-import/enqueue', { url: `fabrio://import?${query}` });
    const { revision: expectedRevision } = await host.open();
    const taken = await host.server.ask('/api/browser-import/approve', {
      requestId: 'from-a-page',
      projectId: host.projectId,
      expectedRevision,
      position: { x: 0, y: 0 },
    });
    assert.ok(taken.ok, taken.error);
    const { assetId } = (await host.open()).document.nodes.find(({ id }: Answer) => id === taken.nodeId).data;
    assert.equal((await analyze({ assetId })).shotCount, 2);
  },
);

test('what reads video pages is offered where it is missed, and fetched by pip', options, async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-pages-'));
  makeWheel(root, 'yt_dlp', { 'yt_dlp/__init__.py': '', 'yt_dlp/__main__.py': `print("${FILM}")` });
  const server = await startTestServer({ PIP_NO_INDEX: '1', PIP_FIND_LINKS: root });
  t.after(() => {
    server.remove();
    rmSync(root, { recursive: true });
  });
  await server.ask('/api/projects', { projectId: 'pages', initialDocument: { nodes: [], edges: [] } });
  const read = () => server.ask('/api/media/vexlo-video', { projectId: 'pages', url: PAGE });
  const id = downloadAgainst(failureOf(await read()));
  assert.equal(id, 'tool:page-reader');
  await server.ask('/api/downloads/start', { id, licenseAccepted: true });
  for (let state = ''; state !== 'done'; await sleep(50)) {
    const [download] = (await server.ask('/api/downloads')).downloads;
    state = download.state;
    assert.notEqual(state, 'failed', JSON.stringify(download));
  }
  const report = await read();
  assert.equal(report.ok, true, JSON.stringify(report));
  assert.deepEqual((await server.ask('/api/downloads/offer', { id })).files, [], 'it is fresh');
});
