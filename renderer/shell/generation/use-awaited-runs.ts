/*
 * Picks up earlier generations once a canvas is ready, along two independent paths: pending clips
 * go through ClipRuns, other awaited runs through settleAwaitedRuns. Failures of the second path
 * are turned into a patch and written into their node.
 */
import { useEffect, useState } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { failedNode } from '../../media-generation/failures/failed-node.ts';
import { describeGenerationFailure } from '../../media-generation/failures/generation-failures.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { announceTaskCompletion } from '../../settings/completion-notices.ts';
import type { Workspace } from '../workspace.ts';
import type { ClipRuns } from './clip-runs.ts';
import { createResultWriter } from './workspace-generation.ts';

/** What was finished, or is still being made, since the canvas was last open comes to its nodes. */
export function useAwaitedRuns(
  workspace: Workspace,
  { takeUpPendingClips }: Pick<ClipRuns, 'takeUpPendingClips'>,
  { projectId }: Pick<CanvasStore, 'projectId'>,
  canvasId: string,
  isReady: boolean,
): void {
  // The initializer runs once per mount, so the writer keeps the same identity and doesn't set off
  // the effect again.
  const [commitResult] = useState(() => createResultWriter(workspace));
  useEffect(() => {
    // Built inside the effect from two strings, because a new object among the dependencies would
    // repeat the recovery on every render. The callbacks below keep this scope, so a late failure
    // is still written to the canvas it belongs to.
    const scope = { projectId, canvasId };
    const backend = getLocalBackend(scope);
    if (!isReady || !backend) return;
    takeUpPendingClips().catch((error) => console.warn('[clips] earlier runs were not looked at', error));
    void import('../../media-generation/recovery/awaited-runs.ts')
      .then(({ settleAwaitedRuns }) =>
        settleAwaitedRuns(scope, {
          backend,
          onSettled: (taskId) => void announceTaskCompletion({ kind: 'media', projectId, taskId }),
          onFailure(node, error) {
            const patch = failedNode(node, error, describeGenerationFailure(error));
            commitResult(scope, node.id, patch).catch((reason) =>
              console.error('[generation] the failure could not be written into the node', reason),
            );
          },
        }),
      )
      .catch((error) => console.warn('[generation] earlier runs were not looked at', error));
  }, [commitResult, takeUpPendingClips, projectId, canvasId, isReady]);
}
