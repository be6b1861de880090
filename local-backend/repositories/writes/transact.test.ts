/*
 * Runs writes against real test projects and checks what they leave behind: revisions, ledger
 * entries, undo steps, text versions and task rows. Most cases open a project, write through
 * canonicalPatch, transact or editCanvas, and then read the state back through the history and
 * snapshot functions. A successful write raises the project's revision by one, so the literal
 * numbers given as expectedRevision follow from the order of the writes before them; adding or
 * dropping a write in the middle of a case shifts the ones after it. Some cases repeat the same
 * steps for two ways of writing, which must behave alike.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TOOL_SETTINGS_KEPT } from '../../../config/contracts/audit-actions.ts';
import {
  canvasHistoryState,
  canvasHistoryStep,
  noteArrival,
  readStoredHistory,
  writeCanvasHistory,
} from '../canvases/canvas-history.ts';
import { canvasRevision, documentHash, scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import {
  addCanvas,
  canvas,
  contentsOf,
  openAgain,
  openTestProject,
  textNode,
} from '../database/test-project.ts';
import { editCanvas } from '../manager/canvas-edits.ts';
import { exportProjectFile } from '../portable/project-export.ts';
import { parseProjectFile } from '../portable/project-file-codec.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { namespaceCanvasTextDocuments } from '../texts/canvas-text-documents.ts';
import {
  listTextDocumentVersions,
  readTextDocumentVersion,
  writeTextDocument,
} from '../texts/text-documents.ts';
import { CLIP_IMPORT_AUDIT_GUARD, withAuditAuthorization } from './host-write-guards.ts';
import { appendLedger } from './ledger.ts';
import { canonicalPatch, transact } from './transact.ts';

/**
 * In JSON Patch, "add" on an object member that exists replaces it, and "/nodes/-" appends to the
 * list. So this one helper serves for setting titles, for moving nodes and for adding cards.
 */
const set = (path: string, value: unknown) => ({ op: 'add' as const, path, value });

// Both handles lead to the same project. Four patches take it from revision 1 to 5, then both
// writers name 5 as their basis: the first gets 6, and the second must get a conflict that carries
// revision 6 and the title "first", so that it can start again from there.
test('of two writers with one basis the second learns what the first one wrote', (t) => {
  const store = openTestProject(t);
  const other = openAgain(t, store);
  for (let revision = 1; revision < 5; revision += 1) {
    canonicalPatch(store, { expectedRevision: revision, patch: [set('/title', `draft ${revision}`)] });
  }
  const first = canonicalPatch(store, { expectedRevision: 5, patch: [set('/title', 'first')] });
  const second = canonicalPatch(other, { expectedRevision: 5, patch: [set('/title', 'second')] });
  assert.equal(first.ok && first.revision, 6);
  assert.ok(!second.ok);
  assert.deepEqual(
    [second.error, second.current.revision, second.current.document.title],
    ['revision_conflict', 6, 'first'],
  );
});

// The basis names revision 1 and the hash of the canvas as it was then. When the project has moved
// on to 4, the hash still matches, and the write is taken as revision 5. After that write the same
// hash is out of date, so the same request fails.
test('a canvas hash carries a writer across changes elsewhere, and only across those', (t) => {
  const store = openTestProject(t, { ...canvas(textNode('a')), canonicalCanvasId: 'film' });
  const view = scopedCanvasStore(store, 'film');
  const basis = {
    expectedRevision: 1,
    expectedCanvasDocumentHash: documentHash(readSnapshot(view)!.document, 'film'),
  };
  // The clock of the project moves on, the canvas doesn't.
  store.image.db.run('UPDATE snapshots SET revision = 4');
  const patch = [set('/title', 'new')];
  // A store that is not scoped to a canvas can't use a canvas hash as its basis: basisHolds
  // refuses before it compares anything.
  assert.equal(canonicalPatch(store, { ...basis, patch }).ok, false, 'without a canvas of its own');
  // The patch sets the title and names no canvas, so it is not treated as an opening. It goes on
  // as an ordinary patch, and the action that it carries is what makes the hash basis fail here.
  assert.equal(canonicalPatch(view, { ...basis, patch, action: 'canvas.open' }).ok, false);
  const written = canonicalPatch(view, { ...basis, patch });
  assert.equal(written.ok && written.revision, 5);
  assert.equal(canonicalPatch(view, { ...basis, patch }).ok, false, 'the canvas was written since');
});

