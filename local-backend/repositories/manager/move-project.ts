// Gives a project another id, and with it another folder. Whenever it is cut short, the project opens under exactly one of
// the two: the image of its database for the new id is written before the folder is renamed, and counts from then on.
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync } from 'node:fs';
import { requireNewProjectId } from '../../../config/contracts/identifiers.ts';
import type { ProjectMoved } from '../../../config/contracts/project-answers.ts';
import {
  discardFile,
  flushNames,
  renameSyncWithSharingRetry,
  replaceFileSync,
  writeFlushedFileSync,
} from '../../files/atomic-file.ts';
import { assertNothingGenerated } from '../canvases/canvas-lifecycle.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { movedDatabase, persist } from '../database/database-image.ts';
import { prepareCanvasFilesMove } from '../relocation/canvas-files-move.ts';
import { completeMove, imageMovedFrom, noteMovedFrom } from '../relocation/complete-move.ts';
import type { ProjectRelocation } from '../relocation/database-paths.ts';
import { projectImages, readImage, relocatedImage } from '../relocation/project-images.ts';
import type { ProjectAccess } from './project-access.ts';
import { validateStoredProject } from './stored-project.ts';

/** The caller holds the locks of both ids. */
export function moveProject(access: ProjectAccess, projectId: string, given: string): ProjectMoved {
  if (projectId === given) return { ok: true, idempotent: true, projectId };
  const nextProjectId = requireNewProjectId(given);
  const ids = [projectId, nextProjectId];
  for (const id of ids) access.assertNoMaintenance(id);
  if (!access.projectExists(projectId) || existsSync(access.fencePath(nextProjectId))) {
    throw new Error('project_not_found');
  }
  const [source, target] = [access.projectDirectory(projectId), access.projectDirectory(nextProjectId)];
  if (lstatSync(target, { throwIfNoEntry: false })) throw new Error('project_target_exists');
  for (const id of ids) access.maintenance.add(id);
  try {
    const bytes = prepareImage(access, { source, target, projectId, nextProjectId });
    renameSyncWithSharingRetry(source, target);
    flushNames(access.projectsRoot);
    try {
      // For the way back. Not earlier: left in a folder that stays, it would replace what is written there later.
      replaceFileSync(movedDatabase(target, projectId), imageMovedFrom(bytes, nextProjectId));
      completeMove(access.projectsRoot, nextProjectId);
      relocateCopies({ source, target, projectId, nextProjectId });
      const store = access.get(nextProjectId, { allowMaintenance: true });
      const { revision } = requireSnapshot(store);
      discardFile(movedDatabase(target, projectId));
      const { assetDirectory } = store;
      return { ok: true, projectId: nextProjectId, previousProjectId: projectId, revision, assetDirectory };
    } catch (error) {
      access.discard(nextProjectId);
      renameSyncWithSharingRetry(target, source);
      flushNames(access.projectsRoot);
      // What fails here, the next opening completes.
      completeMove(access.projectsRoot, projectId);
      throw error;
    }
  } finally {
    discardFile(movedDatabase(source, nextProjectId));
    for (const id of ids) access.maintenance.delete(id);
  }
}

/** Writes the database for the new id beside the present one, whose bytes it answers. */
function prepareImage(access: ProjectAccess, relocation: ProjectRelocation): Uint8Array {
  const { source, projectId, nextProjectId } = relocation;
  const store = access.requireExisting(projectId, { allowMaintenance: true });
  requireSnapshot(store);
  assertNothingGenerated(store);
  persist(store);
  access.discard(projectId);
  prepareCanvasFilesMove(source, relocation).requireFreeId();
  const { bytes } = validateStoredProject(source, projectId);
  const there = relocatedImage(bytes, source, relocation, (db) => noteMovedFrom(db, projectId));
  writeFlushedFileSync(movedDatabase(source, nextProjectId), there, 'w');
  return bytes;
}

/** The copies that stand by for a damaged database. One that can't be read any more is none. */
function relocateCopies(relocation: ProjectRelocation): void {
  const { target } = relocation;
  for (const path of projectImages(target).slice(0, -1)) {
    try {
      const image = relocatedImage(readImage(path), target, relocation);
      replaceFileSync(path, image, `${path}.relocate-${randomUUID()}`);
    } catch {
      // The opening that follows makes a new copy.
    }
  }
}
