/*
 * Checks that every edit that the menu marks as done on this machine has a row in the action
 * table.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MEDIA_ACTIONS as EDITS } from '../../../config/contracts/media/media-actions.ts';
import { MEDIA_ACTIONS } from './action-table.ts';

test('what a menu says that this machine does, it does', () => {
  // A `here` of false wins over a named engine; only when it is absent does the engine decide.
  const named = EDITS.filter(({ here, engine }) => here ?? engine);
  // Keeps the next check from passing on an empty list.
  assert.ok(named.length > 20);
  assert.deepEqual(
    named.filter(({ id }) => !MEDIA_ACTIONS.has(id)).map(({ id }) => id),
    [],
  );
});
