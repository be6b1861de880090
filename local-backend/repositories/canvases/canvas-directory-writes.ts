// Every write of a project's list of canvases, checked against the database first. Runs under the project's lock.
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import {
  canvasesDirectory,
  pinCanvas,
  renameCanvas,
  requireCanvasId,
  updateCanvasDirectoryIndex,
} from './canvas-directory.ts';
import { soundIndex } from './canvas-directory-repair.ts';
import { ABSENT, canvasFingerprint, canvasTargetBasis, isRemoved } from './canvas-lifecycle.ts';
import { assertCanvas, currentCanvasId } from './canvas-snapshots.ts';
import { requireSnapshot } from './snapshots.ts';

export type CanvasDirectoryWrite = JsonObject & { operation: string };

/** Every change of the directory file, checked against the database first. */
export function canvasDirectoryWrite(store: ProjectStore, request: CanvasDirectoryWrite): unknown {
  // Each operation goes through three stages: the id is checked, the list is made sound, then the
  // database is asked whether the canvas is in the state that the operation needs.
  const { projectsRoot, projectId } = store;
  const entry = objectOf(request.canvas);
  // The id may stand on the request or inside its `canvas`; the outer one wins. A bad id throws
  // before anything is read, and even 'repair' needs a valid one.
  const canvasId = requireCanvasId(request.canvasId ?? entry.canvasId);
  // Called for its effect, not its result: the functions below read the file strictly and throw
  // `canvas_directory_corrupt` on a damaged list, so it has to be made anew first.
  soundIndex(store);
  switch (request.operation) {
    case 'repair':
      return true;
    case 'renameCanvas':
      assertCanvas(store, canvasId);
      return renameCanvas(projectsRoot, projectId, request);
    case 'pinCanvas':
      assertCanvas(store, canvasId);
      return pinCanvas(projectsRoot, projectId, request);
    case 'discard-move-target':
      return discardMoveTarget(store, canvasId, request);
    case 'remove':
      if (!isRemoved(store, canvasId)) throw new Error('canvas_remove_canonical_required');
      // An opening of the project took this for a deletion cut short, and completed it.
      if (canvasFingerprint(store, canvasId) === ABSENT) return { projectId, canvasId, operation: 'remove' };
      // The entry is still listed, so the shared call below takes it out. It throws
      // `canvas_directory_conflict` if the request carries a fingerprint that no longer fits the
      // entry.
      break;
    case 'open': {
      assertCanvas(store, canvasId);
      const { revision } = requireSnapshot(store);
      // Taken from the database and spread after the request, so a caller can't set it. If it
      // equals the canvas being opened, the list stays unwritten.
      const previousCanvasId = currentCanvasId(store);
      return updateCanvasDirectoryIndex(projectsRoot, projectId, 'open', {
        ...request,
        previousCanvasId,
        transitionRevision: revision,
      });
    }
  }
  return updateCanvasDirectoryIndex(projectsRoot, projectId, request.operation, request);
}

/** Takes back what a failed move left at its target, unless anyone has used the canvas since. */
function discardMoveTarget(store: ProjectStore, canvasId: string, request: JsonObject): boolean {
  const { projectsRoot, projectId } = store;
  const basis = canvasTargetBasis(store, canvasId);
  const index = soundIndex(store);
  const fingerprint = canvasFingerprint(store, canvasId);
  const file = join(canvasesDirectory(projectsRoot, projectId), `${canvasId}.json`);
  // One failed condition is enough to leave list and file as they are and answer false.
  const isUntouched =
    basis.canvasRevision === request.expectedCanvasRevision &&
    basis.snapshotHash === request.expectedSnapshotHash &&
    ![currentCanvasId(store), index.currentCanvasId, index.previousCanvasId].includes(canvasId) &&
    (fingerprint === ABSENT || fingerprint === request.metadataFingerprint) &&
    existsSync(file) &&
    readFileSync(file, 'utf8') === request.placeholder;
  if (!isUntouched) return false;
  // The entry goes first and the file last. If the work stops between the two, the file is still
  // there for the check above, and a second call skips the entry, whose removal would throw
  // `canvas_not_found`.
  if (fingerprint !== ABSENT) {
    updateCanvasDirectoryIndex(projectsRoot, projectId, 'remove', {
      canvasId,
      metadataFingerprint: fingerprint,
    });
  }
  rmSync(file);
  return true;
}
