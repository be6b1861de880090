/*
 * Pins down what counts as plain data: copying and asserting throw on values that JSON would
 * alter, while comparing and key checks answer false. The odd values built first are shared by
 * both tests, which only read them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertPlainJson, copyPlainJson, hasExactKeys, isDenseList, strictJsonEqual } from './plain-data.ts';

const holed: unknown[] = [1];
// Index 1 stays a hole: the length is 3, but there are three own keys where a dense list has four.
holed[2] = 3;
const named = Object.assign([1], { more: 2 });
class Clip {}
const loop: { self?: unknown } = {};
loop.self = loop;
const read = Object.defineProperty({}, 'at', { enumerable: true, get: () => 1 });

test('only plain data is copied, and what stands in the way is told', () => {
  // One object met twice side by side is no loop, since copying only refuses an object found
  // inside itself.
  const shared = { x: 1 };
  const copy = copyPlainJson({ a: [shared, shared], b: null, gone: undefined });
  assert.deepEqual(copy, { a: [{ x: 1 }, { x: 1 }], b: null });
  assert.notEqual(copy.a[0], shared);
  const faults: [unknown, RegExp][] = [
    [
      { tracks: { v1: [{ speed: Number.POSITIVE_INFINITY }] } },
      /is not finite JSON at \$\.tracks\.v1\[0\]\.speed$/,
    ],
    [holed, /array is not dense JSON$/],
    [[undefined], /array is not dense JSON$/],
    [named, /array is not dense JSON$/],
    [new Clip(), /is not a plain JSON object$/],
    [read, /property is not JSON data$/],
    [{ [Symbol('a')]: 1 }, /property is not JSON data$/],
    [loop, /source is not JSON data$/],
    [() => {}, /source is not JSON data$/],
  ];
  for (const [value, fault] of faults) {
    assert.throws(() => copyPlainJson(value), fault);
    assert.throws(() => assertPlainJson(value));
  }
  assertPlainJson(copy);
});

test('data is compared by what it says, and records by their members', () => {
  assert.ok(strictJsonEqual({ a: 1, b: [2, { c: null }] }, { b: [2, { c: null }], a: 1 }));
  assert.ok(strictJsonEqual(Number.NaN, Number.NaN));
  // Pairs that a looser comparison would let pass: Object.is tells 0 from -0, and a member holding
  // undefined still counts as a member.
  const different: [unknown, unknown][] = [
    [0, -0],
    [[1, undefined, 3], holed],
    [{ a: undefined }, {}],
    [[], {}],
    [read, { at: 1 }],
  ];
  for (const [one, other] of different) assert.ok(!strictJsonEqual(one, other));
  assert.deepEqual([[], [1], holed, named].map(isDenseList), [true, true, false, false]);

  assert.ok(hasExactKeys({ a: 1 }, ['a', 'b'], ['a']));
  // Allowing "layerTransform" admits "mask" too; "width" together with "opacity" admits "flipX" in
  // the same way. Below, neither applies, so "mask" is refused.
  assert.ok(hasExactKeys({ mask: {} }, ['layerTransform']));
  assert.ok(hasExactKeys({ flipX: true }, ['width', 'opacity']));
  for (const value of [{ c: 1 }, { b: 1 }, { a: undefined }, { a: 1, mask: 1 }, read, null]) {
    assert.ok(!hasExactKeys(value, ['a', 'b'], ['a']), JSON.stringify(value));
  }
});