// The ids are compared after an added card, a title change with its undo, and a round trip through
// the exported file. The second member of each pair shows that no asset id turns up on a card that
// had none.
test('a card keeps its id through every write, step and file, and changes no other one', async (t) => {
  const image = (id: string) => ({
    ...textNode(id),
    type: 'image',
    data: { name: id, status: 'idle', slots: [] },
  });
  const store = openTestProject(t, canvas(image('still')));
  const ids = () => readSnapshot(store)!.document.nodes.map(({ id, assetId }) => [id, assetId]);
  const all = [
    ['still', undefined],
    ['empty-street', undefined],
  ];
  canonicalPatch(store, { expectedRevision: 1, patch: [set('/nodes/-', image('empty-street'))] });
  assert.deepEqual(ids(), all);
  canonicalPatch(store, { expectedRevision: 2, patch: [set('/title', 'new')] });
  // This takes back the title, not the added card: the write at revision 2 is the latest step. So
  // both cards must still be there afterwards.
  canvasHistoryStep(store, { expectedRevision: 3, action: 'undo' });
  assert.deepEqual(ids(), all);
  const file = await parseProjectFile(exportProjectFile(store).content);
  assert.deepEqual(
    file.document.nodes.map(({ id, assetId }) => [id, assetId]),
    all,
  );
});

// The undo leaves one step to redo. Switching the panel must raise the revision to 4 and yet keep
// that step, since a recorded change would drop it. The second patch switches the panel as well
// but also moves the node, which makes it a real step: one past entry, and nothing left to redo.
test('opening a tool panel is no step of the history; the same with a moved node is', (t) => {
  const store = openTestProject(t);
  canonicalPatch(store, { expectedRevision: 1, patch: [set('/title', 'edited')] });
  canvasHistoryStep(store, { expectedRevision: 2, action: 'undo' });
  const panel = canonicalPatch(store, {
    expectedRevision: 3,
    patch: [set('/nodes/0/data/editorTool', 'crop')],
  });
  assert.equal(panel.ok && panel.revision, 4);
  assert.deepEqual(
    { ...canvasHistoryState(store) },
    { projectId: 'film', canUndo: false, canRedo: true, pastCount: 0, futureCount: 1 },
  );
  const moved = canonicalPatch(store, {
    expectedRevision: 4,
    patch: [set('/nodes/0/data/editorTool', 'erase'), set('/nodes/0/position', { x: 9, y: 9 })],
  });
  assert.ok(moved.ok);
  assert.deepEqual(
    { ...canvasHistoryState(store) },
    { projectId: 'film', canUndo: true, canRedo: false, pastCount: 1, futureCount: 0 },
  );
});

// The document sent differs from the stored one in lastModified alone. Such an opening still takes
// a revision and a ledger entry, but the canvas keeps its own revision, its stored time and an
// empty past.
test('opening a canvas that says nothing new only activates it', (t) => {
  const stored = { ...canvas(textNode('a')), canonicalCanvasId: 'film', lastModified: 7 };
  const store = openTestProject(t, stored);
  const revision = canvasRevision(store, 'film');
  const open = (document: typeof stored, expectedRevision: number, expectedCanvasRevision: number) =>
    transact(store, {
      expectedRevision,
      document,
      action: 'canvas.open',
      payload: { expectedCanvasRevision },
    });

  // The project revision is right and the canvas revision is one too high. The conflict must name
  // the real canvas revision, which an ordinary conflict doesn't carry.
  const stale = open(stored, 1, revision + 1);
  assert.ok(!stale.ok);
  assert.equal((stale.current as { canvasRevision?: number }).canvasRevision, revision);

  // The 99 sent along must not reach the store: transact puts the stored document in place of the
  // sent one, so the answer still says 7.
  const opened = open({ ...stored, lastModified: 99 }, 1, revision);
  assert.ok(opened.ok);
  assert.equal(opened.document.lastModified, 7);
  // The ledger has the entry under another action than the one asked for, which is how an
  // activation can be told from an opening that changed something.
  assert.equal(
    store.image.db.get('SELECT action FROM ledger WHERE id = ?', opened.ledgerId!)?.action,
    'canvas.activate',
  );
  assert.equal(canvasRevision(store, 'film'), revision);
  assert.equal(canvasHistoryState(store).pastCount, 0);
});

