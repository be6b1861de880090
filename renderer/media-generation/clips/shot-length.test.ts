/*
 * Checks two steps in turn: which length a shot wishes for, and which one its model makes of that.
 * The first test reads clip data alone; the second tries the rounding with bare ranges and then
 * the whole way through `shotLength` with a test backend.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { wishedLength } from '../../model-routes/capabilities/wished-length.ts';
import type { Clip } from './clip-order.ts';
import { nearestLength, shotLength } from './shot-length.ts';

const clip = (data: object) => ({ id: 'c', type: 'clip', data }) as unknown as Clip;

test('a shot is as long as the script says, also after its film came out shorter, unless somebody chose otherwise', () => {
  // The place in the script gives 13 − 5 = 8 and beats the film's 1.04; a `durationSeconds` of 10
  // beats both.
  const lengths = [{ duration: 1.04 }, { duration: 1.04, durationSeconds: 10 }].map((more) =>
    wishedLength(dataOf(clip({ startTime: 5, endTime: 13, ...more }))),
  );
  assert.deepEqual(lengths, [8, 10]);
});

test('what a model can’t make becomes the nearest that it can', async () => {
  // With steps of 5 from 5, a wish of 8 lies 0.6 steps up and rounds to 10, while 7 lies 0.4 up
  // and falls back to 5. From 4 in steps of 1, the last length below 9.5 is 9.
  const cases: [wished: number, range: object, made: number][] = [
    [8, { minimum: 5, maximum: 10, step: 5 }, 10],
    [7, { minimum: 5, maximum: 10, step: 5 }, 5],
    [30, { minimum: 4, maximum: 9.5, step: 1 }, 9],
    [0.5, { minimum: 2 }, 2],
    [6.4, {}, 6.4],
  ];
  for (const [wished, range, made] of cases) assert.equal(nearestLength(wished, range), made);
  const route = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' } as const;
  const found = await shotLength(testBackend({}), clip({ startTime: 0, endTime: 60 }), route);
  assert.deepEqual(found, { wished: 60, seconds: 10, lengths: '5, 10' });
});
