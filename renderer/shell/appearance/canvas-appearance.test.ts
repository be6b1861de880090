/*
 * Checks that stored names, renamed, current, unknown or missing, turn into valid tones and
 * backdrops, and that a storage read that throws still yields a tone instead of an error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBackdrop, readBackdropTone } from './canvas-appearance.ts';

test('names of earlier backdrops lead to the present ones', () => {
  const tones = ['slate', 'paper', 'sage', 'unknown', null].map((stored) => readBackdropTone(() => stored));
  assert.deepEqual(tones, ['cool-gray', 'default', 'sage', 'default', 'default']);
  const refused = () => {
    throw new Error('no storage');
  };
  assert.equal(readBackdropTone(refused), 'paper');
  assert.deepEqual(['lines', 'grid', null].map(readBackdrop), ['dots', 'grid', 'dots']);
});
