// Writes to a canvas by everyone but the page's own document channel. Each is one transaction of the store, based on
// what its writer last read; a writer with an older basis is told so and decides for itself.
import {
  assertNonDestructiveSave,
  buildCanvasDelta,
} from '../../../config/canvas-model/document/canvas-delta.ts';
import { settledCanvas } from '../../../config/canvas-model/document/settled-canvas.ts';
import { requireExpectedRevision } from '../../../config/canvas-model/edits/agent-edits.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { BATCH_CLONING, CLONING, RECOVERY_REPORT } from '../../../config/contracts/canvas-requests.ts';
import { projectIdFrom, requirePayload } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, isObject, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import type { CanvasTransaction } from '../../../config/contracts/project-answers.ts';
import type { Of } from '../../../config/contracts/schema.ts';
import type { CanvasEditRequest, CanvasRouting } from '../../repositories/manager/canvas-edits.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import { type ClipAuditGuard, withAuditAuthorization } from '../../repositories/writes/host-write-guards.ts';
import type { ProjectEventBus } from './project-event-bus.ts';
import { routingChanges } from './routing-changes.ts';

type RecoveryReport = Of<typeof RECOVERY_REPORT>;

/**
 * Two roads lead to the store. Single edits go through mutation to editCanvas, whose answer can
 * carry the routing before and after. A save reads the stored canvas first, works out the delta
 * itself and goes to transact. Both publish routing changes only after an answer with ok, so a
 * refused write announces nothing.
 */
export function createCanvasCommandService(repository: ProjectStoreManager, eventBus: ProjectEventBus) {
  const publishSelectionChanges = (projectId: string, before: CanvasRouting, after: CanvasRouting) => {
    for (const { kind, payload } of routingChanges(before, after)) eventBus.publish(projectId, kind, payload);
  };

  // Binds the name of an edit now and takes the request later, so the operations built from it
  // differ only in that name. The payload and the project id are checked before the store is
  // asked.
  const mutation = (edit: CanvasEditRequest['edit']) => async (value: unknown) => {
    const request = requirePayload(value);
    const answer = await repository.editCanvas(projectIdFrom(request), { edit, request });
    // Nothing is published for a refusal, nor for an edit that reports no routing; the answer goes
    // back as it came.
    if (!answer.ok || !answer.routing) return answer;
    const { before, after } = answer.routing;
    publishSelectionChanges(answer.projectId, before, after);
    // Taken off, not copied without: the canvas beside it has not been parsed.
    delete answer.routing;
    return answer;
  };

  /** `auditAuthorization` is a capability of this process: no request can carry it. */
  const save = async (value: unknown, auditAuthorization?: ClipAuditGuard) => {
    const request = requirePayload(value);
    const projectId = projectIdFrom(request);
    const given = requireGraph(request.document);
    const { document: before } = await openCanvas(repository, projectId, request.canvasId);
    // The guard, the delta and the transaction have to work on this same settled document. A delta
    // taken from the given one could differ from what is handed over for storing.
    const document = settledCanvas(given, before);
    // Anything but an object counts as no authorization at all.
    const authorization = isObject(request.destructiveAuthorization)
      ? request.destructiveAuthorization
      : undefined;
    // Runs before the transaction, so a rejection throws with nothing written. What it returns is
    // put into the payload last, so a destructiveSaveGuard sent in the request's own payload
    // cannot replace it.
    const destructiveSaveGuard = assertNonDestructiveSave(before, document, authorization);
    const transaction: CanvasTransaction & { canvasId?: string } = {
      ...canvasOf(request),
      expectedRevision: requireExpectedRevision(request.expectedRevision),
      document,
      action: isNonEmptyText(request.action) ? request.action : 'canvas.save',
      summary: isNonEmptyText(request.summary) ? request.summary : '保存画布',
      payload: { ...(isObject(request.payload) && request.payload), destructiveSaveGuard },
      canvasUpdate: { ...buildCanvasDelta(before, document) },
    };
    // The expectedDocumentHash is handed over only together with an audit guard. A save without
    // one goes by expectedRevision, and a hash in its request is not passed on.
    const answer = await repository.transact(
      projectId,
      auditAuthorization
        ? withAuditAuthorization(
            { ...transaction, expectedDocumentHash: request.expectedDocumentHash as string | undefined },
            auditAuthorization,
          )
        : transaction,
    );
    if (answer.ok) publishSelectionChanges(projectId, before, document);
    return answer;
  };

  return Object.freeze({
    save,
    patch: mutation('patch'),

    // Cloning hands the request over whole and publishes nothing here, unlike the edits made by
    // mutation.
    cloneNode: async (request: Of<typeof CLONING>) =>
      repository.cloneCanvasNode(projectIdFrom(request), request),

    cloneNodes: async (request: Of<typeof BATCH_CLONING>) =>
      repository.cloneCanvasNodes(projectIdFrom(request), request),

    addNode: mutation('addNode'),
    updateNode: mutation('updateNode'),
    deleteNodes: mutation('deleteNodes'),
    addEdge: mutation('addEdge'),
    deleteEdges: mutation('deleteEdges'),
    group: mutation('group'),
    ungroup: mutation('ungroup'),

    /** Tells the project's followers how the recovery of a canvas went; writes nothing. */
    async reportRecovery(request: RecoveryReport) {
      const projectId = projectIdFrom(request);
      const report = rounded(request);
      // Opened only for the revision that goes out with the report; if this fails, nothing is
      // published.
      const { revision } = await openCanvas(repository, projectId, request.canvasId);
      eventBus.publish(projectId, 'canvas.recovery', { revision, report });
      return { ok: true as const, projectId, result: report.result };
    },
  });
}

/**
 * Leaves the key out when no canvas is named, so the spread in save adds no canvasId that is
 * present but undefined.
 */
function canvasOf({ canvasId }: JsonObject): { canvasId?: string } {
  return canvasId === undefined ? {} : { canvasId: canvasId as string };
}

/** The store judges the document; here it only has to be one that can be compared with the stored one. */
function requireGraph(value: unknown): CanvasDocument {
  // One check covers nodes and edges: a null or a text among them is refused before settledCanvas
  // and the delta have to read it. Empty lists pass.
  if (!isObject(value) || ![...listOf(value.nodes), ...listOf(value.edges)].every(isObject)) {
    throw new Error('canvas_document_invalid');
  }
  return value as CanvasDocument;
}

/**
 * Rounds the duration and the counts to whole numbers, so 12.6 becomes 13. A field that was not
 * sent stays absent instead of turning into NaN or an empty object.
 */
function rounded({ result, durationMs, preservedCandidateCounts: counts }: RecoveryReport) {
  const whole = Object.entries(counts ?? {}).map(([name, count]) => [name, Math.round(count)]);
  return {
    result,
    ...(durationMs !== undefined && { durationMs: Math.round(durationMs) }),
    ...(counts !== undefined && { preservedCandidateCounts: Object.fromEntries(whole) }),
  };
}
