// Three clips made one after another by the workspace, against the same three prompts sent to ComfyUI bare.
import { join } from 'node:path';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { requestJson } from '../local-backend/comfy/comfy-health.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { getLocalBackend } from '../renderer/backend/local-backend.ts';
import { createLocalBackendClient } from '../renderer/backend/local-backend-client.ts';
import { createNodeBatches } from '../renderer/media-generation/batches/node-batches.ts';
import { createExecutionManager } from '../renderer/media-generation/clips/execution-manager.ts';
import { executeMediaGeneration } from '../renderer/media-generation/media-generation.ts';
import { addClipProduct, CLIP_WEIGHT } from '../server/test-clip-product.ts';
import { startTestMediaServer } from '../server/test-media-server.ts';
import { installProduct, placeWeight } from '../server/test-product-installation.ts';
import type { Answer } from '../server/test-server.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';

/**
 * The port is fixed, and the bare prompts, the change of behaviour and the final kill all go to
 * it, so the benchmark enters a network of its own before anything is started.
 */
const PORT = 18188;
/** Four steps make a clip, which then takes half a minute: real ones take longer. */
const STEP_MS = 7500;

// Without such a network the benchmark says so and ends with success, so it counts as skipped and
// not as failed.
if (!enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] })) {
  console.log('needs a network of its own');
  process.exit();
}
/**
 * With no time spent on loading, what is left to compare is the sampling and the work around it.
 */
const comfy = copyComfyFolder({ loadMs: 0 });
const product = installProduct({ change: addClipProduct });
const models = join(comfy.root, 'ComfyUI', 'models');
product.placeWeights(join(models, 'checkpoints'));
placeWeight(join(models, 'checkpoints', `${CLIP_WEIGHT}.safetensors`));
const { server, projectId, open, remove } = await startTestMediaServer({
  QUILLION_COMFY_ROOT: comfy.root,
  QUILLION_RESOURCE_ROOT: product.root,
});
/**
 * The client is written for a page, so the session token is put where a page's address would carry
 * it, after the `#`.
 */
const location = new URL(`${server.origin}/#fabrio-session=${server.token}`);
// These globals have to exist before `createLocalBackendClient` is called on the next line, since
// Node has no page to offer them.
Object.assign(globalThis, { location, history: { replaceState() {} }, addEventListener() {} });
Object.assign(globalThis, { window: { localBackend: await createLocalBackendClient() } });
try {
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  await server.ask('/api/runtime/ensure', { kind: 'comfyui' });
  // The pace of the steps is set once `ensure` has been answered, because it is the running
  // process on that port which is told.
  await comfyBehaviour(PORT, { stepMs: STEP_MS });
  const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'filmer', productId: 'filmer' };
  // The three clips start at seconds 0, 5 and 10 and stand 500 apart on the canvas. Their prompts
  // differ, so no two ask for the same picture.
  for (const [index, id] of ['one', 'two', 'three'].entries()) {
    const data = { startTime: index * 5, status: 'idle', prompt: `a fox ${id}`, mediaRoute };
    const node = {
      id,
      type: 'clip',
      position: { x: index * 500, y: 0 },
      size: { width: 440, height: 300 },
      data,
    };
    // The document is opened again for each node, because an added node is written against the
    // revision just read, and the one from the round before would be out of date.
    const { revision: expectedRevision } = await open();
    await server.ask('/api/canvas/add-node', { projectId, expectedRevision, node });
  }
  const manager = createExecutionManager({
    backendOf: getLocalBackend,
    generate: (_, node, __, clip) =>
      executeMediaGeneration({
        projectId,
        canvasId: projectId,
        node,
        kind: 'video',
        operation: 'generate',
        clip,
        route: node.data.mediaRoute as never,
      }),
  });
  // The clock covers the whole batch, with reading the document before a clip and all that the
  // workspace does around each generation. Setting up the canvas above is left out.
  const ours = await timed(() =>
    createNodeBatches().runNodeBatch({
      id: 'shots',
      projectId,
      nodeIds: ['one', 'two', 'three'],
      again: new Set(),
      routes: new Map(),
      readDocument: async () => (await open()).document as CanvasDocument,
      generate: (id, _, document) => manager.executeSingleClip(document, id, () => {}, undefined, projectId),
    }),
  );
  // The prompts for the bare measurement come from the snapshots of the runs just made, so both
  // sides send ComfyUI the same graphs. This has to follow the batch, which creates those runs.
  const { runs } = await server.ask(`/api/comfyui/runs?projectId=${projectId}`);
  let bare = 0;
  for (const { executionSnapshot } of runs as Answer[]) {
    // The same once more would be answered at once.
    executionSnapshot.sampler.inputs.seed += 1;
    // Each prompt is awaited before the next is sent, so the sum is the time of three clips in a
    // row. With 90 s bare and 99 s by the workspace the line below prints 1.10 ×, just within the
    // limit.
    bare += await timed(() => runBare(executionSnapshot));
  }
  console.log(
    `three clips: bare ${(bare / 1000).toFixed(1)} s, made by the workspace ${(ours / 1000).toFixed(1)} s; ` +
      `${(ours / bare).toFixed(2)} × (at most 1.1)`,
  );
} finally {
  // Asked without a change, `comfyBehaviour` still answers with the process id, by which ComfyUI
  // is ended. The folders go last, when the processes using them have been told to stop.
  await comfyBehaviour(PORT).then(({ pid }) => process.kill(pid));
  await server.stop();
  remove();
  comfy.remove();
  product.remove();
}

async function runBare(prompt: object): Promise<void> {
  const answer = await fetch(`http://127.0.0.1:${PORT}/prompt`, {
    method: 'POST',
    body: JSON.stringify({ prompt }),
  });
  const { prompt_id: id } = (await answer.json()) as { prompt_id: string };
  // A prompt appears in the history once it is finished. Asking every 20 ms adds little to a clip
  // of half a minute.
  while (!(id in ((await requestJson(PORT, `/history/${id}`)) as object))) {
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}
