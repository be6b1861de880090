/*
 * Pins down what duplicating nodes yields: where the copies lie in each mode, which references
 * move over to the copies, and which traces of a running job are dropped. The subgraph tests build
 * small node lists and compare the result field by field. Copies get random ids, so expectations
 * read them from the result and don't spell them out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { clonedData, duplicateCanvasSubgraph } from './duplicate-nodes.ts';

test('a copy lies beside its original in both modes of the canvas', () => {
  const node = (id: string, more: Partial<CanvasNode> = {}): CanvasNode => ({
    id,
    type: 'text',
    position: { x: 1, y: 2 },
    size: { width: 200, height: 100 },
    data: {},
    ...more,
  });
  // The workflow place differs from the freeform one, so a shift that started from the wrong mode
  // would show: 500 + 60 gives 560 in workflow, 1 + 60 gives 61 in freeform.
  const positionsByMode = { freeform: { x: 1, y: 2 }, workflow: { x: 500, y: 0 } };
  const nodes = [node('new'), node('old', { positionsByMode, parentId: 'new' })];
  const edges = [{ id: 'e', sourceNodeId: 'new', targetNodeId: 'old' }];
  const copy = duplicateCanvasSubgraph({ nodes, edges }, 'workflow');
  const [first, second] = copy.nodes;
  assert.deepEqual(
    [first!.position, first!.positionsByMode],
    [{ x: 61, y: 62 }, { workflow: { x: 61, y: 62 } }],
  );
  assert.deepEqual(second!.position, { x: 560, y: 60 });
  assert.deepEqual(second!.positionsByMode, { freeform: { x: 61, y: 62 }, workflow: { x: 560, y: 60 } });
  assert.equal(second!.parentId, first!.id);
  // Compared only in part, since the copied edge also carries a random id.
  assert.partialDeepStrictEqual(copy.edges, [{ sourceNodeId: first!.id, targetNodeId: second!.id }]);
});

test('the copy of a clip waits for no film: the one that is being made comes to its original', () => {
  const waiting = {
    prompt: 'a fox',
    status: 'generating',
    generationStatus: 'generating',
    pendingClipRun: { runId: 'run', taskId: 'task' },
  };
  // Without an asset there is nothing finished to show, so the status falls back to idle.
  assert.deepEqual(clonedData(waiting), { prompt: 'a fox', status: 'idle' });
  // Nobody knows yet what became of its second film.
  const unsure = {
    ...waiting,
    assetId: 'asset:first',
    generationFailure: { runId: 'run' },
    errorMessage: '?',
  };
  // The first film is still there, so the copy counts as completed, while failure and message go
  // with the run.
  assert.deepEqual(clonedData(unsure), { prompt: 'a fox', assetId: 'asset:first', status: 'completed' });
});

test('a film without its sound stays silent in the copy of a shot that it was copied with', () => {
  const silent = (sourceNodeId: unknown) => ({
    productId: 'shot',
    inputs: [{ role: 'reference', kind: 'video', sourceNodeId, includeAudio: false }],
  });
  const node = (id: string, data: CanvasNode['data']): CanvasNode => ({
    id,
    type: 'video',
    position: { x: 0, y: 0 },
    size: { width: 320, height: 180 },
    data,
  });
  const nodes = [node('film', {}), node('shot', { mediaProductSelection: silent('film') })];
  const [film, shot] = duplicateCanvasSubgraph({ nodes, edges: [] }, 'freeform').nodes;
  assert.deepEqual(shot!.data.mediaProductSelection, silent(film!.id));
  // Copied without its film, the shot has no copy to point to and keeps the original as its
  // source.
  const alone = duplicateCanvasSubgraph({ nodes: nodes.slice(1), edges: [] }, 'freeform').nodes[0]!;
  assert.deepEqual(alone.data.mediaProductSelection, silent('film'));
});
