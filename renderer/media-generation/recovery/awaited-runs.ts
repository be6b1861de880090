// Runs go on while no window is open. When their canvas is opened again, their results come to the nodes that wait.

import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  awaitsItsNode,
  type ComfyRunReceipt,
  isForgottenRun,
  isTerminalRun,
} from '../../../config/contracts/comfy/comfy-run.ts';
import type { CanvasScope, LocalBackend } from '../../backend/local-backend.ts';
import { placeBeside } from '../executor/generation-run.ts';
import { comfyOperationId } from '../operations/cancel-operation.ts';
import {
  clearMediaOperation,
  findActiveMediaOperation,
  publishMediaOperation,
} from '../operations/media-operations.ts';
import { awaitComfyRun, comfyRunUpdate, promoteComfyRun } from '../roads/comfy-run.ts';

export interface AwaitedRunsCollaborators {
  backend: LocalBackend;
  /** Of a run that ended without a result. */
  onFailure?(node: CanvasNode, error: unknown): void;
  onSettled?(runId: string): void;
}

/** Resolves when each of them has ended. A run that this page is following already stays where it is. */
export async function settleAwaitedRuns(
  { projectId, canvasId = projectId }: CanvasScope,
  collaborators: AwaitedRunsCollaborators,
): Promise<void> {
  const { offers, comfyRunList, comfyRunRecover, projectOpen } = collaborators.backend;
  if (!offers('comfyRunList', 'projectOpen')) return;
  const isHere = (run: ComfyRunReceipt) =>
    (run.canvasId ?? projectId) === canvasId &&
    awaitsItsNode(run) &&
    (run.isUntold === true || !isForgottenRun(run));
  const runs = (await comfyRunList({ projectId, awaited: true })).runs.filter(isHere);
  if (runs.length === 0) return;
  // After a restart the server watches over them only once it is told to.
  if (runs.some((run) => !isTerminalRun(run))) await comfyRunRecover({ projectId }).catch(() => {});
  const { nodes } = (await projectOpen({ projectId, canvasId })).document;
  await Promise.all(
    runs.map((run) => {
      const node = nodes.find(({ id }) => id === run.sourceNodeId);
      const scope = { projectId, canvasId };
      const isFollowed = node && findActiveMediaOperation(node.id, scope, comfyOperationId(run.runId));
      // Who deletes a node wants nothing in it any more.
      return node && !isFollowed ? settle(run, node, scope, collaborators) : undefined;
    }),
  );
}

async function settle(
  { runId }: ComfyRunReceipt,
  node: CanvasNode,
  scope: CanvasScope,
  { backend, onFailure, onSettled }: AwaitedRunsCollaborators,
): Promise<void> {
  try {
    await followNodeRun(backend, scope, node, runId);
    onSettled?.(runId);
  } catch (error) {
    onFailure?.(node, error);
  }
}

/** Shows at the node how far a run is that is under way already, and brings its results onto the canvas. */
export async function followNodeRun(
  backend: LocalBackend,
  { projectId, canvasId }: CanvasScope,
  node: CanvasNode,
  runId: string,
  attachClipId?: string,
): Promise<void> {
  const followed = { backend, projectId, runId };
  const show = (stage?: string) =>
    publishMediaOperation(node.id, projectId, { ...comfyRunUpdate(runId, stage), canvasId });
  try {
    show();
    await awaitComfyRun(followed);
    show('committing');
    await promoteComfyRun(followed, placeBeside({ node }), attachClipId ? { attachClipId } : {});
  } finally {
    clearMediaOperation(node.id, comfyOperationId(runId));
  }
}

/** Whoever opens the canvas later is told of no failure twice. */
export async function noteToldFailure(
  backend: LocalBackend,
  projectId: string,
  description: Record<string, unknown> | undefined,
): Promise<void> {
  const { providerId, runId } = description ?? {};
  if (providerId !== 'comfyui' || typeof runId !== 'string') return;
  await backend.comfyRunWait({ projectId, runId, timeoutMs: 0, isTold: true }).catch(() => {});
}
