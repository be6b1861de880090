/*
 * Checks the image tools with a made-up node and backend, by recording what reaches `generate`.
 * The first test covers an unsettled earlier job: recovery is asked for first, and the answer
 * decides whether the tool still runs. The second checks which model route a redraw with words
 * takes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { type ImageToolRun, redrawPicture, runImageToolAction } from './run-image-tool.ts';

/** What is asked of the generation when a card is flipped whose earlier picture is not accounted for. */
async function askedByFlip(answer: () => unknown): Promise<unknown[]> {
  // These three values together make the runner see an earlier job; with one of them missing it
  // would skip the recovery.
  const generationFailure = { retryGeneration: false, providerId: 'codex-cli-image', operationId: 'o' };
  const data = { assetId: 'asset:a', generationFailure };
  const node = { id: 'card', type: 'image', data } as unknown as CanvasNode;
  const asked: unknown[] = [];
  const backend = {
    projectOpen: async () => ({ document: { nodes: [node], edges: [] }, revision: 1 }),
    projectCanonicalPatch: async () => ({ ok: true }),
  };
  const run = {
    node,
    actionId: 'image.flip',
    settings: { flipHorizontal: true },
    place: { backend, projectId: 'p' },
    async generate(_: string, changed?: CanvasNode, _document?: unknown, options?: object) {
      // A recovery call is recorded by its options, a real order by the action id in the changed
      // node. `answer` is called for the recovery alone, so a throwing answer can't break the
      // order that follows.
      asked.push(options ?? changed?.data.mediaActionId);
      return options && answer();
    },
  } as unknown as ImageToolRun;
  await runImageToolAction(run);
  return asked;
}

test('a tool first fetches the picture of an earlier job, orders none, and goes on where there is none', async () => {
  const fetched = { recoveryOnly: true };
  // The recovery succeeds, so the list ends after one entry: no flip was ordered.
  assert.deepEqual(await askedByFlip(() => ({})), [fetched]);
  const nothing = () => {
    throw failure('MEDIA_RECOVERY_NOT_AVAILABLE');
  };
  // This code means that there was nothing to fetch, so the flip follows as the second call.
  assert.deepEqual(await askedByFlip(nothing), [fetched, 'image.flip']);
  const unknown = () => {
    throw failure('CODEX_IMAGE_OPERATION_RUNNING');
  };
  // Any other failure has to come through unchanged, as the earlier job may still be running.
  await assert.rejects(askedByFlip(unknown), { code: 'CODEX_IMAGE_OPERATION_RUNNING' });
});

test('words beside a picture go to the model that stands there, not to the one that a tool has used last', async () => {
  const route = { source: 'cloud', providerId: 'somebody', modelId: 'theirs' };
  const last = { source: 'local', providerId: 'comfyui', modelId: 'plain' };
  // The node carries both routes, so that a mix-up would show: its own in `mediaRoute`, the tool's
  // last one under `image.redraw`.
  const data = {
    assetId: 'asset:a',
    mediaRoute: route,
    imageActionProducts: { 'image.redraw': { route: last } },
  };
  const node = { id: 'card', type: 'image', data } as unknown as CanvasNode;
  const backend = testBackend({
    modelCatalog: async () => ({ productRegistry: { status: 'valid', loras: [], products: [] } }),
    projectOpen: async () => ({ document: { nodes: [node], edges: [] }, revision: 1 }),
    projectCanonicalPatch: async () => ({ ok: true }),
  });
  // The global stays set after this test; one added below it would find this backend there.
  Object.assign(globalThis, { window: { localBackend: backend } });
  const used: unknown[] = [];
  const generate = async (_: string, { data }: CanvasNode) =>
    used.push(data.mediaRoute, data.imageActionProducts);
  const run = { node, route, place: { backend, projectId: 'p' }, generate } as unknown as ImageToolRun;
  await redrawPicture(run, 'in red');
  // The undefined shows that the remembered product was dropped before the order, not merely
  // outvoted.
  assert.deepEqual(used, [route, undefined]);
});
