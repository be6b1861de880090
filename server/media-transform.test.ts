// Pictures, sounds and videos are changed over HTTP, with real files and against the real server.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ImportKind } from '../config/contracts/asset-operations.ts';
import { until as waitUntil } from '../journeys/until.ts';
import { createMediaProbeService } from '../local-backend/assets/media-probe-service.ts';
import { lockWrites } from '../local-backend/files/test-write-lock.ts';
import type { TestMedia } from '../local-backend/media/test-media.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer, TestServer } from './test-server.ts';

/**
 * Reads finished files apart from the server, so a result is judged by the file itself and not by
 * what the answer says of it.
 */
const probe = createMediaProbeService();
/**
 * These four are filled once and shared by all tests here. The last test stops the server, so a
 * test that still needs it has to come before that one.
 */
let host: TestMediaServer;
let server: TestServer;
let media: TestMedia;
let projectId: string;

before(async () => {
  host = await startTestMediaServer();
  ({ server, media, projectId } = host);
});
after(() => host.remove());

/**
 * Gives the canvas as it is now, with its revision. A patch must name the revision that it
 * expects, so tests call this right before they write.
 */
const open = () => host.open();
/**
 * Keeps just the source of an import, in the shape that a transform request takes. Tests spread it
 * into their requests and override single fields after it.
 */
const imported = async (kind: ImportKind, path: string) => (await host.imported(kind, path)).source;

/**
 * Answers while the operation is still queued, so the caller has to follow it. The plain transform
 * route, used further down, holds its answer until there is a result or an error.
 */
const start = (request: object) => server.ask('/api/media/transform/start', request);

/** Follows an operation until it is there, and answers it with the states that it went through. */
async function followed({ operation }: Answer, until: (operation: Answer) => boolean) {
  // A state is noted only when it differs from the last one noted. Polls that read queued, queued,
  // running, running, succeeded leave three entries, while a return to an earlier state would show
  // up as a repeated entry.
  const seen: string[] = [];
  const { operationId } = operation;
  // Nothing here limits the wait, so the condition has to be one that the operation surely
  // reaches.
  for (;;) {
    const { operation: now } = await server.ask('/api/media/transform/status', { projectId, operationId });
    if (seen.at(-1) !== now.status) seen.push(now.status);
    if (until(now)) return { ...now, seen };
    // The pause is short so that a state which lasts only briefly still has a chance to be seen.
    await sleep(5);
  }
}
/**
 * The three states that an operation does not leave again. A state such as cancelling is not among
 * them, so following goes on through it.
 */
const settled = ({ status }: Answer) => ['succeeded', 'failed', 'cancelled'].includes(status);

/** What actions left in the temporary folder. */
const remains = () => readdirSync(join(media.folder, 'Quillion-media-transform'));

/**
 * Lists the command lines of running ffmpeg processes. They must also name the media folder of
 * this run, so an ffmpeg that something else on the machine has started is not counted.
 */
function transcoders(): string[] {
  const processes = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n');
  return processes.filter((line) => line.startsWith('ffmpeg') && line.includes(media.folder));
}

test('a video is resized while others edit the canvas', async () => {
  const film = await imported('video', media.film('film.mp4', { size: '640x360', seconds: 3 }));
  // The long edge goes from 640 to 480, a factor of 0.75, so the height of 360 has to become 270,
  // as is checked below.
  const started = await start({ ...film, actionId: 'video.resize', settings: { longEdge: 480 } });
  assert.deepEqual([started.operation.status, started.operation.progress], ['queued', 0]);
  let edits = 0;
  // Not awaited yet: the polling has to run side by side with the edits below, and its result is
  // collected only after them.
  const following = followed(started, settled);
  let isSettled = false;
  // A promise can't be asked whether it is done, so its end is copied into a flag that the loop
  // can read.
  void following.then(() => {
    isSettled = true;
  });
  while (!isSettled) {
    // Read anew in each round, because the revision moves with every accepted edit and may also
    // move when the result is saved.
    const { revision } = await open();
    const patch = [{ op: 'add', path: '/settings', value: { edits: edits + 1 } }];
    const answer = await server.ask('/api/canvas/patch', { projectId, expectedRevision: revision, patch });
    // Only accepted patches count. One that comes too late for its revision is sent again with the
    // same number in the next round, so the number on the canvas and this count stay equal.
    if (answer.ok) edits += 1;
    await sleep(10);
  }
  const { status, result, seen, error } = await following;
  assert.equal(status, 'succeeded', error);
  // At least five edits must have gone through, or the test would not show that the canvas stays
  // open to others during the work.
  assert.ok(seen.includes('running') && edits >= 5, `${seen}, ${edits} edits`);
  assert.equal(new Set(seen).size, seen.length, `it never goes back: ${seen}`);
  const { document } = await open();
  // Had the result been saved over an older copy of the canvas, the last accepted edits would be
  // gone and this number would be lower.
  assert.equal(document.settings.edits, edits);
  const node = document.nodes.find(({ id }: Answer) => id === result.nodeId);
  assert.deepEqual([node.type, node.data.width, node.data.height], ['video', 480, 270]);
  assert.equal(node.data.title, 'film-resize.mp4');
  const { duration, raw } = await probe.probe(result.outputPath);
  assert.ok(Math.abs(duration - 3) < 0.1);
  // Picture and sound: the resize must not drop the second stream.
  assert.equal((raw.streams as unknown[]).length, 2);
  assert.deepEqual(remains(), []);
});

