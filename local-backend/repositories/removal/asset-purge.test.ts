/*
 * Checks that removing an asset for good takes it out of canvases, undo steps, slots, stickers,
 * saved canvas files and the disk, and that a removal which fails changes nothing. The helpers
 * import audio files into a test project, place the asset in several spots at once and read the
 * revision afresh before a write, since purges and edits must state the revision they expect. Most
 * tests then call purgeAsset and look at both the documents and the files. Those that need a file
 * left over, a lost step or a linked folder arrange it on the disk and may open the project again.
 * The last two call removeAsset directly on documents in memory.
 */
import assert from 'node:assert/strict';
import fs, {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { listAssets } from '../assets/asset-records.ts';
import { canvasHistoryStep, readCanvasHistory } from '../canvases/canvas-history.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { persist } from '../database/database-image.ts';
import {
  addCanvas,
  canvas,
  contentsOf,
  openAgain,
  openTestProject,
  textNode,
  withFailingDisk,
} from '../database/test-project.ts';
import { importAssets } from '../imports/asset-import.ts';
import { exportProjectFile } from '../portable/project-export.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { transact } from '../writes/transact.ts';
import { purgeAsset } from './asset-purge.ts';
import { removeAsset } from './remove-asset.ts';
import { noteRemovedFiles } from './removed-files.ts';

const revisionOf = (store: ProjectStore) => requireSnapshot(store).revision;
const documentOf = (store: ProjectStore) => requireSnapshot(store).stored.document;

/**
 * Writes a small source file beside the projects, imports it as audio and returns the asset's id
 * with the path of the imported copy. The path is read from the last node of the answer, so this
 * relies on the import putting its node at the end.
 */
function bringIn(store: ProjectStore, nodeId: string, content: string): { assetId: string; path: string } {
  const sourcePath = join(store.projectsRoot, `${nodeId}.wav`);
  writeFileSync(sourcePath, content);
  const items = [{ kind: 'audio' as const, nodeId, sourcePath }];
  const answer = importAssets(store, { items, expectedRevision: revisionOf(store) });
  assert.ok(answer.ok);
  const { assetId } = answer.placements[0]!;
  return { assetId, path: String(answer.document.nodes.at(-1)?.data.artifactPath) };
}

/**
 * Each call is one write of its own, and so leaves a step of undo behind. The change works on a
 * clone, so the document that came from the store is not altered before transact receives the new
 * one.
 */
function edit(store: ProjectStore, change: (document: CanvasDocument) => void): void {
  const document = structuredClone(documentOf(store));
  change(document);
  assert.ok(transact(store, { expectedRevision: revisionOf(store), document }).ok);
}

/** One asset shown by a node here and one on another canvas, held by a slot, and by steps of undo. */
function projectWithSharedAsset(t: Parameters<typeof openTestProject>[0]) {
  const store = openTestProject(t);
  const gone = bringIn(store, 'sound', 'one');
  const kept = bringIn(store, 'other', 'two');
  const elsewhere = addCanvas(store, 'second');
  // The node is taken over whole, so that its copy on the second canvas names the same asset and
  // the same file under another node id.
  const shown = documentOf(store).nodes.find(({ id }) => id === 'sound')!;
  edit(elsewhere, ({ nodes }) => nodes.push({ ...shown, id: 'same-sound' }, textNode('stays')));
  edit(store, (document) => {
    const slot = (id: string, { assetId, path }: typeof gone) => {
      return { id, status: 'ready', assetId, url: pathToFileURL(path).href };
    };
    // The film names the asset twice, as its first slot and as lutAssetId, while showing the
    // second slot. It must outlive the removal with its index moved, as it has another slot to
    // show.
    document.nodes.push({
      ...textNode('film'),
      type: 'video',
      data: {
        status: 'idle',
        slots: [slot('1', gone), slot('2', kept)],
        currentSlotIndex: 1,
        lutAssetId: gone.assetId,
      },
    });
    // This edge starts at the node that will vanish, so it has to vanish too.
    document.edges.push({ id: 'e', sourceNodeId: 'sound', targetNodeId: 'a' });
  });
  return { store, elsewhere, gone, kept };
}

// The sticker is bound to the node that goes away with its asset. It has to lose targetId and
// targetOffset yet keep its own place, or the document would point at a node that is no longer
// there.
test('an asset can be removed for good although somebody put a sticker on its card', (t) => {
  const store = openTestProject(t);
  const { assetId } = bringIn(store, 'sound', 'one');
  const place = { id: 's', x: 1, y: 2, emoji: '✨' };
  edit(store, (document) => {
    document.stickers = [{ ...place, targetId: 'sound', targetOffset: { x: 1, y: 1 } }];
  });
  assert.ok(purgeAsset(store, { assetId, expectedRevision: revisionOf(store) }).ok);
  assert.deepEqual(documentOf(store).stickers, [place]);
});

test('an asset removed for good is gone from every canvas, from undo, from slots and from the disk', (t) => {
  const { store, elsewhere, gone, kept } = projectWithSharedAsset(t);
  // Two canvases, their histories and the catalogue change, but the whole removal counts as one
  // revision.
  const revision = revisionOf(store);
  const answer = purgeAsset(store, { assetId: gone.assetId, expectedRevision: revision });
  assert.ok(answer.ok);
  assert.equal(answer.revision, revision + 1);
  assert.deepEqual(answer.document.edges, []);
  // Before, the slots were 1 and 2 with index 1. With slot 1 gone, slot 2 stands at index 0, so
  // the index has to move down for the film to show the same media.
  const film = answer.document.nodes.find(({ id }) => id === 'film')!;
  assert.deepEqual(
    [film.data.currentSlotIndex, (film.data.slots as { id: string }[]).map(({ id }) => id)],
    [0, ['2']],
  );
  assert.deepEqual(
    documentOf(elsewhere).nodes.map(({ id }) => id),
    ['stays'],
  );
  // The steps of both canvases are gathered, and the count makes sure there are some, since a
  // search through empty histories would prove nothing.
  const histories = [store, elsewhere].flatMap((view) => readCanvasHistory(view).past);
  assert.ok(histories.length >= 2);
  // Searching the serialised text finds the id in whatever field it might have been left.
  assert.ok(!JSON.stringify([histories, listAssets(store), documentOf(store)]).includes(gone.assetId));
  assert.deepEqual([existsSync(gone.path), existsSync(kept.path)], [false, true]);
  // Undo has to go on working with rewritten steps. It raises the revision from + 1 to + 2, which
  // is why the next request expects + 2, and that request shows that undo did not bring the asset
  // back.
  assert.ok(canvasHistoryStep(store, { action: 'undo', expectedRevision: revision + 1 }).ok);
  assert.throws(() => purgeAsset(store, { assetId: gone.assetId, expectedRevision: revision + 2 }), {
    message: 'asset_not_found',
  });
});

// The purge rewrites steps that hold the asset, and a rewritten step must keep the mark that an
// agent made it. Undo reads that mark and answers byAgent.
test('a step of an agent is still known as such once an asset is removed from it', (t) => {
  const { store, gone } = projectWithSharedAsset(t);
  const document = { ...documentOf(store), title: 'by an agent' };
  // The action id in the payload is what ties this write to an agent; the document itself differs
  // just in its title.
  const payload = { actionId: 'action_1' };
  assert.ok(transact(store, { expectedRevision: revisionOf(store), document, payload }).ok);
  assert.ok(purgeAsset(store, { assetId: gone.assetId, expectedRevision: revisionOf(store) }).ok);
  const step = { action: 'undo', expectedRevision: revisionOf(store) } as const;
  assert.partialDeepStrictEqual(canvasHistoryStep(store, step), { ok: true, byAgent: true });
});

test('a step of undo whose file is lost keeps no asset from being removed', (t) => {
  const { store, gone } = projectWithSharedAsset(t);
  const steps = join(store.projectDirectory, 'canvases', 'history', 'objects');
  // Stored steps are found by their long names, at whatever depth they lie. The first one is
  // deleted to stand for a damaged history.
  const [lost] = readdirSync(steps, { recursive: true, encoding: 'utf8' }).filter((name) =>
    /\w{60}/.test(name),
  );
  rmSync(join(steps, lost!));
  // The project is opened again after the loss, so the purge has to cope with a step that is
  // listed but can't be read.
  const again = openAgain(t, store);
  assert.ok(purgeAsset(again, { assetId: gone.assetId, expectedRevision: revisionOf(again) }).ok);
  assert.ok(!JSON.stringify(readCanvasHistory(again)).includes(gone.assetId));
});

// One disk call after another is made to fail, and after each removal that did not succeed the
// database contents and the files must equal those taken at the start.
test('when the removal cannot be saved, the project and its files are byte for byte as before', (t) => {
  const { store, gone } = projectWithSharedAsset(t);
  const saved = join(store.projectDirectory, 'canvases', 'old.json');
  // The indentation matters: the purge writes compact JSON, so a file put back by serialising it
  // again, instead of from its original bytes, would differ here.
  writeFileSync(saved, JSON.stringify(documentOf(store), null, 1));
  // Takes the names and contents of the files directly in the two folders, sorted so that the
  // order of listing can't cause a difference. Subfolders are left out.
  const filesOf = () =>
    ['assets', 'canvases'].map((folder) =>
      readdirSync(join(store.projectDirectory, folder), { withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ name }) => [
          name,
          readFileSync(join(store.projectDirectory, folder, name)).toString('base64'),
        ])
        .sort(),
    );
  const before = [contentsOf(store), filesOf()];
  let failures = 0;
  // The failing call is the 1st, then the 4th, the 7th and so on. There is no upper bound, because
  // the loop ends once a removal succeeds or no call fails any more.
  for (let nth = 1; ; nth += 3) {
    const request = { assetId: gone.assetId, expectedRevision: revisionOf(store) };
    let isDone = false;
    // A removal may throw or answer, and both are recorded here, so that the comparison below runs
    // after either.
    const remove = () => {
      try {
        isDone = purgeAsset(store, request).ok;
      } catch {
        failures += 1;
      }
    };
    // A removal finds room on a full disk.
    const failed = withFailingDisk(nth, remove, 'EIO');
    // A removal can succeed although a call failed, for instance when the failure comes after the
    // save. The project has then rightly changed, so it must not be compared with the earlier
    // state.
    if (isDone || !failed) break;
    assert.deepEqual([contentsOf(store), filesOf()], before, `call ${nth}`);
  }
  // Without this the test would also pass if the disk had hardly ever failed.
  assert.ok(failures > 2);
  // The last round went through, so the saved canvas file must have been rewritten as well.
  assert.ok(!readFileSync(saved, 'utf8').includes(gone.assetId));
});

