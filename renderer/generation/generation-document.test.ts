/*
 * Lets the first flush fail because a card is being moved and the second one succeed, then expects
 * the stored document instead of the one passed in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvas, textNode } from '../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../backend/test-backend.ts';
import type { CanvasStore } from '../model/canvas-store.ts';
import { createGenerationDocuments } from './generation-document.ts';

test('a generation that comes to its turn while a card is being moved runs on the canvas as it is after that', async () => {
  let isMoving = true;
  const moved = canvas(textNode('moved'));
  const open = { projectId: 'film', getState: () => ({ status: 'ready' }) } as unknown as CanvasStore;
  const prepare = createGenerationDocuments({
    openCanvas: () => open,
    backend: () => testBackend({ projectOpen: async () => ({ document: moved }) }),
    async flushDrafts() {
      // No draft is reported as stored, so the second try alone is what makes the canvas count as
      // changed and be read again.
      if (!isMoving) return { checkpointed: false };
      isMoving = false;
      throw new Error('window_canvas_in_gesture');
    },
  });
  assert.equal(await prepare(canvas(textNode('a'))), moved);
});
