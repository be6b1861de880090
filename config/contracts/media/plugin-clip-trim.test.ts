/*
 * Each case pairs a trim and a number of sources with the verdict: one source, a start from zero
 * on and a finite, later end are needed, and a list is no trim.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validPluginClipTrim } from './plugin-clip-trim.ts';

test('a part of one source has a beginning and a later end', () => {
  const cases: [trim: unknown, sources: number, isValid: boolean][] = [
    [{ start: 0, end: 5 }, 1, true],
    [{ start: 0, end: 5 }, 2, false],
    [{ start: 5, end: 5 }, 1, false],
    [{ start: -1, end: 5 }, 1, false],
    [{ start: 0, end: Number.POSITIVE_INFINITY }, 1, false],
    [[0, 5], 1, false],
  ];
  for (const [trim, sources, isValid] of cases) assert.equal(validPluginClipTrim(trim, sources), isValid);
});
