// A window that has no pictures any more, while all else goes on, is held up by a page that it shows.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { watchDrawing } from './held-drawing.ts';

test('a window that is hardly drawn any more is held up; a slow one, and one that nobody sees, are not', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  /** In how many half seconds a picture comes, whether anybody sees the window, and whether that holds it up. */
  const cases: [ticks: number, hidden: boolean, isHeld: boolean][] = [
    [0, false, false],
    [1, false, false],
    [6, false, true],
    [Number.POSITIVE_INFINITY, false, true],
    [Number.POSITIVE_INFINITY, true, false],
  ];
  for (const [ticks, hidden, isHeld] of cases) {
    let left = Number.POSITIVE_INFINITY;
    let draw = () => {};
    let times = 0;
    const requestAnimationFrame = (next: () => void) => {
      if (ticks === 0) return next();
      [left, draw] = [ticks, next];
    };
    const end = watchDrawing({ document: { hidden }, requestAnimationFrame } as unknown as Window, () => {
      times += 1;
    });
    for (let tick = 0; tick < 40; tick += 1) {
      t.mock.timers.tick(500);
      left -= 1;
      if (left <= 0) draw();
    }
    end();
    assert.equal(times > 0, isHeld, `a picture in ${ticks} half seconds, ${hidden ? 'hidden' : 'in sight'}`);
  }
});