// Opening gives the texts new document names, so the document that is stored does change. If that
// counted as a step, it would clear the redo, and "rain" could not come back at revision 4.
test('a canvas that is opened can still be redone, although its texts get names of their own', (t) => {
  const store = openTestProject(t, { ...canvas(textNode('a')), canonicalCanvasId: 'film' });
  canonicalPatch(store, { expectedRevision: 1, patch: [set('/nodes/0/data/text', 'rain')] });
  canvasHistoryStep(store, { expectedRevision: 2, action: 'undo' });
  const document = namespaceCanvasTextDocuments(readSnapshot(store)!.document, 'film');
  const payload = { expectedCanvasRevision: canvasRevision(store, 'film') };
  const opened = transact(store, { expectedRevision: 3, document, action: 'canvas.open', payload });
  assert.match(String(opened.ok && opened.document.nodes[0]!.data.backingDocumentId), /^text-canvas:/);
  const redone = canvasHistoryStep(store, { expectedRevision: 4, action: 'redo' });
  assert.equal(redone.ok && redone.document.nodes[0]!.data.text, 'rain');
});

// The patch holds nothing but the name of the canvas, so what is on it has to come from the store.
// Both ways of sending such a patch must agree.
test('who opens a canvas only names it, and writes over nothing that others have done there', (t) => {
  const ways = [
    canonicalPatch,
    (store: ProjectStore, request: Parameters<typeof canonicalPatch>[1]) =>
      editCanvas(store, { edit: 'patch', request: { ...request } }, () => {}),
  ];
  for (const way of ways) {
    const store = openTestProject(t, canvas(textNode('a')));
    const other = addCanvas(store, 'b');
    canonicalPatch(other, { expectedRevision: 2, patch: [set('/nodes/-', textNode('far'))] });
    // Remembered before the next write to "b", so that it is out of date by the time of the first
    // attempt to open.
    const known = canvasRevision(store, 'b');
    // The project revision is read afresh for each call. A refusal can therefore come from the
    // canvas revision alone.
    const open = (canvasId: string, expectedCanvasRevision = canvasRevision(store, canvasId)) =>
      way(store, {
        expectedRevision: readSnapshot(store)!.revision,
        patch: [set('/canonicalCanvasId', canvasId)],
        action: 'canvas.open',
        payload: { expectedCanvasRevision },
      });
    canonicalPatch(other, { expectedRevision: 3, patch: [set('/nodes/0/data/text', 'rain')] });
    assert.equal(open('b', known).ok, false, 'it was written since');

    const opened = open('b');
    assert.ok(opened.ok);
    const { text, backingDocumentId } = opened.document.nodes[0]!.data;
    assert.deepEqual([opened.document.canonicalCanvasId, text], ['b', 'rain']);
    assert.match(String(backingDocumentId), /^text-canvas:/);
    // These two steps are the patches made on "b" before it was opened; the opening has added
    // none, although it named the text.
    assert.equal(canvasHistoryState(store).pastCount, 2);

    assert.equal(open('film').ok, true);
    assert.deepEqual(
      readSnapshot(store)!.document.nodes.map(({ id }) => id),
      ['a'],
    );
    const revision = canvasRevision(store, 'b');
    // The texts have their names by now, so opening once more finds nothing new. The comparison is
    // by reference: a copy with the same contents would fail it. The revision of the canvas stays
    // where it was too.
    const again = open('b');
    assert.equal(again.ok && again.document, opened.document, 'the very document that is stored');
    assert.equal(canvasRevision(store, 'b'), revision);
    assert.throws(() => open('gone', 1), /canvas_not_found/);
  }
});

