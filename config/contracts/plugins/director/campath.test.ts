/*
 * Runs Campath texts through the compiler and compares the end position or the error codes with
 * tables of expected results. The helpers build a small path that looks at 0 1 0, so a case needs
 * only a start and its moves. Further tests follow a shortened target id from the source text into
 * a stored path and out again by reading it, and check the move line that the main camera's
 * settings lead to.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { campathFromSource, primaryCameraCampath, readCampath } from './camera-paths.ts';
import { compileCampath } from './campath.ts';
import type { DirectorScene } from './scene.ts';

const source = (from: string, ...moves: string[]) =>
  ['campath "Test"', '  look at 0 1 0', `  from ${from} fov 50`, ...moves.map((move) => `  ${move}`)].join(
    '\n',
  );

/** Where the camera ends, or the codes of what is wrong. */
function endOf(from: string, ...moves: string[]): number[] | string[] {
  const result = compileCampath(source(from, ...moves));
  if (!result.ok) return result.errors.map(({ code }) => code);
  // Rounding takes off what sine and cosine leave behind. Adding 0 turns -0 into 0, which strict
  // deepEqual tells apart.
  return result.program.waypoints.at(-1)!.position.map((value) => Math.round(value * 1000) / 1000 + 0);
}

test('the camera goes where it is told to', () => {
  // The look point is 0 1 0 in each case. Dolly in 5 from z 3 has only 2.5 of room and so stops at
  // 0.5.
  const cases: [string, string, (number | string)[]][] = [
    // Stored paths rely on it: to the camera's own left.
    ['0 1 5', 'truck right 2 3s', [-2, 1, 5]],
    ['0 1 5', 'orbit right 90 4s', [5, 1, 0]],
    ['0 1 5', 'orbit left 90 4s', [-5, 1, 0]],
    ['0 1 5', 'orbit right 180 4s radius 2 rise 1', [0, 2, -2]],
    ['0 1 3', 'dolly in 5 1s', [0, 1, 0.5]],
    ['0 1 3', 'dolly out 900 1s', [0, 1, 500]],
    ['0 1 3', 'crane down 4 1s', [0, 0.02, 3]],
    ['0 1 0.4', 'dolly in 1 1s', ['DOLLY_NO_SPACE']],
    ['0 1 0.4', 'orbit right 90 1s', ['ORBIT_TOO_CLOSE']],
    ['0 5 0', 'truck left 1 1s', ['TRUCK_AXIS_UNDEFINED']],
    ['0 1 3', 'move to 0 1 3 1s', ['ZERO_MOVE']],
    ['0 1 3', 'spin 3', ['BAD_STATEMENT']],
  ];
  for (const [from, move, end] of cases) assert.deepEqual(endOf(from, move), end, move);
  // The start counts as a point too: 47 holds make 48 points, which is the limit.
  const full = compileCampath(source('0 1 5', ...Array.from({ length: 47 }, () => 'hold 1s')));
  assert.ok(full.ok && full.program.program.durationMs === 47_000);
  assert.deepEqual(endOf('0 1 5', ...Array.from({ length: 48 }, () => 'hold 1s')), [
    'TOO_MANY_CONTROL_POINTS',
  ]);
  // A full circle is cut into four quarters of one second each.
  const turned = compileCampath(source('0 1 5', 'orbit right 360 4s'));
  assert.deepEqual(
    turned.ok && turned.program.waypoints.map(({ atMs }) => atMs),
    [0, 1000, 2000, 3000, 4000],
  );
});

test('a target that was named by the beginning of its id is written out', () => {
  // The \r\n line ends are there on purpose: the rewritten line must still match as a whole.
  const written = 'campath "Around"\r\n  look target "act"\n  from 0 1 5\n  hold 2s';
  const path = campathFromSource(written, () => ({ position: [0, 1, 0], id: 'actor-main' }));
  assert.match(path.source!, /^ {2}look target "actor-main"$/m);
  assert.deepEqual([path.lookAtTarget, path.duration, path.points.length], ['actor-main', 2000, 2]);
  assert.throws(() => campathFromSource(written, () => undefined), {
    code: 'DSL_INVALID',
    message: /^line 2 TARGET/,
  });
  const scene = { camPaths: [{ id: 'path_1', ...path }] } as unknown as DirectorScene;
  const read = readCampath(scene, { id: 'path' });
  assert.deepEqual([read.id, read.lookAtTarget, read.points], ['path_1', 'actor-main', 2]);
});

test('the settings of the main camera say how it moves', () => {
  // The move is the last line of the text.
  const dsl = (cameraMovement: string) =>
    primaryCameraCampath({ cameraMovement, fov: 50 }).dsl.split('\n').at(-1);
  assert.equal(dsl('横移 (Truck)'), '  truck right 2.5 3s');
  assert.equal(dsl('推进环绕'), '  dolly in 3.5 3s');
  assert.equal(dsl('跟随'), '  move to 0 2 3 3s');
  assert.equal(dsl('静止固定 (Static)'), '  hold 1s');
});
