/*
 * Checks that observeActivities clears the task list of runs left by an earlier server. Two
 * activity objects share one temporary folder: the first leaves two tasks there, the second finds
 * them and belongs to the service under test. One run has a finished record, the other has none,
 * and both must go.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { createLocalInferenceActivity } from '../../inference/local-inference.ts';
import { createComfyRunRepository } from './run-repository.ts';
import { createComfyRunService, type RunServiceCollaborators } from './run-service.ts';

test('runs that a killed server has left in the list of tasks leave it, whichever project is open', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-runs-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const [ended, deleted] = [1, 2].map((last) => `00000000-0000-4000-8000-00000000000${last}`);
  // It begins tasks and is then left alone without ending them, as a killed process would.
  const killed = createLocalInferenceActivity();
  killed.configure(root, 'bridge');
  for (const runId of [ended, deleted]) {
    killed.begin({ taskId: `comfy:${runId}`, projectId: 'other', runId, route: 'local-comfyui' });
  }
  const inferenceActivity = createLocalInferenceActivity();
  inferenceActivity.configure(root, 'bridge');
  const runRepository = createComfyRunRepository(root);
  const endpoint = { mode: 'local-comfyui', origin: 'http://127.0.0.1:1' };
  const run = { runId: ended, projectId: 'other', status: 'succeeded', endpoint };
  // Only the first run gets a record. Looking up the second fails as not found, which is what
  // makes the service drop its task.
  await runRepository.create('other', run as ComfyRunReceipt);
  const service = createComfyRunService({
    runRepository,
    inferenceActivity,
    fileStorage: {},
    eventBus: { publish() {} },
  } as unknown as RunServiceCollaborators);
  t.after(service.dispose);

  assert.equal(inferenceActivity.snapshot().tasks.length, 2);
  // The project asked for has neither run, so both are reached only through the tasks still shown.
  await service.observeActivities('film');
  assert.deepEqual(inferenceActivity.snapshot().tasks, []);
});