// The cases fail at different depths. The reserved action is refused at the start, while the text
// for a node of the wrong type is noticed inside the transaction, after the read models have been
// synchronised. The full comparison at the end shows that this work was put back as well.
test('refused writes leave everything as it was', (t) => {
  const store = openTestProject(t);
  const before = contentsOf(store);
  const document = canvas(textNode('a'), {
    ...textNode('photo', { status: 'idle', slots: [] }),
    type: 'image',
  });
  // The node "photo" exists in the document but is an image, so it is the type that fails here and
  // not a missing node.
  const write = { nodeId: 'photo', documentId: 'text-document:photo', text: 'no text node' };
  const cases: [() => unknown, RegExp][] = [
    [
      () => transact(store, { expectedRevision: 1, document, action: 'canvas.activate' }),
      /project_reserved_audit_action/,
    ],
    [
      () => transact(store, { expectedRevision: 1, document, textDocumentWrites: [write] }),
      /text_document_node_mismatch/,
    ],
    [
      () => transact(store, { expectedRevision: 1, document: canvas(textNode('a'), textNode('a')) }),
      /project_document_node_duplicate/,
    ],
  ];
  for (const [attempt, code] of cases) assert.throws(attempt, code);
  assert.deepEqual(contentsOf(store), before);
});

// The import read the canvas at revision 1 and the project stands at 3. Without the guard the old
// revision decides and the write is refused; with it the document hash does, and the write becomes
// revision 4. That write changed the document, so the same hash is refused the next time.
test('a clip import may be late as long as the canvas is the one that it read', (t) => {
  const store = openTestProject(t);
  const { document } = readSnapshot(store)!;
  const action = 'plugin.clip-studio.attach-media';
  const request = {
    expectedRevision: 1,
    expectedDocumentHash: documentHash(document, 'film'),
    document,
    action,
  };
  store.image.db.run('UPDATE snapshots SET revision = 3');
  assert.equal(transact(store, request).ok, false, 'without the guard');
  const written = transact(
    store,
    withAuditAuthorization({ ...request, document: canvas(textNode('a')) }, CLIP_IMPORT_AUDIT_GUARD),
  );
  assert.equal(written.ok && written.revision, 4);
  assert.equal(
    transact(store, withAuditAuthorization(request, CLIP_IMPORT_AUDIT_GUARD)).ok,
    false,
    'changed since',
  );
});

// The row of a node that is generating is derived from the document at each write. It appears with
// the node, gives way to an independent run for the same node, comes back when no such run is
// recorded, and goes when the node is removed.
test('nodes that show generations have one task row each, which goes with them', (t) => {
  const image = { ...textNode('photo', { status: 'generating', slots: [], progress: 40 }), type: 'image' };
  const store = openTestProject(t, canvas(image, textNode('a')));
  const tasks = () =>
    store.image.db
      .all<{ state_json: string }>('SELECT state_json FROM generation_tasks')
      .map((row) => JSON.parse(row.state_json));
  const [task] = tasks();
  assert.deepEqual(
    [tasks().length, task.taskId, task.status, task.progress],
    [1, 'node:photo', 'generating', 40],
  );

  // This run names "photo" as its source. Once it is there, the next write must drop "node:photo",
  // or the same generation would be listed twice.
  const independent = JSON.stringify({ taskId: 'run-1', sourceNodeId: 'photo', lifecycle: 'independent' });
  store.image.db.run(
    "INSERT INTO generation_tasks (task_id, state_json, updated_at) VALUES ('run-1', ?, 1)",
    independent,
  );
  canonicalPatch(store, { expectedRevision: 1, patch: [set('/title', 'x')] });
  assert.deepEqual(
    tasks().map(({ taskId }) => taskId),
    ['run-1'],
  );

  // With both kinds of row gone, a change of the title alone is enough to bring back the row of
  // the node, since the synchronising looks at the whole document and not at what was changed.
  store.image.db.run('DELETE FROM generation_tasks');
  canonicalPatch(store, { expectedRevision: 2, patch: [set('/title', 'y')] });
  assert.equal(tasks().length, 1);
  canonicalPatch(store, { expectedRevision: 3, patch: [{ op: 'remove', path: '/nodes/0' }] });
  assert.equal(tasks().length, 0);
});

