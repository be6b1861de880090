// The assets of a canvas that no window has open: files come to it, and go from it, through the store alone.
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type { CanvasDocument, Point, Size } from '../../../config/contracts/canvas-document.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { onNewestRevision } from '../../backend/on-newest-revision.ts';
import { type ImportOutcome, importEach } from '../importing/import-batches.ts';
import { filesAt, sendFiles } from '../importing/imported-files.ts';

/**
 * The document is used to find a free place; the revision to write on is asked of the store each
 * time.
 */
export interface StoredCanvas {
  authority: LocalBackend;
  projectId: string;
  canvasId: string;
  document: CanvasDocument;
}

const GAP = 80;

/**
 * Resolves with nothing; an answer that isn't ok is thrown.
 */
export async function deleteCanvasAsset(canvas: StoredCanvas, assetId: string): Promise<void> {
  const { authority, projectId, canvasId } = canvas;
  const answer = await onNewestRevision(authority, projectId, (expectedRevision) =>
    authority.projectAssetPurge({ projectId, canvasId, assetId, expectedRevision }),
  );
  if (!answer.ok) throw thrown(answer);
}

/** Below what stands there, where nothing lies yet. */
export function placeBelow(document: CanvasDocument): Point {
  const mode = canvasModeOf(document);
  // Position and size are read in the same mode. With one node from y 100 to 300 and another from
  // 50 to 450, new files start at 450 + 80 = 530, at the x of the leftmost node.
  const places = document.nodes.map((node) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) }));
  // Must come first, as Math.min and Math.max of nothing are infinite.
  if (places.length === 0) return { x: GAP, y: GAP };
  return {
    x: Math.min(...places.map(({ x }) => x)),
    y: Math.max(...places.map(({ y, height }) => y + height)) + GAP,
  };
}

export async function importToCanvas(
  canvas: StoredCanvas,
  files: readonly File[],
  media?: readonly (Size | undefined)[],
): Promise<ImportOutcome> {
  const { authority, projectId, canvasId, document } = canvas;
  // All files get their places before they are split, so the batches share one layout although the
  // document isn't read again.
  const placed = filesAt(files, placeBelow(document), Date.now(), media);
  return importEach(placed, async (batch) => {
    // Each batch asks for the revision anew, because the batch before has raised it.
    const answer = await onNewestRevision(authority, projectId, (expectedRevision) =>
      sendFiles(authority, { projectId, canvasId, expectedRevision }, batch),
    );
    // importEach gets a refused batch as a throw, not as an answer.
    if (!answer.ok) throw thrown(answer);
    return answer;
  });
}
