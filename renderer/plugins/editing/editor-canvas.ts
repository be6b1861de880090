// The canvas that an editor works on, also while the user looks at another one: an editor that is busy stays open, and what it
// makes belongs to its own canvas.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { renamed, thrown } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import type { ImportBasis } from '../../model/importing/imported-files.ts';

export interface EditorCanvas {
  readonly projectId: string;
  readonly canvasId: string;
  getDocument(): CanvasDocument;
  /** The newest revision of the project that this window has seen. */
  getRevision(): number;
  subscribe(listener: () => void): () => void;
  /** A write that the store makes, on the newest basis: tried again when others were faster. */
  writeInStore<Answer extends StoredWrite>(
    write: (basis: ImportBasis) => Promise<Answer>,
  ): Promise<Extract<Answer, { ok: true }>>;
  dispose(): void;
}

/** The canvas store of whichever project the window shows. */
export interface OpenCanvas {
  getState(): { canvas: CanvasStore };
  subscribe(listener: () => void): () => void;
}

export function createEditorCanvas(
  { projectId, canvasId }: { projectId: string; canvasId: string },
  open: OpenCanvas,
  backend: Pick<LocalBackend, 'projectOpen' | 'onProjectChanged'>,
): EditorCanvas {
  const listeners = new Set<() => void>();
  let document: CanvasDocument = open.getState().canvas.getDocument();
  let revision = 0;
  let unwatch = () => {};

  /** The store while the window shows this canvas. */
  const shown = (): CanvasStore | undefined => {
    const { canvas } = open.getState();
    const isShown = canvas.projectId === projectId && canvas.canvasId === canvasId;
    return isShown && canvas.getState().status !== 'booting' ? canvas : undefined;
  };
  const take = (next: CanvasDocument, at: number) => {
    revision = Math.max(revision, at);
    if (next === document) return;
    document = next;
    for (const listener of [...listeners]) listener();
  };
  const follow = () => {
    const canvas = shown();
    if (canvas) take(canvas.getDocument(), canvas.getState().projectRevision);
  };
  const followStore = () => {
    unwatch();
    unwatch = open.getState().canvas.subscribe(follow);
    follow();
  };

  async function readStored(): Promise<ProjectSnapshot> {
    const snapshot = await backend.projectOpen({ projectId, canvasId });
    take(snapshot.document, snapshot.revision);
    return snapshot;
  }

  followStore();
  const releases = [
    open.subscribe(followStore),
    backend.onProjectChanged((event) => {
      const isNews = event.canvasId === undefined || event.canvasId === canvasId;
      if (!shown() && isNews && Number(event.revision) > revision) void readStored().catch(() => {});
    }, projectId),
  ];

  return Object.freeze<EditorCanvas>({
    projectId,
    canvasId,
    getDocument: () => document,
    getRevision: () => revision,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    async writeInStore(write) {
      const canvas = shown();
      if (canvas?.writeInStore) return canvas.writeInStore(write);
      const answer = await onNewest(readStored, ({ revision: expectedRevision }) =>
        write({ projectId, canvasId, expectedRevision }),
      );
      if (!answer.ok) throw thrown(renamed(answer, { revision_conflict: 'canvas_basis_changed' }));
      take(answer.document, answer.revision);
      return answer as Extract<typeof answer, { ok: true }>;
    },
    dispose() {
      unwatch();
      for (const release of releases) release();
    },
  });
}
