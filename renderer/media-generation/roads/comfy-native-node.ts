// Runs one ComfyUI node of the canvas with everything that is wired into it.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import { awaitComfyRun, promoteComfyRun } from './comfy-run.ts';
import { queueComfyRun } from './queue-comfy-run.ts';

const GAP = 80;

/** Answers how many results have come onto the canvas. */
export async function runComfyNativeNode(
  backend: LocalBackend,
  { projectId, canvasId, ...asked }: { projectId: string; canvasId: string; forPhone?: boolean },
  node: CanvasNode,
  onRun: (runId: string) => void,
): Promise<number> {
  // The request below names only the node and its class, not its wiring. Changes to the canvas
  // that are still waiting have to be stored first, or the run would miss them.
  await flushPersistenceScope({ projectId, resource: 'canvas' }, { checkpointDrafts: true });
  const run = await queueComfyRun(backend, {
    projectId,
    canvasId,
    ...asked,
    sourceNodeId: node.id,
    nativeCanvasGraph: true,
    nativeNodeClass: dataOf(node).comfyNodeClass ?? '',
  });
  if (!run.ok) throw thrown(run);
  const { runId } = run;
  // Told before the wait, so that the caller knows the run while it is still going on.
  onRun(runId);
  const followed = { backend, projectId, runId };
  await awaitComfyRun(followed);
  const { x, y } = node.position;
  // Results go to the right of the node at the same height: with x 100 and a width of 320 they
  // start at 500. A node without a size counts as 0 wide.
  const promoted = await promoteComfyRun(followed, { x: x + (node.size?.width ?? 0) + GAP, y });
  // An answer without outputs counts as no results, not as a failure.
  return 'outputs' in promoted ? promoted.outputs.length : 0;
}
