/*
 * Checks that generating a clip addresses the project given in its scope and not the one on
 * screen. A fake backend notes each project id it is asked about and refuses nearly everything, so
 * the generation breaks off early, which is enough to see whom it asked for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import type { Workspace } from '../workspace.ts';
import { createWorkspaceGeneration } from './workspace-generation.ts';

test('a clip is made for the project that it was asked for in, also when the user has opened another one', async (t) => {
  const asked = new Set<unknown>();
  const localBackend = new Proxy(
    {},
    {
      // Any method name yields an async function, so the code under test finds whatever method it
      // looks for. Only the connection read gets an answer.
      get: (_, name) => async (given: unknown) => {
        if (name === 'comfyConnectionRead') return { localComfyUrl: 'http://127.0.0.1:1' };
        // Noted before the refusal below, or the rejected call would leave no trace.
        if (isObject(given) && given.projectId) asked.add(given.projectId);
        throw new Error(`${String(name)}_refused`);
      },
    },
  );
  Object.assign(globalThis, { window: Object.assign(new EventTarget(), { localBackend }) });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  // The open canvas belongs to another project on purpose: code that read its ids would add
  // 'other' to the set.
  const canvas = {
    projectId: 'other',
    canvasId: 'other',
    getState: () => ({ status: 'ready' }),
    getDocument: () => ({ nodes: [], edges: [] }),
  };
  const open = { getState: () => ({ canvas }) } as unknown as Workspace['open'];
  const { cardHost } = createWorkspaceGeneration({ open });
  const data = { prompt: 'a fox', mediaRoute: { source: 'local', providerId: 'comfyui', modelId: 'film' } };
  const document = {
    canonicalCanvasId: 'film',
    nodes: [{ id: 'clip', type: 'clip', position: { x: 0, y: 0 }, size: { width: 9, height: 9 }, data }],
    edges: [],
  } as unknown as CanvasDocument;
  const scope = { projectId: 'film', canvasId: 'film' };
  // That is as far as it gets here.
  await assert.rejects(cardHost.onGenerateMedia!('clip', undefined, document, { scope }), /_refused$/);
  // Compares the whole set, so one stray request for 'other' fails the test, while repeated
  // requests for 'film' count once.
  assert.deepEqual([...asked], ['film']);
});