test('a cancelled action leaves nothing, and one whose source is gone saves nothing', async () => {
  const film = await imported('video', media.film('long.mp4', { size: '64x36', seconds: 12 }));
  const before = (await open()).revision;
  // Enlarging 64x36 to a long edge of 3840 is a factor of 60 over twelve seconds of film, which
  // gives the test time to step in while ffmpeg is still busy.
  const request = { ...film, actionId: 'video.resize', settings: { longEdge: 3840 } };
  const started = await start(request);
  const { operationId } = started.operation;
  // Without this wait the cancel could reach an operation that is still queued, and the test would
  // not show that a running process is ended.
  await waitUntil(() => transcoders().length > 0, 'a transcoder at work');
  const cancelled = await server.ask('/api/media/transform/cancel', { projectId, operationId });
  // The cancel is answered before the work has ended, with the state cancelling, so the end has to
  // be followed separately.
  assert.deepEqual([cancelled.cancelled, cancelled.operation.status], [true, 'cancelling']);
  const { status, error } = await followed(started, settled);
  assert.deepEqual([status, error], ['cancelled', 'MEDIA_TRANSFORM_CANCELLED']);
  // Three traces are checked: no process, no temporary file, and no new revision of the canvas.
  assert.deepEqual([transcoders(), remains(), (await open()).revision], [[], [], before]);
  // Cancelling once more is no error. The answer says that the operation was already settled and
  // that it ended by cancellation.
  const again = await server.ask('/api/media/transform/cancel', { projectId, operationId });
  assert.deepEqual([again.alreadySettled, again.cancelled], [true, true]);
  // An operation is found only under its own project, even when its id is right.
  const elsewhere = await server.ask('/api/media/transform/status', { projectId: 'other', operationId });
  assert.equal(elsewhere.error, 'MEDIA_TRANSFORM_OPERATION_NOT_FOUND');

  const late = await start({ ...request, settings: { longEdge: 640 } });
  // Progress starts at 0, so by now the operation is under way and has already accepted its
  // source. Removing the node any earlier would test the check of the request instead.
  await followed(late, (operation) => operation.progress >= 8);
  const { revision, document } = await open();
  // The patch addresses a node by its place in the list, so the place is taken from the same
  // document whose revision is sent along.
  const index = document.nodes.findIndex(({ id }: Answer) => id === film.sourceNodeId);
  const removed = await server.ask('/api/canvas/patch', {
    projectId,
    expectedRevision: revision,
    patch: [{ op: 'remove', path: `/nodes/${index}` }],
  });
  assert.ok(removed.ok, JSON.stringify(removed));
  const failed = await followed(late, settled);
  assert.deepEqual([failed.status, failed.error], ['failed', 'MEDIA_TRANSFORM_SOURCE_CHANGED']);
  // The removal is still the latest change, so the failed operation has written nothing to the
  // canvas.
  assert.equal((await open()).revision, removed.revision);
});

test('what can not be done is refused before anything runs', async () => {
  const film = await imported('video', media.film('small.mp4', { silent: true }));
  const playlist = join(media.folder, 'playlist.mp4');
  const secret = media.film('secret.ts');
  // The name says film, but the content is a playlist that points to another file on the disk. The
  // source has to be judged by its content.
  writeFileSync(playlist, `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${secret}\n#EXT-X-ENDLIST\n`);
  const hidden = join(media.folder, 'hidden.mp4');
  const tag = 'ID3\x04\x00\x10\x00\x00\x00\x05tag: 3DI\x04\x00\x10\x00\x00\x00\x05';
  // Here the playlist stands behind a tag, so a look at the very first bytes would not find it.
  writeFileSync(hidden, `${tag}#EXTM3U\n#EXTINF:1,\n${secret}\n\x00`);
  const manifest = join(media.folder, 'manifest.mp4');
  // The 70,000 blanks push the root element beyond the first 64 KiB, where a check of only the
  // start of the file would miss it.
  writeFileSync(manifest, `<?xml version="1.0"?><!--${' '.repeat(70_000)}--><MPD></MPD>`);
  // The tag is longer than what ffmpeg looks at, and says by itself what follows it.
  const song = join(media.folder, 'song.mp4');
  const profile = '<MPD dash:profile';
  // The padding makes this part more than two million characters long, and the manifest begins
  // only after it.
  const longTag = `ID3\x04\x01\x01\x01\x01\x01\x01${profile.padEnd(0x20_40_81)}`;
  writeFileSync(song, `${longTag}<?xml version="1.0"?><MPD></MPD>`);
  const resize = { ...film, actionId: 'video.resize' };
  // Each request starts from one that names a real film and changes what the case is about. The
  // later keys win, so the spread of another import replaces the source of the first.
  const cases: [request: object, error: string][] = [
    [{ ...resize, projectId: undefined }, 'project_id_invalid'],
    [{ ...resize, actionId: 'video.sing' }, 'MEDIA_TRANSFORM_ACTION_UNSUPPORTED:video.sing'],
    [{ ...resize, preview: false }, 'MEDIA_TRANSFORM_PREVIEW_UNSUPPORTED'],
    [{ ...resize, referenceOnly: false }, 'AUDIO_REFERENCE_TRANSCRIPTION_SCOPE_INVALID'],
    [{ ...resize, sourceNodeId: '', settings: { longEdge: 1 } }, 'MEDIA_TRANSFORM_SOURCE_REQUIRED'],
    [{ ...resize, sourceNodeId: 'another' }, 'MEDIA_TRANSFORM_SOURCE_MISMATCH'],
    [{ ...resize, assetId: 'asset:gone' }, 'MEDIA_TRANSFORM_SOURCE_UNAVAILABLE'],
    [{ ...resize, ...(await imported('video', playlist)) }, 'MEDIA_TRANSFORM_SOURCE_UNAVAILABLE'],
    [{ ...resize, ...(await imported('video', hidden)) }, 'MEDIA_TRANSFORM_SOURCE_UNAVAILABLE'],
    [{ ...resize, ...(await imported('video', manifest)) }, 'MEDIA_TRANSFORM_SOURCE_UNAVAILABLE'],
    [{ ...resize, ...(await imported('video', song)) }, 'MEDIA_TRANSFORM_SOURCE_UNAVAILABLE'],
  ];
  for (const [request, error] of cases) {
    assert.equal((await server.ask('/api/media/transform', request)).error, error);
  }
});

