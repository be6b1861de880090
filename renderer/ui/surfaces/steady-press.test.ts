/*
 * Checks the two decisions behind steady presses with plain objects in place of DOM elements, so
 * no browser is needed. Each fake answers just the calls that the functions make.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hasMovedAway, isHeldEnter } from './steady-press.ts';

const row = (top: number) => ({ left: 0, right: 80, top, bottom: top + 30 }) as DOMRect;
const elsewhere = {} as Element;
/**
 * The point lies inside the box from 100 to 130 where the press began, and outside one that starts
 * at 190.
 */
const released = { target: elsewhere, clientX: 40, clientY: 115 };

/** A button that was pressed at 100 and stands lower or higher now. */
function button(
  top: number,
  { isConnected = true, isInert = false, holds = elsewhere as Element | null } = {},
) {
  const target = {
    isConnected,
    // By default the released element is outside the button; with `holds` null it counts as
    // inside.
    contains: (other: Element) => other !== holds,
    closest: () => (isInert ? elsewhere : null),
    getBoundingClientRect: () => row(top),
  } as unknown as Element;
  return { target, box: row(100) };
}

test('a press counts where it began when only the button has moved', () => {
  assert.equal(hasMovedAway(button(190), released), true);
  // Let go beside it: the press was taken back.
  assert.equal(hasMovedAway(button(190), { ...released, clientX: 90 }), false);
  // Something lies over it now.
  assert.equal(hasMovedAway(button(100), released), false);
  // The button moved by 10, but the release still landed within it, so the ordinary click is
  // enough.
  assert.equal(hasMovedAway(button(110, { holds: null }), released), false);
  assert.equal(hasMovedAway(button(190, { isConnected: false }), released), false);
  assert.equal(hasMovedAway(button(190, { isInert: true }), released), false);
});

test('Enter presses a button once, however long it is held', () => {
  const held = (key: string, tag: string, repeat = true) => {
    // Stands in for selector matching by comparing the tag with each entry of the comma-separated
    // list.
    const target = { matches: (selector: string) => selector.split(', ').includes(tag) };
    return isHeldEnter({ key, repeat, target } as unknown as KeyboardEvent);
  };
  assert.deepEqual([held('Enter', 'button'), held('Enter', 'input')], [true, true]);
  // Lines go on, and so do other keys.
  assert.deepEqual([held('Enter', 'textarea'), held('ArrowDown', 'input')], [false, false]);
  assert.equal(held('Enter', 'button', false), false);
});
