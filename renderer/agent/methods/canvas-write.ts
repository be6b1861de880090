// Writes what an agent has changed on a canvas: on the canvas as it is stored at that moment, and nothing if it was changed in
// between, which is then looked at anew.
import { computeCanvasAuthorityHash } from '../../../config/canvas-model/document/authority-hash.ts';
import { canvasPatch } from '../../../config/canvas-model/merge/canvas-patch.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MethodCall, MethodResult } from './agent-method.ts';

/**
 * Counts the tries including the first. With the pause below, the waiting adds up to at most 12 ×
 * 25 = 300 ms.
 */
const ATTEMPTS = 12;
const PAUSE_MS = 25;

export interface CanvasChange {
  action: string;
  summary: string;
  payload?: JsonObject;
  apply(document: CanvasDocument): CanvasDocument;
  /** What the model gets to know of it. */
  resultOf(document: CanvasDocument, before: CanvasDocument): JsonObject;
}

export async function writeCanvas(change: CanvasChange, call: MethodCall): Promise<MethodResult> {
  const { place, actionId, signal, backend } = call;
  const { projectId, canvasId } = place;
  const { projectOpen, projectCanonicalPatch } = backend;
  if (!projectOpen || !projectCanonicalPatch) throw failure('PROJECT_AUTHORITY_UNAVAILABLE');
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    // Looked at once per attempt: an abort during the pause takes effect here, and a patch that is
    // already on its way isn't called back.
    signal.throwIfAborted();
    const { document, revision } = await projectOpen({ projectId, canvasId });
    // Runs again for each attempt on the document just opened, so apply must carry nothing over
    // from an earlier run.
    const changed = change.apply(document);
    // Revision, hash and patch stem from the same opened document. One kept from an earlier
    // attempt would check the write against a state that the patch wasn't made for.
    const answer = await projectCanonicalPatch({
      projectId,
      canvasId,
      expectedRevision: revision,
      expectedCanvasDocumentHash: await computeCanvasAuthorityHash(document, projectId),
      patch: canvasPatch(document, changed),
      action: change.action,
      summary: change.summary,
      payload: { ...change.payload, actionId },
    });
    if (answer.ok) {
      const historyRef = `project-ledger:${answer.ledgerId}`;
      const { revision: canonicalRevision, ledgerId } = answer;
      // Told from the document that the backend answers with, not from the one computed here.
      const result = change.resultOf(answer.document, document);
      return {
        data: { ok: true, projectId, canonicalRevision, ledgerId, historyRef, ...result },
        historyRef,
        canonicalRevision,
      };
    }
    // An answer that isn't ok leads to another try whatever its reason; a thrown error isn't
    // caught and ends the call.
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
  throw failure('CANVAS_BUSY');
}
