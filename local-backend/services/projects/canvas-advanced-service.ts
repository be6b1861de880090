// What agents do on a canvas below and above the level of whole nodes: texts, lore anchors and execution plans.
import { buildCanvasDelta } from '../../../config/canvas-model/document/canvas-delta.ts';
import {
  compileCanvasExecutionPlan,
  type ExecutionWorker,
  executeByLevel,
} from '../../../config/canvas-model/links/execution-plan.ts';
import {
  materializeLoreAnchor,
  normalizeLoreAnchor,
} from '../../../config/canvas-model/story/lore-anchors.ts';
import { projectIdFrom, requireIdentifier, requirePayload } from '../../../config/contracts/identifiers.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import { createCanvasTextService } from './canvas-text-service.ts';

const DEFAULT_CONCURRENCY = 2;

export function createCanvasAdvancedService(repository: ProjectStoreManager) {
  return Object.freeze({
    ...createCanvasTextService(repository),

    async executionPlan(value: unknown) {
      const request = requirePayload(value);
      const projectId = projectIdFrom(request);
      const groupId = requireIdentifier(request.groupId, 'canvas_group_id');
      const { revision, document } = await openCanvas(repository, projectId, request.canvasId);
      const assets = await repository.listAssets(projectId);
      return { projectId, revision, plan: compileCanvasExecutionPlan(document, groupId, assets) };
    },

    async setLoreAnchor(value: unknown) {
      const request = requirePayload(value);
      const projectId = projectIdFrom(request);
      const snapshot = await openCanvas(repository, projectId, request.canvasId);
      const { revision, document: before } = snapshot;
      if (request.expectedRevision !== revision) {
        return { ok: false as const, error: 'revision_conflict', current: snapshot };
      }
      const nodeId = requireIdentifier(request.nodeId, 'canvas_node_id');
      if (!before.nodes.some(({ id }) => id === nodeId)) throw new Error('canvas_node_not_found');
      const canonical = normalizeLoreAnchor(request.anchor);
      const assets = new Map((await repository.listAssets(projectId)).map((asset) => [asset.assetId, asset]));
      const anchor = materializeLoreAnchor(canonical, assets);
      const nodes = before.nodes.map((node) =>
        node.id === nodeId ? { ...node, data: { ...node.data, loreAnchor: anchor } } : node,
      );
      const document = { ...before, nodes, lastModified: Date.now() };
      const canvasUpdate = buildCanvasDelta(before, document);
      const { kind, canonicalId, version } = anchor;
      const answer = await repository.transact(projectId, {
        ...(request.canvasId !== undefined && { canvasId: request.canvasId as string }),
        expectedRevision: revision,
        document,
        action: 'canvas.lore-anchor.set',
        summary: `设置 Lore Anchor ${nodeId}`,
        payload: { nodeId, kind, canonicalId, version },
        canvasUpdate: { ...canvasUpdate },
      });
      return answer.ok ? { ...answer, anchor, canvasUpdate } : answer;
    },

    /** Only code of this process holds a worker: no route leads here. */
    async executePlan<Result>(value: unknown, worker: ExecutionWorker<Result>) {
      const request = requirePayload(value);
      const plan = request.plan as Parameters<typeof executeByLevel>[0];
      return executeByLevel(plan, worker, Number(request.maxConcurrency) || DEFAULT_CONCURRENCY);
    },
  });
}
