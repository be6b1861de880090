// The announcement of a write to the windows and services that show the project.
import type { ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import { currentCanvasId } from '../canvases/canvas-snapshots.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';

/**
 * Built right after the write, on the view that made it. Every event carries the whole canvas: a window that learned
 * the new revision alone would believe that it could still write against its older copy. The document is the store's
 * own, since the way to any other thread copies it: no listener may change it.
 */
export function changeEvent(
  store: ProjectStore,
  answer: object,
  kind: string,
  details: object = {},
): ProjectChangeEvent {
  const snapshot = readSnapshot(store);
  return {
    ...(answer as Pick<ProjectChangeEvent, 'projectId' | 'revision'>),
    kind,
    canvasId: store.canvasScopeId ?? currentCanvasId(store),
    document: snapshot?.stored.document,
    updatedAt: snapshot?.updatedAt,
    ...details,
  };
}