// Two canvases, two pasts. A patch through the view of "b" adds a step to "b" and leaves the title
// of the active canvas alone.
test('each canvas has steps of its own, also one that is opened with a change', (t) => {
  const store = openTestProject(t);
  const b = addCanvas(store, 'b');
  const steps = () =>
    [canvasHistoryState(scopedCanvasStore(store, 'film')), canvasHistoryState(b)].map((s) => s.pastCount);

  canonicalPatch(b, { expectedRevision: 2, patch: [set('/title', 'in the background')] });
  assert.equal(readSnapshot(store)!.document.title, '片场');
  assert.deepEqual(steps(), [0, 1]);

  // This opening also brings a new title, so it is more than an activation. The step belongs to
  // "b", whose count goes from 1 to 2, and not to "film", which was active when the write came.
  // The undo then gives back the title that "b" had before it was opened.
  const document = { ...readSnapshot(b)!.document, title: 'opened' };
  const payload = { expectedCanvasRevision: canvasRevision(store, 'b') };
  const opened = transact(store, { expectedRevision: 3, document, action: 'canvas.open', payload });
  assert.ok(opened.ok);
  assert.equal(readSnapshot(store)!.document.canonicalCanvasId, 'b');
  assert.deepEqual(steps(), [0, 2]);
  const undone = canvasHistoryStep(store, { expectedRevision: 4, action: 'undo' });
  assert.equal(undone.ok && undone.document.title, 'in the background');
});

// There is no canvas.open here: a plain transaction names "b" while "film" is active. What it
// replaces is the stored "b", so that is what its past must receive. Had the active canvas been
// recorded instead, the undo would not bring back "mine".
test('a document that replaces another canvas than the active one can be undone there', (t) => {
  const store = openTestProject(t);
  const b = addCanvas(store, 'b');
  canonicalPatch(b, { expectedRevision: 2, patch: [set('/title', 'mine')] });
  const document = { ...canvas(), title: 'theirs', canonicalCanvasId: 'b' };
  assert.equal(transact(store, { expectedRevision: 3, document }).ok, true);
  assert.equal(canvasHistoryState(scopedCanvasStore(store, 'film')).pastCount, 0);
  const undone = canvasHistoryStep(store, { expectedRevision: 4, action: 'undo' });
  assert.equal(undone.ok && undone.document.title, 'mine');
});

// Revision 3 came from the patch to "b". A ledger entry added afterwards with the same number must
// not make it look as if "film" had changed then, or as if "b" had not.
test('an entry made later at an old revision takes that revision from no canvas', (t) => {
  const store = openTestProject(t);
  const b = addCanvas(store, 'b');
  canonicalPatch(b, { expectedRevision: 2, patch: [set('/title', 'x')] });
  appendLedger(store, 3, 'asset.blob.gc');
  assert.deepEqual([canvasRevision(store, 'b'), canvasRevision(store, 'film')], [3, 1]);
});

