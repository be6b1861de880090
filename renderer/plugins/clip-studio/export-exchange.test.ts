/*
 * Takes one export through the exchange with a stubbed canvas and backend, but with the real
 * queue, exit guard, task list and completion notice. Promises that are settled from outside hold
 * the export while the film is being made, so that the steps before, during and after it can be
 * checked in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { activeMediaOperations } from '../../media-generation/operations/media-operations.ts';
import { mediaOperationStatusText } from '../../media-generation/operations/shown-operation.ts';
import { hasExitGuard } from '../../persistence/persistence-registry.ts';
import { onCompletionNotice } from '../../settings/completion-notices.ts';
import type { TaskCompletionNotice } from '../../ui/notices/task-completion.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createQueue } from '../editing/queue.ts';
import { createExportExchange } from './export-exchange.ts';

test('a film is made of what was cut before, edits are stored meanwhile, and the window stays until it is there, to which who has closed the editor is led', async (context) => {
  const made = Promise.withResolvers<object>();
  const placed = Promise.withResolvers<void>();
  const done: string[] = [];
  const edits = createQueue();
  const node = { id: 'editor', type: 'file', position: { x: 0, y: 0 }, data: {} } as unknown as CanvasNode;
  const exports = createExportExchange({
    canvas: {
      projectId: 'film',
      canvasId: 'one',
      getDocument: () => ({ nodes: [node], edges: [] }),
      // Doesn't call the function it is given, so nothing is imported; it only tells that the
      // placing was reached.
      writeInStore: async () => placed.resolve(),
    } as unknown as EditorCanvas,
    backend: {
      offers: () => true,
      clipExport() {
        done.push('export');
        return made.promise;
      },
      // Shown as 42 below, because percentages are rounded down.
      clipExportProgress: async () => ({ done: 0.429 }),
    } as unknown as LocalBackend,
    stored: edits.flush,
    language: 'en',
    node: () => node,
    send: () => false,
    tell: () => {},
    // The editor counts as closed, so the end must arrive as a completion notice.
    isShown: () => false,
    failed: placed.reject,
  });
  const told = Promise.withResolvers<TaskCompletionNotice>();
  context.after(onCompletionNotice(told.resolve));
  const save = (name: string) => edits.enqueue(async () => void done.push(name));

  const before = save('cut before');
  const request = { format: 'mp4' as const, width: 320, height: 180, fps: 24 };
  exports.take({ type: 'editor.export', sessionId: 'a', requestId: 'b', request });
  await before;
  // The guard is set only after the edits are flushed, some turns of the event loop later.
  while (!hasExitGuard()) await new Promise(setImmediate);
  const tasks = () => activeMediaOperations('film').map(mediaOperationStatusText);
  assert.deepEqual(tasks(), ['正在导出']);
  const progress = () => activeMediaOperations('film')[0]!.progress;
  // The first look at the progress waits for a real timer.
  while (progress() === 0) await pause(50);
  assert.equal(progress(), 42);
  await save('cut meanwhile');
  // The later edit is done although `made` is still open: a running export doesn't hold up the
  // edits.
  assert.deepEqual(done, ['cut before', 'export', 'cut meanwhile']);
  made.resolve({ outputPath: '/film.mp4', sha256: '', size: 1, probe: { duration: 1 } });
  await placed.promise;
  while (hasExitGuard()) await new Promise(setImmediate);
  const { projectId, result } = await told.promise;
  assert.deepEqual(tasks(), []);
  assert.equal(projectId, 'film');
  assert.equal(result!.canvasId, 'one');
  assert.match(result!.nodeId, /^export_/);
});
