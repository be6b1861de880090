/*
 * Checks distinctNames with one list, in which a number given to one file must also avoid names
 * that others already have.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { distinctNames } from './file-archive.ts';

test('files that are called alike stay apart, also where capitals make no difference', () => {
  const names = ['镜头 1.2.png', 'Dawn.png', 'dawn.png', 'dawn (2).png', 'dawn.png', 'notes', 'notes'];
  assert.deepEqual(distinctNames(names), [
    '镜头 1.2.png',
    'Dawn.png',
    'dawn (2).png',
    'dawn (2) (2).png',
    'dawn (3).png',
    'notes',
    'notes (2)',
  ]);
});
