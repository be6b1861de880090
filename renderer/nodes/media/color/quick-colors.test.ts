/*
 * Works the quick colour steps out as plain arithmetic on one colour and compares the outcome with
 * expected values, so no browser is needed. Results are rounded to two places before they are
 * compared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { quickColorSteps } from './quick-colors.ts';

const NO_LOOK = { lutIntensity: 0 };

/** As the browser's filters do it. */
function shown(settings: JsonObject, ...colour: number[]): number[] {
  let now = colour;
  for (const step of quickColorSteps(settings)!) {
    now = now.map((value, index) => {
      if ('matrix' in step) {
        const [red, green, blue, constant] = step.matrix[index]!;
        return red! * now[0]! + green! * now[1]! + blue! * now[2]! + constant!;
      }
      // Takes the nearest point instead of blending two. With 33 points, 0.25 and 0.5 fall exactly
      // on points 8 and 16.
      const points = step.curves[index]!;
      return points[Math.round(value * (points.length - 1))]!;
    });
    now = now.map((value) => Math.max(0, Math.min(1, value)));
  }
  return now.map((value) => Math.round(value * 100) / 100);
}

test('Colours follow the hand nearly as the result will have them', () => {
  assert.deepEqual(quickColorSteps(NO_LOOK), []);
  // Measured on results.
  assert.deepEqual(shown({ ...NO_LOOK, exposure: 25 }, 0.25, 0.25, 0.5), [0.5, 0.5, 1]);
  const [red, green, blue] = shown({ ...NO_LOOK, brightness: 20 }, 0.5, 0.5, 0.5);
  assert.ok(red === green && green === blue && red! > 0.7 && red! < 0.76);
  assert.deepEqual(shown({ lutName: 'bw' }, 1, 0, 0), [0.3, 0.3, 0.3]);
  // Half strength brings saturation to 0.5 instead of 0, so red keeps 0.299 + 0.5 × 0.701 =
  // 0.6495, which rounds to 0.65.
  const [half] = shown({ lutName: 'bw', lutIntensity: 50 }, 1, 0, 0);
  assert.equal(half, 0.65);
  assert.equal(quickColorSteps({ lutName: 'own.cube', lutAssetId: 'asset:own' }), undefined);
});
