// The routes of one canvas: reads, edits, texts inside its nodes, and what points the workspace at it.
import { DEFAULT_PROJECT_ID } from '../../config/contracts/identifiers.ts';
import type { CanvasService } from '../../local-backend/services/projects/canvas-service.ts';
import { answered, type Controller } from './controller.ts';

/**
 * Serves canvas requests from two tables keyed by path, reads for GET and writes for POST. The
 * operation found gets one argument, the query as an object of texts or else the body. Most
 * entries are methods of the canvas service, while the history and the two director and timeline
 * writes go by name through invokeCommand. What comes back is wrapped by answered; a path or
 * method outside the tables gives null.
 */
type Operation = (request: never) => unknown;
type InvokeCommand = (method: string, payload: unknown) => Promise<unknown>;

/**
 * Many table entries are bare references such as canvas.patch, called later without the service as
 * receiver, so those methods can't depend on their this.
 */
export function createCanvasHttpController(canvas: CanvasService, invokeCommand: InvokeCommand): Controller {
  const command = (method: string) => (payload: unknown) => invokeCommand(method, payload);

  /** Called with the parameters of the query, all of them texts. */
  const reads: Readonly<Record<string, Operation>> = {
    '/api/canvas': ({ projectId, canvasId }: Query) => canvas.get(projectId, { canvasId }),
    '/api/canvas/history': ({ projectId = DEFAULT_PROJECT_ID, canvasId }: Query) =>
      invokeCommand('projectCanvasHistoryState', { projectId, ...(canvasId !== undefined && { canvasId }) }),
    '/api/canvas/selection': ({ projectId }: Query) => canvas.getSelection(projectId),
    '/api/canvas/nodes': canvas.listNodes,
    '/api/canvas/search': canvas.search,
  };

  /** Called with the body. */
  const writes: Readonly<Record<string, Operation>> = {
    '/api/canvas/nodes/details': canvas.nodeDetails,
    // Nothing but the request: a second argument would be a capability of this process.
    '/api/canvas': (request: unknown) => canvas.save(request),
    '/api/canvas/patch': canvas.patch,
    '/api/canvas/history': command('projectCanvasHistoryStep'),
    '/api/canvas/add-node': canvas.addNode,
    '/api/canvas/update-node': canvas.updateNode,
    '/api/canvas/delete-nodes': canvas.deleteNodes,
    '/api/canvas/add-edge': canvas.addEdge,
    '/api/canvas/delete-edges': canvas.deleteEdges,
    '/api/canvas/group': canvas.group,
    '/api/canvas/ungroup': canvas.ungroup,
    '/api/canvas/recovery-result': canvas.reportRecovery,
    '/api/canvas/text/grep': canvas.grepText,
    '/api/canvas/text/read': canvas.readText,
    '/api/canvas/text/apply-edits': canvas.applyTextEdits,
    '/api/canvas/execution-plan': canvas.executionPlan,
    '/api/canvas/lore-anchor': canvas.setLoreAnchor,
    '/api/canvas/focus': canvas.focus,
    '/api/canvas/selection': canvas.selection,
    '/api/canvas/clone-node': canvas.cloneNode,
    '/api/canvas/clone-nodes': canvas.cloneNodes,
    '/api/canvas/director-capture': command('projectWriteDirectorCapture'),
    '/api/canvas/timeline-preview': command('projectWriteTimelinePreview'),
  };

  return Object.freeze({
    async route(method: string, url: URL, body: unknown) {
      // The same path may stand in both tables: GET /api/canvas loads, POST /api/canvas saves.
      // Other methods get an empty table and so end in null, not in a refusal.
      const table = method === 'GET' ? reads : method === 'POST' ? writes : {};
      const operation = Object.hasOwn(table, url.pathname) ? table[url.pathname] : undefined;
      if (!operation) return null;
      // A parameter given twice keeps its last value: projectId=a&projectId=b arrives as b.
      const request = method === 'GET' ? Object.fromEntries(url.searchParams) : body;
      // The cast fits Operation, whose never parameter lets handlers with different request types
      // share one table. Nothing is checked here, so validation is up to the operation.
      return answered(await operation(request as never));
    },
  });
}

/**
 * An absent parameter is undefined, which is when the default of the history read applies; an
 * empty projectId= stays an empty text and gets no default.
 */
type Query = Readonly<Record<string, string | undefined>>;
