/*
 * Checks closingOf against a table in which each row names only what differs from a blank
 * dialogue.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Closing, type ClosingDialogue, closingOf } from './closing.ts';

test('a dialogue that was spoken becomes a group, a mere script stays in its node', () => {
  const untouched: ClosingDialogue = {
    isGroup: false,
    isDirty: false,
    isLocked: false,
    hasProse: false,
    hasTakes: false,
    isFinished: false,
  };
  // The pairs show which flag wins: takes alone make a group, isFinished turns that into nothing,
  // and isDirty brings the group back. A lock overrides takes.
  const cases: [dialogue: Partial<ClosingDialogue>, closing: Closing][] = [
    [{}, 'nothing'],
    [{ isDirty: true }, 'draft'],
    [{ isDirty: true, hasProse: true }, 'group'],
    [{ isDirty: true, hasTakes: true }, 'group'],
    [{ hasTakes: true }, 'group'],
    [{ hasTakes: true, isFinished: true }, 'nothing'],
    [{ isGroup: true, isFinished: true, hasTakes: true }, 'nothing'],
    [{ isGroup: true, isFinished: true, isDirty: true }, 'group'],
    [{ isLocked: true, hasTakes: true }, 'nothing'],
    [{ isLocked: true, isDirty: true }, 'locked'],
  ];
  for (const [dialogue, closing] of cases) {
    // The row is the failure message, because the loop shares one test name.
    assert.equal(closingOf({ ...untouched, ...dialogue }), closing, JSON.stringify(dialogue));
  }
});