test('files that others use, and those outside the project, stay', (t) => {
  const { store, gone } = projectWithSharedAsset(t);
  const outside = join(store.projectsRoot, 'mine.wav');
  writeFileSync(outside, 'mine');
  // This row names a file outside the project by its path and the other asset's file by its url.
  // Purging it may remove neither: the first is not in the asset folder, the second is still named
  // by the other asset and its nodes.
  const record = {
    assetId: 'asset:linked',
    lifecycle: 'independent',
    artifactPath: outside,
    url: pathToFileURL(gone.path).href,
  };
  store.image.db.run('INSERT INTO assets VALUES (?, ?, 1)', record.assetId, JSON.stringify(record));
  assert.ok(purgeAsset(store, { assetId: record.assetId, expectedRevision: revisionOf(store) }).ok);
  assert.deepEqual([existsSync(outside), existsSync(gone.path)], [true, true]);

  mkdirSync(join(store.projectDirectory, 'canvases'), { recursive: true });
  // A link among the canvas files makes the purge refuse as a whole, and the asset's file is still
  // there afterwards.
  symlinkSync(outside, join(store.projectDirectory, 'canvases', 'x.json'));
  assert.throws(() => purgeAsset(store, { assetId: gone.assetId, expectedRevision: revisionOf(store) }), {
    message: 'asset_purge_path_invalid',
  });
  assert.ok(existsSync(gone.path));
});

