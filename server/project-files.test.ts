// Files on their way into a project over HTTP, against the real server.
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startTestServer, type TestServer } from './test-server.ts';

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape
type Answer = any;

let server: TestServer;
/**
 * The project's folder on disk, as the server reports it. The tests look into it directly and
 * share this one project, so its nodes and its revision carry over from test to test.
 */
let project: string;

/**
 * It looks up `server` only when called, as that is assigned no earlier than in `before`.
 */
const ask = (path: string, body?: object, method?: string): Promise<Answer> => server.ask(path, body, method);

const projectId = 'film';
/**
 * Reads the document with its current revision. A write has to name that revision, so tests call
 * this just before they write.
 */
const open = () => ask(`/api/projects/${projectId}`);
const base64 = (content: string) => Buffer.from(content).toString('base64');
/**
 * Brings the bytes into staging only; a commit is what makes an asset of them.
 */
const upload = (name: string, content: string) =>
  ask('/api/upload', { projectId, name, dataBase64: base64(content) });
/**
 * An empty list means that no upload has left anything behind.
 */
const stagingFolders = () => readdirSync(join(project, 'staging'));

before(async () => {
  server = await startTestServer();
  await ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
  // The project must exist before its folder can be asked for, hence the order.
  project = (await ask(`/api/projects/${projectId}/diagnostics`)).projectDirectory;
  assert.ok(existsSync(project));
});
after(() => server.remove());

/**
 * Uploads the contents side by side and gives back items ready to commit, in the order of the
 * contents. The ids are random, so that items of different tests never meet in the shared project.
 */
async function stagedItems(...contents: string[]) {
  return Promise.all(
    contents.map(async (content, at) => {
      const { path, sha256 } = await upload(`${at}.txt`, content);
      const [nodeId, assetId] = [`node-${randomUUID()}`, `asset:${randomUUID()}`];
      return { stagingPath: path, sha256, name: `${at}.txt`, kind: 'file', nodeId, assetId };
    }),
  );
}

test('a commit whose answer was lost is answered again, also after the server died', async () => {
  // Two of the files are the same, so that one asset serves two nodes.
  const items = await stagedItems('one', 'two', 'one');
  const { revision } = await open();
  const commit = { projectId, operationId: randomUUID(), items, expectedRevision: revision };
  const staged = items.map(({ stagingPath }) => join(project, 'staging', stagingPath));
  // The bytes are kept before the commit, because it clears the staging folder and they are needed
  // again after the crash.
  const bytes = staged.map((path) => readFileSync(path));
  const first = await ask('/api/upload/commit', commit);
  // Three files in one commit raise the revision by one, not by three.
  assert.deepEqual([first.ok, first.revision, first.committed.length], [true, revision + 1, 3]);
  assert.deepEqual(stagingFolders(), []);
  assert.equal((await ask('/api/upload/commit', commit)).idempotent, true);
  // The same operation id with two items instead of three is no repeat, so it is refused rather
  // than answered with the old result.
  const other = { ...commit, items: items.slice(1) };
  assert.equal((await ask('/api/upload/commit', other)).error, 'upload_operation_reused');

  // It died between the save and its answer: the staged files are still there.
  const { pid } = server;
  // SIGKILL leaves the server no chance to tidy up or to finish writing.
  process.kill(pid, 'SIGKILL');
  // The old process has to be gone before a new one starts on the same data.
  await until(() => !isRunning(pid), 'the end of the server');
  for (const [at, path] of staged.entries()) {
    // The commit removed the folders along with the files, so they have to be made again first.
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, bytes[at]!);
  }
  await server.start();
  const again = await ask('/api/upload/commit', commit);
  // The revision is still the one of the first commit: the new process knew the operation from
  // what was saved and wrote nothing twice.
  assert.deepEqual(
    [again.ok, again.idempotent, again.revision],
    [true, true, revision + 1],
    JSON.stringify(again),
  );
  // Two equal files still get a node each, which makes three, and the repeat has added none.
  assert.equal((await open()).document.nodes.length, 3);
  assert.deepEqual(stagingFolders(), []);
});

