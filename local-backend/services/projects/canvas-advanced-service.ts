// What agents do on a canvas below and above the level of whole nodes: texts, lore anchors and execution plans.
import { buildCanvasDelta } from '../../../config/canvas-model/document/canvas-delta.ts';
import { compileCanvasExecutionPlan } from '../../../config/canvas-model/links/execution-plan.ts';
import {
  materializeLoreAnchor,
  normalizeLoreAnchor,
} from '../../../config/canvas-model/story/lore-anchors.ts';
import type { EXECUTION_PLANNING, LORE_ANCHORING } from '../../../config/contracts/canvas-requests.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { Of } from '../../../config/contracts/schema.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import { createCanvasTextService } from './canvas-text-service.ts';

/**
 * Adds two methods to those of the text service, all on one repository. Nothing is kept between
 * calls: each opens the canvas afresh.
 */
export function createCanvasAdvancedService(repository: ProjectStoreManager) {
  return Object.freeze({
    ...createCanvasTextService(repository),

    // Only reads. The revision goes back with the plan, so that the caller knows which state of
    // the canvas it was made for.
    async executionPlan(request: Of<typeof EXECUTION_PLANNING>) {
      const projectId = projectIdFrom(request);
      const { revision, document } = await openCanvas(repository, projectId, request.canvasId);
      const assets = await repository.listAssets(projectId);
      return { projectId, revision, plan: compileCanvasExecutionPlan(document, request.groupId, assets) };
    },

    async setLoreAnchor(request: Of<typeof LORE_ANCHORING>) {
      const { nodeId, canvasId } = request;
      const projectId = projectIdFrom(request);
      const snapshot = await openCanvas(repository, projectId, canvasId);
      const { revision, document: before } = snapshot;
      // A stale revision is answered, not thrown, together with the current snapshot, so that the
      // caller can decide anew.
      if (request.expectedRevision !== revision) {
        return { ok: false as const, error: 'revision_conflict', current: snapshot };
      }
      // Checked before anything is built; otherwise the map below would change no node and an
      // unchanged canvas would be stored.
      if (!before.nodes.some(({ id }) => id === nodeId)) throw new Error('canvas_node_not_found');
      const canonical = normalizeLoreAnchor(request.anchor);
      const assets = new Map((await repository.listAssets(projectId)).map((asset) => [asset.assetId, asset]));
      const anchor = materializeLoreAnchor(canonical, assets);
      // Copies the one node and its data instead of changing them, because buildCanvasDelta needs
      // `before` as it was opened.
      const nodes = before.nodes.map((node) =>
        node.id === nodeId ? { ...node, data: { ...node.data, loreAnchor: anchor } } : node,
      );
      const document = { ...before, nodes, lastModified: Date.now() };
      const canvasUpdate = buildCanvasDelta(before, document);
      const { kind, canonicalId, version } = anchor;
      // The revision is handed on because the assets were awaited since the canvas was opened, and
      // another write may have come in between.
      const answer = await repository.transact(projectId, {
        ...(canvasId !== undefined && { canvasId }),
        expectedRevision: revision,
        document,
        action: 'canvas.lore-anchor.set',
        summary: `设置 Lore Anchor ${nodeId}`,
        payload: { nodeId, kind, canonicalId, version },
        canvasUpdate: { ...canvasUpdate },
      });
      // Only a stored change carries the anchor and the delta; a refusal is passed on as the
      // repository gave it.
      return answer.ok ? { ...answer, anchor, canvasUpdate } : answer;
    },
  });
}
