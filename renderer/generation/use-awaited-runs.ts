import { useEffect } from 'react';
import type { CanvasStore } from '../model/canvas-store.ts';
import type { WorkspaceGeneration } from './workspace-generation.ts';

/** What was finished, or is still being made, since the canvas was last open comes to its nodes. */
export function useAwaitedRuns(
  { cardHost, clips }: WorkspaceGeneration,
  { projectId }: Pick<CanvasStore, 'projectId'>,
  canvasId: string,
  isReady: boolean,
): void {
  useEffect(() => {
    if (!isReady) return;
    clips
      .takeUpPendingClips()
      .catch((error) => console.warn('[clips] earlier runs were not looked at', error));
    cardHost
      .followRuns?.({ projectId, canvasId })
      .catch((error) => console.warn('[generation] earlier runs were not looked at', error));
  }, [cardHost, clips, projectId, canvasId, isReady]);
}
