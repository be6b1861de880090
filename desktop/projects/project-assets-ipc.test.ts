// The files behind assets as a page gets them, over a real project.
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { isTheirs } from '../../config/canvas-model/document/words-of-others.ts';
import type { AssetsImported } from '../../config/contracts/asset-operations.ts';
import {
  createWorkerProjectStoreManager,
  type WorkerProjectStoreManager,
} from '../../local-backend/repositories/manager/worker-manager.ts';
import type { Sender } from '../runtime/desktop-runtime.ts';
import { copyAssetToProjectCommand } from './copy-asset-command.ts';
import { registerProjectAssetsIpc } from './project-assets-ipc.ts';

const projectId = 'film';
/**
 * Serves as the root of all projects, and also holds files that lie outside any of them.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-assets-'));
/**
 * What registration hands in by channel, so that call can run a handler directly, without
 * Electron.
 */
const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
/**
 * Grows over the whole file: the first test reveals one path, and a later one relies on there
 * still being just one.
 */
const revealed: string[] = [];
let projectStore: WorkerProjectStoreManager;

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape
const call = async (channel: string, payload: object): Promise<any> =>
  handlers.get(channel)!({} as Sender, { projectId, ...payload });
/**
 * Asked anew before each write, since every write expects the project's present revision.
 */
const revision = async () => (await projectStore.openProject(projectId)).revision;

