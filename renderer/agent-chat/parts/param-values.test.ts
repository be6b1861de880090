/*
 * Pins down the pure functions behind the parameter controls, mostly at their edges: texts that
 * are no JSON, and shares beyond the track.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { filledShare, isLongParam, paramControl, withParamElement } from './param-values.ts';

test('a parameter gets the control that fits it, and stays a text', () => {
  assert.equal(withParamElement('["a","b"]', 1, 'c'), '["a","c"]');
  assert.equal(withParamElement('x', 0, 'xy'), '["xy"]');
  assert.deepEqual(paramControl('[1,2]', [1, 2]), { kind: 'array', elements: ['1', '2'] });
  assert.deepEqual(paramControl('True', false), { kind: 'boolean', checked: false });
  // 'x' is no number and becomes 0, and the fraction in 0.5 makes the step 0.1.
  const range = paramControl('x', 5, { type: 'range', min: 0.5, max: 1 });
  assert.deepEqual(range, { kind: 'range', min: 0.5, max: 1, step: 0.1, value: 0 });
  assert.deepEqual([isLongParam('a', 'x'.repeat(40)), isLongParam('a', 'x'.repeat(39))], [true, false]);
  assert.deepEqual([filledShare(5, 3, 3), filledShare(9, 0, 4)], [0, 1]);
});