test('an error tells no paths of this machine; a place far out is no reason to lose the work', async () => {
  // ffmpeg draws the picture itself, a single blue frame of 40x20, so no sample file is needed.
  const blue = ['-f', 'lavfi', '-i', 'color=blue:s=40x20', '-frames:v', '1'];
  const picture = await imported('image', media.make('blue.png', ...blue));
  const request = { ...picture, actionId: 'image.color-adjust' };
  const cut = await server.ask('/api/media/transform', {
    ...request,
    settings: { lutData: 'LUT_3D_SIZE 2' },
  });
  // The bare file name may stay, as it helps to tell what went wrong. The folders around it must
  // not appear.
  assert.match(cut.error, /look\.cube/);
  assert.doesNotMatch(cut.error, /tmp|Brien/);
  const { projectDirectory } = await server.ask(`/api/projects/${projectId}/diagnostics`);
  const assets = join(projectDirectory, 'assets');
  // With the assets folder locked the result can't be stored there, which brings out an error of
  // the file system, the kind that usually carries a full path.
  lockWrites(assets, true);
  // The lock is lifted even if the request itself fails, since the next request and the cleanup
  // have to write there again.
  const unsaved = await server.ask('/api/media/transform', request).finally(() => lockWrites(assets, false));
  assert.match(unsaved.error, /EPERM|EACCES/);
  assert.doesNotMatch(unsaved.error, /tmp\/|Brien/);
  // The position is a valid number, though far beyond any usual canvas. The request still has to
  // succeed with it.
  const far = await server.ask('/api/media/transform', { ...request, position: { x: 1e300, y: 0 } });
  assert.ok(far.ok, far.error);
});

test('an agent takes back the picture that it has made, and none of its user', async () => {
  const red = ['-f', 'lavfi', '-i', 'color=red:s=40x20', '-frames:v', '1'];
  const picture = await imported('image', media.make('red.png', ...red));
  const make = (more: object = {}) =>
    server.ask('/api/media/transform', { ...picture, actionId: 'image.color-adjust', ...more });
  const undo = async () => {
    // An undo names the revision that it expects, and the first undo changes it, so it is read
    // anew for each call.
    const { revision: expectedRevision } = await open();
    const step = { projectId, action: 'undo', actionId: 'action_1', expectedRevision };
    return server.ask('/api/canvas/history', step);
  };
  // The order matters: the picture of the user is made first and that of the agent second, so the
  // latest step in the history belongs to the agent.
  const { nodeId: own } = await make();
  const { nodeId } = await make({ byAgent: true });
  const undone = await undo();
  assert.ok(undone.ok, undone.error);
  const ids = undone.document.nodes.map(({ id }: Answer) => id);
  assert.deepEqual([ids.includes(own), ids.includes(nodeId)], [true, false]);
  // The step that is now the latest was made by the user, so the same undo is refused.
  assert.equal((await undo()).error, 'history_step_of_user');
});

test('a server that stops takes its work along', async () => {
  const film = await imported('video', media.film('last.mp4', { size: '64x36', seconds: 12 }));
  await start({ ...film, actionId: 'video.resize', settings: { longEdge: 3840 } });
  // The server must be stopped while a transcoder runs, or there would be no work for it to take
  // along.
  await waitUntil(() => transcoders().length > 0, 'a transcoder at work');
  // An exit code of 0 shows an orderly end, even with an operation still under way.
  assert.equal(await server.stop(), 0);
  assert.deepEqual([transcoders(), remains()], [[], []]);
});
