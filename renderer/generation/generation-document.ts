// The document that a generation runs on: everything on the screen is stored first, drafts too.
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import type { CanvasScope } from '../backend/canvas-scope.ts';
import { retryableSaveError } from '../model/canvas-state.ts';
import type { CanvasStore } from '../model/canvas-store.ts';
import { betweenGestures } from '../persistence/between-gestures.ts';

export interface GenerationDocumentCollaborators {
  /** The canvas that the window shows now. */
  openCanvas(): CanvasStore;
  backend(scope: CanvasScope): LocalBackend;
  /** Stores what belongs to the canvas; tells whether a draft became part of it. */
  flushDrafts(projectId: string): Promise<{ checkpointed: boolean } | undefined>;
}

export const canPrepareGeneration = (canvas: Pick<CanvasStore, 'getState'>): boolean => {
  const state = canvas.getState();
  return state.status === 'ready' || retryableSaveError(state);
};

export function createGenerationDocuments(collaborators: GenerationDocumentCollaborators) {
  const { openCanvas, backend, flushDrafts } = collaborators;

  /** Answers the given document when nothing has changed since. */
  return async function prepareGenerationDocument(
    document: CanvasDocument,
    isForced = false,
  ): Promise<CanvasDocument> {
    const canvas = openCanvas();
    const { projectId } = canvas;
    if (!canPrepareGeneration(canvas)) throw new Error('generation_project_not_ready');
    const isRepaired = retryableSaveError(canvas.getState());
    let tries = 0;
    const flushed = await betweenGestures(() => {
      tries += 1;
      return flushDrafts(projectId);
    });
    // What was moved meanwhile, and what was being typed, are part of the canvas now.
    const hasChanged = tries > 1 || flushed?.checkpointed === true;
    if (isRepaired && openCanvas() !== canvas) throw new Error('generation_project_changed');
    if (!isForced && !hasChanged && !isRepaired) return document;

    const canvasId = document.canonicalCanvasId;
    const authority = backend({ projectId, canvasId });
    if (authority.offers('projectOpen')) return (await authority.projectOpen({ projectId })).document;
    if (!hasChanged && !isRepaired) return document;
    throw new Error('generation_draft_not_saved');
  };
}
