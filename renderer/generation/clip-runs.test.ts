/*
 * Drives the clip runs with an executor that the tests supply, while setUp collects in one list
 * what is committed to clips and what the studio card is told. Promises that a test resolves
 * itself hold a film open, so that refusals, the exit guard and a change of project can be checked
 * in the middle of a run. The last test takes the manager holder alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { createNodeBatches } from '../media-generation/batches/node-batches.ts';
import { hasExitGuard } from '../persistence/persistence-registry.ts';
import { type ClipExecutionManager, createClipRuns, type ShownCanvas } from './clip-runs.ts';
import { createExecutionManagerHolder } from './execution-manager-holder.ts';

const node = (id: string, type: string, startTime = 0) => ({
  id,
  type,
  position: { x: 0, y: 0 },
  size: { width: 1, height: 1 },
  data: { clipTitle: id, startTime },
});
const canvasOf = (projectId: string): ShownCanvas => {
  // The late clip stands before the shot but starts at 5, so a run in array order would fail the
  // expectations below.
  const nodes = [node('studio', 'clip_studio'), node('late', 'clip', 5), node('shot', 'clip')];
  const document = { nodes, edges: [], canonicalCanvasId: `${projectId}-1` };
  return { projectId, canvasId: `${projectId}-1`, getDocument: () => document as unknown as CanvasDocument };
};

function setUp(executeSingleClip: ClipExecutionManager['executeSingleClip']) {
  // Read at each call of openCanvas. The runs compare canvases by identity, so show puts a new
  // object here.
  let open = canvasOf('a');
  const first = open.getDocument();
  const written: unknown[] = [];
  const runs = createClipRuns({
    openCanvas: () => open,
    canPrepareGeneration: () => true,
    prepareDocument: async (document) => document,
    // Answers the canvas of the first project even after show has opened another one.
    readDocument: async () => first,
    manager: createExecutionManagerHolder<ClipExecutionManager>(async () => ({
      executeSingleClip,
      async takeUpClip() {},
    })),
    // Goes through the real handler for single clips, so a batch and a single order exclude each
    // other here too. It may name runs before that is assigned, because it is called only once a
    // batch runs.
    generateCard: (id, _, document, { scope }) =>
      runs.handleGenerateSingleClip(id, { projectId: scope!.projectId, document }),
    batches: createNodeBatches(),
    // A plan that had to ask the user for something would fail the test.
    choose: async () => assert.fail(),
    shareModel() {},
    lengthOf: () => async () => undefined,
    commitResult: async ({ projectId }, nodeId, { status }) => void written.push([projectId, nodeId, status]),
    updateNode: (nodeId, { progress }) => written.push([nodeId, progress]),
    alert: assert.fail,
  });
  const show = (projectId: string) => {
    open = canvasOf(projectId);
  };
  return { runs, written, show, document: first };
}

test('films land where they were ordered; another project that is open by then shows nothing of them', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  const { runs, written, show, document } = setUp(async (_, id, onClip) => {
    await promise;
    await onClip(id, { status: 'completed' });
    if (id === 'shot') throw new Error('it fails, and the next one is made all the same');
  });
  const all = runs.handleRunAllPipeline();
  // Time for the batch to prepare and to reach the executor, where the first film now waits for
  // the promise.
  await new Promise((done) => setTimeout(done, 20));
  assert.ok(hasExitGuard(), 'whoever quits now loses a film');
  // Finds the batch of this canvas under way and returns before the studio card is touched, hence
  // the single studio entry below.
  await runs.handleRunAllPipeline();
  // Only one film is made at a time for the whole window, so an order for another project is
  // refused as well.
  const other = runs.handleGenerateSingleClip('shot', { projectId: 'c', document });
  await assert.rejects(other, /桌面端已有片段渲染任务。/);
  show('b');
  resolve();
  await all;
  assert.ok(!hasExitGuard());
  // The films are committed to project a, although b is open by then. The studio gets no closing
  // progress, since its card is updated only while its own canvas is open.
  assert.deepEqual(written, [
    ['studio', 10],
    ['a', 'shot', 'completed'],
    ['a', 'late', 'completed'],
  ]);
  // The shot did fail, but a notice is set only while the canvas of the run is still the open one.
  assert.deepEqual(runs.state.getState(), { notice: null });
});

test('a film that is ordered as soon as the last one is shown waits until that is noted', async () => {
  const noted = Promise.withResolvers<void>();
  const steps: string[] = [];
  const { runs, document } = setUp(async (_, id, onClip) => {
    steps.push(`begins ${id}`);
    await onClip(id, { status: 'generating' });
    // Any status but 'generating' marks the run as shown as over. It still counts as under way
    // until noted is resolved.
    await onClip(id, { status: id === 'shot' ? 'completed' : 'failed' });
    await noted.promise;
    steps.push(`noted ${id}`);
  });
  const make = (id: string) => runs.handleGenerateSingleClip(id, { projectId: 'a', document });
  const first = make('shot');
  // setImmediate fires after the pending promise callbacks, so the first run has got as far as
  // noted.
  await new Promise(setImmediate);
  const next = make('late');
  await new Promise(setImmediate);
  // The second order has the turn already, though it has not begun, and does not count as over. A
  // third one is therefore refused instead of queued.
  await assert.rejects(make('shot'), /桌面端已有片段渲染任务。/);
  assert.deepEqual(steps, ['begins shot']);
  noted.resolve();
  await Promise.all([first, next]);
  await make('shot');
  const inTurn = ['shot', 'late', 'shot'].flatMap((id) => [`begins ${id}`, `noted ${id}`]);
  assert.deepEqual(steps, inTurn);
});

test('what went wrong with the films of a canvas is told there, each by its name', async () => {
  const { runs } = setUp(async (_, id) => {
    if (id === 'late') throw new Error('comfy_unavailable');
  });
  await runs.handleRunAllPipeline();
  const { notice } = runs.state.getState();
  const { name, reason } = notice?.reason.values ?? {};
  assert.deepEqual(
    [notice?.canvas.projectId, name, (reason as { code: string }).code],
    ['a', 'late', 'comfy_unavailable'],
  );
});

test('who runs the clips is made once, and again only after a failure', async () => {
  let made = 0;
  const manager = createExecutionManagerHolder(async () => {
    made += 1;
    // The failed attempt is forgotten by the holder, so the next call creates anew.
    if (made === 1) throw new Error('no module');
    return { made };
  });
  await assert.rejects(manager(), /no module/);
  // Both calls come before the second attempt has settled and share its promise, so made stops at
  // 2.
  assert.deepEqual(await Promise.all([manager(), manager()]), [{ made: 2 }, { made: 2 }]);
});
