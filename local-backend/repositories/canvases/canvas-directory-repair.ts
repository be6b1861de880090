// The list of a project's canvases is a file beside the database. Lost or damaged, it is made anew from the canvases that
// the database holds; their names and pins come from the copy that every write of the list leaves.
import { copyFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { isObject } from '../../../config/contracts/json-values.ts';
import { discardFile } from '../../files/atomic-file.ts';
import { isWriteRefusal } from '../../files/error-code.ts';
import { readMeta } from '../database/meta-table.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import {
  type CanvasDirectoryEntry,
  type CanvasDirectoryIndex,
  canvasesDirectory,
  indexPath,
  readIndexCopy,
  wholeIndex,
  writeIndex,
} from './canvas-directory.ts';

/** For every decision and every change that a store takes part in. */
export function soundIndex(store: ProjectStore): CanvasDirectoryIndex {
  const { projectsRoot, projectId } = store;
  const whole = wholeIndex(projectsRoot, projectId);
  if (whole) return whole;
  const path = indexPath(projectsRoot, projectId);
  const index = indexFromDatabase(store);
  // A project that never had another canvas has no list either.
  if (index.canvases.length === 0 && !existsSync(path)) return index;
  try {
    if (existsSync(path)) copyFileSync(path, `${path}.corrupt-${Date.now()}`);
    writeIndex(projectsRoot, projectId, index);
  } catch (error) {
    // Looking at a project must work on a full disk too.
    if (!isWriteRefusal(error)) throw error;
  }
  return index;
}

/** From a project's second canvas on, a missing list is a lost one. */
export function ensureIndex(store: ProjectStore): void {
  const { projectsRoot, projectId } = store;
  if (!wholeIndex(projectsRoot, projectId)) writeIndex(projectsRoot, projectId, soundIndex(store));
}

/** A deletion may have been cut short after the database let go of the canvas: it would be listed and never open. */
export function completeCanvasDeletions(store: ProjectStore): void {
  const { projectsRoot, projectId } = store;
  const index = soundIndex(store);
  const isDeleted = ({ canvasId }: CanvasDirectoryEntry) =>
    readMeta(store.image.db, `deleted_canvas:${canvasId}`) !== undefined;
  const deleted = index.canvases.filter(isDeleted);
  if (deleted.length === 0) return;
  writeIndex(projectsRoot, projectId, {
    ...index,
    canvases: index.canvases.filter((entry) => !deleted.includes(entry)),
  });
  for (const { canvasId } of deleted) {
    discardFile(join(canvasesDirectory(projectsRoot, projectId), `${canvasId}.json`));
  }
}

function indexFromDatabase({ image, projectsRoot, projectId }: ProjectStore): CanvasDirectoryIndex {
  const rows = image.db.all<{ canvasId: string; updatedAt: number }>(
    `SELECT canvas_id AS canvasId, updated_at AS updatedAt FROM canvas_snapshots
     WHERE canvas_id <> ? AND NOT EXISTS (SELECT 1 FROM meta WHERE key = 'deleted_canvas:' || canvas_id)
     ORDER BY rowid`,
    projectId,
  );
  const { canvases, defaultCanvas } = readIndexCopy(projectsRoot, projectId);
  const known = canvases.filter((entry) => rows.some(({ canvasId }) => canvasId === entry.canvasId));
  const nameless = rows.filter(({ canvasId }) => !known.some((entry) => entry.canvasId === canvasId));
  return {
    canvases: [
      ...known,
      ...nameless.map(
        ({ canvasId, updatedAt }): CanvasDirectoryEntry => ({
          canvasId,
          displayName: canvasId,
          isDefault: false,
          pinned: false,
          updatedAt,
        }),
      ),
    ],
    ...(isObject(defaultCanvas) && { defaultCanvas }),
  };
}
