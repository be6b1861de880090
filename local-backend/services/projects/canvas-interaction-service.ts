// Points the workspace at nodes and shares which ones are selected. Nothing here changes a project.
import type { NODE_FOCUS, NODE_SELECTION } from '../../../config/contracts/canvas-requests.ts';
import { DEFAULT_PROJECT_ID, projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { InProject } from '../../../config/contracts/operations/inputs.ts';
import type { Of } from '../../../config/contracts/schema.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import type { ProjectEventBus } from './project-event-bus.ts';

export function createCanvasInteractionService(
  repository: Pick<ProjectStoreManager, 'openProject'>,
  eventBus: ProjectEventBus,
) {
  // Kept in memory for as long as the service lives, by project and not by canvas; a new selection
  // replaces the earlier list.
  const selections = new Map<string, readonly string[]>();

  return Object.freeze({
    async focus(request: Of<typeof NODE_FOCUS>) {
      const projectId = projectIdFrom(request);
      const { nodeIds, padding, duration } = request;
      const snapshot = await openCanvas(repository, projectId, request.canvasId);
      const { revision, document, currentCanvasId } = snapshot;
      const present = new Set(document.nodes.map(({ id }) => id));
      // Unknown ids do not fail a focus: with n1 on the canvas, ['gone', 'n1'] forwards ['n1'] and
      // reports ['gone'] as missing. The event goes out even when no id is left to forward.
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
    async selection(request: InProject & Of<typeof NODE_SELECTION>) {
      const projectId = projectIdFrom(request);
      const { nodeIds } = request;
      const { revision, document } = await repository.openProject(projectId);
      const present = new Set(document.nodes.map(({ id }) => id));
      // One unknown id refuses the whole selection before the map or the bus is touched, so the
      // earlier selection stays. An empty list passes this check, which is how clearing gets
      // through.
      if (!nodeIds.every((id) => present.has(id))) throw new Error('canvas_node_not_found');
      // Stores a copy, so a later change to the request's array cannot alter the selection.
      selections.set(projectId, Object.freeze([...nodeIds]));
      eventBus.publish(projectId, 'canvas.selection', { revision, selection: { nodeIds } });
      return { projectId, revision, nodeIds };
    },

    // Answers from the map without opening the project; where nothing was selected the list is
    // empty. Callers get a copy they may change.
    getSelection(value: unknown = DEFAULT_PROJECT_ID) {
      const projectId = projectIdFrom({ projectId: value });
      return { projectId, nodeIds: [...(selections.get(projectId) ?? [])] };
    },
  });
}