// Sizes with the mode "auto" and media dimensions are measurements of the cards. They are stored
// without a step, through both ways of writing.
test('what cards find out about their contents is nothing to undo, whichever way it is written', (t) => {
  const picture = { ...textNode('a'), type: 'image', data: { slots: [], status: 'idle' } };
  const group = { ...textNode('g', { color: 'red' }), type: 'group' };
  const ways: ((
    store: ProjectStore,
    request: { expectedRevision: number; patch: ReturnType<typeof set>[] },
  ) => object)[] = [
    canonicalPatch,
    (store, request) => editCanvas(store, { edit: 'patch', request }, () => {}),
  ];
  for (const way of ways) {
    const store = openTestProject(t, canvas(picture, { ...textNode('b'), parentId: 'g' }, group));
    const write = (patch: ReturnType<typeof set>[]) => {
      const answer = way(store, { expectedRevision: readSnapshot(store)!.revision, patch });
      assert.partialDeepStrictEqual(answer, { ok: true });
      return canvasHistoryState(store).pastCount;
    };
    const before = write([set('/nodes/1/data/text', 'rain')]);
    const measured = [
      set('/nodes/0/data/mediaDimensions', { width: 640, height: 360, assetId: 'asset:1' }),
      set('/nodes/0/size', { width: 350, height: 197 }),
      set('/nodes/0/sizeMode', 'auto'),
    ];
    assert.equal(write(measured), before);
    // The text card and the group around it grow in one write, and the group shifts to make room.
    // The shift belongs to the measuring there; the same kind of move on its own, in the next
    // write, is a step.
    const grown = [1, 2].flatMap((index) => [
      set(`/nodes/${index}/size`, { width: 350, height: 420 }),
      set(`/nodes/${index}/sizeMode`, 'auto'),
    ]);
    assert.equal(write([...grown, set('/nodes/2/position', { x: -24, y: -48 })]), before);
    assert.equal(write([set('/nodes/2/position', { x: 0, y: 0 })]), before + 1);
    // The same two members as in the measurement, but with the mode "manual": a size that somebody
    // chose can be undone.
    const byHand = [set('/nodes/0/sizeMode', 'manual'), set('/nodes/0/size', { width: 99, height: 99 })];
    assert.equal(write(byHand), before + 2);
  }
});

const FILES = [{ assetId: 'asset:1', blobId: 'blob:1', sha256: 'a', size: 1, path: 'a.md' }];

// The agent writes 130 times under one action id, more than the 100 steps that the past may hold.
// Dropping the oldest entries would lose the title that the user had given, so undoing as far as
// possible must still end there.
test('however often an agent changes a canvas, what its user had made can be brought back', (t) => {
  // Nothing comes in between, or something with each step, or each step has written a file.
  for (const between of ['nothing', 'arrivals', 'files']) {
    const store = openTestProject(t, canvas(textNode('a', { title: 'Table of all scenes' })));
    for (let expectedRevision = 1; expectedRevision <= 130; expectedRevision += 1) {
      const patch = [set('/nodes/0/data/title', `${expectedRevision}`)];
      canonicalPatch(store, { expectedRevision, patch, payload: { actionId: 'action_1' } });
      if (between === 'arrivals') noteArrival(store, readSnapshot(store)!.document);
      if (between === 'files') {
        const { past, future } = readStoredHistory(store);
        // Tags the newest entry after each write, as if that step had also written a file. The
        // oldest entry that is left must still carry its file versions, or there would be nothing
        // to restore the file from.
        writeCanvasHistory(store, {
          past: past.with(-1, { ...past.at(-1)!, fileContentVersions: FILES }),
          future,
        });
      }
    }
    assert.ok(readStoredHistory(store).past.length <= 100);
    if (between === 'files') {
      const [first] = readStoredHistory(store).past;
      assert.partialDeepStrictEqual(first, { fileContentVersions: FILES });
      continue;
    }
    while (canvasHistoryState(store).canUndo) {
      canvasHistoryStep(store, { action: 'undo', expectedRevision: readSnapshot(store)!.revision });
    }
    assert.equal(readSnapshot(store)!.document.nodes[0]!.data.title, 'Table of all scenes', between);
  }
});

