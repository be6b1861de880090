// Looking at the media of a project over HTTP: what is seen is bound to the file, and the project stays as it is.
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { hashFile } from '../local-backend/files/file-identity.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

/**
 * One server and one project serve the tests of this file, so each imports its own media and reads
 * the revision before it writes.
 */
let host: TestMediaServer;

before(async () => {
  host = await startTestMediaServer();
});
after(async () => {
  await host.server.stop();
  host.remove();
});

test('Moments of a film are answered with their digests, and nothing is written', async () => {
  const { projectId, server, media, open, imported } = host;
  // Somebody else's things may lie among the projects: no program of theirs is taken for ours.
  const theirs = join(server.dataRoot, 'resources/bin');
  mkdirSync(theirs, { recursive: true });
  // Either program would leave a file named after itself with -ran at the end if it were started.
  // They are executable, so a server that picked them up could really run them.
  for (const name of ['ffmpeg', 'ffprobe'])
    writeFileSync(join(theirs, name), '#!/bin/sh\ntouch "$0-ran"\n', { mode: 0o755 });
  const film = await imported('video', media.film('film.mp4', { seconds: 10, silent: true }));
  // The whole answer is kept, revision included, and compared at the end: looking must not even
  // count as a change.
  const before = await open();
  const look = (more: object): Promise<Answer> =>
    server.ask('/api/media/inspect', { projectId, assetId: film.assetId, ...more });
  // 9.95 still lies inside the film of ten seconds, while 10 is refused below: the end itself is
  // no longer a moment of the film.
  const seen = await look({ times: [0, 5, 9.95] });
  assert.deepEqual(
    seen.frames?.map(({ atSec }: Answer) => atSec),
    [0, 5, 9.95],
    seen.error,
  );
  // The digest is reckoned again from the file on disk, so the frames are tied to these very
  // bytes.
  assert.equal(seen.asset.sha256, hashFile(film.path).sha256);
  assert.equal((await look({ times: [10] })).error, 'MEDIA_INSPECTION_TIME_OUTSIDE_ASSET');

  const card = '/api/media/inspect?view=node-preview';
  const request = { projectId, assetId: film.assetId, colorSettings: { brightness: 10 }, times: [1] };
  const shown = await server.ask(card, request);
  assert.deepEqual(Object.keys(shown), ['contentItems'], shown.error);
  // The preview for a card takes one moment; a second one makes the same request invalid.
  const refused = await server.ask(card, { ...request, times: [1, 2] });
  assert.equal(refused.error, 'MEDIA_INSPECTION_PARAMS_INVALID');
  assert.deepEqual(await open(), before);
  assert.deepEqual(readdirSync(theirs), ['ffmpeg', 'ffprobe']);
});

test('A tenth of a large picture is shown at the size that was asked for', async () => {
  const { projectId, server, media, imported } = host;
  const large = media.picture('large.png', 'testsrc=s=4000x3000');
  const { assetId } = await imported('image', large);
  // The region is given in percent of the picture. Of 4000 by 3000 pixels, x 10 is 400, y 20 is
  // 600, and a tenth of each side is 400 by 300.
  const region = { x: 10, y: 20, width: 10, height: 10 };
  const { frames, error } = await server.ask('/api/media/inspect', { projectId, assetId, region });
  // After a refusal there are no frames. The empty object lets the comparison fail with the
  // server's error as its message instead of a TypeError.
  const { sourceRectanglePixels, previewWidth, previewHeight } = frames?.[0].view ?? {};
  assert.deepEqual(sourceRectanglePixels, { x: 400, y: 600, width: 400, height: 300 }, error);
  // The cut of 400 by 300 is enlarged 2.56 times on both sides, so it keeps its shape of 4 to 3.
  assert.deepEqual([previewWidth, previewHeight], [1024, 768]);
});

test('The last frame of a film becomes a picture between it and the next one, once, and outlives another link’s failure', async () => {
  const { projectId, server, media, open, imported } = host;
  const film = await imported('video', media.film('first.mp4', { size: '322x180' }));
  const { revision, document } = await open();
  const node = (id: string) => ({
    id,
    type: 'video',
    position: { x: 900, y: 0 },
    size: { width: 320, height: 200 },
    data: { status: 'idle' },
  });
  const link = (id: string, targetNodeId: string, targetPortId: string) => ({
    id,
    sourceNodeId: film.source.sourceNodeId,
    sourcePortId: 'out_last_frame',
    targetNodeId,
    targetPortId,
    dataType: 'frame',
  });
  const [second, third, loose] = ['second', 'third', 'loose'].map(node);
  // Second and third hang on the film's last frame, through different ports. Loose gets no link,
  // so a frame for it has to be refused.
  const edges = [link('a', 'second', 'in_first_frame'), link('b', 'third', 'in_prev_tail_frame')];
  const linked = await server.ask('/api/canvas', {
    projectId,
    expectedRevision: revision,
    document: {
      ...document,
      nodes: [...document.nodes, second, third, loose],
      edges: [...document.edges, ...edges],
    },
    action: 'test.link',
    summary: 'links',
  });
  assert.ok(linked.ok, linked.error);

  const derive = (targetNodeId: string): Promise<Answer> =>
    server.ask('/api/media/frame-asset', { ...film.source, targetNodeId });
  // Both are asked for at once: the refusal of the loose one must not take back the picture made
  // for the other.
  const [made, refused] = await Promise.all([derive('second'), derive('loose')]);
  assert.equal(refused.error, 'derived_frame_graph_edge_missing');
  assert.deepEqual([made.ok, made.reused, made.kind], [true, false, 'image'], made.error);

  const { document: after, revision: afterFirst } = await open();
  const frame = after.nodes.find(({ id }: Answer) => id === made.nodeId);
  assert.ok(existsSync(frame.data.artifactPath));
  const edge = (id: string) => after.edges.find((each: Answer) => each.id === id);
  // The link keeps its id but now starts at the new picture, and a further link leads into that
  // picture. The way from film to film thus runs through it.
  assert.deepEqual([edge('a').sourceNodeId, edge('a').sourcePortId], [made.nodeId, 'out_image_slot']);
  assert.ok(
    after.edges.some(
      ({ targetNodeId, targetPortId }: Answer) =>
        targetNodeId === made.nodeId && targetPortId === 'in_source_frame',
    ),
  );

  const again = await derive('second');
  assert.deepEqual([again.reused, again.assetId, again.nodeId], [true, made.assetId, made.nodeId]);
  // Asking again gives the same picture and writes nothing, so the revision stands still.
  assert.equal((await open()).revision, afterFirst);
  const other = await derive('third');
  assert.deepEqual([other.reused, other.nodeId], [true, made.nodeId], 'both go on from one picture');

  // The films are looked for on the canvas that the window shows.
  await server.ask(`/api/projects/${projectId}/canvases`, { canvasId: 'scene' });
  // The canvas is named in the request. On the new canvas scene the film does not exist, so its
  // source is invalid; the project's first canvas bears the id of the project and still has it.
  const on = (canvasId: string): Promise<Answer> =>
    server.ask('/api/media/frame-asset', { ...film.source, targetNodeId: 'second', canvasId });
  assert.equal((await on('scene')).error, 'derived_frame_graph_source_invalid');
  assert.equal((await on(projectId)).reused, true);
  const files = readdirSync(dirname(frame.data.artifactPath)).filter((name) => /frame[_-]/.test(name));
  // Several requests for one last frame have left a single frame file in the folder.
  assert.equal(files.length, 1, files.join());
});
