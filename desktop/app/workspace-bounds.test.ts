/*
 * Checks the planning of window bounds with plain rectangles, without a real window or file. The
 * first two tests call the pure functions for a reopened and for a further window; the last goes
 * through the authority with a fake reader to see which records it accepts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  boundsBeside,
  createWorkspaceBoundsAuthority,
  planWorkspaceWindowBounds,
} from './workspace-bounds.ts';

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const screen = rect(0, 0, 1920, 1080);
const usual = { width: 1280, height: 800 };

test('a window opens where it was, as far as it can be seen there', () => {
  // Each row changes one condition. For "partly outside", x is held to 1920 - 1280 = 640 and y is
  // raised from -40 to 0. At x 1920 a window only touches the right edge, which is not
  // overlapping, so the usual size is planned without a position.
  const cases: [what: string, saved: unknown, workArea: unknown, planned: object][] = [
    ['same place', rect(100, 50, 900, 700), screen, rect(100, 50, 900, 700)],
    ['too narrow', rect(0, 0, 799, 700), screen, usual],
    ['a member too many', { ...rect(0, 0, 900, 700), z: 1 }, screen, usual],
    ['beyond the right edge', rect(1920, 0, 900, 700), screen, usual],
    ['partly outside', rect(1500, -40, 1280, 800), screen, rect(640, 0, 1280, 800)],
    ['larger than the screen', rect(0, 0, 4000, 3000), screen, screen],
    ['a small screen', null, rect(0, 0, 1024, 700), { width: 1024, height: 700 }],
    ['no usable screen', rect(0, 0, 900, 700), rect(0, 0, 700, 700), usual],
  ];
  for (const [what, saved, workArea, planned] of cases) {
    assert.deepEqual(planWorkspaceWindowBounds(saved, workArea), planned, what);
  }
});

test('a further window stands beside the open one', () => {
  assert.deepEqual(boundsBeside(rect(100, 50, 900, 700), screen), rect(136, 86, 900, 700));
  // The axes are judged apart: 1020 + 36 + 900 is 1956 and beyond 1920, so x goes back to 0, while
  // y still steps to 86.
  assert.deepEqual(boundsBeside(rect(1020, 50, 900, 700), screen), rect(0, 86, 900, 700));
  // A window that fills the screen is made 36 smaller each way, so that it ends exactly at the
  // edge.
  assert.deepEqual(boundsBeside(screen, screen), rect(36, 36, 1884, 1044));
});

test('only a record of the known form is believed', () => {
  const bounds = rect(100, 50, 900, 700);
  const source = (record: unknown) =>
    createWorkspaceBoundsAuthority({ readBounds: () => record, writeBounds() {} }).restore(screen).source;
  assert.equal(source({ schemaVersion: 1, bounds }), 'persisted');
  assert.equal(source({ schemaVersion: 2, bounds }), 'default');
  assert.equal(source({ schemaVersion: 1, bounds, extra: 1 }), 'default');
  assert.equal(source(null), 'default');
});
