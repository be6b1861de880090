// Moves a canvas to another project. No lock spans the steps, so each checks that what the one before it saw still holds;
// whenever they are cut short, the canvas is whole in one of the projects, or in both.
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CanvasMove } from '../../../config/contracts/canvas-requests.ts';
import { objectOf, parsedJson } from '../../../config/contracts/json-values.ts';
import type { CanvasMoved } from '../../../config/contracts/project-answers.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import type { ProjectStoreManager } from '../manager/manager.ts';
import {
  type CanvasDirectoryEntry,
  type CanvasDirectoryIndex,
  canvasesDirectory,
  emptyCanvasDocument,
  requireCanvasId,
  resolveCanvasCreatedAt,
} from './canvas-directory.ts';
import type { CanvasTarget } from './canvas-lifecycle.ts';

/**
 * indexOf is asked separately for source and target, and its answer can be outdated by the next
 * await, so later steps pass along fingerprints of what was read.
 */
interface CanvasMoveHost {
  root: string;
  manager: ProjectStoreManager;
  indexOf(projectId: string): Promise<CanvasDirectoryIndex>;
}

/**
 * Fills the target completely before anything is taken from the source. An error up to the end of
 * the copy discards the target; a later one is passed on without undoing the copy.
 */
export async function moveCanvas(
  { root, manager, indexOf }: CanvasMoveHost,
  projectId: string,
  payload: CanvasMove,
): Promise<CanvasMoved> {
  const canvasId = requireCanvasId(payload.canvasId);
  const targetProjectId = requireCanvasId(payload.targetProjectId);
  // The default canvas has the id of its project, so it cannot leave, and no canvas may enter a
  // project whose default canvas has the same id.
  if (canvasId === projectId) throw new Error('canvas_default_move_unsupported');
  if (targetProjectId === projectId) throw new Error('canvas_move_same_project');
  if (canvasId === targetProjectId) throw new Error('canvas_id_conflicts_with_project');
  const fileIn = (project: string) => join(canvasesDirectory(root, project), `${canvasId}.json`);
  const entryIn = async (project: string) =>
    (await indexOf(project)).canvases.find((listed) => listed.canvasId === canvasId);

  const entry = await entryIn(projectId);
  if (!entry || !existsSync(fileIn(projectId))) throw new Error('canvas_not_found');
  if (!existsSync(join(root, targetProjectId))) throw new Error('canvas_target_project_missing');
  if ((await entryIn(targetProjectId)) || isTaken(fileIn(targetProjectId))) {
    throw new Error('canvas_already_exists');
  }
  const target = await manager.canvasSnapshotLifecycle(targetProjectId, { action: 'target-basis', canvasId });
  // Covers all fields of the list entry, so a canvas renamed in the meantime no longer matches.
  const metadataFingerprint = JSON.stringify(entry);
  const source = await manager.canvasSnapshotLifecycle(projectId, {
    action: 'inspect',
    canvasId,
    metadataFingerprint,
  });

  const canvas: CanvasDirectoryEntry = {
    ...entry,
    createdAt: resolveCanvasCreatedAt(root, projectId, entry) ?? Date.now(),
    updatedAt: Math.max(Date.now(), entry.updatedAt + 1),
  };
  // Should the process end here, the target has an empty canvas, never one that shows files of the other project.
  const placeholder = JSON.stringify(emptyCanvasDocument(), null, 2);
  mkdirSync(canvasesDirectory(root, targetProjectId), { recursive: true });
  replaceFileSync(fileIn(targetProjectId), placeholder);
  // Listing and copying share one chain, so the catch below takes back the target whichever of
  // them fails. The placeholder is written before it; if left alone, isTaken lets the next move
  // overwrite it.
  const copied = await manager
    .canvasDirectoryWrite(targetProjectId, { operation: 'create', canvas })
    .then(() =>
      manager.canvasSnapshotCopy(targetProjectId, projectId, {
        canvasId,
        expectedSourceRevision: source.revision,
        expectedSourceCanvasRevision: source.canvasRevision,
        expectedSourceDocumentHash: source.documentHash,
        sourceMetadataFingerprint: metadataFingerprint,
        expectedTargetRevision: target.revision,
        expectedTargetCanvasRevision: target.canvasRevision,
        expectedTargetSnapshotHash: target.snapshotHash,
        targetMetadataFingerprint: JSON.stringify(canvas),
      }),
    )
    .catch(async (error) => {
      await discardTarget(manager, targetProjectId, canvas, placeholder, target);
      throw error;
    });
  replaceFileSync(fileIn(targetProjectId), JSON.stringify(copied.document));

  // Asks for the same revisions and hash that were inspected before the copy, so that an edit made
  // since then is not removed with the source.
  await manager.canvasSnapshotLifecycle(projectId, {
    action: 'remove',
    canvasId,
    expectedRevision: source.revision,
    expectedCanvasRevision: source.canvasRevision,
    expectedDocumentHash: source.documentHash,
    metadataFingerprint,
  });
  // force accepts a file that is already gone. The list entry goes last.
  rmSync(fileIn(projectId), { force: true });
  await manager.canvasDirectoryWrite(projectId, { operation: 'remove', canvasId, metadataFingerprint });
  // Not awaited: the move is complete without the preview, and a failure here must not turn it
  // into an error.
  void movePreview(manager, projectId, targetProjectId, canvasId).catch(() => {});
  return { projectId, targetProjectId, canvas, moved: true };
}

/** An empty canvas that no list names is what a move left that was killed. */
function isTaken(file: string): boolean {
  if (!existsSync(file)) return false;
  const { nodes } = objectOf(parsedJson(readFileSync(file, 'utf8')));
  // Content without a list of nodes counts as taken, so nothing unknown is overwritten: {} is
  // taken, { nodes: [] } is free.
  return !Array.isArray(nodes) || nodes.length > 0;
}

/** Whatever stops this must not hide why the move failed. */
async function discardTarget(
  manager: ProjectStoreManager,
  projectId: string,
  canvas: CanvasDirectoryEntry,
  placeholder: string,
  { canvasRevision, snapshotHash }: CanvasTarget,
): Promise<void> {
  // The error is logged and not thrown, so the caller can go on to rethrow the first one.
  try {
    await manager.canvasDirectoryWrite(projectId, {
      operation: 'discard-move-target',
      canvasId: canvas.canvasId,
      metadataFingerprint: JSON.stringify(canvas),
      placeholder,
      expectedCanvasRevision: canvasRevision,
      expectedSnapshotHash: snapshotHash,
    });
  } catch (error) {
    console.error('CANVAS_MOVE_TARGET_CLEANUP_FAILED', error);
  }
}

/** The picture of the canvas in lists is made anew when it is missing. */
async function movePreview(
  manager: ProjectStoreManager,
  from: string,
  to: string,
  canvasId: string,
): Promise<void> {
  const preview = await manager.getCanvasPreview(from, canvasId);
  // Also ends here when there is no preview, as undefined is not an integer. The new one is stored
  // before the old is deleted, so a failure between them loses neither.
  if (!Number.isInteger(preview?.revision)) return;
  await manager.setCanvasPreview(to, canvasId, preview);
  await manager.deleteCanvasPreview(from, canvasId);
}