// Thirty writes by an agent against one text by the user. The last version in the list must still
// be the user's, whatever has been thinned out between.
test('what an agent writes over stays among the versions of its card, however often it writes', (t) => {
  const store = openTestProject(t, canvas(textNode('a', { text: 'forty thousand words' })));
  for (let expectedRevision = 1; expectedRevision <= 30; expectedRevision += 1) {
    const patch = [set('/nodes/0/data/text', `draft ${expectedRevision}`)];
    canonicalPatch(store, { expectedRevision, patch, payload: { actionId: 'action_1' } });
  }
  const documentId = 'text-document:a';
  const { version } = listTextDocumentVersions(store, { documentId }).versions.at(-1)!;
  const { text } = readTextDocumentVersion(store, { documentId, version })!;
  assert.equal(text, 'forty thousand words');
});

test('an agent that writes and takes it back, again and again, pushes out none of its user’s versions', (t) => {
  const store = openTestProject(t, canvas(textNode('a', { text: 'draft 12' })));
  const documentId = 'text-document:a';
  // Twelve texts of the user, "draft 1" to "draft 12". The loop after them counts on the project
  // still being at revision 1.
  const own = Array.from({ length: 12 }, (_, at) => `draft ${at + 1}`);
  for (const text of own) writeTextDocument(store, { documentId, nodeId: 'a', text });
  // Each round uses two revisions, one for the write and one for the undo, so the count goes 1, 3,
  // 5 up to 49: twenty-five rounds.
  for (let expectedRevision = 1; expectedRevision < 50; expectedRevision += 2) {
    const patch = [set('/nodes/0/data/text', `agent ${expectedRevision}`)];
    canonicalPatch(store, { expectedRevision, patch, payload: { actionId: 'action_1' } });
    const step = { expectedRevision: expectedRevision + 1, action: 'undo', actionId: 'action_2' } as const;
    assert.ok(canvasHistoryStep(store, step).ok);
  }
  const kept = listTextDocumentVersions(store, { documentId }).versions.map(
    ({ version }) => readTextDocumentVersion(store, { documentId, version })!.text,
  );
  // What the user wrote, less what was kept, must be empty. Versions by the agent may be among
  // those kept; they don't matter here.
  assert.deepEqual(new Set(own).difference(new Set(kept)), new Set());
});

test('a phone that writes and pins again and again pushes out none of its user’s versions', (t) => {
  const store = openTestProject(t, canvas(textNode('a', { text: 'ten years' })));
  const card = { documentId: 'text-document:a', nodeId: 'a', nodeData: {} };
  const own = Array.from({ length: 12 }, (_, at) => `chapter ${at + 1}`);
  for (const text of own) writeTextDocument(store, { ...card, text });
  for (let count = 1; count <= 30; count += 1) {
    // The write claims to be made by hand and pins its version, both of which could give it a
    // place before others. With fromPhone set, thirty of them must still push out none of the
    // twelve chapters.
    writeTextDocument(store, { ...card, text: `x${count}`, pinned: true, origin: 'manual', fromPhone: true });
  }
  const kept = listTextDocumentVersions(store, card).versions.map(
    ({ version }) => readTextDocumentVersion(store, { ...card, version })!.text,
  );
  assert.deepEqual(new Set(own).difference(new Set(kept)), new Set());
});

