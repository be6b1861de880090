/*
 * Drives the publisher through a series of opened and edited canvases and compares what is stored
 * with what is announced. The store is a plain object whose `getState` reads local variables, and
 * the quiet time runs on a mocked clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { testBackend } from '../../backend/test-backend.ts';
import type { CanvasStore } from '../canvas-store.ts';
import { CANVAS_PICTURE_EVENT, createPreviewPublisher } from './preview-publisher.ts';

globalThis.window ??= new EventTarget() as Window & typeof globalThis;

test('who edits a canvas and leaves it finds that edit in its picture; one that was only read gets none', async (t) => {
  // Only `setTimeout` is mocked; `turn` relies on a real `setImmediate` to let the asynchronous
  // storing finish.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const stored: unknown[] = [];
  const told: unknown[] = [];
  window.addEventListener(CANVAS_PICTURE_EVENT, (event) =>
    told.push((event as CustomEvent<{ canvasId: string }>).detail.canvasId),
  );
  const projectCanvasPreviewSet = async ({ canvasId }: { canvasId: string }) => void stored.push(canvasId);
  const { follow, finish } = createPreviewPublisher(() => testBackend({ projectCanvasPreviewSet }));
  let canvasId = 'a';
  let document = { nodes: [] };
  const getState = () => ({ status: 'ready', canvasId, document, projectRevision: 1 });
  const canvas = { projectId: 'film', getState } as unknown as CanvasStore;
  const show = (next: string) => {
    canvasId = next;
    // A new array is what counts as an edit: the publisher compares nodes by identity.
    document = { nodes: [] };
    follow(canvas);
  };
  // The second "a" is an edit, stored on the change to "b"; "b" is only opened; the edit of "c" is
  // still waiting.
  for (const next of ['a', 'a', 'b', 'c', 'c']) show(next);
  await turn();
  assert.deepEqual(stored, ['a']);
  finish();
  // Well past the quiet time, to show that `finish` left no timer that stores "c" twice.
  t.mock.timers.tick(60_000);
  await turn();
  assert.deepEqual(stored, ['a', 'c']);
  assert.deepEqual(told, stored, 'lists that are open show it');
});
