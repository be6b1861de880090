import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { CanvasAssetsPanel } from '../../canvas-view/assets/canvas-assets-panel.tsx';
import { deleteCanvasAsset, importToCanvas, type StoredCanvas } from '../../model/assets/canvas-library.ts';
import { refusedFiles } from '../../model/importing/import-batches.ts';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { showAlert } from '../../ui/notices/alerts.ts';
import { showToast } from '../../ui/notices/toasts.ts';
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
  if (hasFailed) return <EmptyState tone="error" title="画布加载失败，请返回后重试" />;
  if (!snapshot || !authority) return <EmptyState tone="loading" title="正在读取画布资产…" />;
  const canvas: StoredCanvas = { authority, projectId, canvasId, ...snapshot };
  const upload = async (files: readonly File[]) => {
    try {
      const { placements, refused } = await importToCanvas(canvas, files);
      const assets = placements.filter(({ reused }) => !reused).length;
      showToast(finding('assets_placed', { nodes: placements.length, assets }));
      if (refused.length > 0) void showAlert(refusedFiles(refused));
    } catch (error) {
      void showAlert(failureOf(error));
    }
  };
  return (
    <CanvasAssetsPanel
      embedded
      readOnly={snapshot.document.canvasLocked === true}
      doc={snapshot.document}
      projectId={projectId}
      projectTitle={projectTitle}
      canvasId={canvasId}
      onDeleteAsset={(assetId) => deleteCanvasAsset(canvas, assetId)}
      onUploadFiles={upload}
    />
  );
}