// The phone makes 122 writes: a changed text under the name of a tool setting, a deletion, sixty
// moves and sixty notes. That is more than a hundred steps, and yet undoing to the end must give
// back both texts as they were.
test('whatever a phone does to a canvas, and however it calls that, its user can take it back', (t) => {
  const store = openTestProject(t, canvas(textNode('diary', { text: 'ten years' }), textNode('b')));
  const textsOf = () => readSnapshot(store)!.document.nodes.map(({ data }) => data.text);
  const before = textsOf();
  let revision = 1;
  const edit = (name: 'patch' | 'deleteNodes', request: object) => {
    const given = { expectedRevision: revision, fromPhone: true, ...request };
    assert.ok(editCanvas(store, { edit: name, request: given }, () => {}).ok);
    revision += 1;
  };
  edit('patch', { action: TOOL_SETTINGS_KEPT, patch: [set('/nodes/0/data/text', 'gone')] });
  edit('deleteNodes', { nodeIds: ['diary'] });
  // The diary is gone by now, so index 0 is the card "b".
  for (let x = 1; x <= 60; x += 1) edit('patch', { patch: [set('/nodes/0/position', { x, y: 0 })] });
  // This computer's window writes them, as the phone has asked it to.
  const note = { documentId: 'text-document:b', nodeId: 'b', nodeData: {}, fromPhone: true };
  for (let count = 1; count <= 60; count += 1) {
    assert.ok(writeTextDocument(store, { ...note, text: `note ${count}` }).ok);
    revision += 1;
  }
  while (canvasHistoryState(store).canUndo) {
    assert.ok(canvasHistoryStep(store, { expectedRevision: revision, action: 'undo' }).ok);
    revision += 1;
  }
  assert.deepEqual(textsOf(), before);
  while (canvasHistoryState(store).canRedo) {
    assert.ok(canvasHistoryStep(store, { expectedRevision: revision, action: 'redo' }).ok);
    revision += 1;
  }
  // Redoing to the end repeats the deletion too, which leaves one card with the last note.
  assert.deepEqual(textsOf(), ['note 60']);
});

// The user links two cards and moves one to x = 700; an agent undoes both and then moves the other
// card to 5. Two undos by the user must be enough: the first takes back the agent's move, the
// second what the agent had undone, which brings the link and the 700 back together.
test('what an agent takes back of its user’s work can be had again, also after the next change', (t) => {
  const store = openTestProject(t, canvas(textNode('a'), textNode('b')));
  const arranged = { x: 700, y: 400 };
  const link = { id: 'ab', sourceNodeId: 'a', targetNodeId: 'b' };
  const places = () => readSnapshot(store)!.document.nodes.map(({ position }) => position.x);
  const write = (expectedRevision: number, patch: ReturnType<typeof set>[], payload?: object) =>
    assert.ok(canonicalPatch(store, { expectedRevision, patch, ...(payload && { payload }) } as never).ok);
  const undo = (expectedRevision: number, actionId?: string) =>
    assert.ok(
      canvasHistoryStep(store, { expectedRevision, action: 'undo', ...(actionId && { actionId }) }).ok,
    );
  write(1, [set('/edges/-', link)]);
  write(2, [set('/nodes/0/position', arranged)]);
  for (const revision of [3, 4]) undo(revision, 'action_1');
  write(5, [set('/nodes/1/position', { x: 5, y: 5 })], { actionId: 'action_2' });
  assert.deepEqual(places(), [0, 5]);
  for (const revision of [6, 7]) undo(revision);
  assert.deepEqual([places(), readSnapshot(store)!.document.edges.map(({ id }) => id)], [[700, 0], ['ab']]);
});

// Ninety-nine writes by an agent and one by the user fill the past up to its limit of a hundred.
// The undo by an agent, the arrival and two more writes then all have to find room there; the last
// position shows that none of them got stuck.
test('a canvas with a long past can still be changed after an agent has taken something back', (t) => {
  const store = openTestProject(t);
  const write = (x: number, payload?: object) =>
    assert.ok(
      canonicalPatch(store, {
        expectedRevision: readSnapshot(store)!.revision,
        patch: [set('/nodes/0/position', { x, y: 0 })],
        ...(payload && { payload }),
      } as never).ok,
    );
  for (let x = 1; x < 100; x += 1) write(x, { actionId: 'action_1' });
  write(200);
  const { revision: expectedRevision } = readSnapshot(store)!;
  assert.ok(canvasHistoryStep(store, { expectedRevision, action: 'undo', actionId: 'action_2' }).ok);
  noteArrival(store, readSnapshot(store)!.document);
  for (const x of [300, 400]) write(x);
  assert.equal(readSnapshot(store)!.document.nodes[0]!.position.x, 400);
});
