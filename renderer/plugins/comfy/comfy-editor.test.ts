/*
 * Drives the workflow editor without a page, over a canvas and a backend that live in memory. An
 * edit goes through `canvasUpdateNode` into the next document, and the assertions read the
 * editor's store. Promises that the test settles itself keep ComfyUI silent or a run unfinished,
 * so that what happens meanwhile can be checked. The run tests look at the published media
 * operations and the toasts instead, because the editor is disposed by then.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { defaultPluginNodeData } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { findActiveMediaOperation } from '../../media-generation/operations/media-operations.ts';
import { parseComfyWorkflowGraph } from '../../model-routes/workflow-graph/workflow-graph.ts';
import { pageToasts } from '../../ui/notices/toasts.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createComfyEditor } from './comfy-editor.ts';
import { comfyWorkflowNodeState } from './workflow-node-state.ts';

const place = { position: { x: 0, y: 0 }, size: { width: 1, height: 1 } };
const SPEAKERS = ['one', 'two'];
/**
 * Two nodes of one class, `one` and `two`, each with a text input. The linked cards are called
 * `card one` and `card two`, so a binding shows at a glance which card fills which node.
 */
const WORDS = Object.fromEntries(
  SPEAKERS.map((id) => [id, { class_type: 'Words', inputs: { text: 'a hill' } }]),
);

/** Over a canvas whose card has a workflow with two texts, and two cards of text that are linked to it. */
function openEditor(methods: Partial<LocalBackend>) {
  const state = comfyWorkflowNodeState(defaultPluginNodeData('comfyui'), parseComfyWorkflowGraph(WORDS));
  const flow = { model: 'plugin', pluginId: 'comfyui', legacyPluginState: state };
  const texts = SPEAKERS.map((id) => ({ id: `card ${id}`, type: 'text', ...place, data: { text: id } }));
  // Replaced as a whole by each saved edit, like the revision below; the canvas reads both through
  // functions and so hands out the newest.
  let document = {
    nodes: [{ id: 'flow', type: 'file', ...place, data: flow }, ...texts],
    edges: texts.map(({ id }) => ({ id: `${id} link`, sourceNodeId: id, targetNodeId: 'flow' })),
  } as unknown as CanvasDocument;
  let revision = 1;
  const canvas = {
    ...{ projectId: 'film', canvasId: 'film' },
    getDocument: () => document,
    getRevision: () => revision,
    // Tells nobody of changes, so what the store shows here comes from the editor's own saves and
    // not from `follow`.
    subscribe: () => () => {},
    writeInStore: (write: (basis: object) => unknown) => write({ expectedRevision: revision }),
  } as unknown as EditorCanvas;
  const backend = testBackend({
    async canvasUpdateNode({ nodeId, patch }: JsonObject) {
      // Gives up a turn before writing. Edits that didn't queue would all start from the same
      // document, and the later would wipe out the earlier.
      await settled();
      revision += 1;
      const nodes = document.nodes.map((node) =>
        node.id === nodeId ? { ...node, ...(patch as object) } : node,
      );
      document = { ...document, nodes };
      return { ok: true, revision, document };
    },
    ...methods,
  } as never);
  const halfWritten = { texts: new Map(), keep() {} };
  return createComfyEditor({ canvas, backend, nodeId: 'flow', editSessionId: 'first', halfWritten });
}

/**
 * Declares `text` as an input; the editor refuses to bind one that it isn't offered.
 */
const objectInfo = { Words: { input: { required: { text: ['STRING', {}] } } } };

test('a ComfyUI that its user has started himself is asked; only where none answers one is started', async () => {
  const asked: string[] = [];
  let isThere = true;
  const editor = openEditor({
    async comfyProxyRequest() {
      asked.push('ask');
      if (!isThere) throw failure('comfy_unreachable');
      return { json: objectInfo };
    },
    async runtimeEnsure() {
      asked.push('start');
      isThere = true;
    },
    runtimeRelease: async () => void asked.push('release'),
  } as never);
  const read = async (): Promise<string[]> => {
    await editor.loadComfyObjectInfo(true);
    assert.deepEqual(editor.state.getState().objectInfo, objectInfo);
    // Empties the list as it returns it, so that the second reading is compared without the calls
    // of the first.
    return asked.splice(0);
  };
  assert.deepEqual(await read(), ['ask']);
  isThere = false;
  // The first question fails, ComfyUI is started, the second question is answered, and the runtime
  // is released again.
  assert.deepEqual(await read(), ['ask', 'start', 'ask', 'release']);
});

test('while ComfyUI says nothing, all that is chosen in its editor counts, however fast', async () => {
  // Stays open until the test rejects it, which keeps the recovery under way during all the edits.
  const silence = Promise.withResolvers<never>();
  const editor = openEditor({
    comfyRunRecover: () => silence.promise,
    comfyProxyRequest: async () => ({ json: objectInfo }),
  } as never);
  const asked = editor.act('recover', editor.recoverComfyRun);
  // Has to come first: the bindings below are checked against this description.
  await editor.act('inputs', () => editor.loadComfyObjectInfo(true));
  // Begun together, without waiting for each other. The bindings go from one:two, to one:two and
  // two:two, and then to two:two and one:one, as the last choice replaces the first for `card
  // one`.
  await Promise.all([
    editor.bindUpstreamInput('card one', ['two', 'text']),
    editor.bindUpstreamInput('card two', ['two', 'text']),
    editor.bindUpstreamInput('card one', ['one', 'text']),
    editor.moveNode('one', 40, 30),
  ]);
  const { bindings, busy, error, graph } = editor.state.getState();
  // The recovery is still marked as busy, and it has held up none of the edits.
  assert.deepEqual([[...busy], error], [['recover'], null]);
  const chosen = bindings.map(({ sourceNodeId, node_id }) => `${sourceNodeId}: ${node_id}`);
  assert.deepEqual(chosen, ['card two: two', 'card one: one']);
  assert.equal(graph.nodes.find(({ id }) => id === 'one')?.x, 40);
  // A window doesn't close while it waits.
  silence.reject(new Error('ComfyUI has gone'));
  // `act` catches what its work throws, so this resolves although ComfyUI has failed.
  await asked;
});

const run = { runId: 'run', promptId: 'prompt', sourceNodeId: 'flow', status: 'running' };

for (const [end, told] of [
  ['succeeded', false],
  ['failed', true],
] as const) {
  test(`a run is shown on its card while the editor is closed, until it has ${end}`, async (context) => {
    // Only `setTimeout` is mocked; `settled` rests on `setImmediate` and goes on working.
    context.mock.timers.enable({ apis: ['setTimeout'] });
    const data = {
      model: 'plugin',
      pluginId: 'comfyui',
      legacyPluginState: defaultPluginNodeData('comfyui'),
    };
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
      // The run lasts until the test resolves `ended`, which leaves time to dispose the editor
      // first.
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
    // Returns once the run is found and does not wait for its end.
    await editor.recoverComfyRun();
    editor.dispose();
    await settled();
    const shown = () => findActiveMediaOperation('flow', { projectId: 'film', canvasId: 'film' });
    assert.deepEqual([shown()?.operationId, shown()?.cancelable], ['comfy:run', true]);
    const newest = () => pageToasts.list().at(-1)?.key;
    // A key that differs afterwards means that a toast has been added.
    const before = newest();
    ended.resolve({ ...run, status: end });
    await settled();
    // In both cases the card stops showing the run. A failure also brings a toast, as the closed
    // editor has no place left to show it.
    assert.deepEqual([shown(), newest() !== before], [undefined, told]);
  });
}
