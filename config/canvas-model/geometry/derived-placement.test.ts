/*
 * Fixes the exact coordinates that the placement functions give. Nearly all boxes are 350 by 200
 * with the default gap of 100, so a step to the right is 450 and a step down is 300.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  computeDerivedNodePosition,
  type DerivedCollisionOptions,
  findFreePositionForRects,
  findFreePositionFromAnchor,
  groupRectsByRows,
  type PlacementBox,
  resolveDerivedCollision,
} from './derived-placement.ts';

const SIZE = { width: 350, height: 200 };
const SOURCE = { x: 0, y: 0, ...SIZE };

function rect(x: number, y: number, h = 200) {
  return { x, y, w: 350, h };
}

test('derived nodes stack beside their source, five to a column', () => {
  const peers: PlacementBox[] = [];
  // Each result becomes a peer of the next call. Eleven fill two columns of five and open a third.
  for (let count = 0; count < 11; count += 1) {
    peers.push({ ...computeDerivedNodePosition(SOURCE, peers), ...SIZE });
  }
  assert.deepEqual(
    peers.map(({ x, y }) => [x, y]),
    [
      ...[0, 300, 600, 900, 1200].map((y) => [450, y]),
      ...[0, 300, 600, 900, 1200].map((y) => [900, y]),
      [1350, 0],
    ],
  );
});

test('a derived node that was moved far away no longer draws others to it', () => {
  // The distance counts from the bottom of the default slot at 200. At 1200 the peer still
  // belongs, and the next one goes below it at 1400 + 200 + 100 = 1700.
  const below = (distance: number) => [{ x: 450, y: 200 + distance, ...SIZE }];
  assert.deepEqual(computeDerivedNodePosition(SOURCE, below(1200)), { x: 450, y: 1700 });
  assert.deepEqual(computeDerivedNodePosition(SOURCE, below(1201)), { x: 450, y: 0 });
});

test('a derived node steps past what is in the way, within its budget', () => {
  const beside = { x: 450, y: 0 };
  const place = (options: DerivedCollisionOptions) =>
    resolveDerivedCollision(beside, SIZE, 100, 100, options);
  assert.deepEqual(place({ occupied: [rect(450, 0)] }), { x: 900, y: 0 });
  assert.deepEqual(place({ occupied: [rect(450, 0)], preferAxis: 'y' }), { x: 450, y: 300 });
  // Stepping below it would lead to 2100, past the budget of 1200, so the search turns to the
  // other axis.
  const tall = { occupied: [rect(450, 0, 2000)], preferAxis: 'y' } as const;
  assert.deepEqual(place(tall), { x: 900, y: 0 });
  // With no attempts left the last resort runs at once, and that moves along the axis that was not
  // preferred.
  assert.deepEqual(place({ occupied: [rect(450, 0)], maxCollisionAttempts: 0 }), { x: 450, y: 300 });

  const peers = [{ ...beside, ...SIZE }];
  // The obstacle lies right where the second peer would stack. Without probing it is ignored; with
  // it the place moves to 900.
  const blocked = { occupied: [rect(450, 300)] };
  assert.deepEqual(computeDerivedNodePosition(SOURCE, peers, 100, blocked), { x: 450, y: 300 });
  assert.deepEqual(computeDerivedNodePosition(SOURCE, peers, 100, blocked, true), { x: 900, y: 300 });
});

test('a node without an anchor joins the last row or opens one below its tallest', () => {
  const row = Array.from({ length: 8 }, (_, index) => rect(index * 450, 0));
  assert.deepEqual(findFreePositionForRects([], SIZE), { x: 0, y: 0 });
  assert.deepEqual(findFreePositionForRects([rect(0, 0)], SIZE), { x: 450, y: 0 });
  assert.deepEqual(findFreePositionForRects(row, SIZE), { x: 0, y: 300 });
  // The tallest of the row sets the next one: 600 + 100 = 700.
  assert.deepEqual(findFreePositionForRects([...row.slice(1), rect(0, 0, 600)], SIZE), { x: 0, y: 700 });
  assert.equal(groupRectsByRows([rect(0, 10), rect(0, 0)], 10).length, 1);
  assert.equal(groupRectsByRows([rect(0, 11), rect(0, 0)], 10).length, 2);
});

test('a search from an anchor gives up at its limits', () => {
  const occupied = [rect(0, 0), rect(450, 0)];
  const anchor = { x: 0, y: 0 };
  assert.deepEqual(findFreePositionFromAnchor(anchor, SIZE, occupied), { x: 900, y: 0 });
  assert.deepEqual(findFreePositionFromAnchor(anchor, SIZE, occupied, { shiftAxis: 'y' }), { x: 0, y: 300 });
  // The step to 450 is within 500, the one to 900 is not, so the search starts over below the
  // anchor.
  assert.deepEqual(findFreePositionFromAnchor(anchor, SIZE, occupied, { maxShift: 500 }), { x: 0, y: 300 });
  assert.deepEqual(findFreePositionFromAnchor(anchor, SIZE, occupied, { maxShift: 0 }), anchor);
  // The one round is spent on the first step, and the place is returned although the second
  // rectangle covers it.
  assert.deepEqual(findFreePositionFromAnchor(anchor, SIZE, occupied, { maxIterations: 1 }), {
    x: 450,
    y: 0,
  });
});