before(async () => {
  projectStore = createWorkerProjectStoreManager(folder);
  await projectStore.createProject(projectId, { version: 10, title: '', nodes: [], edges: [] });
  registerProjectAssetsIpc({
    ipc: {
      handle(channel, handler) {
        handlers.set(channel, handler);
        return () => {};
      },
    },
    projectStore,
    projectsRoot: folder,
    shell: { revealFile: async (path) => void revealed.push(path) },
  });
});
// The store is closed before its folder is removed from under it.
after(async () => {
  await projectStore.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Imports content as a page would, by bytes and without a path, and answers the new asset's id.
 * Whatever is claimed is spread last, so a test can add to the item or replace any part of it.
 */
async function bring(content: string, name: string, claimed: object = {}) {
  const dataBase64 = Buffer.from(content).toString('base64');
  const item = { kind: 'file', nodeId: `n${randomUUID()}`, name, dataBase64, ...claimed };
  const request = { items: [item], expectedRevision: await revision() };
  const answer: AssetsImported = await call('project:asset-import-bytes', request);
  return answer.placements[0]!.assetId;
}

test('a file made in the page comes in, is read in chunks, and leaves nothing behind', async () => {
  // The name '..' would mean the parent folder if it were used as a path.
  const assetId = await bring('seven letters', '..');
  // The bytes pass through a staging folder, which has to be empty again once the import is done.
  assert.deepEqual(readdirSync(join(folder, '_import-staging')), []);
  const { size, version } = await call('project:asset-info', { assetId });
  // Reads at the version that was just told, unless a test gives another.
  const chunk = (offset: number, length: number, at = version) =>
    call('project:asset-chunk', { assetId, offset, length, version: at });
  // 'seven letters' has 13 bytes, so an offset of 6 leaves the 7 of 'letters'.
  const { base64 } = await chunk(6, size - 6);
  assert.equal(Buffer.from(base64, 'base64').toString(), 'letters');
  // No length at all, a start right at the end, and a range that begins inside but runs to 6 + 13
  // = 19 of 13 bytes.
  for (const [offset, length] of [
    [0, 0],
    [size, 1],
    [6, size],
  ] as const) {
    await assert.rejects(chunk(offset, length), { message: 'PROJECT_ASSET_RANGE_INVALID' });
  }

  const sourcePath = join(folder, 'other.txt');
  writeFileSync(sourcePath, 'other');
  const relinked = await call('project:asset-relink-path', {
    assetId,
    sourcePath,
    expectedRevision: await revision(),
  });
  assert.deepEqual([relinked.ok, relinked.asset.label, relinked.asset.size], [true, 'other.txt', 5]);
  // The range would fit the new file; it is the old version that is refused, so that a reader
  // never joins chunks of two files.
  await assert.rejects(chunk(0, 1), { message: 'PROJECT_ASSET_CHANGED' });
  await call('project:asset-reveal', { assetId });
  assert.equal(revealed.length, 1);
  assert.ok(existsSync(revealed[0]!));
});

test('a file of the page is what its bytes say, whatever digest comes with it', async () => {
  // Both contents have ten bytes, so the claimed size fits either and only the digest is wrong.
  const [known, content] = ['first take', 'other take'];
  const claimed = { sha256: createHash('sha256').update(known).digest('hex'), byteSize: known.length };
  // Brought first, so that the false digest names an asset that is really there and could be
  // mistaken for the new one.
  const first = await bring(known, 'known.txt');
  const assetId = await bring(content, 'other.txt', claimed);
  assert.notEqual(assetId, first);
  const { base64 } = await call('project:asset-bytes', { assetId });
  assert.equal(Buffer.from(base64, 'base64').toString(), content);
});

test('a film in another format is still one, whatever its file is called', async () => {
  // The second name has 82 characters and '.MOV', which makes the label 86 long. In UTF-8 it takes
  // 82 × 3 + 4 = 250 bytes, close to the 255 that many file systems allow.
  const [first, second] = [join(folder, 'a.mp4'), join(folder, `${'片'.repeat(82)}.MOV`)];
  // Each file holds its own path as text, so the two differ, and neither has the bytes of a film.
  for (const path of [first, second]) writeFileSync(path, path);
  const item = { kind: 'video' as const, nodeId: 'film', sourcePath: first };
  const { placements } = (await projectStore.importAssets(projectId, {
    items: [item],
    expectedRevision: await revision(),
  })) as AssetsImported;
  const { assetId } = placements[0]!;
  const relinked = await call('project:asset-relink-path', {
    assetId,
    sourcePath: second,
    expectedRevision: await revision(),
  });
  const { label, mimeType, artifactPath } = relinked.asset;
  assert.deepEqual([label.length, mimeType], [86, 'video/quicktime']);
  // The stored file has its ending in lower case, though the label came from '.MOV'.
  assert.match(artifactPath, /\.mov$/);
});

test('no record leads out of the project', async () => {
  // Lies in the root folder, beside the project and not in it.
  const secret = join(folder, 'secret.txt');
  writeFileSync(secret, 'secret');
  // The link itself is inside the project's assets and only its target is outside, so comparing
  // paths alone would let it through.
  const link = join(folder, projectId, 'assets', 'link.txt');
  symlinkSync(secret, link);
  // Three ways out: an absolute path, a link, and a relative path that climbs. Each record claims
  // to be available, so that flag can't be what refuses it.
  for (const [at, artifactPath] of [secret, link, '../../secret.txt'].entries()) {
    const assetId = `asset:stray${at}`;
    const record = { assetId, kind: 'file', artifactPath, available: true };
    await projectStore.upsertAsset(projectId, { ...record, expectedRevision: await revision() } as never);
    for (const channel of ['info', 'bytes', 'reveal']) {
      // The text only labels a failure; any rejection passes, whatever its code.
      await assert.rejects(call(`project:asset-${channel}`, { assetId }), `${channel} of ${artifactPath}`);
    }
  }
  // The one path is from the first test, so nothing was revealed here.
  assert.equal(revealed.length, 1);
});

test('an asset goes to another project; a name that is taken there is the person’s to settle', async () => {
  await projectStore.createProject('sequel', { version: 10, title: '', nodes: [], edges: [] });
  // Uses assetId, which is declared below; that works because copy is first called after it has
  // its value. The label differs from the first copy's by a space and by case, and must still
  // count as the same name.
  const copy = (more: object) =>
    copyAssetToProjectCommand.invoke(
      projectStore,
      { sourceProjectId: projectId, targetProjectId: 'sequel', assetId, label: ' A.TXT', ...more },
      folder,
    );
  const assetId = await bring('one', 'a.txt');
  // Makes the source project hold words of others, so that the check after the copy can see this
  // pass to 'sequel'.
  await projectStore.noteCardsOf(projectId, 'gone');
  const first = await copy({ label: 'a.txt' });
  assert.equal(await projectStore.holdsWordsOfOthers('sequel'), true, 'its description comes along');
  // No strategy is named in the answer, as no name was taken.
  assert.deepEqual([first.ok, first.label, first.conflictStrategy], [true, 'a.txt', undefined]);
  const taken = await copy({});
  assert.deepEqual(
    [taken.ok, taken.error, taken.existingAssetId],
    [false, 'asset_name_conflict', first.copiedAssetId],
  );
  // The copies run one after the other, so the second finds the first one's name taken and counts
  // on.
  const labels = [await copy({ conflictStrategy: 'copy' }), await copy({ conflictStrategy: 'copy' })];
  assert.deepEqual(
    labels.map(({ label }) => label),
    ['A 副本.TXT', 'A 副本 2.TXT'],
  );

  const source = join(folder, 'two.txt');
  writeFileSync(source, 'two');
  // Gives the source new content, so that the overwrite below has a different file to bring.
  await call('project:asset-relink-path', {
    assetId,
    sourcePath: source,
    expectedRevision: await revision(),
  });
  const over = await copy({ conflictStrategy: 'overwrite' });
  assert.deepEqual([over.ok, over.copiedAssetId], [true, first.copiedAssetId]);
  const asset = await projectStore.getAsset('sequel', String(first.copiedAssetId));
  // The size is that of 'two', the label has the new spelling without its space, and the content
  // counts as the second version of the same asset.
  assert.deepEqual([asset?.size, asset?.label, asset?.contentVersion], [3, 'A.TXT', 2]);
  assert.equal(readFileSync(asset!.artifactPath!, 'utf8'), 'two');

  const target = await projectStore.openProject('sequel');
  // Finds the card by its asset, as the copies have added cards of their own.
  const index = target.document.nodes.findIndex(({ data }) => data.assetId === first.copiedAssetId);
  const titled = { op: 'replace' as const, path: `/nodes/${index}/data/title`, value: 'my own name' };
  await projectStore.canonicalPatch('sequel', { expectedRevision: target.revision, patch: [titled] });
  assert.equal((await copy({ conflictStrategy: 'overwrite' })).ok, true);
  const { document } = await projectStore.openProject('sequel');
  // Overwriting the asset replaces its file and label, but must leave a title that was given to
  // the card.
  assert.equal(document.nodes[index]?.data.title, 'my own name', 'its asset is called as before');
  // The refusal is thrown inside the copy and comes back as an answer, so it is read from error
  // instead of being caught.
  assert.match(String((await copy({ targetProjectId: projectId })).error), /TARGET_INVALID/);
});

test('what an agent has written, or came from the web, is still known as such in another project', async () => {
  await projectStore.createProject('notes', { version: 10, title: '', nodes: [], edges: [] });
  // All copies take the label 'page.html', so each one after the first meets a taken name and
  // needs a strategy.
  const copyOf = async (assetId: string, conflictStrategy?: string) => {
    const request = { sourceProjectId: projectId, targetProjectId: 'notes', assetId, label: 'page.html' };
    const answer = await copyAssetToProjectCommand.invoke(
      projectStore,
      { ...request, conflictStrategy },
      folder,
    );
    return projectStore.getAsset('notes', String(answer.copiedAssetId));
  };
  const own = await bring('<p>mine</p>', 'own.html');
  // Tells that the mark isn't simply set on every copy of a page.
  assert.equal((await copyOf(own))?.writtenByAgent, undefined);

  const written = await bring('<script>tell()</script>', 'page.html');
  const isFrom = async (assetId: string, patch: object) =>
    projectStore.updateManagedAsset(projectId, {
      assetId,
      expectedRevision: await revision(),
      patch,
      action: 'asset.test',
      summary: '',
    });
  // This provenance is what makes the asset count as written by an agent; the content plays no
  // part in the test.
  await isFrom(written, { provenance: { source: 'project-owned-file' } });
  assert.equal((await copyOf(written, 'copy'))?.writtenByAgent, true);
  // Overwrites the first asset of that name, the copy of the person's own page, which must now
  // carry the mark.
  assert.equal((await copyOf(written, 'overwrite'))?.writtenByAgent, true, 'in place of an own one');

  const sourceUrl = 'https://site.test/';
  // Writes the patch into the page as well, which gives each case different bytes. The question is
  // then put to the card in the target project, not to the asset's record.
  const shown = async (patch: object) => {
    const page = await bring(`<p>${JSON.stringify(patch)}</p>`, 'theirs.html');
    await isFrom(page, patch);
    const copy = await copyOf(page, 'copy');
    const { document } = await projectStore.openProject('notes');
    return isTheirs(document.nodes.find(({ data }) => data.assetId === copy?.assetId)!);
  };
  // The copy's own source reads 'project-copy', so its origin must be known from what was kept
  // beside that.
  assert.equal(await shown({ provenance: { source: 'browser-extension', sourceUrl } }), true);
  assert.equal(await shown({ webPage: { version: 1, sourceUrl } }), true, 'so is a page of the web');
  // The counterpart: without a patch, the same way of copying must not make a page someone else's.
  assert.equal(await shown({}), false);
});
