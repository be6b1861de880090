/*
 * Checks watchAim with mocked time and a bare EventTarget, so it needs neither a browser nor real
 * waiting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { watchAim } from './aim.ts';

test('a list waits for a pointer that has come upon a button, until that leaves it or rests', ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const list = new EventTarget();
  let ends = 0;
  const aim = watchAim(list, () => {
    ends += 1;
  });
  const move = (clientX: number, isOnButton = true) => {
    const target = { closest: () => (isOnButton ? {} : null) };
    const event = Object.defineProperty(new Event('pointermove'), 'target', { value: target });
    list.dispatchEvent(Object.assign(event, { clientX, clientY: 5 }));
  };
  move(1, false);
  assert.equal(aim.isTaken(), false);
  // Together 800 ms pass, more than the 600 allowed, yet the aim holds: the second move started
  // the time anew.
  for (const x of [2, 3]) {
    move(x);
    mock.timers.tick(400);
    assert.equal(aim.isTaken(), true);
  }
  // The page moves, not the pointer.
  move(3);
  // The repeated place started nothing anew, so 400 + 200 ms reach the limit.
  mock.timers.tick(200);
  assert.deepEqual([aim.isTaken(), ends], [false, 1]);
  move(4);
  move(5, false);
  assert.deepEqual([aim.isTaken(), ends], [false, 2]);
  move(6);
  aim.dispose();
  mock.timers.tick(1000);
  assert.equal(ends, 2);
});
