/*
 * Checks the functions that change a project's list of canvases on real files in a temporary
 * folder, without a database. One test cuts the list in half and shows that writes refuse it while
 * reading for display goes on. The other follows a switch between canvases through a removal, then
 * the record of the default canvas through renaming and pinning.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { pinCanvas, readIndex, renameCanvas, updateCanvasDirectoryIndex } from './canvas-directory.ts';

/**
 * Makes the project's folder but no list; the first 'create' finds no file, takes that for an
 * empty list and writes it.
 */
function project(t: TestContext): { root: string; file: string } {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-canvases-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  mkdirSync(join(root, 'film'));
  return { root, file: join(root, 'film/canvases/index.json') };
}

test('a damaged list of canvases is never written over', (t) => {
  const { root, file } = project(t);
  for (const canvasId of ['b', 'c']) {
    updateCanvasDirectoryIndex(root, 'film', 'create', { canvas: { canvasId, displayName: canvasId } });
  }
  const whole = readFileSync(file, 'utf8');
  const cut = whole.slice(0, whole.length / 2);
  writeFileSync(file, cut);
  const writes = [
    () => renameCanvas(root, 'film', { canvasId: 'film', displayName: '总览' }),
    () => pinCanvas(root, 'film', { canvasId: 'film' }),
    () => updateCanvasDirectoryIndex(root, 'film', 'create', { canvas: { canvasId: 'd' } }),
  ];
  // All three read the list strictly before they write, so the error comes before the file is
  // touched.
  for (const write of writes) assert.throws(write, { message: 'canvas_directory_corrupt' });
  assert.equal(readFileSync(file, 'utf8'), cut);
  assert.deepEqual(readIndex(root, 'film').canvases, []);
  writeFileSync(file, whole);
  assert.deepEqual(
    readIndex(root, 'film').canvases.map((entry) => entry.canvasId),
    ['b', 'c'],
  );
});

test('removing the canvas of the last switch ends the switch; the default canvas keeps its date when renamed', (t) => {
  const { root, file } = project(t);
  // `other` lies beside `canvas` and must not reach the file; the exact comparison after the
  // removal would show it.
  updateCanvasDirectoryIndex(root, 'film', 'create', {
    canvas: { canvasId: 'b', displayName: 'b' },
    other: 1,
  });
  updateCanvasDirectoryIndex(root, 'film', 'open', {
    canvasId: 'b',
    previousCanvasId: 'film',
    transitionRevision: 3,
  });
  assert.equal(readIndex(root, 'film').transitionIdentityRequired, true);
  // 'b' is the current canvas, so its removal drops the previous canvas, the revision and the
  // flag, and makes the project's own canvas current.
  updateCanvasDirectoryIndex(root, 'film', 'remove', { canvasId: 'b' });
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { canvases: [], currentCanvasId: 'film' });

  // The space is trimmed before the cut, so 120 characters remain; cutting first would leave 119.
  const first = renameCanvas(root, 'film', { canvasId: 'film', displayName: ` ${'名'.repeat(130)}` }).canvas;
  const second = pinCanvas(root, 'film', { canvasId: 'film' }).canvas;
  assert.equal(first.displayName.length, 120);
  assert.equal(second.createdAt, first.createdAt);
  // Holds even within one millisecond, because a change takes at least the old date plus one.
  assert.ok((second.updatedAt ?? 0) > (first.updatedAt ?? 0));
  assert.equal(
    renameCanvas(root, 'film', { canvasId: 'film', displayName: first.displayName }).renamed,
    false,
  );
});
