/*
 * Runs the canvas operations of a store manager against a real project in a temporary folder:
 * creating, listing, switching, deleting and moving canvases, and completing or clearing away what
 * was cut short. openFilm sets up the project and hands out helpers that the tests share.
 * Switching takes two steps, a prepared opening and then the write that makes it count, and each
 * write needs the revision read just before it. To plant tasks, text versions or the traces of a
 * crash, tests go past the manager with a store of their own or write straight into the project's
 * files.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import { closeProjectStore, openProjectStore } from '../database/open-store.ts';
import { savedWrite } from '../database/saved-write.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { createProjectStoreManager } from '../manager/manager.ts';
import { PICTURE } from '../manager/test-film.ts';
import { writeTextDocument } from '../texts/text-document-storage.ts';
import { attachProjectCanvasStore } from './canvas-collection.ts';

/**
 * Compared as a whole, since assert.rejects checks the full message when it is given an Error: a
 * change of wording in the program has to be made here too.
 */
const BUSY = 'canvas_has_active_tasks：画布仍有任务进行中，请完成或手动停止后再删除或移动。';

/**
 * Gives each test a folder and a manager of its own, with a project film whose default canvas
 * holds the given nodes. The clean-up is registered before the project is made, so it also runs
 * when that fails, and it closes the stores before it removes their folder.
 */
async function openFilm(context: TestContext, ...nodes: Parameters<typeof canvas>) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-canvases-'));
  const local = createProjectStoreManager(root);
  const manager = attachProjectCanvasStore(root, local);
  context.after(() => {
    local.close();
    rmSync(root, { recursive: true, force: true });
  });
  await manager.createProject('film', { ...canvas(...nodes), settings: { model: 'm' } });

  /** Opens a canvas as the page does: prepare, then write the prepared document. */
  const switchTo = async (canvasId: string): Promise<CanvasDocument> => {
    // Two revisions come back: that of the project guards the write, and that of the canvas
    // travels in its payload. Without the write below, the opened canvas does not become the
    // current one.
    const { document, revision, canvasRevision } = await manager.openCanvas('film', {
      canvasId,
      activate: true,
    });
    const answer = await manager.transact('film', {
      expectedRevision: revision,
      document,
      action: 'canvas.open',
      summary: '打开画布',
      payload: { expectedCanvasRevision: canvasRevision },
    });
    assert.equal(answer.ok, true);
    return answer.ok ? answer.document : document;
  };
  const current = async () => (await manager.listCanvases('film')).currentCanvasId;
  /** What another process, or a crash between two steps, leaves in the project. */
  const inDatabase = (work: (store: ReturnType<typeof openProjectStore>) => void) => {
    // Opens a second store on the same project next to the manager's, saves the work and closes
    // it, so the manager's next call meets a change that it didn't make. The work has to be
    // synchronous, as its result is not awaited.
    const store = openProjectStore(root, 'film');
    savedWrite(store, () => work(store));
    closeProjectStore(store);
  };
  return { root, manager, switchTo, current, inDatabase };
}

test('canvases are made, named, pinned and listed', async (context) => {
  const { manager } = await openFilm(context);
  const events: ProjectChangeEvent[] = [];
  const heard: Promise<string[]>[] = [];
  // The listener can't be awaited, so it keeps the promise of the list that it asks for at each
  // event. The test then looks at the last one, which was asked for while createCanvas was still
  // running or had just ended.
  manager.onChanged((event) => {
    events.push(event);
    heard.push(manager.listCanvases('film').then((list) => list.canvases.map(({ canvasId }) => canvasId)));
  });
  await manager.createCanvas('film', { canvasId: 'b' });
  // Whoever reads the list at the last news finds the canvas in it.
  assert.ok((await heard.at(-1)!).includes('b'));
  // Without a canvasId, the id comes from canvasName, and the display name loses the spaces around
  // it.
  await manager.createCanvas('film', { canvasName: 'c', displayName: ' 终稿 ' });
  await manager.pinCanvas('film', { canvasId: 'c' });
  await manager.renameCanvas('film', { canvasId: 'film', displayName: '总览' });
  const { canvases } = await manager.listCanvases('film');
  // The default canvas leads, then the pinned c, although b was made before it. Without a display
  // name, b shows its id.
  assert.deepEqual(
    canvases.map(({ canvasId, displayName }) => [canvasId, displayName]),
    [
      ['film', '总览'],
      ['c', '终稿'],
      ['b', 'b'],
    ],
  );
  // Repeated events are folded together. What remains shows that news of the list names the
  // default canvas, also when b or c is what changed.
  assert.deepEqual(
    [...new Set(events.map(({ kind, canvasId }) => `${kind} ${canvasId}`))],
    ['canvas-directory film'],
  );
  const { document } = await manager.openCanvas('film', { canvasId: 'b' });
  assert.deepEqual([document.title, document.settings], ['片场', { model: 'm' }]);
  // An id that is taken, the id of the project itself and an invalid one each have their own code.
  // Canvas files lie beside index.json, so Index would give a file of the same name where case
  // doesn't count.
  for (const [canvasId, code] of [
    ['b', 'canvas_already_exists'],
    ['film', 'canvas_id_conflicts_with_project'],
    ['Index', 'canvas_id_invalid'],
  ]) {
    await assert.rejects(manager.createCanvas('film', { canvasId }), new Error(code));
  }
  // No project of this name was made here: the list is then empty and nothing is thrown.
  assert.equal((await manager.listCanvases('ungrouped')).canvases.length, 0);
});

