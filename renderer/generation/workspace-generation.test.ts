/*
 * Checks that work keeps to the canvas it was asked for while a different project is open. A
 * minimal workspace whose open canvas is "other" gets a fake backend on the global window, and the
 * card host is driven with the scope of "film". One test collects the project ids that reach the
 * backend; the other waits for the patch that writes a failed run into its node. Both go through
 * the real wiring, so a scope lost on the way shows up here.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { isObject } from '../../config/contracts/json-values.ts';
import type { Workspace } from '../shell/workspace.ts';
import { createWorkspaceGeneration } from './workspace-generation.ts';

/** What the cards of "film" may ask for while the user is in another project. */
function hostElsewhere(t: TestContext, localBackend: object) {
  // The backend is looked up on the window, so it has to be there before the host is used; the
  // cleanup removes it again for the next test.
  Object.assign(globalThis, { window: Object.assign(new EventTarget(), { localBackend }) });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const canvas = {
    projectId: 'other',
    canvasId: 'other',
    getState: () => ({ status: 'ready' }),
    getDocument: () => ({ nodes: [], edges: [] }),
  };
  const open = { getState: () => ({ canvas }) } as unknown as Workspace['open'];
  return createWorkspaceGeneration({ open }).cardHost;
}
const scope = { projectId: 'film', canvasId: 'film' };

test('a clip is made for the project that it was asked for in, also when the user has opened another one', async (t) => {
  const asked = new Set<unknown>();
  const localBackend = new Proxy(
    {},
    {
      // Whatever method is asked for exists and is asynchronous. The ComfyUI connection gets an
      // answer, and other calls note the project id they were given and then fail, which ends the
      // run early.
      get: (_, name) => async (given: unknown) => {
        if (name === 'comfyConnectionRead') return { localComfyUrl: 'http://127.0.0.1:1' };
        if (isObject(given) && given.projectId) asked.add(given.projectId);
        throw new Error(`${String(name)}_refused`);
      },
    },
  );
  const cardHost = hostElsewhere(t, localBackend);
  const data = { prompt: 'a fox', mediaRoute: { source: 'local', providerId: 'comfyui', modelId: 'film' } };
  const document = {
    canonicalCanvasId: 'film',
    nodes: [{ id: 'clip', type: 'clip', position: { x: 0, y: 0 }, size: { width: 9, height: 9 }, data }],
    edges: [],
  } as unknown as CanvasDocument;
  // That is as far as it gets here.
  await assert.rejects(cardHost.onGenerateMedia!('clip', undefined, document, { scope }), /_refused$/);
  // A single id proves that no call was made for the open project "other".
  assert.deepEqual([...asked], ['film']);
});

test('a node says that its workflow has failed, also when the user went elsewhere before', async (t) => {
  const run = { runId: 'r', sourceNodeId: 'n', canvasId: 'film', status: 'running' };
  // Following the runs does not wait until a failure is written into its node, so the test needs
  // its own promise for the patch.
  const written = Promise.withResolvers<{ patch: { value: CanvasNode }[] }>();
  const node = { id: 'n', type: 'image', position: { x: 0, y: 0 }, data: {} };
  const cardHost = hostElsewhere(t, {
    comfyRunList: async () => ({ runs: [run] }),
    comfyRunWait: async () => ({ ...run, status: 'failed' }),
    projectOpen: async () => ({ revision: 1, document: { nodes: [node] } }),
    async projectCanonicalPatch(request: Awaited<typeof written.promise>) {
      written.resolve(request);
      return { ok: true };
    },
  });
  await cardHost.followRuns!(scope);
  // The run says "failed", while the node has to carry the status "error".
  assert.equal((await written.promise).patch[0]!.value.data.status, 'error');
});
