// Changes a canvas where it is stored, whether or not it is open in this window.
import { storedCanvasHash } from '../../../config/canvas-model/document/authority-hash.ts';
import { canvasPatch } from '../../../config/canvas-model/merge/canvas-patch.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import { getLocalBackend, type LocalBackend } from '../../backend/local-backend.ts';
import type { CanvasEditIntent, CanvasEditing } from '../canvas-editing.ts';

export interface StoredPlace {
  readonly projectId: string;
  readonly canvasId?: string | undefined;
  readonly backend?: Pick<LocalBackend, 'projectOpen' | 'projectCanonicalPatch'>;
  /** Of the window's own canvas, which needs no telling of its own edits. */
  storing?<Answer extends object>(work: () => Promise<Answer>): Promise<Answer>;
}

/** To be taken when the run begins: the user may be on another canvas when it ends. */
export const placeOf = ({ projectId, canvasId, storing }: CanvasEditing): StoredPlace => ({
  projectId,
  canvasId,
  storing,
});

export interface StoredEdit {
  readonly document: CanvasDocument;
  readonly revision: number;
  /** Absent where there was nothing to change. */
  readonly ledgerId?: number;
}

/** `change` is made anew on what others have stored meanwhile, and only what it changes is sent. */
export async function editStoredCanvas(
  { projectId, canvasId, storing = (work) => work(), backend = getLocalBackend() }: StoredPlace,
  change: (document: CanvasDocument) => CanvasDocument,
  intent: CanvasEditIntent,
  signal?: AbortSignal,
): Promise<StoredEdit> {
  const canvas = { projectId, ...(canvasId && { canvasId }) };
  let isContested = false;
  const answer = await onNewest(
    () => backend.projectOpen(canvas),
    async (newest) => {
      const { document, revision: expectedRevision } = newest;
      const patch = canvasPatch(document, change(document));
      if (patch.length === 0) return { ...newest, ok: true as const };
      // Whoever writes elsewhere in the project is not in the way of this canvas.
      const isNamed = canvasId !== undefined && isContested;
      const basis = isNamed && { expectedCanvasDocumentHash: await storedCanvasHash(projectId, document) };
      isContested = true;
      return storing(() =>
        backend.projectCanonicalPatch({ ...canvas, expectedRevision, ...basis, patch, ...intent }),
      );
    },
    signal,
  );
  if (!answer.ok) throw thrown(answer);
  return answer;
}
