/*
 * Checks `stepEnabledIndex` on four options of which 0 and 2 can be chosen, in both directions and
 * around the ends, and where nothing can be chosen.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEnabledIndex } from './select-option.ts';

test('arrows pass over what can’t be chosen', () => {
  const options = [true, false, true, false].map((on, index) => ({
    value: `${index}`,
    label: '',
    disabled: !on,
  }));
  assert.equal(stepEnabledIndex(0, 1, options), 2);
  assert.equal(stepEnabledIndex(2, 1, options), 0);
  // The first try, (0 - 1 + 8) % 4 = 3, is disabled; the second, (0 - 2 + 12) % 4 = 2, is taken.
  assert.equal(stepEnabledIndex(0, -1, options), 2);
  const none = options.map((option) => ({ ...option, disabled: true }));
  assert.equal(stepEnabledIndex(1, 1, none), 1);
  assert.equal(stepEnabledIndex(3, 1, []), 3);
  // A field with suggestions begins with none of them active.
  assert.equal(stepEnabledIndex(-1, 1, options), 0);
  assert.equal(stepEnabledIndex(-1, 1, none), -1);
});
