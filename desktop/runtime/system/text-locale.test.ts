/*
 * Runs the system's own locale program under chosen settings; PATH goes along so that it is found.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readableLetters } from './text-locale.ts';

test('a language that isn’t installed costs no letters', { skip: process.platform !== 'linux' }, () => {
  const { PATH } = process.env;
  const lettersOf = (LANG: string) => readableLetters({ PATH, LANG }).LC_ALL;
  // C.UTF-8 already has all letters, so its settings come back without LC_ALL.
  assert.deepEqual(['xx_XX.UTF-8', 'C', 'C.UTF-8'].map(lettersOf), ['C.UTF-8', 'C.UTF-8', undefined]);
  const mixed = readableLetters({ PATH, LANG: 'C.UTF-8', LC_MESSAGES: 'xx_XX.UTF-8' });
  assert.equal(mixed.LC_ALL, 'C.UTF-8', 'one missing setting undoes the others');
});
