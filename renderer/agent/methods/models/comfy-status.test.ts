import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { summarizeComfyRuns } from './comfy-status.ts';

test('the films of ComfyUI are listed page by page, and no pictures among them', () => {
  const document = { nodes: [{ id: 'shot', type: 'clip' }] } as unknown as Pick<CanvasDocument, 'nodes'>;
  const runs = [
    { runId: 'own', workflowId: 'w', sourceNodeId: 'shot', inputs: [{ parameter: 'Text', value: 'a boat' }] },
    { runId: 'picture', workflowId: 'w', outputs: [{ mediaType: 'image' }] },
    { runId: 'old' },
    ...Array.from({ length: 60 }, (_, index) => ({ runId: `v${index}`, workflowId: 'Video upscale' })),
  ];
  const page = (params: JsonObject) => summarizeComfyRuns({ projectId: 'film', runs }, params, document);
  const first = page({ limit: 0 });
  assert.deepEqual([first.total, first.limit], [62, 20]);
  const [own, old] = first.runs as JsonObject[];
  assert.deepEqual([own!.runId, own!.prompt, old!.runId], ['own', 'a boat', 'old']);
  assert.equal((page({ limit: 500 }).runs as unknown[]).length, 50);
  assert.equal((page({ offset: 61 }).runs as unknown[]).length, 1);
});
