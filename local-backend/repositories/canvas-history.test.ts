/*
 * Checks the undo and redo history of a canvas against a real test store: its limit of a hundred
 * steps, the revision that grows with each step, and the refusal of stored lists beyond that
 * limit. Writes go through canonicalPatch and steps through canvasHistoryStep, and both need the
 * revision as it is at that moment.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvasHistoryState, canvasHistoryStep, readCanvasHistory } from './canvas-history.ts';
import { readSnapshot } from './snapshots.ts';
import { openTestProject } from './test-project.ts';
import { canonicalPatch } from './transact.ts';

test('a hundred steps back, then nothing more; each step forward gives the same document', (t) => {
  const store = openTestProject(t);
  const revision = () => readSnapshot(store)!.revision;
  const titles: unknown[] = [];
  // titles[0] is the title before any edit and titles[k] is "take k". The 101st edit pushes the
  // oldest state out, so a hundred steps back end at titles[1], not at titles[0].
  for (let edit = 1; edit <= 101; edit += 1) {
    titles.push(readSnapshot(store)!.document.title);
    canonicalPatch(store, {
      expectedRevision: revision(),
      patch: [{ op: 'replace', path: '/title', value: `take ${edit}` }],
    });
  }
  const last = readSnapshot(store)!;

  for (let step = 100; step > 0; step -= 1) {
    const before = revision();
    const answer = canvasHistoryStep(store, { expectedRevision: before, action: 'undo' });
    assert.ok(answer.ok);
    assert.deepEqual(
      [answer.revision, answer.document.title, answer.history.pastCount],
      [before + 1, titles[step], step - 1],
    );
  }
  const refused = canvasHistoryStep(store, { expectedRevision: revision(), action: 'undo' });
  assert.deepEqual(
    [refused.ok, !refused.ok && refused.error, refused.history?.canUndo],
    [false, 'history_empty', false],
  );
  // The refused step has not raised the revision: only the hundred that worked count.
  assert.equal(revision(), last.revision + 100);

  const redone = canvasHistoryStep(store, { expectedRevision: revision(), action: 'redo' });
  assert.equal(redone.ok && redone.document.title, titles[2]);
  canonicalPatch(store, {
    expectedRevision: revision(),
    patch: [{ op: 'replace', path: '/title', value: 'another way' }],
  });
  // A new edit after a redo drops the remaining steps forward and puts the state it replaced,
  // "take 2", last in the past.
  assert.deepEqual(
    [canvasHistoryState(store).canRedo, readCanvasHistory(store).past.at(-1)?.title],
    [false, titles[2]],
  );
});

test('a list that is too long to be ours is refused', (t) => {
  const store = openTestProject(t);
  store.image.db.run('UPDATE canvas_snapshots SET past_json = ?', JSON.stringify(Array(101).fill({})));
  assert.throws(() => canvasHistoryState(store), /canvas_history_invalid/);
  assert.throws(
    () => canvasHistoryStep(store, { expectedRevision: 1, action: 'undo' }),
    /canvas_history_invalid/,
  );
  // The overlong list is still stored, so this also shows that the action is checked before the
  // list.
  assert.throws(
    () => canvasHistoryStep(store, { expectedRevision: 1, action: 'back' }),
    /canvas_history_action_invalid/,
  );
});
