// Reads and changes of the texts inside canvas nodes, piece by piece.
import { buildCanvasDelta } from '../../../config/canvas-model/document/canvas-delta.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { TEXT_READING, TEXT_SEARCH, TextEditing } from '../../../config/contracts/canvas-requests.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, isObject, textOf } from '../../../config/contracts/json-values.ts';
import type { Of } from '../../../config/contracts/schema.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import {
  applyCanvasAnchoredTextEdits,
  applyCanvasTextEdits,
  canvasTextEditRequestHash,
  grepCanvasText,
  readCanvasText,
} from '../../text/canvas-text.ts';

/**
 * Holds for a search that names no usable limit of its own.
 */
const DEFAULT_MATCHES = 50;

export function createCanvasTextService(repository: ProjectStoreManager) {
  return Object.freeze({
    async grepText(request: Of<typeof TEXT_SEARCH>) {
      const projectId = projectIdFrom(request);
      const { revision, document } = await openCanvas(repository, projectId, request.canvasId);
      // A missing limit, 0 and anything that Number turns into NaN all fall back to 50, while a
      // negative number is passed on as it is.
      const limit = Number(request.limit) || DEFAULT_MATCHES;
      return { projectId, revision, matches: grepCanvasText(document, request.keyword, limit) };
    },

    async readText(request: Of<typeof TEXT_READING>) {
      const projectId = projectIdFrom(request);
      const { revision, document } = await openCanvas(repository, projectId, request.canvasId);
      const { nodeId, start, length } = request;
      return {
        projectId,
        revision,
        ...readCanvasText(document, nodeId, fieldOf(request), start, length),
      };
    },

    async applyTextEdits(request: TextEditing) {
      const projectId = projectIdFrom(request);
      const { actionId, nodeId, canvasId } = request;
      const snapshot = await openCanvas(repository, projectId, canvasId);
      const { revision, document: before } = snapshot;
      // Edits are worked out against the revision the caller has seen. If the canvas has moved on,
      // nothing is computed or written, and the caller gets the whole current snapshot to start
      // again from.
      if (request.expectedRevision !== revision) {
        return { ok: false as const, error: 'revision_conflict', current: snapshot };
      }
      const change = changeText(before, request);
      if (!change.ok) {
        // The hash in this answer is the one the caller expected, handed back by changeText, and
        // the results tell how the edits fared. Nothing has been stored at this point.
        const { contentHash, results } = change;
        return { ok: false as const, error: 'canvas_text_anchor_conflict', contentHash, results };
      }
      const { document, contentHash, previousContentHash, details } = change;
      // Built once from the document before and after the edits, then used twice: the transaction
      // gets a shallow copy, and the caller gets the delta itself in the answer.
      const canvasUpdate = buildCanvasDelta(before, document);
      // The revision read above goes along as the expected one, so passing the earlier check is no
      // promise of success: the store may still refuse. An absent canvasId is left out instead of
      // being sent as undefined, and the hash of the edits is recorded only together with an
      // actionId.
      const answer = await repository.transact(projectId, {
        ...(canvasId !== undefined && { canvasId }),
        expectedRevision: revision,
        document,
        action: 'canvas.text.delta.apply',
        summary: isNonEmptyText(request.summary) ? request.summary : `差量修改文本 ${nodeId}`,
        payload: {
          nodeId,
          field: fieldOf(request),
          previousContentHash,
          contentHash,
          ...(actionId !== undefined && { actionId, editsHash: canvasTextEditRequestHash(request) }),
        },
        canvasUpdate: { ...canvasUpdate },
      });
      // A refusal by the store goes back untouched. Only a stored change carries the new hash, the
      // delta and, for anchored edits, the outcome of the edits.
      return answer.ok ? { ...answer, contentHash, canvasUpdate, ...details } : answer;
    },
  });
}

/**
 * Brings both kinds of edit list to one shape, so that applyTextEdits has a single path: ok tells
 * whether there is a document to store, and details holds what only anchored edits report.
 */
function changeText(document: CanvasDocument, request: TextEditing) {
  const expectedHash = textOf(request.expectedContentHash);
  const { nodeId, edits } = request;
  // Edits without anchors have no refusal in their result, so ok is set here by hand; anchored
  // ones bring their own ok, which has to be checked before the document is used.
  if (!isAnchored(edits)) {
    const change = applyCanvasTextEdits(document, nodeId, fieldOf(request), expectedHash, edits);
    return { ok: true as const, ...change, details: {} };
  }
  const change = applyCanvasAnchoredTextEdits(document, nodeId, fieldOf(request), expectedHash, edits);
  if (!change.ok) return { ok: false as const, contentHash: expectedHash, results: change.results };
  return { ...change, details: { editResults: change.results, appliedEdits: change.applied } };
}

/** One edit that names its passage by content makes the whole list one of that kind. */
function isAnchored(edits: unknown): boolean {
  // A mixed list counts as anchored: with [{ start: 0 }, { exact: 'fox' }] the second edit decides
  // for both. Anything that is not an array counts as not anchored.
  return (
    Array.isArray(edits) &&
    edits.some((edit) => isObject(edit) && ('exact' in edit || 'annotationId' in edit))
  );
}

/**
 * Reading, editing and the stored payload all take the field name from here, so they agree on
 * 'text' when the request names none.
 */
function fieldOf({ field }: { field?: string }): string {
  return textOf(field) || 'text';
}
