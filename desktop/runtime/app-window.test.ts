/*
 * Runs window frames against a fake browser that applies new bounds only after a delay and can
 * block the whole thread at a chosen look. The frame polls it with real timers until the bounds
 * fit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createWindowFrame } from './app-window.ts';
import type { BrowserSession } from './browser-pipe.ts';

const PLACE = { x: 300, y: 150, width: 1000, height: 640 };

/** A browser whose window manager answers a moment later, on a computer that stands still at one of the looks. */
function slowBrowser(answerMs: number, stillAtLook = 0, stillMs = 0): BrowserSession {
  const bounds = { left: 0, top: 0, width: 1, height: 1, windowState: 'normal' };
  let looks = 0;
  // Blocking the thread holds back the pending answer too: its timer can't fire until the look is
  // over.
  const send = async (method: string, asked?: { bounds?: object }) => {
    if (method === 'Browser.setWindowBounds')
      setTimeout(() => Object.assign(bounds, asked?.bounds), answerMs);
    else if (++looks === stillAtLook) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, stillMs);
    return { bounds: { ...bounds } };
  };
  return { send, on: () => () => {} } as never;
}

const target = { id: 'page', session: slowBrowser(0), detached: new Promise<void>(() => {}) };
const windowIn = (browser: BrowserSession) =>
  createWindowFrame(1, browser, target, 1, { width: 0, height: 0 });

test('a window takes its place although the computer stands still, or its window manager is slow', async () => {
  for (const browser of [slowBrowser(60, 2, 400), slowBrowser(500)]) {
    // 500 ms are about 25 looks of 20 ms, more than the 15 that a window gets once it has moved.
    const window = windowIn(browser);
    await window.setBounds(PLACE);
    assert.deepEqual(window.bounds(), PLACE);
  }
});

test('a window that is minimised while the computer stands still is known to be', async () => {
  // 1100 ms outlast 50 looks of 20 ms, yet the standstill uses up only one.
  const window = windowIn(slowBrowser(60, 1, 1100));
  await window.minimize();
  assert.equal(window.minimized, true);
});
