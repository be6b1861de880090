// Writes to a canvas by everyone but the page's own document channel. Each is one transaction of the store, based on
// what its writer last read; a writer with an older basis is told so and decides for itself.
import {
  assertNonDestructiveSave,
  buildCanvasDelta,
} from '../../../config/canvas-model/document/canvas-delta.ts';
import { settledCanvas } from '../../../config/canvas-model/document/settled-canvas.ts';
import { requireExpectedRevision } from '../../../config/canvas-model/edits/agent-edits.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { projectIdFrom, requireIdentifier, requirePayload } from '../../../config/contracts/identifiers.ts';
import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
} from '../../../config/contracts/json-values.ts';
import type { CanvasTransaction } from '../../../config/contracts/project-answers.ts';
import type { NodeClone } from '../../repositories/canvases/node-clones.ts';
import type { CanvasEditRequest, CanvasRouting } from '../../repositories/manager/canvas-edits.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import { type ClipAuditGuard, withAuditAuthorization } from '../../repositories/writes/host-write-guards.ts';
import type { ProjectEventBus } from './project-event-bus.ts';
import { routingChanges } from './routing-changes.ts';

const MAX_CLONES = 100;

export function createCanvasCommandService(repository: ProjectStoreManager, eventBus: ProjectEventBus) {
  const publishSelectionChanges = (projectId: string, before: CanvasRouting, after: CanvasRouting) => {
    for (const { kind, payload } of routingChanges(before, after)) eventBus.publish(projectId, kind, payload);
  };

  const mutation = (edit: CanvasEditRequest['edit']) => async (value: unknown) => {
    const request = requirePayload(value);
    const answer = await repository.editCanvas(projectIdFrom(request), { edit, request });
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
    const document = settledCanvas(given, before);
    const authorization = isObject(request.destructiveAuthorization)
      ? request.destructiveAuthorization
      : undefined;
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

    async cloneNode(value: unknown) {
      const { request, projectId } = cloneRequestFrom(value);
      requireCloneIds(request);
      return repository.cloneCanvasNode(projectId, request);
    },

    async cloneNodes(value: unknown) {
      const { request, projectId } = cloneRequestFrom(value);
      const { clones } = request;
      if (!Array.isArray(clones) || clones.length < 1 || clones.length > MAX_CLONES) {
        throw new Error('canvas_clones_invalid');
      }
      for (const item of clones) {
        if (!isObject(item)) throw new Error('canvas_clone_invalid');
        requireCloneIds(item);
      }
      return repository.cloneCanvasNodes(projectId, request);
    },

    addNode: mutation('addNode'),
    updateNode: mutation('updateNode'),
    deleteNodes: mutation('deleteNodes'),
    addEdge: mutation('addEdge'),
    deleteEdges: mutation('deleteEdges'),
    group: mutation('group'),
    ungroup: mutation('ungroup'),

    /** Tells the project's followers how the recovery of a canvas went; writes nothing. */
    async reportRecovery(value: unknown) {
      const request = requirePayload(value);
      const projectId = projectIdFrom(request);
      const report = recoveryReportFrom(request);
      const { revision } = await openCanvas(repository, projectId, request.canvasId);
      eventBus.publish(projectId, 'canvas.recovery', { revision, report });
      return { ok: true as const, projectId, result: report.result };
    },
  });
}

function canvasOf({ canvasId }: JsonObject): { canvasId?: string } {
  return canvasId === undefined ? {} : { canvasId: canvasId as string };
}

/** The store judges the document; here it only has to be one that can be compared with the stored one. */
function requireGraph(value: unknown): CanvasDocument {
  if (!isObject(value) || ![...listOf(value.nodes), ...listOf(value.edges)].every(isObject)) {
    throw new Error('canvas_document_invalid');
  }
  return value as CanvasDocument;
}

/** Its members are checked by whoever reads them. */
type CloneRequest = JsonObject & NodeClone & { clones: NodeClone[]; expectedRevision: number };

function cloneRequestFrom(value: unknown) {
  const request = requirePayload(value) as CloneRequest;
  const projectId = projectIdFrom(request);
  requireExpectedRevision(request.expectedRevision);
  return { request, projectId };
}

function requireCloneIds({ sourceNodeId, cloneNodeId }: JsonObject): void {
  requireIdentifier(sourceNodeId, 'canvas_source_node_id');
  requireIdentifier(cloneNodeId, 'canvas_clone_node_id');
}

function recoveryReportFrom({ result, durationMs, preservedCandidateCounts: counts }: JsonObject) {
  const isCount = (value: unknown): value is number => isFiniteNumber(value) && value >= 0;
  if (result !== 'restored' && result !== 'failed') throw new Error('canvas_recovery_result_invalid');
  if (durationMs !== undefined && !isCount(durationMs)) throw new Error('canvas_recovery_duration_invalid');
  if (counts !== undefined && !(isObject(counts) && Object.values(counts).every(isCount))) {
    throw new Error('canvas_recovery_counts_invalid');
  }
  const rounded = Object.entries(counts ?? {}).map(([name, count]) => [name, Math.round(count as number)]);
  return {
    result,
    ...(durationMs !== undefined && { durationMs: Math.round(durationMs) }),
    ...(counts !== undefined && { preservedCandidateCounts: Object.fromEntries(rounded) }),
  };
}
