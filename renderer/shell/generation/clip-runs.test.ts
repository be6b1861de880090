/*
 * Checks how runs of clips behave when the user changes project, when a run fails and when several
 * callers want the same manager. The first two tests use a fake manager whose pipeline each test
 * supplies, and `show` swaps the open canvas in the middle of a run. Writes are gathered in one
 * list: results as project, node and status, progress as node and number.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { hasExitGuard } from '../../persistence/persistence-registry.ts';
import { type ClipExecutionManager, createClipRuns, type ShownCanvas } from './clip-runs.ts';
import { createExecutionManagerHolder } from './execution-manager-holder.ts';

const clip = (status: string) => ({
  id: 'shot',
  type: 'clip',
  position: { x: 0, y: 0 },
  size: { width: 1, height: 1 },
  data: { status },
});
/**
 * The canvas id follows from the project, so project a has canvas a-1, and its document names the
 * same id.
 */
const canvasOf = (projectId: string): ShownCanvas => {
  const document = { nodes: [clip('queued')], edges: [], canonicalCanvasId: `${projectId}-1` };
  return { projectId, canvasId: `${projectId}-1`, getDocument: () => document as unknown as CanvasDocument };
};

function setUp(executeAllPipeline: ClipExecutionManager['executeAllPipeline']) {
  // Read through `openCanvas` on each call, so `show` takes effect on a run already under way.
  let open = canvasOf('a');
  const written: unknown[] = [];
  const alerts: string[] = [];
  const manager = createExecutionManagerHolder<ClipExecutionManager>(async () => ({
    executeAllPipeline,
    async executeSingleClip() {},
    async takeUpClip() {},
  }));
  const runs = createClipRuns({
    openCanvas: () => open,
    canPrepareGeneration: () => true,
    prepareDocument: async (document) => document,
    manager,
    commitResult: async ({ projectId }, nodeId, { status }) => void written.push([projectId, nodeId, status]),
    updateNode: (nodeId, { progress }) => written.push([nodeId, progress]),
    alert: (text) => alerts.push(text),
  });
  const show = (projectId: string) => {
    open = canvasOf(projectId);
  };
  return { runs, written, alerts, show };
}

test('films land where they were ordered; another project that is open by then shows nothing of them', async () => {
  // Holds the pipeline between its two reports of progress, so the project can be changed there.
  const { promise, resolve } = Promise.withResolvers<void>();
  const { runs, written, show } = setUp(async (_, onClip, onNode) => {
    await onNode('studio', { progress: 10 });
    await promise;
    await onNode('studio', { progress: 90 });
    await onClip('shot', { status: 'completed' });
    throw new Error('the next clip fails');
  });
  const all = runs.handleRunAllPipeline();
  // A timer fires after the pending promise steps, so the pipeline has reported 10 and waits by
  // now.
  await new Promise((done) => setTimeout(done));
  assert.ok(hasExitGuard(), 'whoever quits now loses a film');
  // A second order during the run adds nothing: the list below has a single 10.
  await runs.handleRunAllPipeline();
  const remote = { projectId: 'c', document: canvasOf('c').getDocument() };
  await assert.rejects(runs.handleGenerateSingleClip('shot', remote), /桌面端已有片段渲染任务。/);
  show('b');
  resolve();
  await all;
  assert.ok(!hasExitGuard());
  // With b open, the progress of 90 is dropped, but the finished clip is still committed to a. The
  // error thrown afterwards doesn't reject the run.
  assert.deepEqual(written, [
    ['studio', 10],
    ['a', 'shot', 'completed'],
  ]);
  // The failure came when b was open, so no notice is left. In the next test it comes while a is
  // still open, and the notice keeps that canvas.
  assert.deepEqual(runs.state.getState(), { comfyConfigNotice: null, pipelineCanvas: null });
});

test('what went wrong with the films of a canvas is told there, and not on the next one', async () => {
  const { runs, show } = setUp(async () => {
    throw new Error('comfy_unavailable');
  });
  await runs.handleRunAllPipeline();
  show('b');
  const { comfyConfigNotice } = runs.state.getState();
  assert.deepEqual(
    [comfyConfigNotice?.canvas.projectId, comfyConfigNotice?.reason.code],
    ['a', 'comfy_unavailable'],
  );
});

test('who runs the clips is made once, and again only after a failure', async () => {
  let made = 0;
  const manager = createExecutionManagerHolder(async () => {
    made += 1;
    if (made === 1) throw new Error('no module');
    return { made };
  });
  await assert.rejects(manager(), /no module/);
  // The first making failed and wasn't kept. Both callers now share the second, so the count is 2
  // for each and not 2 and 3.
  assert.deepEqual(await Promise.all([manager(), manager()]), [{ made: 2 }, { made: 2 }]);
});