/**
 * Signal 0 delivers nothing and only asks whether the process can be reached. When it can't,
 * `kill` throws, which counts here as not running.
 */
function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

test('a commit that cannot be done says why and keeps the files for another try', async () => {
  const items = await stagedItems('three');
  const { revision } = await open();
  // One less than the current revision, as if somebody had saved in between.
  const commit = { projectId, operationId: randomUUID(), items, expectedRevision: revision - 1 };
  assert.equal((await ask('/api/upload/commit', commit)).error, 'revision_conflict');
  // This request has the stale revision too, yet the error names the items: the list is checked
  // first.
  const many = { ...commit, items: Array.from({ length: 31 }, () => items[0]) };
  assert.equal((await ask('/api/upload/commit', many)).error, 'upload_commit_items_invalid');
  // The same operation id and the same staged file succeed now, so the failures have used up
  // neither.
  assert.equal((await ask('/api/upload/commit', { ...commit, expectedRevision: revision })).ok, true);
  assert.equal((await upload('a.txt', '')).error, 'upload_size_invalid');
  // Four characters are a complete base64 group, so a fifth that is only padding is wrong. Node's
  // own decoder would let it pass, which is why the server has to look.
  const odd = await ask('/api/upload', { projectId, name: 'a.txt', dataBase64: 'QUJD=' });
  assert.equal(odd.error, 'upload_base64_invalid');
});

test('a film that came without its type is played like any other', async () => {
  const { path: stagingPath } = await upload('film.mkv', 'film');
  // The item names no type, and its bytes are plain letters, so only the extension of the uploaded
  // file can tell that it is Matroska.
  const film = { stagingPath, kind: 'video', nodeId: 'mkv', assetId: 'asset:mkv' };
  const { revision: expectedRevision } = await open();
  const commit = { projectId, operationId: randomUUID(), items: [film], expectedRevision };
  assert.ok((await ask('/api/upload/commit', commit)).ok);
  const { mimeType } = await ask('/api/media/project-streams', { projectId, assetId: film.assetId });
  assert.equal(mimeType, 'video/x-matroska');
});

test('only what gets no node comes in while the canvas is edited', async () => {
  const [file] = await stagedItems('five');
  // A stale revision on purpose, standing for a canvas that was changed meanwhile.
  const expectedRevision = (await open()).revision - 1;
  // `onAnyRevision` is set in both calls, so `attachOnly` alone decides. A new operation id each
  // time keeps the second call from being taken for a repeat.
  const commit = (more: object) =>
    ask('/api/upload/commit', {
      projectId,
      operationId: randomUUID(),
      expectedRevision,
      onAnyRevision: true,
      items: [{ ...file, ...more }],
    });
  assert.equal((await commit({})).error, 'revision_conflict');
  // The refused commit has left the staged file in place, so the same one can be used here.
  assert.equal((await commit({ attachOnly: true })).ok, true);
});

