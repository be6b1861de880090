/*
 * Connects the import dialog to the open canvas. The dialog gets the project's identity and
 * readiness as values, with a locked canvas counting as not ready. Three callbacks work only when
 * the dialog calls them: one reads the revision, one picks a position, and one follows up on the
 * import.
 */
import { useStore } from 'zustand';
import { canvasScreenSize } from '../../canvas-engine/edits/add-node.ts';
import { useCanvasStore } from '../../canvas-view/use-canvas-store.ts';
import { shownViewport } from '../../model/viewport/canvas-camera.ts';
import { screenToCanvasPoint } from '../../model/viewport/viewport-math.ts';
import { CANVAS_FOCUS_REQUEST_EVENT } from '../../model/viewport/viewport-registry.ts';
import { openShellView } from '../layout/use-shell-view.ts';
import { useOpenCanvas } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import { BrowserImportDialog } from './browser-import-dialog.tsx';

/** Half of a media node, which so stands in the middle of the view. */
const HALF_NODE = { x: 175, y: 140 };

/** Brings what a browser sent onto the canvas that the window shows. */
export function WorkspaceBrowserImport({ workspace }: { workspace: Workspace }) {
  const { canvas, projectId, canvasId } = useOpenCanvas(workspace);
  const projectReady = useCanvasStore(canvas, ({ status }) => status === 'ready');
  const isLocked = useCanvasStore(canvas, ({ document }) => document.canvasLocked === true);
  const title = useStore(
    workspace.catalog.state,
    ({ projects }) => projects.find((project) => project.projectId === projectId)?.title,
  );
  return (
    <BrowserImportDialog
      projectId={projectId}
      canvasId={canvasId}
      projectReady={projectReady && !isLocked}
      canvasLocked={isLocked}
      projectTitle={title || projectId}
      projectRevision={async () => {
        // The revision is read only after the flush has finished, so it accounts for edits that
        // were still pending.
        await canvas.flushPendingChanges();
        return canvas.getState().projectRevision;
      }}
      resolvePosition={() => {
        const { width, height } = canvasScreenSize();
        const { x, y } = screenToCanvasPoint(width / 2, height / 2, shownViewport(canvas));
        // With the middle of the view at canvas point (500.4, 400), the node's corner comes to
        // (325, 260).
        return { x: Math.round(x - HALF_NODE.x), y: Math.round(y - HALF_NODE.y) };
      }}
      onImported={(nodeId) => {
        // The shell switches to the workspace view before the event names the new node to focus.
        openShellView('workspace');
        const detail = { projectId, nodeIds: [nodeId] };
        window.dispatchEvent(new CustomEvent(CANVAS_FOCUS_REQUEST_EVENT, { detail }));
      }}
    />
  );
}
