/*
 * Checks how edits of a dialogue draft gather into undo steps, and that a new edit after undoing
 * leaves nothing to redo.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { historyOf, redone, undone, withEdit } from './draft-history.ts';
import { newDialogueDraft } from './script-edits.ts';

test('a typed word is one step back, a moved clip another', () => {
  const draft = newDialogueDraft();
  const says = (monitorText: string) => ({ ...draft, monitorText });
  let history = historyOf(draft);
  history = withEdit(history, says('a'), 'text', 0);
  // Comes 900 after the first with the same key, so both are one step; the next, 1600 later,
  // begins another.
  history = withEdit(history, says('ab'), 'text', 900);
  history = withEdit(history, says('abc'), 'text', 2500);
  history = withEdit(history, says('x'), undefined, 2600);
  const back = undone(history)!;
  assert.equal(back.draft.monitorText, 'abc');
  const [word, start] = [undone(back)!, undone(undone(back)!)!];
  assert.deepEqual([word.draft.monitorText, start.draft, undone(start)], ['ab', draft, undefined]);
  assert.equal(redone(redone(start)!)!.draft.monitorText, 'abc');
  assert.equal(redone(withEdit(start, says('new'))), undefined);
});
