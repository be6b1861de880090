import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { createComfyRunRepository } from './run-repository.ts';

test('a project without runs is opened only when it may have left some under another id', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-runs-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  let opened = 0;
  const runs = createComfyRunRepository(root, {
    projects: {
      projectDirectory: (projectId) => join(root, projectId),
      async listFormerProjectIds() {
        opened += 1;
        return ['former'];
      },
    },
  });
  t.after(runs.dispose);
  const looks = async () => {
    const found = [await runs.listUnfinished('film'), await runs.listUnfinished('film')];
    return [found.map(({ length }) => length), opened];
  };
  assert.deepEqual(await looks(), [[0, 0], 0]);
  mkdirSync(join(root, '.quillion', 'comfy-runs', 'deleted'), { recursive: true });
  assert.deepEqual(await looks(), [[0, 0], 1]);
  const runId = '00000000-0000-4000-8000-000000000000';
  const run = { runId, projectId: 'former', status: 'queued' } as ComfyRunReceipt;
  await createComfyRunRepository(root).create('former', run);
  assert.deepEqual(await looks(), [[1, 1], 2]);
});
