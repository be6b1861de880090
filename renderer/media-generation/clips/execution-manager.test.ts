/*
 * Plays two starts of one clip against a backend whose server answers "unknown" for the old run
 * and rejects the wait for it. While the clip still carries pendingClipRun, the start follows the
 * old run and fails with it; without that mark, a new run is ordered. Both starts share the
 * generation map, so the second reads what the first has written.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { Clip } from './clip-order.ts';
import { createExecutionManager } from './execution-manager.ts';

const clip = (id: string, startTime: number): Clip => ({
  id,
  type: 'clip',
  position: { x: 0, y: 0 },
  size: { width: 1, height: 1 },
  data: { prompt: id, startTime, endTime: startTime + 5 },
});
const canvas = (...nodes: Clip[]) =>
  ({ version: 10, title: '', nodes, edges: [], canonicalCanvasId: 'a' }) as unknown as CanvasDocument;

test('a clip whose run ComfyUI has forgotten can be made anew once its user has cleared that away', async () => {
  const assetId = 'clip-film:old';
  const task = { sourceNodeId: 'one', canvasId: 'a', status: 'status_unknown', comfySubmissionRunId: 'old' };
  const generation: Record<string, object> = { 'node:one:run:old': { ...task, assetId } };
  // Writes into the same map that projectReadModels hands out. The answer needs ok: true, because
  // the lifecycle client throws on anything else.
  const settle = (status: string) => async (given: { taskId: string }) => {
    generation[given.taskId] = { ...generation[given.taskId], status };
    return { ok: true, revision: 1 };
  };
  const written = settle('running');
  const backend = testBackend({
    modelProductConfiguration: async () => ({}),
    comfyRunStatus: async ({ runId }: { runId: string }) => ({ runId, status: 'unknown', outputs: [] }),
    comfyRunWait: async () => Promise.reject(new Error('comfy_run_not_found')),
    projectReadModels: async () => ({ revision: 1, generation }),
    projectDiagnostics: async () => ({ revision: 1 }),
    projectGenerationStart: written,
    projectGenerationTransition: written,
    projectGenerationFail: settle('failed'),
    projectGenerationFinalize: settle('completed'),
  });
  // Filled by generate alone, so it stays empty when a start merely follows an earlier run.
  const ordered: string[] = [];
  const manager = createExecutionManager({
    backendOf: () => backend,
    runIdFactory: () => 'new',
    generate: async (_scope, _clip, _document, { taskId }) => ordered.push(taskId),
  });
  const make = (data: object) => {
    const node = clip('one', 0);
    const document = canvas({ ...node, data: { ...node.data, ...data } });
    return manager.executeSingleClip(document, 'one', () => {}, undefined, 'p');
  };
  await assert.rejects(make({ pendingClipRun: { runId: 'old' } }), { message: 'comfy_run_not_found' });
  assert.deepEqual(ordered, []);
  // The data has no pendingClipRun now, so the old task no longer holds the clip and runIdFactory
  // names the next one.
  await make({});
  assert.deepEqual(ordered, ['node:one:run:new']);
  assert.equal((generation['node:one:run:old'] as { status: string }).status, 'failed');
});
