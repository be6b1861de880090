import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { clipRecipe } from './clip-request.ts';
import { createExecutionManager } from './execution-manager.ts';

const clip = (id: string, startTime: number): CanvasNode => ({
  ...{ id, type: 'clip', position: { x: 0, y: 0 }, size: { width: 1, height: 1 } },
  data: { prompt: id, startTime, endTime: startTime + 5 },
});
const canvas = (...nodes: CanvasNode[]) =>
  ({ version: 10, title: '', nodes, edges: [], canonicalCanvasId: 'a' }) as unknown as CanvasDocument;

/** With the film of its run, and what that was made from. */
function filled(node: CanvasNode): CanvasNode {
  const made = { assetId: `film-${node.id}`, provenance: { runId: node.id } };
  return { ...node, data: { ...node.data, ...made, clipRecipe: clipRecipe(canvas(node), node, undefined) } };
}

test('a film that comes in while those before it are looked at is not made a second time', async () => {
  const [first, second] = [filled(clip('first', 0)), clip('second', 5)];
  const ordered = canvas(first, second);
  let stored = ordered;
  const output = (filename: string, subfolder: string, mediaType: string) => ({
    ...{ filename, subfolder, mediaType, type: 'output' },
  });
  const backend = {
    async comfyRunStatus({ runId }: { runId: string }) {
      stored = canvas(first, filled(second));
      return {
        ...{ runId, status: 'succeeded' },
        outputs: [output('film.mp4', '', 'video'), output('last.png', 'tails', 'image')],
        materializedOutputs: [{ assetId: `film-${runId}` }, { assetId: `last-${runId}`, nodeId: 'last' }],
      };
    },
    projectOpen: async () => ({ document: stored, revision: 1 }),
  };
  const ordersMade: string[] = [];
  const manager = createExecutionManager({
    backendOf: () => backend as unknown as LocalBackend,
    generate: async (_, { id }) => ordersMade.push(id),
  });
  await manager.executeAllPipeline(
    ordered,
    (id) => ordersMade.push(id),
    () => {},
    'p',
  );
  assert.deepEqual(ordersMade, []);
});
