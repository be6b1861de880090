/*
 * Checks how style sheet durations become milliseconds and how a stated motion preference is
 * weighed against the system's.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseCssDuration, resolveMotionPreference } from './motion.ts';

test('durations of a style sheet are read in milliseconds', () => {
  // 99 is the fallback: a number without a unit gets it, except a plain zero.
  const cases: [text: string, expected: number][] = [
    ['0', 0],
    [' .2s', 200],
    ['0.2s', 200],
    ['150ms', 150],
    ['12', 99],
    ['', 99],
    ['calc(1s)', 99],
  ];
  for (const [text, expected] of cases) assert.equal(parseCssDuration(text, 99), expected, text);
});

test('a stated motion preference outranks the system’s', () => {
  // The system answers the opposite here, so following it would fail.
  assert.equal(
    resolveMotionPreference('full', () => true),
    'full',
  );
  assert.equal(
    resolveMotionPreference('reduced', () => false),
    'reduced',
  );
  assert.equal(
    resolveMotionPreference(undefined, () => true),
    'reduced',
  );
});
