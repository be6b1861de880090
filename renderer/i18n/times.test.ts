/*
 * Checks the date texts for one fixed local moment against the hour, the day and the year they
 * should show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dayText, minuteText, recentText, secondText } from './times.ts';

test('a day is never taken for a month', () => {
  // Months count from 0, so 10 is November. In digits alone, 12 and 11 could be read either way
  // round.
  const time = new Date(2026, 10, 12, 21, 5, 7).getTime();
  assert.equal(dayText(time, 'en'), '12 Nov 2026');
  assert.equal(minuteText(time, 'en'), '12 Nov 2026, 21:05');
  assert.equal(secondText(new Date(time).toISOString(), 'en'), '12 Nov 2026, 21:05:07');
  const recent = (...day: [number, number, number]) => recentText(time, 'en', new Date(...day));
  assert.deepEqual(
    [recent(2026, 10, 12), recent(2026, 11, 1), recent(2027, 0, 1)],
    ['21:05', '12 Nov, 21:05', '12 Nov 2026, 21:05'],
  );
  assert.equal(dayText(time, 'zh'), '2026年11月12日');
});
