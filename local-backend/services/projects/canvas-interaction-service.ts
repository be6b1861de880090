// Points the workspace at nodes and shares which ones are selected. Nothing here changes a project.
import {
  DEFAULT_PROJECT_ID,
  projectIdFrom,
  requireIdentifiers,
  requirePayload,
} from '../../../config/contracts/identifiers.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import type { ProjectEventBus } from './project-event-bus.ts';

export function createCanvasInteractionService(
  repository: Pick<ProjectStoreManager, 'openProject'>,
  eventBus: ProjectEventBus,
) {
  const selections = new Map<string, readonly string[]>();

  return Object.freeze({
    async focus(value: unknown) {
      const request = requirePayload(value);
      const projectId = projectIdFrom(request);
      const nodeIds = requireIdentifiers(request.nodeIds, 'canvas_node_ids');
      const padding = optionalNumber(request.padding, 2, 'canvas_focus_padding_invalid');
      const duration = optionalNumber(request.duration, 5000, 'canvas_focus_duration_invalid');
      const snapshot = await openCanvas(repository, projectId, request.canvasId);
      const { revision, document, currentCanvasId } = snapshot;
      const present = new Set(document.nodes.map(({ id }) => id));
      const forwarded = nodeIds.filter((id) => present.has(id));
      eventBus.publish(projectId, 'canvas.focus', {
        canvasId: document.canonicalCanvasId || currentCanvasId || request.canvasId,
        revision,
        command: { nodeIds: forwarded, padding, duration },
      });
      const missing = nodeIds.filter((id) => !present.has(id));
      return { projectId, revision, currentCanvasId, forwarded, missing };
    },

    /** Selects on the canvas that is open; an empty list clears the selection. */
    async selection(value: unknown) {
      const request = requirePayload(value);
      const projectId = projectIdFrom(request);
      const isCleared = Array.isArray(request.nodeIds) && request.nodeIds.length === 0;
      const nodeIds = isCleared ? [] : requireIdentifiers(request.nodeIds, 'canvas_node_ids');
      const { revision, document } = await repository.openProject(projectId);
      const present = new Set(document.nodes.map(({ id }) => id));
      if (!nodeIds.every((id) => present.has(id))) throw new Error('canvas_node_not_found');
      selections.set(projectId, Object.freeze([...nodeIds]));
      eventBus.publish(projectId, 'canvas.selection', { revision, selection: { nodeIds } });
      return { projectId, revision, nodeIds };
    },

    getSelection(value: unknown = DEFAULT_PROJECT_ID) {
      const projectId = projectIdFrom({ projectId: value });
      return { projectId, nodeIds: [...(selections.get(projectId) ?? [])] };
    },
  });
}

function optionalNumber(value: unknown, maximum: number, code: string): number | undefined {
  if (value === undefined) return undefined;
  if (!isFiniteNumber(value) || value < 0 || value > maximum) throw new Error(code);
  return value;
}
