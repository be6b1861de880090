/*
 * Drives undo and redo of a canvas through the same calls that edit it, and compares the
 * documents, counts and texts that come out. Edits and steps name the revision they build on, so
 * the helpers read the snapshot again before each write. Where a test needs damage or an overlong
 * past, it changes payload files or stored rows directly. Some tests then open the project anew to
 * see what was really stored.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { TOOL_SETTINGS_KEPT } from '../../../config/contracts/audit-actions.ts';
import { savedWrite } from '../database/saved-write.ts';
import { addCanvas, canvas, openAgain, openTestProject, textNode } from '../database/test-project.ts';
import {
  listTextDocumentVersions,
  readTextDocument,
  readTextDocumentVersion,
  writeTextDocument,
} from '../texts/text-documents.ts';
import { canonicalPatch } from '../writes/transact.ts';
import {
  canvasHistoryState,
  canvasHistoryStep,
  readCanvasHistory,
  recordCanvasHistory,
} from './canvas-history.ts';
import { readCanvasHistoryRow, readCanvasRow, scopedCanvasStore } from './canvas-snapshots.ts';
import { readSnapshot } from './snapshots.ts';

test('every step back or forward is a new revision with the document as it was', (t) => {
  const store = openTestProject(t);
  const revision = () => readSnapshot(store)!.revision;
  const edit = (title: string) =>
    canonicalPatch(store, {
      expectedRevision: revision(),
      patch: [{ op: 'replace', path: '/title', value: title }],
    });
  // `documents[n]` is the document after n edits, so the index is also the number of steps that
  // should lie in the past.
  const documents = [readSnapshot(store)!.document];
  for (const title of ['one', 'two', 'three']) {
    edit(title);
    documents.push(readSnapshot(store)!.document);
  }

  const step = (action: 'undo' | 'redo', expected: number) => {
    const before = revision();
    const answer = canvasHistoryStep(store, { expectedRevision: before, action });
    assert.ok(answer.ok);
    assert.equal(answer.revision, before + 1);
    assert.deepEqual(answer.document, documents[expected]);
    // Past and future together stay at the three edits: after the first undo they are 2 and 1,
    // after the third 0 and 3.
    assert.deepEqual([answer.history.pastCount, answer.history.futureCount], [expected, 3 - expected]);
  };
  for (const expected of [2, 1, 0]) step('undo', expected);
  // A fourth undo finds an empty past. It is answered with `ok: false` rather than thrown, and
  // still tells the state of the history.
  const refused = canvasHistoryStep(store, { expectedRevision: revision(), action: 'undo' });
  assert.deepEqual(
    [refused.ok, !refused.ok && refused.error, refused.history?.canUndo],
    [false, 'history_empty', false],
  );
  // Three edits and three undos lead from revision 1 to 7, so the refused undo made none.
  assert.equal(revision(), 7);
  for (const expected of [1, 2]) step('redo', expected);

  // One step is still ahead after two redos. The new edit drops it and puts the document it
  // replaced, `documents[2]`, at the end of the past.
  edit('another way');
  assert.deepEqual(
    [canvasHistoryState(store).canRedo, readCanvasHistory(store).past.at(-1)],
    [false, documents[2]],
  );
});

test('what is learned beside the work is no step, and stays through all of them', (t) => {
  const store = openTestProject(t);
  const patched = (patch: object[]) => {
    const { revision: expectedRevision } = readSnapshot(store)!;
    assert.ok(canonicalPatch(store, { expectedRevision, patch: patch as never }).ok);
  };
  const step = (action: 'undo' | 'redo') =>
    canvasHistoryStep(store, { expectedRevision: readSnapshot(store)!.revision, action });
  for (const value of ['one', 'two']) patched([{ op: 'replace', path: '/title', value }]);
  // Leaves one step on each side, so that a patch wrongly counted as a step would show in both
  // numbers.
  step('undo');
  const memoryEntries = [{ id: 'a', scope: 'project', name: 'Portrait', description: '', body: 'Always' }];
  patched([{ op: 'add', path: '/settings', value: { memoryEntries } }]);
  const { pastCount, futureCount } = canvasHistoryState(store);
  // An ordinary edit would have made this 2 and 0.
  assert.deepEqual([pastCount, futureCount], [1, 1]);
  // Both documents were recorded before the memory entries existed, so a step has to carry the
  // present entries over instead of putting the old settings back.
  for (const [action, title] of [
    ['redo', 'two'],
    ['undo', 'one'],
  ] as const) {
    assert.ok(step(action).ok);
    const { document } = readSnapshot(store)!;
    assert.deepEqual([document.title, document.settings?.memoryEntries], [title, memoryEntries]);
  }
});

test('who takes back all that can be and does it again has his latest work, whatever came in meanwhile', (t) => {
  const store = openTestProject(t, canvas(textNode('a')));
  const patched = (field: string, value: string, action?: string) => {
    const patch = [{ op: 'add' as const, path: `/nodes/0/data/${field}`, value }];
    const { revision: expectedRevision } = readSnapshot(store)!;
    assert.ok(canonicalPatch(store, { expectedRevision, patch, action }).ok);
  };
  const step = (action: 'undo' | 'redo') =>
    canvasHistoryStep(store, { expectedRevision: readSnapshot(store)!.revision, action });
  // Stays below the limit of a hundred steps, so none of the drafts falls out of the past.
  for (let count = 1; count <= 95; count += 1) patched('title', `draft ${count}`);
  while (canvasHistoryState(store).canUndo) {
    assert.ok(step('undo').ok);
    // Comes in after every undo. If it counted as a step, `canUndo` would never turn false and
    // this loop would not end; if it cleared the future, the redo loop below could not reach the
    // last draft.
    patched('note', readSnapshot(store)!.document.nodes[0]!.data.title as string, TOOL_SETTINGS_KEPT);
  }
  while (canvasHistoryState(store).canRedo) assert.ok(step('redo').ok);
  assert.equal(readSnapshot(store)!.document.nodes[0]!.data.title, 'draft 95');
});

test('a text whose change was taken back is the one that its document opens with', (t) => {
  const store = openTestProject(t, canvas(textNode('a', { text: '' })));
  const text = { documentId: 'text-document:a', nodeId: 'a', nodeData: {} };
  for (const words of ['one', 'two']) writeTextDocument(store, { ...text, text: words });
  const step = (action: 'undo' | 'redo') => {
    canvasHistoryStep(store, { expectedRevision: readSnapshot(store)!.revision, action });
    // Reads the text document and not the card, so a step that changed the canvas alone would
    // still show 'two' here.
    return readTextDocument(store, text)?.text;
  };
  assert.deepEqual([step('undo'), step('undo'), step('redo')], ['one', '', 'one']);
});

test('a text that comes back with its deleted card opens with the words that only its document had', (t) => {
  const store = openTestProject(t, canvas(textNode('a', { text: '' })));
  const text = { documentId: 'text-document:a', nodeId: 'a' };
  writeTextDocument(store, { ...text, text: 'one', nodeData: {} });
  // Without `nodeData` these words reach the text document but not the card, which still holds
  // 'one' when it is deleted.
  writeTextDocument(store, { ...text, text: 'one and more' });
  const revision = () => readSnapshot(store)!.revision;
  canonicalPatch(store, { expectedRevision: revision(), patch: [{ op: 'remove', path: '/nodes/0' }] });
  canvasHistoryStep(store, { expectedRevision: revision(), action: 'undo' });
  // The undo brings back a card with the older 'one'; the longer text of the document must win
  // over it.
  assert.equal(readTextDocument(store, text)?.text, 'one and more');
});

test('steps back push no version of a text out of its document', (t) => {
  const store = openTestProject(t, canvas(textNode('a', { text: '' })));
  const text = { documentId: 'text-document:a', nodeId: 'a', nodeData: {} };
  for (let words = 1; words <= 50; words += 1) writeTextDocument(store, { ...text, text: `${words} words` });
  const steps = (action: 'undo' | 'redo', count: number) => {
    for (let step = 0; step < count; step += 1) {
      canvasHistoryStep(store, { expectedRevision: readSnapshot(store)!.revision, action });
    }
  };
  // The steps go from '50 words' back to '5 words', forward to '15 words' and back to '5 words'
  // again: 65 moves, none of which may add a version.
  steps('undo', 45);
  steps('redo', 10);
  steps('undo', 10);
  writeTextDocument(store, { ...text, text: 'another way' });
  const { versions } = listTextDocumentVersions(store, text);
  const kept = versions.map(({ version }) => readTextDocumentVersion(store, { ...text, version })!.text);
  // The write after the steps adds two versions: 51 keeps '5 words', the text stepped back to, and
  // 52 holds the new one. Versions 50 and 49 are still the last ones typed before the undos.
  assert.deepEqual(kept.slice(0, 4), ['another way', '5 words', '50 words', '49 words']);
  const numbers = versions.slice(0, 4).map(({ version }) => version);
  assert.deepEqual(numbers, [52, 51, 50, 49], 'none is missing');
});

test('a step back to a canvas whose file was damaged meanwhile brings that canvas back for good', (t) => {
  const project = openTestProject(t);
  const store = addCanvas(project, 'scene');
  const revision = () => readSnapshot(store)!.revision;
  const edit = (title: string) =>
    canonicalPatch(store, {
      expectedRevision: revision(),
      patch: [{ op: 'replace', path: '/title', value: title }],
    });
  edit('one');
  // The row holds a reference to a payload file instead of the document itself. It is read while
  // 'one' is current, because the next edit makes the row point elsewhere.
  const { filePayload } = JSON.parse(readCanvasRow(store, 'scene')!.document_json);
  edit('two');
  const file = store.payloadFiles.target(filePayload.path);
  const text = readFileSync(file, 'utf8');
  // The undo step may be a second name of this file, so the damaged one takes its place.
  rmSync(file);
  // The changed word has the same length, so the file's size gives no hint of the damage.
  writeFileSync(file, text.replace('one', 'owe'));

  assert.ok(canvasHistoryStep(store, { expectedRevision: revision(), action: 'undo' }).ok);
  // Opened anew so that the answer comes from what was stored, not from anything the first store
  // may still hold in memory.
  const other = scopedCanvasStore(openAgain(t, project), 'scene');
  assert.equal(readSnapshot(other)?.document.title, 'one');
});

test('undo passes over a step whose file is damaged, and redo comes back', (t) => {
  const store = openTestProject(t);
  t.mock.method(console, 'error', () => {});
  const revision = () => readSnapshot(store)!.revision;
  for (const title of ['one', 'two', 'three']) {
    const patch = [{ op: 'replace' as const, path: '/title', value: title }];
    canonicalPatch(store, { expectedRevision: revision(), patch });
  }
  // Deletes the payload file of one past step; a negative index counts from the latest.
  const damage = (index: number) => {
    const { filePayload } = JSON.parse(readCanvasHistoryRow(store)!.past).at(index);
    rmSync(store.payloadFiles.target(filePayload.path));
  };
  const step = (action: 'undo' | 'redo') => {
    const answer = canvasHistoryStep(store, { expectedRevision: revision(), action });
    return answer.ok && answer.document.title;
  };
  // The past holds the first document, 'one' and 'two'. With the file of 'two' gone, undo goes on
  // to 'one', and redo leads straight back to 'three'.
  damage(-1);
  assert.equal(step('undo'), 'one');
  assert.equal(step('redo'), 'three');
  // Now no past step has its file any more. The undo throws, and the revision shows that nothing
  // was written before it did.
  for (const index of [0, 1]) damage(index);
  const before = revision();
  assert.throws(() => step('undo'));
  assert.equal(revision(), before);
});

test('an agent takes back no settings of a closed tool that its user did again together with the card of an agent', (t) => {
  const store = openTestProject(t);
  const edit = (path: string, value: unknown, more = {}) => {
    const { revision: expectedRevision } = readSnapshot(store)!;
    assert.ok(canonicalPatch(store, { expectedRevision, patch: [{ op: 'add', path, value }], ...more }).ok);
  };
  const step = (action: 'undo' | 'redo', more = {}) =>
    canvasHistoryStep(store, { expectedRevision: readSnapshot(store)!.revision, action, ...more });
  // The card comes from an agent's action; the settings that follow name no action and count as
  // the user's own.
  edit('/nodes/-', textNode('c'), { payload: { actionId: 'action_1' } });
  edit('/nodes/0/data/editorSettings', { contrast: 1 });
  // Both steps name no action, so it is the user who takes the work back and does it again. That
  // makes the redone step his, although the card in it came from an agent.
  for (const action of ['undo', 'redo'] as const) assert.ok(step(action).ok);
  assert.partialDeepStrictEqual(step('undo', { actionId: 'action_2' }), { error: 'history_step_of_user' });
});

test('a canvas keeps its latest hundred steps', (t) => {
  const store = openTestProject(t);
  savedWrite(store, () => {
    // Records 101 documents, 'node-0' to 'node-100'. The oldest is dropped, which leaves a hundred
    // that begin with 'node-1'.
    for (let step = 0; step <= 100; step += 1) recordCanvasHistory(store, canvas(textNode(`node-${step}`)));
  });
  const { past } = readCanvasHistory(store);
  assert.deepEqual([past.length, past[0]?.nodes[0]?.id], [100, 'node-1']);

  // Puts 101 steps into the row past the code that keeps the limit. Reading the state and taking a
  // step must both refuse such a past rather than cut it silently.
  store.image.db.run('UPDATE canvas_snapshots SET past_json = ?', JSON.stringify(Array(101).fill({})));
  assert.throws(() => canvasHistoryState(store), /canvas_history_invalid/);
  assert.throws(
    () => canvasHistoryStep(store, { expectedRevision: 1, action: 'undo' }),
    /canvas_history_invalid/,
  );
});

test('a canvas whose past is longer than it may be can be changed again once its project is opened anew', (t) => {
  const store = openTestProject(t);
  savedWrite(store, () => {
    recordCanvasHistory(store, canvas());
    const [step] = JSON.parse(readCanvasHistoryRow(store)!.past);
    // Copies of a genuine step, so that only the length is wrong and not the content.
    const past = Array.from({ length: 101 }, () => step);
    store.image.db.run('UPDATE canvas_snapshots SET past_json = ?', JSON.stringify(past));
  });
  const opened = openAgain(t, store);
  const patch = [{ op: 'replace' as const, path: '/title', value: 'New' }];
  assert.ok(canonicalPatch(opened, { expectedRevision: readSnapshot(opened)!.revision, patch }).ok);
  // Still 100 although the patch added a step of its own: opening made the past usable again, and
  // the limit holds for the new edit too.
  assert.equal(canvasHistoryState(opened).pastCount, 100);
});
