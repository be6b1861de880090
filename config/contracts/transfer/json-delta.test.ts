/*
 * Tests the making and the applying of JSON deltas against each other. Random pairs, each made
 * from a seed, go there and back through JSON, fixed cases pin the form of the operations and when
 * there is no delta, and a table of bad operations pins each error message. Throughout the random
 * and the refused cases the base must come out unchanged.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyJSONDelta, createJSONDelta, type JsonStateDeltaOperation } from './json-delta.ts';

/** A small generator, so that a failing pair can be made again from its seed. */
function random(seed: number): () => number {
  let state = seed;
  return () => {
    // `>>> 0` keeps the state an unsigned 32-bit number, so the quotient is from 0 up to but not
    // including 1, and `Math.floor(next() * n)` stays below n.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

function randomValue(next: () => number, depth = 0): unknown {
  // Below depth 4 only the four scalar kinds are drawn, so that nesting ends.
  const kind = Math.floor(next() * (depth > 4 ? 4 : 7));
  if (kind === 0) return null;
  if (kind === 1) return next() > 0.5;
  if (kind === 2) return Math.floor(next() * 5) - 2;
  if (kind === 3) return ['', 'a', '画布', 'b'][Math.floor(next() * 4)];
  const size = Math.floor(next() * 5);
  const values = Array.from({ length: size }, () => randomValue(next, depth + 1));
  if (kind === 4) return values;
  // With just six names, the two values of a pair often share some, which leads `compare` into
  // members. A name drawn twice keeps its last value.
  return Object.fromEntries(values.map((value) => [`m${Math.floor(next() * 6)}`, value]));
}

test('the delta of any two values turns the first into the second and leaves the first alone', () => {
  for (let seed = 1; seed <= 1000; seed += 1) {
    const next = random(seed);
    const before = randomValue(next);
    const after = randomValue(next);
    const kept = structuredClone(before);
    const delta = createJSONDelta(before, after);
    assert.ok(delta, `seed ${seed}`);
    assert.deepEqual(applyJSONDelta(before, JSON.parse(JSON.stringify(delta))), after, `seed ${seed}`);
    assert.deepEqual(before, kept, `seed ${seed}`);
  }
});

test('lists of another length change in one splice, equal lengths by element', () => {
  // One equal element in front and two at the end leave nothing to delete and `[4]` to insert at
  // 1.
  assert.deepEqual(createJSONDelta([1, 2, 3], [1, 4, 2, 3]), [
    { op: 'splice', path: [], index: 1, deleteCount: 0, items: [4] },
  ]);
  assert.equal(createJSONDelta([1, 2, 3], [2, 3, 4])?.length, 3);
  // One operation per new member makes 2049, one more than `MAX_OPERATIONS`.
  assert.equal(
    createJSONDelta({}, Object.fromEntries(Array.from({ length: 2049 }, (_, i) => [`k${i}`, 1]))),
    null,
  );
  assert.equal(createJSONDelta({ a: Number.NaN }, {}), null);
});

const refused: [string, unknown, unknown, string][] = [
  ['an unsafe name', {}, [{ op: 'set', path: ['__proto__'], value: 1 }], 'Unsafe JSON delta path'],
  ['a step that is no index', [1], [{ op: 'set', path: [1.5], value: 1 }], 'Unsafe JSON delta path'],
  ['appending by set', [1, 2, 3], [{ op: 'set', path: [3], value: 4 }], 'Invalid JSON delta set target'],
  ['removing from a list', [1], [{ op: 'remove', path: [0] }], 'Invalid JSON delta remove target'],
  ['a further member', {}, [{ op: 'set', path: [], value: 1, x: 1 }], 'Invalid JSON delta operation fields'],
  [
    'a splice beyond the end',
    [1],
    [{ op: 'splice', path: [], index: 1, deleteCount: 1, items: [] }],
    'JSON delta splice exceeds array',
  ],
  [
    'a path that leads nowhere',
    { a: 1 },
    [{ op: 'remove', path: ['b', 'c'] }],
    'JSON delta path does not exist',
  ],
];

for (const [what, base, operations, message] of refused) {
  test(`${what} is refused`, () => {
    const kept = structuredClone(base);
    assert.throws(() => applyJSONDelta(base, operations as JsonStateDeltaOperation[]), { message });
    assert.deepEqual(base, kept);
  });
}
