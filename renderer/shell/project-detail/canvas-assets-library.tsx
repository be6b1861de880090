/*
 * Shows the assets panel for a canvas that is known only by its ids, working on a stored snapshot
 * in place of an open canvas. The snapshot feeds the panel and, joined with the backend and the
 * ids, is what deleting and importing act on. Until it is there, a loading or error state takes
 * the place of the panel.
 */
import { getLocalBackend } from '../../backend/local-backend.ts';
import { CanvasAssetsPanel } from '../../canvas-view/assets/canvas-assets-panel.tsx';
import { tellImport } from '../../canvas-view/assets/tell-import.ts';
import { deleteCanvasAsset, importToCanvas, type StoredCanvas } from '../../model/assets/canvas-library.ts';
import { damagedPictures, mediaSizes } from '../../model/importing/media-sizes.ts';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { useCanvasSnapshot } from './use-canvas-snapshot.ts';

export interface CanvasAssetsLibraryProps {
  projectId: string;
  projectTitle: string;
  canvasId: string;
}

/** The media of a canvas, without opening it. */
export function CanvasAssetsLibrary({ projectId, projectTitle, canvasId }: CanvasAssetsLibraryProps) {
  const { snapshot, hasFailed } = useCanvasSnapshot(projectId, canvasId);
  const authority = getLocalBackend();
  // Asked first, because after a failure there may be no snapshot either, and the loading text
  // would then stay.
  if (hasFailed) return <EmptyState tone="error" title="画布加载失败，请返回后重试" />;
  if (!snapshot) return <EmptyState tone="loading" title="正在读取画布资产…" />;
  // Built anew at each render, so the handlers below work from the same snapshot that the panel
  // shows.
  const canvas: StoredCanvas = { authority, projectId, canvasId, ...snapshot };
  return (
    <CanvasAssetsPanel
      embedded
      readOnly={snapshot.document.canvasLocked === true}
      doc={snapshot.document}
      projectId={projectId}
      projectTitle={projectTitle}
      canvasId={canvasId}
      onDeleteAsset={(assetId) => deleteCanvasAsset(canvas, assetId)}
      onUploadFiles={async (files) => {
        // Measured once before the import: the sizes go into the import, and afterwards serve to
        // find the damaged pictures among the same files.
        const sizes = await mediaSizes(files);
        await tellImport(
          files.length,
          () => importToCanvas(canvas, files, sizes),
          () => damagedPictures(files, sizes),
        );
      }}
    />
  );
}