test('a folder of media that is a link leads to nobody’s files: none is removed there, and none exported', (t) => {
  const store = openTestProject(t);
  const { assetId, path } = bringIn(store, 'sound', 'mine');
  const outside = join(store.projectsRoot, 'mine');
  // The row claims a file in the asset folder that was not imported; it comes into being once the
  // folder has been moved away.
  const text = {
    assetId: 'text',
    kind: 'file',
    lifecycle: 'independent',
    artifactPath: join(store.assetDirectory, 'diary.txt'),
  };
  store.image.db.run('INSERT INTO assets VALUES (?, ?, 1)', text.assetId, JSON.stringify(text));
  // The asset folder is moved out of the project and replaced by a link to its new place. Paths
  // still look as if they lay inside the project, though the files do not.
  renameSync(store.assetDirectory, outside);
  writeFileSync(join(outside, 'diary.txt'), 'Dear diary');
  symlinkSync(outside, store.assetDirectory);
  assert.ok(!JSON.stringify(exportProjectFile(store)).includes('Dear diary'));
  assert.throws(() => purgeAsset(store, { assetId, expectedRevision: revisionOf(store) }), {
    message: 'asset_purge_path_invalid',
  });

  // A stranger's project may say of any file that it was removed.
  noteRemovedFiles(store, [
    join(store.assetDirectory, 'thesis.odt'),
    join(store.projectDirectory, 'trash/thesis.odt'),
  ]);
  // The trash folder becomes a link as well, so both noted paths now lead to the same file
  // outside.
  symlinkSync(outside, join(store.projectDirectory, 'trash'));
  writeFileSync(join(outside, 'thesis.odt'), 'Years of work');
  // The note has to be saved first, since opening the project is what acts on it.
  persist(store);
  openAgain(t, store);
  assert.ok(existsSync(join(outside, 'thesis.odt')));
  // The imported file was not removed through the link either, after the refused purge and the
  // reopening.
  assert.ok(existsSync(path));
});

