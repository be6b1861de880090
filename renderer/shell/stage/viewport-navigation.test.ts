/*
 * Runs the fit command on hand-made page objects, once without a panel and once with one, and
 * compares the areas that are passed on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createViewportNavigation, type ViewportNavigationInputs } from './viewport-navigation.ts';

test('all cards fit beside an open panel, and not under it', () => {
  // The canvas spans 200 to 1200 on the page, so a panel starting at 900 covers 300 of it and
  // leaves 700.
  const panel = { getBoundingClientRect: () => ({ left: 900 }) };
  // Filled between the two calls, which shows that panels are looked up each time.
  const panels: object[] = [];
  const canvas = {
    clientWidth: 1000,
    clientHeight: 600,
    getBoundingClientRect: () => ({ left: 200, right: 1200, width: 1000 }),
    ownerDocument: { querySelectorAll: () => panels },
  };
  const fitted: number[][] = [];
  const inputs = {
    fitToAll: (width: number, height: number) => fitted.push([width, height]),
  } as unknown as ViewportNavigationInputs;
  const page = { document: { getElementById: () => canvas } } as unknown as Window;
  const { handleFitToAll } = createViewportNavigation(inputs, page);
  handleFitToAll();
  panels.push(panel);
  handleFitToAll();
  assert.deepEqual(fitted, [
    [1000, 600],
    [700, 600],
  ]);
});
