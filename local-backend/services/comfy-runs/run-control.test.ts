/*
 * Runs recovery over two unfinished runs with stubbed collaborators. A shared set stands in for
 * the leases: holding a run adds its id, releasing deletes it, so what is left in it shows which
 * runs still keep a ComfyUI.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { type ControlCollaborators, createComfyRunControl } from './run-control.ts';

test('a run that ComfyUI has forgotten is taken up without keeping that ComfyUI running', async () => {
  const runs = [
    { runId: 'working', promptId: 'a', status: 'running' },
    { runId: 'forgotten', promptId: 'b', status: 'unknown' },
  ] as ComfyRunReceipt[];
  const held = new Set<string>();
  const { recover } = createComfyRunControl({
    runRepository: { listUnfinished: async () => runs },
    endpoints: { bindLegacyEndpoint: async (run: ComfyRunReceipt) => run },
    refresh: async (run: ComfyRunReceipt) => run,
    observeRun: () => {},
    hold: async (id: string) => held.add(id),
    leases: { has: (id: string) => held.has(id), release: async (id: string) => held.delete(id) },
  } as unknown as ControlCollaborators);
  // Both runs count as recovered, though only one keeps its lease: letting go of a forgotten run
  // is no failure.
  assert.equal((await recover({ projectId: 'p' })).recovered.length, 2);
  assert.deepEqual([...held], ['working']);
});
