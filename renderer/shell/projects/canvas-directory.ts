// The canvases of each project as the window knows them, and what can be done to a canvas as a whole.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { CanvasList } from '../../../config/contracts/project-answers.ts';
import { createKeyedLoader } from './keyed-loader.ts';
import { newCanvasId, nextCanvasName } from './project-names.ts';

/** Something changed in the list of canvases of the project that the detail names. */
export const CANVAS_DIRECTORY_CHANGED_EVENT = 'quillion:canvas-directory-changed';
export const CANVAS_OPEN_EVENT = 'quillion:canvas-open';

export interface CanvasDirectoryHost {
  backend(): LocalBackend;
}

export interface CanvasDirectory {
  readonly state: StoreApi<{ lists: Readonly<Record<string, CanvasList>> }>;
  request(projectId: string, force?: boolean): Promise<void>;
  retain(projectIds: ReadonlySet<string>): void;
  /** Answers the id of the new canvas. */
  createCanvas(projectId: string): Promise<string>;
  renameCanvas(projectId: string, canvasId: string, displayName: string): Promise<void>;
  pinCanvas(projectId: string, canvasId: string, pinned: boolean): Promise<void>;
  deleteCanvas(projectId: string, canvasId: string): Promise<void>;
  /** With its media and its history, to another project. */
  moveCanvas(projectId: string, canvasId: string, targetProjectId: string): Promise<void>;
}

export function createCanvasDirectory(host: CanvasDirectoryHost): CanvasDirectory {
  const state = createStore<{ lists: Record<string, CanvasList> }>(() => ({ lists: {} }));
  const readList = (projectId: string): Promise<CanvasList> =>
    host.backend().projectCanvasList({ projectId });
  const loader = createKeyedLoader(readList, (projectId, list) =>
    state.setState(({ lists }) => ({ lists: { ...lists, [projectId]: list } })),
  );

  /** A list that can't be read again keeps showing what it showed. */
  async function refresh(projectId: string, canvasId: string): Promise<void> {
    await loader.request(projectId, true).catch(() => {});
    announce(CANVAS_DIRECTORY_CHANGED_EVENT, { projectId, canvasId });
  }

  return Object.freeze<CanvasDirectory>({
    state,
    request: loader.request,
    retain(projectIds) {
      loader.retain(projectIds);
      const { lists } = state.getState();
      const kept = Object.entries(lists).filter(([projectId]) => projectIds.has(projectId));
      if (kept.length < Object.keys(lists).length) state.setState({ lists: Object.fromEntries(kept) });
    },
    async createCanvas(projectId) {
      const list = await readList(projectId).catch(() => state.getState().lists[projectId]);
      const names = (list?.canvases ?? []).map((canvas) => canvas.displayName);
      const canvasId = newCanvasId(projectId);
      await host.backend().projectCanvasCreate({ projectId, canvasId, displayName: nextCanvasName(names) });
      await refresh(projectId, canvasId);
      return canvasId;
    },
    async renameCanvas(projectId, canvasId, displayName) {
      const backend = host.backend();
      if (!backend.offers('projectCanvasRename')) throw new Error('canvas_rename_unavailable');
      const answer = await backend.projectCanvasRename({ projectId, canvasId, displayName });
      if (!answer?.canvas) throw new Error('canvas_rename_unanswered');
      await refresh(projectId, canvasId);
    },
    async pinCanvas(projectId, canvasId, pinned) {
      await host.backend().projectCanvasPin({ projectId, canvasId, pinned });
      await refresh(projectId, canvasId);
    },
    async deleteCanvas(projectId, canvasId) {
      await host.backend().projectCanvasDelete({ projectId, canvasId });
      await refresh(projectId, canvasId);
    },
    async moveCanvas(projectId, canvasId, targetProjectId) {
      try {
        await host.backend().projectCanvasMove({ projectId, canvasId, targetProjectId });
      } finally {
        // Also when it was cut short: the canvas may stand in either list.
        for (const changed of [projectId, targetProjectId]) await refresh(changed, canvasId);
      }
    },
  });
}

/** With `instead`, only if that canvas is still the one in sight when it comes to it. */
export const requestCanvasOpen = (projectId: string, canvasId: string, instead?: string): void =>
  announce(CANVAS_OPEN_EVENT, { projectId, canvasId, instead });

function announce(name: string, detail: object): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}
