/*
 * Feeds the wait two timed-out answers and then a succeeded one, and checks that it asks again
 * after each timeout until the end and then hands over the promoted outputs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { awaitComfyRunAndPromote, type ComfyRunIdentity } from './comfy-run-status.ts';

test('a run that works for hours is waited for', async () => {
  const run = { runId: 'run', promptId: 'prompt', status: 'running' };
  // Each wait takes the next answer off this list, so the third one ends the loop.
  const answers = [
    { ...run, timedOut: true },
    { ...run, timedOut: true },
    { ...run, status: 'succeeded' },
  ];
  const backend = testBackend({
    comfyRunStatus: async () => run,
    comfyRunWait: async () => answers.shift(),
    comfyOutputPromote: async () => ({ ok: true, outputs: ['film'] }),
  });
  const phases: unknown[] = [];
  const { promoted } = await awaitComfyRunAndPromote(
    { ...run, projectId: 'film' } as unknown as ComfyRunIdentity,
    backend,
    ({ phase }) => phase && phases.push(phase),
    () => ({ x: 0, y: 0 }),
  );
  // The closing progress report carries no phase, so only two phases are collected.
  assert.deepEqual([phases, promoted], [['running', 'completed'], ['film']]);
});
