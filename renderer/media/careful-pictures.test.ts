// A picture that holds up its window is noted as long as it does so.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recallTexts } from '../backend/stored-text.ts';
import { noteShowing } from './careful-pictures.ts';

test('what held up its window until that was closed or ended stays noted, and nothing else', (t) => {
  const kept = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  };
  Object.assign(globalThis, { localStorage });
  t.after(() => Reflect.deleteProperty(globalThis, 'localStorage'));
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  /** Frames until its window is closed, and after how many seconds that is; nothing where it is ended by force. */
  const cases: [frames: number, closedAfter: number | undefined, isNoted: boolean][] = [
    [0, undefined, true],
    [3, 60, true],
    [40, undefined, false],
    [0, 0.5, false],
    [20, 1, false],
  ];
  for (const [frames, closedAfter, isNoted] of cases) {
    kept.clear();
    const drawing: (() => void)[] = [];
    const page = Object.assign(new EventTarget(), {
      document: { hidden: false },
      requestAnimationFrame: (draw: () => void) => drawing.push(draw),
    });
    noteShowing('logo', page as unknown as Window);
    assert.equal(recallTexts('fabrio.begun-pictures').length, 1);
    for (let frame = 0; frame < frames; frame += 1) drawing.shift()?.();
    now += (closedAfter ?? 0) * 1000;
    if (closedAfter !== undefined) page.dispatchEvent(new Event('pagehide'));
    const noted = recallTexts('fabrio.begun-pictures').length > 0;
    assert.equal(noted, isNoted, `${frames} frames, closed after ${closedAfter} s`);
  }
});