test('a canvas becomes the current one with the write that opens it, not before', async (context) => {
  const { root, manager, switchTo, current } = await openFilm(context, textNode('a'));
  await manager.createCanvas('film', { canvasId: 'b' });
  await manager.openCanvas('film', { canvasId: 'b', activate: true });
  // A process that ends here leaves the directory switched and the database as it was.
  assert.equal(await current(), 'film');
  // Preparing the switch has already written the canvas that is being left to its file, with its
  // one node.
  assert.equal(JSON.parse(readFileSync(join(root, 'film/canvases/film.json'), 'utf8')).nodes.length, 1);
  await switchTo('b');
  assert.equal(await current(), 'b');
  assert.equal((await manager.openProject('film')).document.nodes.length, 0);
  await manager.createCanvas('film', { canvasId: 'c' });
  await switchTo('c');
  // Deleting a canvas that is not the current one must leave c current and not fall back to film.
  await manager.deleteCanvas('film', { canvasId: 'b' });
  assert.equal(await current(), 'c');
});

test('a canvas that was opened before is handed out as it is stored, and not made anew', async (context) => {
  const { manager, switchTo } = await openFilm(context, textNode('a'));
  await manager.createCanvas('film', { canvasId: 'b' });
  await switchTo('b');
  await switchTo('film');
  await switchTo('b');
  const stored = await manager.openProject('film', { canvasId: 'film' });
  const opened = await manager.openCanvas('film', { canvasId: 'film', activate: true });
  // Strict equality on objects means the very same object: an equal copy, made by preparing the
  // canvas again, would fail here.
  assert.equal(opened.document, stored.document);
});

test('a canvas with a picture that is opened can still be redone', async (context) => {
  const { root, manager, switchTo } = await openFilm(context, textNode('a'));
  // Read again for each write, because the write before it has raised the revision.
  const basis = async () => ({ expectedRevision: (await manager.openProject('film')).revision });
  const sourcePath = join(root, 'sky.png');
  writeFileSync(sourcePath, PICTURE);
  const items = [{ kind: 'image' as const, nodeId: 'sky', sourcePath }];
  assert.ok((await manager.importAssets('film', { ...(await basis()), items })).ok);
  const patch = [{ op: 'replace' as const, path: '/nodes/0/data/text', value: 'rain' }];
  await manager.canonicalPatch('film', { ...(await basis()), patch });
  // Leaves no step back and one forward. The import counts for no step of its own, or the past
  // would hold one here.
  await manager.canvasHistoryStep('film', { ...(await basis()), action: 'undo' });
  await manager.createCanvas('film', { canvasId: 'b' });
  // Opens film while it is current, leaves it and comes back. None of these may add a step to its
  // history or drop the one that can be redone.
  for (const canvasId of ['film', 'b', 'film']) {
    await switchTo(canvasId);
    const { pastCount, futureCount } = await manager.canvasHistoryState('film', { canvasId: 'film' });
    assert.deepEqual([pastCount, futureCount], [0, 1], canvasId);
  }
});

test('a text node keeps its versions while the canvases are switched', async (context) => {
  const { manager, switchTo, inDatabase } = await openFilm(context, textNode('a'));
  inDatabase((store) => {
    for (const text of ['one', 'two', 'three']) {
      // This is the name that a text node without a backingDocumentId falls back to, so the
      // versions exist before the node gets a name for its canvas.
      writeTextDocument(store.image.db, { documentId: 'text-document:a', nodeId: 'a', text });
    }
  });
  await manager.createCanvas('film', { canvasId: 'b' });
  await switchTo('b');
  // The second round comes back to a canvas that was switched to before: versions that were copied
  // twice or left behind would change the count of three.
  for (let round = 0; round < 2; round += 1) {
    const document = await switchTo('film');
    inDatabase(({ image: { db } }) => {
      const documentId = String(document.nodes[0]!.data.backingDocumentId);
      const versions = db.all('SELECT version FROM text_document_versions WHERE document_id = ?', documentId);
      assert.equal(versions.length, 3);
    });
    await switchTo('b');
  }
});

