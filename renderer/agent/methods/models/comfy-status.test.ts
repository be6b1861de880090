/*
 * Checks how the runs of ComfyUI are sorted out, paged and told, with receipts built in the test
 * itself. The first test calls the summary directly, the second goes through the method that
 * chooses between one run and a list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { readComfyRun } from '../../../../config/contracts/comfy/comfy-run.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import { answerComfyStatusMethod, summarizeComfyRuns } from './comfy-status.ts';

test('the films of ComfyUI are listed page by page, and no pictures among them', () => {
  // The run 'own' has neither outputs nor a telling workflow; only this card makes it a film.
  const document = { nodes: [{ id: 'shot', type: 'clip' }] } as unknown as Pick<CanvasDocument, 'nodes'>;
  const told = [
    { node_id: '6', parameter: 'width', value: 1280 },
    { node_id: '7', parameter: 'Text', value: 'a boat' },
  ];
  // Of these 64 runs 'picture' alone shows no sign of a film, so 63 are left. 'old' stays because
  // it names no workflow.
  const runs = [
    { runId: 'own', workflowId: 'w', sourceNodeId: 'shot', inputValues: told },
    { runId: 'picture', workflowId: 'w', outputs: [{ mediaType: 'image' }] },
    { runId: 'old' },
    { runId: 'shipped', workflowId: 'bundled:ltx2.json' },
    ...Array.from({ length: 60 }, (_, index) => ({ runId: `v${index}`, workflowId: 'Video upscale' })),
  ].map((run) => readComfyRun(run)!);
  const page = (params: JsonObject) => summarizeComfyRuns({ projectId: 'film', runs }, params, document);
  // A limit of 0 counts as none given and becomes 20.
  const first = page({ limit: 0 });
  assert.deepEqual([first.total, first.limit], [63, 20]);
  const [own, old] = first.runs as JsonObject[];
  assert.deepEqual([own!.runId, own!.prompt, old!.runId], ['own', 'a boat', 'old']);
  assert.deepEqual(own!.parameters, { width: 1280 });
  assert.equal((page({ limit: 500 }).runs as unknown[]).length, 50);
  // Of 63 films an offset of 62 leaves the last one.
  assert.equal((page({ offset: 62 }).runs as unknown[]).length, 1);
});

test('one run is read by its id, and nothing is made here', async () => {
  const ask = (method: string, backend: object, params: JsonObject = {}) =>
    answerComfyStatusMethod(method, { nodes: [] }, params, 'film', testBackend(backend));
  await assert.rejects(ask('video.generate', {}), { code: 'MEDIA_ROUTE_REQUIRED' });
  const backend = {
    comfyRunStatus: async ({ runId }: { runId: string }) => ({ runId, workflowId: 'paint' }),
  };
  // The id is trimmed, and with an id there the offset has no effect.
  const { data } = await ask('video.status', backend, { runId: ' r ', offset: 5 });
  assert.partialDeepStrictEqual(data, { runId: 'r' });
});
