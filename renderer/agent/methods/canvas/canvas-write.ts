// Writes what an agent has changed on a canvas: on the canvas as the user has allowed it, however often others write to the
// project meanwhile, and nothing once the canvas is another one.
import { storedCanvasHash } from '../../../../config/canvas-model/document/authority-hash.ts';
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { canvasPatch } from '../../../../config/canvas-model/merge/canvas-patch.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure, thrown } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import type { MethodCall, MethodResult } from '../agent-method.ts';

export interface CanvasChange {
  action: string;
  summary: string;
  /** What the entry in the project's ledger tells besides. */
  payloadOf?(changes: CanvasDifference): JsonObject;
  apply(document: CanvasDocument): CanvasDocument;
  /** What the model gets to know of it, besides the proof. */
  resultOf(stored: CanvasDocument, changes: CanvasDifference, before: CanvasDocument): JsonObject;
}

/** As the project has it now; refused when it isn't the one that the call was allowed for. */
export async function openCanvas(call: MethodCall) {
  const { projectId, canvasId } = call.place;
  const { document, revision } = await call.backend.projectOpen({ projectId, canvasId });
  const isOther = call.documentHash !== undefined && call.documentHash !== (await hashOf(document, call));
  if (isOther) throw failure('STALE_PROJECT_AUTHORITY');
  return { document, revision };
}

/** Only for who needs it: on a large canvas it takes as long as an edit. */
export const hashOf = (document: CanvasDocument, { place }: MethodCall): Promise<string> =>
  storedCanvasHash(place.projectId, document);

export function requireUnlocked({ canvasLocked }: CanvasDocument): void {
  if (canvasLocked) throw failure('CANVAS_LOCKED');
}

export async function writeCanvas(change: CanvasChange, call: MethodCall): Promise<MethodResult> {
  const { place, actionId, signal, backend } = call;
  const { projectId, canvasId } = place;
  const { projectCanonicalPatch: write } = backend;
  let isContested = call.documentHash !== undefined;
  const open = () => openCanvas(call);
  const written = await onNewest(
    open,
    async ({ document, revision }) => {
      requireUnlocked(document);
      const changed = change.apply(document);
      const changes = changesBetween(document, changed);
      // Where others have written in between, it may still be the same canvas.
      const basis = isContested && { expectedCanvasDocumentHash: await hashOf(document, call) };
      isContested = true;
      const answer = await write({
        projectId,
        canvasId,
        expectedRevision: revision,
        ...basis,
        patch: canvasPatch(document, changed, 'whole'),
        action: change.action,
        summary: change.summary,
        payload: { ...change.payloadOf?.(changes), actionId, nodeId: '$canvas' },
      });
      return answer.ok ? { ...answer, result: change.resultOf(answer.document, changes, document) } : answer;
    },
    signal,
  );
  if (!written.ok) throw thrown(written);
  const { revision: canonicalRevision, ledgerId, result } = written;
  const historyRef = `project-ledger:${ledgerId}`;
  return { data: { ok: true, projectId, canonicalRevision, ledgerId, historyRef, ...result } };
}

export interface CanvasDifference {
  addedNodeIds: string[];
  updatedNodeIds: string[];
  removedNodeIds: string[];
}

/** Between two states of one draft: what stayed the same object has not changed. */
export function changesBetween(before: CanvasDocument, after: CanvasDocument): CanvasDifference {
  const [old, now] = [nodesById(before), nodesById(after)];
  const ids = (nodes: readonly CanvasNode[]) => nodes.map(({ id }) => id);
  return {
    addedNodeIds: ids(after.nodes.filter(({ id }) => !old.has(id))),
    updatedNodeIds: ids(after.nodes.filter((node) => old.has(node.id) && old.get(node.id) !== node)),
    removedNodeIds: ids(before.nodes.filter(({ id }) => !now.has(id))),
  };
}