test('a text node keeps every version when the switch to its canvas is undone', async (context) => {
  const { manager, switchTo } = await openFilm(context, textNode('a'));
  await manager.createCanvas('film', { canvasId: 'b' });
  // Finds the document by the name that the node has at that moment, as a switch or an undo can
  // change it. The versions are listed newest first, hence the reversal to the order of writing.
  const texts = async () => {
    const { data } = (await manager.openProject('film')).document.nodes[0]!;
    const documentId = String(data.backingDocumentId ?? 'text-document:a');
    const { versions } = await manager.listTextDocumentVersions('film', { documentId });
    const written = versions.map(({ version }) =>
      manager.readTextDocumentVersion('film', { documentId, version }),
    );
    return (await Promise.all(written)).map((version) => version?.text).toReversed();
  };
  const write = async (text: string) => {
    const { data } = (await manager.openProject('film')).document.nodes[0]!;
    const documentId = data.backingDocumentId ?? 'text-document:a';
    await manager.writeTextDocument('film', { documentId, nodeId: 'a', text });
  };
  await write('one');
  await switchTo('b');
  await switchTo('film');
  await write('two');
  const { revision } = await manager.openProject('film');
  // The text two was written after the switch that is undone here. It must still be found,
  // whichever document the node names afterwards.
  await manager.canvasHistoryStep('film', { expectedRevision: revision, action: 'undo' });
  assert.deepEqual(await texts(), ['one', 'two']);
  // Writing goes on after the undo, and the next switch there and back has to keep the new
  // versions together with the old ones, in order and without doubles.
  await write('three');
  await write('four');
  await switchTo('b');
  await switchTo('film');
  assert.deepEqual(await texts(), ['one', 'two', 'three', 'four']);
});

test('a canvas with a task in progress stays, an idle one goes and leaves the default one current', async (context) => {
  const { root, manager, switchTo, current, inDatabase } = await openFilm(context);
  await manager.createCanvas('film', { canvasId: 'b' });
  await switchTo('b');
  // Stores the one task t of canvas b with the given status, in place of the one before.
  const setTask = (status: string) =>
    inDatabase(({ image: { db } }) => {
      const task = JSON.stringify({ status, canvasId: 'b', lifecycle: 'independent' });
      db.run(
        "INSERT OR REPLACE INTO generation_tasks (task_id, state_json, updated_at) VALUES ('t', ?, 0)",
        task,
      );
    });
  setTask('queued');
  const { revision } = await manager.openProject('film');
  await assert.rejects(manager.deleteCanvas('film', { canvasId: 'b' }), new Error(BUSY));
  // The refused deletion has written nothing, or the revision would have moved.
  assert.equal((await manager.openProject('film')).revision, revision);
  // It may still end well, and would look for its clip in this project.
  setTask('status_unknown');
  await manager.createProject('other', canvas());
  await assert.rejects(
    manager.moveCanvas('film', { canvasId: 'b', targetProjectId: 'other' }),
    new Error(BUSY),
  );
  // The same unknown status that blocks the move does not block a deletion. As b was current, the
  // default canvas takes its place.
  await manager.deleteCanvas('film', { canvasId: 'b' });
  assert.equal(await current(), 'film');
  assert.equal(existsSync(join(root, 'film/canvases/b.json')), false);
  await assert.rejects(manager.openCanvas('film', { canvasId: 'b' }), new Error('canvas_not_found'));
  // The id of a deleted canvas is free again. The next check shows that the default canvas can't
  // be deleted even while another one exists.
  await manager.createCanvas('film', { canvasId: 'b' });
  await assert.rejects(
    manager.deleteCanvas('film', { canvasId: 'film' }),
    /canvas_default_delete_unsupported/,
  );
});

