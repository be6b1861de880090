/*
 * Checks that memory modes replace each other, that switching on twice adds no second line, and
 * that splitting drops blanks and Windows line ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { splitLaunchArgs, toggleLaunchFlag } from './launch-arguments.ts';

test('of the memory modes at most one is set', () => {
  assert.equal(toggleLaunchFlag('--lowvram\n--fast-disk', '--novram', true), '--fast-disk\n--novram');
  assert.equal(toggleLaunchFlag('--fast-disk\n--cpu', '--fast-disk', false), '--cpu');
  assert.equal(toggleLaunchFlag('--cpu', '--cpu', true), '--cpu');
  assert.deepEqual(splitLaunchArgs(' --a \r\n\n--b'), ['--a', '--b']);
});
