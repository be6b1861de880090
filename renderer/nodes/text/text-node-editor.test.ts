/*
 * Drives the text node editor through its save queue, its drafts and its document versions, with a
 * stub backend and a plain object as the card. The editor asks for that object anew at each step,
 * so a test may change its data or callbacks midway and the editor sees it. Several tests also
 * depend on timing: what the editor does at once, and what waits for a promise.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDefaultCanvasDocument } from '../../../config/canvas-model/document/default-canvas-document.ts';
import { withNodeData } from '../../../config/canvas-model/edits/node-data-patch.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import {
  registerPersistenceParticipant,
  setPreparationToken,
} from '../../persistence/persistence-registry.ts';
import { splitShots } from './split-shots.ts';
import { createTextNodeEditor } from './text-node-editor.ts';

type Fields = Record<string, unknown>;

/**
 * Methods given here replace the default stubs of the same name, and log nothing unless they do so
 * themselves. Patches are collected but not applied to node.data, so a test that needs the node to
 * change must see to it.
 */
function openEditor(methods: Record<string, (fields: Fields) => unknown> = {}, data: Fields = {}) {
  const log: string[] = [];
  const updates: Fields[] = [];
  const documents = testBackend({
    async projectTextDocumentWrite(fields: Fields) {
      log.push(`write ${fields.text}`);
      // The editor takes a write as confirmed only if ok is true and both ids come back as sent,
      // which echoing the fields achieves.
      return { ok: true, ...fields };
    },
    async projectTextDocumentVersions() {
      return { versions: [] };
    },
    ...methods,
  });
  const node = { id: 'n', type: 'text', position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data };
  const card = {
    projectId: 'p',
    node,
    readOnly: false,
    documents: () => documents,
    storing: <Answer>(work: () => Promise<Answer>) => work(),
    onUpdate: (patch: Fields) => void updates.push(patch),
  };
  return { editor: createTextNodeEditor(() => card), log, updates, card };
}

test('A node that is not stored yet is stored before its first text, and saves keep their order', async () => {
  let isStored = false;
  const { editor, log, updates } = openEditor({
    async projectTextDocumentWrite(fields) {
      // This failure makes the editor flush the canvas scope and send once more, which it does
      // only while the node has no backingDocumentId.
      if (!isStored) throw new Error('text_document_node_invalid');
      log.push(`write ${fields.text}`);
      return { ok: true, ...fields };
    },
  });
  const unregister = registerPersistenceParticipant({
    scope: { projectId: 'p', resource: 'canvas' },
    async flush() {
      // The store is ready only after a pause, so a second attempt that did not await the flush
      // would throw again.
      await new Promise((resolve) => setTimeout(resolve, 5));
      isStored = true;
      log.push('canvas');
    },
  });
  editor.write('one');
  // The text is taken when the save is called, not when its turn comes: 'one' is stored although
  // the draft is 'two' by then.
  const first = editor.saveTextNode();
  editor.write('two');
  assert.deepEqual(await Promise.all([first, editor.saveTextNode()]), [true, true]);
  unregister();
  assert.deepEqual(log, ['canvas', 'write one', 'write two']);
  assert.deepEqual(
    updates.map(({ text, backingDocumentId }) => [text, backingDocumentId]),
    [
      ['one', 'text-document:n'],
      ['two', 'text-document:n'],
    ],
  );
  assert.equal(editor.state.getState().isDirty, false);
});

