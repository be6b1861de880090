/*
 * Plays a backend with prepared runs and checks which of them settleAwaitedRuns takes up for a
 * canvas. Each backend lists runs whose source nodes are in the opened document and notes the
 * calls that wait for a run or promote its output; the tests compare those notes with what is
 * expected. Runs that are forgotten, silent for long or owned by an agent must leave no trace
 * there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { awaitComfyRun } from '../roads/comfy-run.ts';
import { settleAwaitedRuns } from './awaited-runs.ts';

test('a run that ComfyUI has forgotten keeps no node busy, neither now nor whenever its canvas opens', async () => {
  const run = (id: string, more: object) => ({ runId: id, sourceNodeId: id, canvasId: 'c', ...more });
  const known = run('known', { promptId: 'a', status: 'running' });
  const forgotten = run('forgotten', { promptId: 'b', status: 'unknown' });
  const waits: string[] = [];
  const backend = testBackend({
    comfyRunList: async () => ({ runs: [known, forgotten] }),
    comfyRunRecover: async () => ({}),
    projectOpen: async () => ({ revision: 1, document: { nodes: ['known', 'forgotten'].map(nodeOf) } }),
    async comfyRunWait({ runId }: { runId: string }) {
      waits.push(runId);
      // The tenth wait throws, so a caller that answers each timeout with another wait can't hang
      // the test.
      if (waits.length > 9) throw new Error('comfy_run_not_found');
      return runId === 'known' ? { ...known, status: 'succeeded' } : { ...forgotten, timedOut: true };
    },
    comfyOutputPromote: async () => ({ ok: true, outputs: [], run: { outputs: [] } }),
  });

  const followed = awaitComfyRun({ backend, projectId: 'p', runId: 'forgotten' });
  await assert.rejects(followed, { code: 'COMFY_RUN_EXECUTION_FAILED' });
  // Drops the waits of the direct follower above, so only those made while settling are compared.
  waits.length = 0;
  const failures: string[] = [];
  await settleAwaitedRuns(
    { projectId: 'p', canvasId: 'c' },
    { backend, onFailure: ({ id }) => failures.push(id) },
  );
  // The forgotten run is neither waited for nor reported as a failure.
  assert.deepEqual([waits, failures], [['known'], []]);
});

test('what a group makes is waited for like what one node makes; an agent takes its own results', async () => {
  const groupRun = { executionGroupId: 'canvas-exec:x', status: 'succeeded', promptId: 'q', canvasId: 'c' };
  const ofCanvas = { ...groupRun, runId: 'canvas', sourceNodeId: 'one', agentRequestId: 'ui-1' };
  const ofAgent = { ...groupRun, runId: 'agent', sourceNodeId: 'two', agentRequestId: 'request-1' };
  const promoted: string[] = [];
  const backend = testBackend({
    comfyRunList: async () => ({ runs: [ofCanvas, ofAgent] }),
    projectOpen: async () => ({ revision: 1, document: { nodes: ['one', 'two'].map(nodeOf) } }),
    // Answers with success for either run, so if the agent's were taken up as well, its id could
    // show among the promoted.
    comfyRunWait: async ({ runId }: { runId: string }) => ({ ...ofCanvas, runId }),
    async comfyOutputPromote({ runId }: { runId: string }) {
      promoted.push(runId);
      return { ok: true, outputs: [], run: { outputs: [] } };
    },
  });
  await settleAwaitedRuns({ projectId: 'p', canvasId: 'c' }, { backend });
  assert.deepEqual(promoted, ['canvas']);
});

const nodeOf = (id: string) =>
  ({ id, type: 'image', position: { x: 0, y: 0 }, data: {} }) as unknown as CanvasNode;

/**
 * Each state is tried at two ages, and neither run has an end status in the list.
 */
const SILENT: [what: string, run: object][] = [
  ['a submission that ComfyUI has not had after ten minutes never reached it', { status: 'unknown' }],
  ['a run that was cancelled ended with its ComfyUI', { status: 'cancelling', promptId: 'q' }],
];
for (const [what, silent] of SILENT) {
  test(what, async () => {
    const followed: string[] = [];
    const settle = (minutes: number) => {
      // The two calls of settle differ only in this age, so it alone decides whether the run is
      // still followed.
      const updatedAt = Date.now() - minutes * 60_000;
      const run = { runId: 'r', sourceNodeId: 'n', canvasId: 'c', updatedAt, ...silent };
      const backend = testBackend({
        comfyRunList: async () => ({ runs: [run] }),
        projectOpen: async () => ({ revision: 1, document: { nodes: [nodeOf('n')] } }),
        async comfyRunWait() {
          followed.push(`after ${minutes} minutes`);
          return { ...run, status: 'cancelled' };
        },
      });
      return settleAwaitedRuns({ projectId: 'p', canvasId: 'c' }, { backend });
    };
    await settle(11);
    await settle(1);
    // The run last updated 11 minutes ago is not waited for at all; the one from a minute ago is,
    // exactly once.
    assert.deepEqual(followed, ['after 1 minutes']);
  });
}