test('a removal that was cut off after its save is finished when the project opens again', (t) => {
  const { store, gone } = projectWithSharedAsset(t);
  const bytes = readFileSync(gone.path);
  assert.ok(purgeAsset(store, { assetId: gone.assetId, expectedRevision: revisionOf(store) }).ok);
  // Putting the file back gives the state of a process that stopped between saving the removal and
  // deleting the file. The saved note is what lets the next opening finish the work.
  writeFileSync(gone.path, bytes);
  openAgain(t, store);
  assert.ok(!existsSync(gone.path));
});

test('a file that another program holds does not undo its removal, and goes later', (t) => {
  const { store, gone } = projectWithSharedAsset(t);
  // Keeps the real function under a local name before the one on the module object is replaced.
  const { rmSync } = fs;
  fs.rmSync = () => {
    throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
  };
  // Named imports of a built-in module do not follow changes to the module object until they are
  // synchronised, so without this call the code under test would still use the real rmSync.
  syncBuiltinESMExports();
  try {
    assert.ok(purgeAsset(store, { assetId: gone.assetId, expectedRevision: revisionOf(store) }).ok);
  } finally {
    // Restored even if the assertion fails, and synchronised again, or later deletions in this
    // process would fail too.
    fs.rmSync = rmSync;
    syncBuiltinESMExports();
  }
  assert.ok(existsSync(gone.path));
  openAgain(t, store);
  assert.ok(!existsSync(gone.path));
});

/**
 * Id, asset id and file name all come from one letter, so the assertions below can tell slots
 * apart by it. No file is needed.
 */
const slot = (assetId: string) => ({
  id: assetId,
  status: 'ready',
  assetId,
  url: `file:///p/${assetId}.png`,
});

test('a node that showed the asset goes on with its next slot', () => {
  const node = (currentSlotIndex: number, assetId: string): CanvasNode => ({
    ...textNode('image'),
    type: 'image',
    assetId,
    data: {
      status: 'ready',
      slots: [slot('a'), slot('b'), slot('c')],
      currentSlotIndex,
      assetId,
      assetSourceId: assetId,
      url: `file:///p/${assetId}.png`,
      artifactPath: `/p/${assetId}.png`,
    },
  });
  // Slot a was shown and goes. Slot b moves up to index 0 and the node takes over its asset id and
  // url. The old artifactPath is cleared, since it named a's file and b's slot has none.
  const [shown] = removeAsset(canvas(node(0, 'a')), 'a').nodes as [CanvasNode];
  assert.deepEqual(
    [shown.assetId, shown.data.currentSlotIndex, shown.data.assetId, shown.data.url, shown.data.artifactPath],
    ['b', 0, 'b', 'file:///p/b.png', undefined],
  );
  // Removing a slot before the shown one moves the index from 2 to 1, and c stays in view. In the
  // next case it moves from 1 to 0 with b.
  const [other] = removeAsset(canvas(node(2, 'c')), 'a').nodes as [CanvasNode];
  assert.deepEqual([other.data.currentSlotIndex, other.data.assetId], [1, 'c']);
  const [same] = removeAsset(canvas(node(1, 'b')), 'a').nodes as [CanvasNode];
  assert.deepEqual([same.data.currentSlotIndex, same.data.assetId], [0, 'b']);
  const untouched = canvas(node(0, 'b'));
  // A removal that changes nothing gives back the very same object. The purge compares by identity
  // to decide what to rewrite, so an equal copy would not do.
  assert.equal(removeAsset(untouched, 'z'), untouched);
});

test('a card whose only missing media is removed for good shows the rest again', () => {
  const node = (shown: string, assetMissingIds: string[]): CanvasNode => ({
    ...textNode('image'),
    type: 'image',
    data: {
      status: 'error',
      slots: [slot('a'), slot('b')],
      currentSlotIndex: 0,
      assetId: shown,
      assetMissing: true,
      assetMissingIds,
      available: false,
      lutAssetId: 'c',
    },
  });
  // Asset b is removed from a card that shows a, from one that shows b itself, and from one that
  // also misses c. The first two become ready again; the third stays in error, as c is still
  // missing and still named by lutAssetId.
  const states = [node('a', ['b']), node('b', ['b']), node('a', ['b', 'c'])].map((before) => {
    const { status, assetMissing, assetMissingIds, available } = removeAsset(canvas(before), 'b').nodes[0]!
      .data;
    return [status, assetMissing, assetMissingIds, available];
  });
  assert.deepEqual(states, [
    ['ready', false, [], true],
    ['ready', false, [], true],
    ['error', true, ['c'], false],
  ]);
});
