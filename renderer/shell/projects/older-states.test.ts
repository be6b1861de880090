/*
 * Opens canvases through a watched test backend and counts the news, which must come once for each
 * combination of project, canvas and time of the older state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { createOlderStateWatch } from './older-states.ts';

test('an older state is told of once, whichever way its canvas opens', async () => {
  const news: string[] = [];
  const watch = createOlderStateWatch({
    notify: (told) => news.push(messageFor(told, 'en')),
    timeText: (time) => `minute ${time}`,
  });
  const restored = { b: { from: 7 }, c: { from: null } };
  const open = async ({ projectId, canvasId }: { projectId?: string; canvasId?: string }) => ({
    projectId,
    currentCanvasId: 'b',
    restored: restored[(canvasId ?? 'b') as 'b' | 'c'],
  });
  const backend = watch(testBackend({ projectOpen: open, projectCanvasOpen: open }))!;
  // Neither payload nor answer names a canvas, so the current one, 'b', is taken; the next call
  // names 'b' itself and gives the same key.
  await backend.projectOpen({ projectId: 'film' });
  await backend.projectCanvasOpen({ projectId: 'film', canvasId: 'b', activate: true });
  // Canvas 'a' has no restored state, so nothing is told.
  await backend.projectOpen({ projectId: 'film', canvasId: 'a' });
  assert.equal(news.length, 1);
  assert.match(news[0]!, /minute 7/);
  await backend.projectCanvasOpen({ projectId: 'film', canvasId: 'c', activate: true });
  assert.equal(news.length, 2);
});
