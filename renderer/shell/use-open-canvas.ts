/*
 * Reads the open canvas and its name from the workspace's stores, so a component using these hooks
 * draws again when they change. The title hook builds on the first one and looks the name up in
 * the directory's list for that project.
 */
import { useStore } from 'zustand';
import type { CanvasStore } from '../canvas-store/canvas-store.ts';
import { useCanvasStore } from '../canvas-store/use-canvas-store.ts';
import { useTranslate } from '../i18n/language.tsx';
import { shownCanvasName } from './project-names.ts';
import type { Workspace } from './workspace.ts';

/** Which canvas the window shows. */
export function useOpenCanvas({ open }: Workspace): {
  canvas: CanvasStore;
  projectId: string;
  canvasId: string;
} {
  const canvas = useStore(open, (state) => state.canvas);
  // Followed as state, because the id can change while the store stays the same.
  const canvasId = useCanvasStore(canvas, (state) => state.canvasId);
  return { canvas, projectId: canvas.projectId, canvasId };
}

/** The name of the open canvas, empty until it is known, and how to change it. */
export function useCanvasTitle(workspace: Workspace): {
  canvasId: string;
  canvasTitle: string;
  renameCanvas(displayName: string): Promise<void>;
} {
  const t = useTranslate();
  const { projectId, canvasId } = useOpenCanvas(workspace);
  const { directory } = workspace;
  // Selects the stored array itself, so changes to other projects' lists cause no new render.
  const canvases = useStore(directory.state, (state) => state.lists[projectId]?.canvases);
  const displayName = canvases?.find((canvas) => canvas.canvasId === canvasId)?.displayName ?? '';
  return {
    canvasId,
    canvasTitle: shownCanvasName(displayName, t),
    renameCanvas: (displayName) => directory.renameCanvas(projectId, canvasId, displayName),
  };
}