test('a file is deleted into the trash and comes back, and a new name leaves its type', async () => {
  const [item] = await stagedItems('four');
  const { assetId } = item!;
  const commit = { projectId, operationId: randomUUID(), items: [item] };
  // A function and not a value, because the writes below move the revision on and each call needs
  // the current one.
  const basis = async () => ({ projectId, assetId, expectedRevision: (await open()).revision });
  assert.ok((await ask('/api/upload/commit', { ...commit, ...(await basis()) })).ok);
  const renamed = await ask('/api/files/rename', { ...(await basis()), newName: 'final cut' });
  // The new name has no extension, so a type worked out from it would be lost. The asset keeps the
  // one it had.
  assert.deepEqual([renamed.asset.label, renamed.asset.mimeType], ['final cut', 'text/plain; charset=utf-8']);
  const path = renamed.asset.artifactPath;
  // Revision 1 is long past. The refusal must come before the file is moved, which is why the file
  // is looked for as well.
  const stale = await ask('/api/files/delete', { projectId, assetId, expectedRevision: 1 });
  assert.deepEqual([stale.error, existsSync(path)], ['revision_conflict', true]);
  const deleted = await ask('/api/files/delete', await basis());
  assert.deepEqual([deleted.asset.status, existsSync(path)], ['deleted', false]);
  // Deleting twice is no error; the second call only reports that it was done already.
  assert.equal((await ask('/api/files/delete', await basis())).idempotent, true);
  const { files } = await ask(`/api/files?projectId=${projectId}`);
  assert.ok(!files.some(({ id }: Answer) => id === assetId));
  assert.ok((await ask('/api/files/restore', await basis())).ok);
  // Restoring puts the file back under the very path it had before.
  assert.equal(readFileSync(path, 'utf8'), 'four');

  // A process that died between the record and the move has left the file where it was.
  const again = await ask('/api/files/delete', await basis());
  // Moving the file back by hand gives the state after such a death: the record says deleted while
  // the trash holds nothing. Restoring has to accept that.
  renameSync(again.asset.trashPath, path);
  assert.ok((await ask('/api/files/restore', await basis())).ok);
  assert.equal(readFileSync(path, 'utf8'), 'four');
  assert.ok((await ask('/api/files/delete', await basis())).ok);
  // After three deletions the trash holds one file, so the two restores have left no copies there.
  assert.equal(readdirSync(join(project, 'trash')).length, 1);
  // Purging is the step that removes the bytes for good.
  assert.ok((await ask('/api/assets/purge', await basis())).ok);
  assert.deepEqual(readdirSync(join(project, 'trash')), []);
});

test('a record that names a private file, a link or "../x" gives nothing away', async () => {
  // The file lies beside the project's folder, outside what its assets may name.
  const secret = join(project, '..', 'secret.txt');
  writeFileSync(secret, 'secret');
  // By its path the link is inside `assets`, and only following it shows that it leads out.
  symlinkSync(secret, join(project, 'assets', 'link.txt'));
  // An absolute path outside, a relative one that climbs out, the link, and the project's own
  // database, which is inside but is no asset.
  for (const artifactPath of [
    secret,
    '../x',
    join(project, 'assets', 'link.txt'),
    join(project, 'project.sqlite'),
  ]) {
    const metadata = {
      assetId: 'forged',
      kind: 'file',
      lifecycle: 'independent',
      status: 'ready',
      artifactPath,
    };
    const basis = async () => ({ projectId, assetId: 'forged', expectedRevision: (await open()).revision });
    // Writing the record succeeds. It is the use of the file that must be refused, so the calls
    // below are the real test.
    const written = await ask('/api/assets/upsert', { ...(await basis()), metadata });
    assert.ok(written.ok, JSON.stringify(written));
    // The calls run one after another, as each is awaited within the list, and each gets a fresh
    // revision. A refusal can therefore not be blamed on a conflict.
    for (const answer of [
      await ask(`/api/files/content?projectId=${projectId}&assetId=forged`),
      await ask('/api/files/content', { ...(await basis()), content: 'x' }, 'PUT'),
      await ask('/api/files/rename', { ...(await basis()), newName: 'x' }),
      await ask('/api/files/delete', await basis()),
      await ask('/api/assets/promote', { ...(await basis()), nodeId: 'forged', nodeType: 'file' }),
    ]) {
      assert.equal(answer.ok, false, JSON.stringify(answer));
      // An error that quoted the path would tell the caller where the project lies.
      assert.ok(!JSON.stringify(answer).includes(project));
    }
    const { missingAssetIds } = await ask('/api/assets/reconcile', { projectId });
    // Such a record counts as one whose file is missing, and no other asset of the project does.
    assert.deepEqual(missingAssetIds, ['forged']);
  }
  // Neither the PUT with `x` nor the deletion has gone through to the file.
  assert.equal(readFileSync(secret, 'utf8'), 'secret');
});

