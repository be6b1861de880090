/*
 * Runs rowsInPlace twice, the second time on its own result, as an open list does.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rowsInPlace } from './rows-in-place.ts';

const row = (id: string, label = id) => ({ id, label });

test('rows that are pointed at stay: new ones come last, and those that go are out of use until they are back', () => {
  const opened = [row('sdxl'), '-' as const, row('flux'), row('more')];
  const changed = rowsInPlace(opened, [row('comfy'), row('flux', 'Flux, ready'), '-', row('more')]);
  const gone = { ...row('sdxl'), disabled: true };
  const late = { ...row('comfy'), isLate: true };
  // JSON drops the undefined `isLate` of kept rows, which the strict comparison would count as a
  // difference.
  const named = changed.map((each) => JSON.parse(JSON.stringify(each)));
  assert.deepEqual(named, [gone, '-', row('flux', 'Flux, ready'), row('more'), late]);
  // sdxl returns to its old place and flux is now the missing one.
  const back = rowsInPlace(changed, [row('sdxl'), row('comfy'), row('more')]);
  const states = back.map((each) => (each === '-' ? each : `${each.id}${'disabled' in each ? ' gone' : ''}`));
  assert.deepEqual(states, ['sdxl', '-', 'flux gone', 'more', 'comfy']);
});
