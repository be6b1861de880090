import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { defaultPluginNodeData } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { findActiveMediaOperation } from '../../media-generation/operations/media-operations.ts';
import { pageToasts } from '../../ui/notices/toasts.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createComfyEditor } from './comfy-editor.ts';

const run = { runId: 'run', promptId: 'prompt', sourceNodeId: 'flow', status: 'running' };

for (const [end, told] of [
  ['succeeded', false],
  ['failed', true],
] as const) {
  test(`a run is shown on its card while the editor is closed, until it has ${end}`, async (context) => {
    context.mock.timers.enable({ apis: ['setTimeout'] });
    const data = {
      model: 'plugin',
      pluginId: 'comfyui',
      legacyPluginState: defaultPluginNodeData('comfyui'),
    };
    const place = { position: { x: 0, y: 0 }, size: { width: 1, height: 1 } };
    const document = { nodes: [{ id: 'flow', type: 'file', ...place, data }], edges: [] };
    const canvas = {
      projectId: 'film',
      canvasId: 'film',
      getDocument: () => document as unknown as CanvasDocument,
      getRevision: () => 1,
      subscribe: () => () => {},
    } as unknown as EditorCanvas;
    const ended = Promise.withResolvers<object>();
    const backend = testBackend({
      onProjectChanged: () => () => {},
      comfyRunRecover: async () => ({ recovered: [run] }),
      comfyRunStatus: async () => run,
      comfyRunWait: () => ended.promise,
      comfyOutputPromote: async () => ({ ok: true, outputs: [] }),
    });
    const halfWritten = { texts: new Map(), keep() {} };
    const editor = createComfyEditor({
      canvas,
      backend,
      nodeId: 'flow',
      editSessionId: 'first',
      halfWritten,
    });
    await editor.recoverComfyRun();
    editor.dispose();
    await settled();
    const shown = () => findActiveMediaOperation('flow', { projectId: 'film', canvasId: 'film' });
    assert.deepEqual([shown()?.operationId, shown()?.cancelable], ['comfy:run', true]);
    const newest = () => pageToasts.list().at(-1)?.key;
    const before = newest();
    ended.resolve({ ...run, status: end });
    await settled();
    assert.deepEqual([shown(), newest() !== before], [undefined, told]);
  });
}
