// The assets of a canvas that no window has open: files come to it, and go from it, through the store alone.
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type { CanvasDocument, Size } from '../../../config/contracts/canvas-document.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { type ImportOutcome, importEach } from '../importing/import-batches.ts';
import { filesAt, sendFiles } from '../importing/imported-files.ts';
import { onNewestRevision } from './newest-revision.ts';

export interface StoredCanvas {
  authority: LocalBackend;
  projectId: string;
  canvasId: string;
  document: CanvasDocument;
  revision: number;
}

const GAP = 80;

export async function deleteCanvasAsset(canvas: StoredCanvas, assetId: string): Promise<void> {
  const { authority, projectId, canvasId, revision } = canvas;
  const answer = await onNewestRevision(authority, projectId, revision, (expectedRevision) =>
    authority.projectAssetPurge!({ projectId, canvasId, assetId, expectedRevision }),
  );
  if (!answer.ok) throw thrown(answer);
}

/** Below what stands there. */
export async function importToCanvas(
  canvas: StoredCanvas,
  files: readonly File[],
  media?: readonly (Size | undefined)[],
): Promise<ImportOutcome> {
  const { authority, projectId, canvasId, document } = canvas;
  const mode = canvasModeOf(document);
  const places = document.nodes.map((node) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) }));
  const start = {
    x: Math.min(...places.map(({ x }) => x), Number.MAX_SAFE_INTEGER),
    y: Math.max(...places.map(({ y, height }) => y + height)) + GAP,
  };
  const placed = filesAt(files, places.length > 0 ? start : { x: GAP, y: GAP }, Date.now(), media);
  let { revision } = canvas;
  return importEach(placed, async (batch) => {
    const answer = await onNewestRevision(authority, projectId, revision, (expectedRevision) =>
      sendFiles(authority, { projectId, canvasId, expectedRevision }, batch),
    );
    if (!answer.ok) throw thrown(answer);
    revision = answer.revision;
    return answer;
  });
}
