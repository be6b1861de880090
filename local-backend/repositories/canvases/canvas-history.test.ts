import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedWrite } from '../database/saved-write.ts';
import { canvas, openTestProject, textNode } from '../database/test-project.ts';
import { canonicalPatch } from '../writes/transact.ts';
import {
  canvasHistoryState,
  canvasHistoryStep,
  readCanvasHistory,
  recordCanvasHistory,
} from './canvas-history.ts';
import { readSnapshot } from './snapshots.ts';

test('every step back or forward is a new revision with the document as it was', (t) => {
  const store = openTestProject(t);
  const revision = () => readSnapshot(store)!.revision;
  const edit = (title: string) =>
    canonicalPatch(store, {
      expectedRevision: revision(),
      patch: [{ op: 'replace', path: '/title', value: title }],
    });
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
    assert.deepEqual([answer.history.pastCount, answer.history.futureCount], [expected, 3 - expected]);
  };
  for (const expected of [2, 1, 0]) step('undo', expected);
  const refused = canvasHistoryStep(store, { expectedRevision: revision(), action: 'undo' });
  assert.deepEqual(
    [refused.ok, !refused.ok && refused.error, refused.history?.canUndo],
    [false, 'history_empty', false],
  );
  assert.equal(revision(), 7);
  for (const expected of [1, 2]) step('redo', expected);

  edit('another way');
  assert.deepEqual(
    [canvasHistoryState(store).canRedo, readCanvasHistory(store).past.at(-1)],
    [false, documents[2]],
  );
});

test('a canvas keeps its latest hundred steps', (t) => {
  const store = openTestProject(t);
  savedWrite(store, () => {
    for (let step = 0; step <= 100; step += 1) recordCanvasHistory(store, canvas(textNode(`node-${step}`)));
  });
  const { past } = readCanvasHistory(store);
  assert.deepEqual([past.length, past[0]?.nodes[0]?.id], [100, 'node-1']);

  store.image.db.run('UPDATE canvas_snapshots SET past_json = ?', JSON.stringify(Array(101).fill({})));
  assert.throws(() => canvasHistoryState(store), /canvas_history_invalid/);
  assert.throws(
    () => canvasHistoryStep(store, { expectedRevision: 1, action: 'undo' }),
    /canvas_history_invalid/,
  );
});
