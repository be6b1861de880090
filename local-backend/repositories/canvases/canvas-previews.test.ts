/*
 * Follows a preview from the write to the readers, and checks what is refused before any write.
 * The first test stores through one store and reads through another that is opened afterwards, so
 * it sees what was saved and not what was held in memory. The second calls the normalizer alone,
 * without a database.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_PREVIEW_BYTES } from '../../../config/contracts/canvas-preview.ts';
import { openAgain, openTestProject } from '../database/test-project.ts';
import {
  deleteCanvasPreview,
  getCanvasPreview,
  listCanvasPreviews,
  normalizePreview,
  setCanvasPreview,
} from './canvas-previews.ts';

const picture = {
  format: 'png',
  data: 'AAAA',
  width: 320,
  height: 180,
  fit: 'fill',
  crop: { x: -5, y: 0, width: 100, height: 50, extra: 1 },
  revision: 3,
  capturedAt: 9,
  extra: true,
};

test('a preview is stored beside the canvas, in the form that readers know', (context) => {
  const store = openTestProject(context);
  setCanvasPreview(store, 'film', picture);
  setCanvasPreview(store, 'b', { ...picture, blank: true });
  // Broken JSON in one row must not cost the list the other two.
  store.image.db.run("INSERT INTO canvas_previews VALUES ('c', '{broken', 0)");
  const reader = openAgain(context, store);
  const stored = getCanvasPreview(reader.projectDirectory, 'film');
  assert.deepEqual(stored, {
    format: 'png',
    data: 'AAAA',
    width: 320,
    height: 180,
    fit: 'cover',
    crop: { x: -5, y: 0, width: 100, height: 50 },
    sourceNodeId: null,
    revision: 3,
    capturedAt: 9,
    updatedAt: stored?.updatedAt,
  });
  const list = listCanvasPreviews(reader);
  assert.deepEqual(
    Object.entries(list).map(([canvasId, { hasData }]) => [canvasId, hasData]),
    [
      ['film', true],
      ['b', false],
    ],
  );
  assert.equal('data' in list.film!, false);
  assert.deepEqual(deleteCanvasPreview(reader, 'film'), { ok: true });
  assert.equal(getCanvasPreview(reader.projectDirectory, 'film'), null);
  assert.deepEqual(deleteCanvasPreview(reader, 'a.b'), { ok: false });
  // Two stored previews and a deletion later, the project is still at its first revision.
  assert.equal(reader.image.db.get<{ revision: number }>('SELECT revision FROM snapshots')?.revision, 1);
});

test('a preview that no reader could show is refused', () => {
  // With a limit of 10 bytes, for instance, this gives 14 characters, which count as 10 bytes; 15
  // would count as 11.
  const largest = 'A'.repeat(Math.ceil((MAX_PREVIEW_BYTES * 4) / 3));
  assert.ok(normalizePreview({ ...picture, data: largest }));
  assert.throws(
    () => normalizePreview({ ...picture, data: `${largest}A` }),
    /^Error: canvas_preview_too_large$/,
  );
  // Each change spoils one member of a valid picture, so the refusal can only come from that
  // member.
  for (const change of [
    { revision: -1 },
    { revision: 2.5 },
    { format: 'gif' },
    { data: '' },
    { width: 0 },
    { crop: undefined },
    { crop: { x: 0, y: 0, width: 0, height: 1 } },
  ]) {
    assert.throws(() => normalizePreview({ ...picture, ...change }), /^Error: canvas_preview_invalid$/);
  }
});