test("Words of somebody else that a save replaced are told, one's own are not", async () => {
  let stored = 'first';
  const { editor, card } = openEditor(
    {
      async projectTextDocumentWrite(fields) {
        const replacedText = stored;
        stored = fields.text as string;
        return { ok: true, ...fields, replacedText };
      },
    },
    { text: stored },
  );
  const replaced: string[] = [];
  Object.assign(card, { onReplaced: (text: string) => void replaced.push(text) });
  // 'second' replaces 'first', the text the editor was opened with, and 'third' replaces 'second',
  // its own last write, so neither is told.
  for (const text of ['second', 'third']) await editor.saveTextNode(text);
  // No follow call announces this text, so it matches nothing the editor knows.
  stored = 'theirs';
  await editor.saveTextNode('fourth');
  assert.deepEqual(replaced, ['theirs']);
  // Whoever was told already may have decided against it.
  editor.write('fifth');
  stored = 'heard of';
  // The draft 'fifth' stands, so follow refuses the text but remembers it as heard, and the save
  // that replaces it stays silent.
  editor.follow(stored);
  await editor.saveTextNode();
  assert.deepEqual(replaced, ['theirs']);
});

test('A failed save keeps the draft, and annotations beyond the text are dropped', async () => {
  const failing = openEditor({
    // An ok alone is not enough: the answer names another document, so the save throws before
    // savedText or the node is touched.
    projectTextDocumentWrite: async () => ({ ok: true, documentId: 'other', nodeId: 'n' }),
  });
  failing.editor.write('draft');
  const { error } = console;
  console.error = () => {};
  assert.equal(await failing.editor.saveTextNode(), false);
  console.error = error;
  const { draft, isDirty, message, isBusy } = failing.editor.state.getState();
  assert.deepEqual(
    [draft, isDirty, message?.code, isBusy],
    ['draft', true, 'TEXT_DOCUMENT_WRITE_NOT_CONFIRMED', false],
  );
  assert.deepEqual(failing.updates, []);

  const { editor, updates } = openEditor({}, { backingDocumentId: 'd' });
  // For a text of length 3, 0 to 3 stays because an end may equal the length; 2 to 2 is empty, 1
  // to 4 ends past the text and -1 starts before it.
  await editor.saveTextNode('abc', [
    { from: 0, to: 3 },
    { from: 2, to: 2 },
    { from: 1, to: 4 },
    { from: -1, to: 2 },
  ]);
  assert.deepEqual(updates[0]!.annotations, [{ from: 0, to: 3 }]);
});

test('A text that was stored without an answer is taken back by writing the one before', async () => {
  let stored = 'first';
  let isLost = true;
  const { editor } = openEditor(
    {
      async projectTextDocumentWrite(fields) {
        // The text is stored before the error is thrown, so the editor is left with sent at 'a
        // mistake' and written at null.
        stored = fields.text as string;
        if (isLost) throw new TypeError('Failed to fetch');
        return { ok: true, ...fields };
      },
    },
    { text: 'first', backingDocumentId: 'd' },
  );
  editor.write('a mistake');
  const { error } = console;
  console.error = () => {};
  assert.equal(await editor.saveTextNode(), false);
  console.error = error;
  // The draft equals savedText again but stays dirty, because sent differs from both written and
  // savedText. Otherwise settle would find nothing to save and the mistake would remain stored.
  editor.write('first');
  isLost = false;
  await editor.settle();
  assert.deepEqual([stored, editor.isUnsettled()], ['first', false]);
});

test('While the window closes, the node learns of a save only when it is asked to settle', async () => {
  const { editor, updates } = openEditor({}, { backingDocumentId: 'd' });
  editor.write('last words');
  // With the token set, a save keeps the node's patch as pendingUpdate and settle hands it over at
  // its end.
  setPreparationToken('closing');
  try {
    const settling = editor.settle();
    assert.equal(editor.isUnsettled(), true);
    await settling;
  } finally {
    // The token is not tied to this editor, so it is cleared even when an assertion fails.
    setPreparationToken(null);
  }
  assert.equal(updates[0]?.text, 'last words');
  assert.equal(editor.isUnsettled(), false);
});

test('What changes elsewhere is followed, except under a draft', async () => {
  const { editor } = openEditor({}, { text: 'a' });
  editor.follow('b');
  assert.equal(editor.state.getState().draft, 'b');
  editor.write('mine');
  assert.equal(editor.follow('c'), false);
  assert.equal(editor.state.getState().draft, 'mine');
  void editor.saveTextNode();
  // One turn of the microtask queue lets the save begin, so sent is 'mine' when follow asks
  // whether that text is the editor's own.
  await Promise.resolve();
  editor.write('mine and more');
  assert.equal(editor.follow('mine'), true, 'it is no other text');
});