test('a lost or damaged list of canvases is made anew from the database', async (context) => {
  const { root, manager } = await openFilm(context);
  for (const canvasId of ['b', 'c', 'd']) await manager.createCanvas('film', { canvasId });
  await manager.renameCanvas('film', { canvasId: 'c', displayName: '终稿' });
  await manager.pinCanvas('film', { canvasId: 'd' });
  await manager.deleteCanvas('film', { canvasId: 'b' });
  const list = join(root, 'film/canvases/index.json');
  // Taken after the renaming, the pin and the deletion, so the comparisons below cover names and
  // order, and would notice if b came back.
  const { canvases } = await manager.listCanvases('film');
  const whole = readFileSync(list, 'utf8');

  // Half of the text is no longer JSON. The list written after it is valid JSON with useless
  // entries, and both must lead to the same recovery.
  writeFileSync(list, whole.slice(0, whole.length / 2));
  assert.deepEqual((await manager.listCanvases('film')).canvases, canvases);
  writeFileSync(list, '{"canvases":[null,{"canvasId":5}]}');
  assert.deepEqual((await manager.listCanvases('film')).canvases, canvases);
  rmSync(list);
  await manager.createCanvas('film', { canvasId: 'e' });
  // These are film, c, d and the new e: creating a canvas while the list is missing must not lose
  // the others.
  assert.equal((await manager.listCanvases('film')).canvases.length, 4);
  // Without any copy of the names, the canvases still open.
  rmSync(list);
  // With the list and its copy both gone, the given name 终稿 is lost and the id c stands in for it,
  // but the canvases themselves are still known.
  rmSync(join(root, 'film/canvases/index.copy.json'));
  assert.equal((await manager.openCanvas('film', { canvasId: 'c' })).displayName, 'c');
  const listed = (await manager.listCanvases('film')).canvases.map(({ canvasId }) => canvasId);
  assert.deepEqual(listed.sort(), ['c', 'd', 'e', 'film']);
});

test('a creation and a deletion that were cut short can be completed', async (context) => {
  const { root, manager, inDatabase } = await openFilm(context);
  // The derived manager inherits everything and replaces only the write to the canvas directory,
  // which now fails. An operation through it therefore stops at that step, after whatever it did
  // before.
  const canvasDirectoryWrite = { value: () => Promise.reject(new Error('killed')) };
  const steps: typeof manager = Object.create(manager, { canvasDirectoryWrite });
  const interrupted = attachProjectCanvasStore(root, steps);
  await assert.rejects(interrupted.createCanvas('film', { canvasId: 'b' }), /killed/);
  // The same call once more must complete the work and not be refused because b already exists.
  // The deletion below is repeated in the same way.
  await manager.createCanvas('film', { canvasId: 'b' });
  await assert.rejects(interrupted.deleteCanvas('film', { canvasId: 'b' }), /killed/);
  await manager.deleteCanvas('film', { canvasId: 'b' });
  assert.equal((await manager.listCanvases('film')).canvases.length, 1);
  // Nobody has to know that there is something to complete: the next opening does it.
  await manager.createCanvas('film', { canvasId: 'c' });
  await assert.rejects(interrupted.deleteCanvas('film', { canvasId: 'c' }), /killed/);
  // The work is empty on purpose: opening the store is enough to finish the deletion of c.
  inDatabase(() => {});
  assert.equal((await manager.listCanvases('film')).canvases.length, 1);
});

test('what a failed move left at its target goes, unless someone has used it', async (context) => {
  const { root, manager } = await openFilm(context);
  const leave = async (canvasId: string) => {
    // The basis is read before the entry and the file exist. The discard carries it along and can
    // thus tell whether the canvas was written to since.
    const target = await manager.canvasSnapshotLifecycle('film', { action: 'target-basis', canvasId });
    const canvas = { canvasId, displayName: canvasId, isDefault: false, pinned: false, updatedAt: 1 };
    await manager.canvasDirectoryWrite('film', { operation: 'create', canvas });
    writeFileSync(join(root, `film/canvases/${canvasId}.json`), 'placeholder');
    return {
      operation: 'discard-move-target',
      canvasId,
      placeholder: 'placeholder',
      metadataFingerprint: JSON.stringify(canvas),
      expectedCanvasRevision: target.canvasRevision,
      expectedSnapshotHash: target.snapshotHash,
    };
  };
  const [unused, used] = [await leave('unused'), await leave('used')];
  // Gives this canvas a stored document, so the revision and hash that its discard expects no
  // longer hold.
  await manager.canvasSnapshotLifecycle('film', {
    action: 'create',
    canvasId: 'used',
    document: canvas(),
    expectedRevision: 1,
  });
  // A refusal is answered with false and not thrown. The canvas keeps its entry, while the
  // untouched one goes.
  assert.equal(await manager.canvasDirectoryWrite('film', used), false);
  assert.equal(await manager.canvasDirectoryWrite('film', unused), true);
  const { canvases } = await manager.listCanvases('film');
  assert.deepEqual(
    canvases.map(({ canvasId }) => canvasId),
    ['film', 'used'],
  );
});