test('one call puts a file into an empty node, or leaves nothing behind', async () => {
  // `item` comes last and replaces the defaults. Nothing on the canvas has the node id `x`.
  const request = async (item: object) => ({
    projectId,
    canvasId: projectId,
    expectedRevision: (await open()).revision,
    item: { assetId: `asset:${randomUUID()}`, nodeId: 'x', kind: 'file', dataBase64: base64('v'), ...item },
  });
  const refused = await ask('/api/upload?view=empty-node', await request({ name: 'a.obj' }));
  assert.equal(refused.error, 'EMPTY_MEDIA_REPLACEMENT_TARGET_INVALID');
  // The capital extension gets past the check that stopped `.obj`; this one fails only later, as
  // there is no node to fill.
  const missing = await ask('/api/upload?view=empty-node', await request({ name: 'A.GLB' }));
  assert.equal(missing.error, 'asset_import_replace_target_missing');
  assert.deepEqual(stagingFolders(), []);
  // An attachment needs no node on the canvas, so the same missing `x` is no obstacle here.
  const attached = await ask('/api/upload?view=node-attachment', await request({ name: 'a.txt' }));
  assert.deepEqual([attached.ok, attached.committed.length], [true, 1]);
});

test('the lineage of assets is followed both ways, and a waveform belongs to its sound', async () => {
  const basis = async () => ({ projectId, expectedRevision: (await open()).revision });
  for (const assetId of ['a', 'b', 'c']) await ask('/api/assets/create', { ...(await basis()), assetId });
  // The three links form a ring: b comes from a, c from b, and a from c again. All are accepted,
  // so whoever follows them must be able to stop.
  for (const [child_id, parent_id] of [
    ['b', 'a'],
    ['c', 'b'],
    ['a', 'c'],
  ]) {
    assert.ok(
      (await ask('/api/dependencies', { ...(await basis()), child_id, parent_id, role: 'source' })).ok,
    );
  }
  const { nodes, depth } = await ask(`/api/dependencies/c/upstream?projectId=${projectId}`);
  // From c the way leads to b in one step and to a in two. The next parent would be c itself,
  // which is left out. The outer `depth` of 5 is not the number of steps found, which is two.
  assert.deepEqual(
    [depth, nodes.map(({ asset_id, depth }: Answer) => [asset_id, depth])],
    [
      5,
      [
        ['b', 1],
        ['a', 2],
      ],
    ],
  );
  const { inputs } = await ask(`/api/dependencies/b/inputs?projectId=${projectId}`);
  // The id in the path is the real one and the 999 in the body is not. That something was deleted
  // shows that the path counts.
  const removed = await ask(`/api/dependencies/${inputs[0].id}`, { ...(await basis()), id: 999 }, 'DELETE');
  assert.deepEqual([removed.ok, removed.deleted], [true, true]);

  // Eight bytes of PNG signature and 24 zero bytes. `latin1` keeps `\x89` a single byte, where
  // UTF-8 would make two of it.
  const png = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), Buffer.alloc(24)]).toString(
    'base64',
  );
  const wave = { assetId: 'wave', dataUrl: `data:image/png;base64,${png}`, metadata: { sourceNodeId: 'n' } };
  assert.equal((await ask('/api/media/waveform', { ...(await basis()), ...wave })).assetId, 'waveform:wave');
});