test('Who takes back the own words sees what was written elsewhere meanwhile', () => {
  const { editor, card } = openEditor({}, { text: 'a' });
  editor.write('ab');
  // The refused follow does not change the draft; the text is later read from the node's data, so
  // it has to stand there too.
  card.node.data = { text: 'theirs' };
  editor.follow('theirs');
  // 'a' equals savedText and no save is open, so the draft is clean and the editor takes the
  // node's text.
  editor.write('a');
  const { draft, isDirty } = editor.state.getState();
  assert.deepEqual([draft, isDirty], ['theirs', false]);
});

test('After a step back the card and its document show the text of the node', async () => {
  let stored = 'first';
  const { editor, card } = openEditor(
    {
      async projectTextDocumentWrite(fields) {
        stored = fields.text as string;
        return { ok: true, ...fields };
      },
      projectTextDocumentRead: async () => ({ text: stored }),
    },
    { text: 'first', backingDocumentId: 'd' },
  );
  const shown = () => {
    const { draft, isDirty } = editor.state.getState();
    return [draft, isDirty];
  };
  editor.write('second');
  await editor.saveTextNode();
  editor.follow('first');
  await editor.openTextNodeVersions();
  // The document still holds 'second', the editor's own last write, so the node's 'first' stays as
  // the draft and counts as unsaved.
  assert.deepEqual(shown(), ['first', true]);

  // Written elsewhere since: the document is shown, and the card again once it is closed.
  await editor.saveTextNode();
  stored = 'theirs';
  // 'theirs' is not what this editor wrote last, so it is no step back and the document's text is
  // taken.
  await editor.openTextNodeVersions();
  assert.deepEqual(shown(), ['theirs', false]);
  editor.closeDocument();
  assert.deepEqual(shown(), [card.node.data.text, false]);
});

test('Words typed while the document is read or an older version comes back stay', async () => {
  // Typing before the answer makes the draft differ from the one noted when the request began,
  // which is how takeStored knows to leave it.
  const typeMeanwhile = (words: string) => async () => {
    editor.write(words);
    return { text: 'older' };
  };
  const { editor } = openEditor(
    {
      projectTextDocumentRead: typeMeanwhile('while reading'),
      projectTextDocumentVersionRestore: typeMeanwhile('while restoring'),
    },
    { text: 'first', backingDocumentId: 'd' },
  );
  const shown = () => {
    const { draft, savedText, isDirty } = editor.state.getState();
    return [draft, savedText, isDirty];
  };
  await editor.openTextNodeVersions();
  assert.deepEqual(shown(), ['while reading', 'older', true]);
  // The dirty 'while reading' is saved through the default write stub before the older version is
  // asked for.
  await editor.restoreTextNodeVersion(1);
  assert.deepEqual(shown(), ['while restoring', 'older', true]);
});

test('A script is cut as it was last written, also straight from its editor', async () => {
  const { editor, card } = openEditor({}, { text: '【镜头1】old', backingDocumentId: 'd' });
  let canvas = { ...createDefaultCanvasDocument(), nodes: [card.node] };
  // Here patches do reach a canvas, so the cut can work on what the save stored.
  card.onUpdate = (data) => {
    canvas = withNodeData(canvas, 'n', data);
  };
  const editing: Pick<CanvasEditing, 'getDocument' | 'updateCanvas'> = {
    getDocument: () => canvas,
    updateCanvas(updater) {
      canvas = updater(canvas);
      return true;
    },
  };
  editor.write('【镜头1】one【镜头2】two');
  // Left unawaited so that the save is still on its way when the cut is asked for. Only the new
  // text holds two shot markers; the old one holds one.
  void editor.saveTextNode();
  assert.equal((await splitShots(editor, editing, 'n')).length, 2);
});
