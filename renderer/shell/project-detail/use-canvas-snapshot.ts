/*
 * Loads a stored canvas for a component, and loads it again when the backend reports a change of
 * the project. Each load takes a number and only the newest may write to the state, so a slow
 * answer can't replace a later one.
 */
import { useEffect, useState } from 'react';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';

export interface CanvasSnapshot {
  document: CanvasDocument;
  revision: number;
}

/** A canvas as it is stored, read without making it the project's open one. Nothing while it can't be read. */
export function useCanvasSnapshot(
  projectId: string,
  canvasId: string,
): { snapshot: CanvasSnapshot | null; hasFailed: boolean } {
  const [snapshot, setSnapshot] = useState<CanvasSnapshot | null>(null);
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    const backend = getLocalBackend();
    let newest = 0;
    setSnapshot(null);
    setFailed(false);
    const load = async () => {
      newest += 1;
      const own = newest;
      try {
        const opened = await backend.projectCanvasOpen({ projectId, canvasId, activate: false });
        const project = await backend.projectDiagnostics({ projectId });
        if (!opened || !Number.isInteger(project?.revision)) throw new Error('canvas_unreadable');
        if (own !== newest) return;
        setSnapshot({ document: opened.document, revision: project!.revision });
        setFailed(false);
      } catch {
        // A failed reload leaves the earlier snapshot in place, so a caller can get both a
        // snapshot and `hasFailed`.
        if (own === newest) setFailed(true);
      }
    };
    // Subscribed before the first load, so that a change during it starts another one.
    const stop = backend.onProjectChanged(() => void load(), projectId);
    void load();
    return () => {
      // No load has this number, so answers that arrive after the cleanup are dropped.
      newest = -1;
      stop();
    };
  }, [projectId, canvasId]);
  return { snapshot, hasFailed };
}