test('a film linked to a longer file shows the new length, also after a restart, and keeps playing when renamed', async (t) => {
  const media = createTestMedia(t);
  const basis = async () => ({ projectId, expectedRevision: (await open()).revision });
  const sourcePath = media.film('short.mp4', { seconds: 1 });
  const film = await ask('/api/assets/import', {
    ...(await basis()),
    kind: 'video',
    nodeId: 'film',
    sourcePath,
  });
  const { assetId } = film;
  const lengthShown = async () => {
    const { document } = await open();
    // An encoded film is seldom exactly a whole second long, so the length is rounded before it is
    // compared.
    return Math.round(document.nodes.find(({ id }: Answer) => id === 'film').data.duration);
  };
  assert.equal(await lengthShown(), 1);
  const dataBase64 = readFileSync(media.film('long.mp4', { seconds: 6 })).toString('base64');
  const relink = async (name: string) =>
    ask('/api/assets/relink', { ...(await basis()), assetId, dataBase64, name });
  // The bytes are the same film both times; the extension alone makes this one fail for a video.
  assert.equal((await relink('long.mp3')).error, 'asset_relink_extension_invalid');
  assert.ok((await relink('long.mp4')).ok);
  // Nobody has saved the canvas here: linking has itself put the new length into the node.
  assert.equal(await lengthShown(), 6);
  // What can't be shown is linked again to a file of its own type.
  const logo = join(project, 'logo.svg');
  writeFileSync(logo, '<svg/>');
  const drawn = { kind: 'file', nodeId: 'logo', sourcePath: logo };
  const { assetId: logoId } = await ask('/api/assets/import', { ...(await basis()), ...drawn });
  const newer = { assetId: logoId, dataBase64: btoa('<svg></svg>'), name: 'logo-2.svg' };
  assert.ok((await ask('/api/assets/relink', { ...(await basis()), ...newer })).ok);
  // After a restart the length can only come from what was saved.
  await server.stop();
  await server.start();
  assert.equal(await lengthShown(), 6);
  assert.ok((await ask('/api/files/rename', { ...(await basis()), assetId, newName: 'final cut' })).ok);
  // The asset is named by `assetKey` here, while an earlier test uses `assetId`; both are
  // understood.
  const stream = await ask('/api/media/project-streams', { projectId, assetKey: assetId });
  // Players ask for ranges, and 206 shows that one was served. The type is still that of a film,
  // although the new name has no extension.
  const played = await fetch(server.origin + stream.streamPath, { headers: { range: 'bytes=0-9' } });
  assert.deepEqual([played.status, played.headers.get('content-type')], [206, 'video/mp4']);
});

test('what a failed generation had already made goes into the node that waits for it', async (t) => {
  const media = createTestMedia(t);
  // The name says nothing about the type, so the film has to be known by its content.
  const kept = join(project, 'kept.bin');
  writeFileSync(kept, readFileSync(media.film('made.mp4', { seconds: 1 })));
  const { revision, document } = await open();
  // The node itself records where the output was kept, and a recovery is held against this path.
  const generationFailure = { status: 'recoverable-output', recoverableOutputPath: kept };
  const place = { position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };
  const node = { id: 'waits', type: 'video', ...place, data: { status: 'error', generationFailure } };
  const added = { ...document, nodes: [...document.nodes, node] };
  const saved = await ask('/api/canvas', { projectId, expectedRevision: revision, document: added });
  assert.ok(saved.ok, JSON.stringify(saved));
  const provenance = { source: 'preserved-generation-output', sourceNodeId: 'waits' };
  const request = { projectId, kind: 'video', nodeId: 'waits', sourceNodeId: 'waits', sourcePath: kept };
  const recover = async (more: object) =>
    ask('/api/assets/import', {
      ...request,
      expectedRevision: (await open()).revision,
      metadata: { provenance },
      ...more,
    });
  // Without `replaceEmptyNode` the request doesn't fit the recovery it claims to be, even with the
  // right path.
  assert.equal((await recover({})).error, 'media_recovery_preserved_receipt_mismatch');
  const link = join(project, 'link.mp4');
  symlinkSync(media.film('elsewhere.mp4', { seconds: 1 }), link);
  // A film the node doesn't name, a link within the project that leads to another film, and a path
  // with nothing there. All three get the same error, so it doesn't tell which was the case.
  for (const sourcePath of [media.film('foreign.mp4', { seconds: 1 }), link, join(project, 'gone.mp4')]) {
    const refused = await recover({ replaceEmptyNode: true, sourcePath });
    assert.equal(refused.error, 'media_recovery_preserved_file_unavailable');
  }
  const answer = await recover({ replaceEmptyNode: true });
  assert.ok(answer.ok, JSON.stringify(answer));
  const filled = (await open()).document.nodes.find(({ id }: Answer) => id === 'waits');
  // The waiting node keeps its id and is filled in place.
  assert.deepEqual(
    [filled.data.status, filled.assetId, Math.round(filled.data.duration)],
    ['ready', answer.assetId, 1],
  );
  // The film is copied into the assets, not moved, so the preserved output remains.
  assert.ok(existsSync(kept));
});
