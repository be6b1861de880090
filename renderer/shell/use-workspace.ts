import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { useCanvasStore } from '../canvas-view/use-canvas-store.ts';
import { useTranslate } from '../i18n/language.tsx';
import type { CanvasStore } from '../model/canvas-store.ts';
import { shownProjectTitle } from '../model/project/project-title.ts';
import { shownCanvasName } from './projects/project-names.ts';
import type { Workspace } from './workspace.ts';

/** The project that the window works on. */
export function useActiveProject({ active }: Workspace) {
  const { activeProjectId, activePluginDirty } = useStore(active.state);
  const { state: _store, ...operations } = active;
  return { ...operations, activeProjectId, activePluginDirty };
}

/** The projects and what can be done to them. Deleted ones are not listed anywhere. */
export function useProjectCatalog({ catalog }: Workspace) {
  const t = useTranslate();
  const { projects: stored, projectCatalogState } = useStore(catalog.state);
  const projects = useMemo(
    () => stored.map((project) => ({ ...project, title: shownProjectTitle(project.title ?? '', t) })),
    [stored, t],
  );
  const { state: _store, load: _load, ...operations } = catalog;
  return { ...operations, projects, projectCatalogState, deletedProjects: NONE };
}

const NONE: readonly never[] = [];

/** Which canvas the window shows. */
export function useOpenCanvas({ open }: Workspace): {
  canvas: CanvasStore;
  projectId: string;
  canvasId: string;
} {
  const canvas = useStore(open, (state) => state.canvas);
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
  const canvases = useStore(directory.state, (state) => state.lists[projectId]?.canvases);
  // A window without a sidebar has nobody else who asks for them.
  useEffect(() => void directory.request(projectId).catch(() => {}), [directory, projectId]);
  const displayName = canvases?.find((canvas) => canvas.canvasId === canvasId)?.displayName ?? '';
  return {
    canvasId,
    canvasTitle: shownCanvasName(displayName, t),
    renameCanvas: (displayName) => directory.renameCanvas(projectId, canvasId, displayName),
  };
}
