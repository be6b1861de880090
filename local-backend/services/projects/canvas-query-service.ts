// Reads of a canvas, for agents that look before they edit. Requests may come as a query string, with texts for numbers.

import { projectCanvasNodeDetail } from '../../../config/canvas-model/kinds/node-detail.ts';
import {
  DEFAULT_PROJECT_ID,
  projectIdFrom,
  requireIdentifier,
} from '../../../config/contracts/identifiers.ts';
import { type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';

/**
 * Also stands in for a limit of 0 or one that is no number, as both are falsy after Number.
 */
const DEFAULT_PAGE = 50;
const MAX_PAGE = 200;

export function createCanvasQueryService(repository: Pick<ProjectStoreManager, 'openProject'>) {
  const open = async (request: JsonObject) => {
    // A query string can carry an empty projectId or canvasId. Both are treated as absent, so the
    // empty text is not taken for an id.
    const projectId = projectIdFrom({ projectId: request.projectId || undefined });
    const snapshot = await openCanvas(repository, projectId, request.canvasId || undefined);
    return { projectId, revision: snapshot.revision, document: snapshot.document };
  };

  return Object.freeze({
    async get(projectId: unknown = DEFAULT_PROJECT_ID, { canvasId }: { canvasId?: unknown } = {}) {
      return openCanvas(repository, projectIdFrom({ projectId }), canvasId);
    },

    async listNodes(request: JsonObject = {}) {
      const { projectId, revision, document } = await open(request);
      // A text that is no number and a negative offset both become 0; '58' becomes 58 and 2.9
      // becomes 2.
      const offset = Math.max(0, Math.trunc(Number(request.offset) || 0));
      // The result lies between 1 and MAX_PAGE: '500' gives 200, '-5' gives 1, and 0.5 is cut to 0
      // and then raised to 1.
      const limit = Math.min(MAX_PAGE, Math.max(1, Math.trunc(Number(request.limit) || DEFAULT_PAGE)));
      const found = request.type
        ? document.nodes.filter(({ type }) => type === request.type)
        : document.nodes;
      // The total counts the matches before the page is cut, so a caller can tell whether more
      // follow.
      return { projectId, revision, total: found.length, nodes: found.slice(offset, offset + limit) };
    },

    async nodeDetails(value: unknown) {
      const request = objectOf(value);
      // Ids are checked before the project is opened, so a malformed one fails the request without
      // a read.
      const nodeIds = listOf(request.nodeIds).map((id) => requireIdentifier(id, 'canvas_node_id'));
      const { projectId, revision, document } = await open(request);
      const asked = new Set(nodeIds);
      const present = new Set(document.nodes.map(({ id }) => id));
      // Nodes come in the order of the document, once each even if asked for twice; missing ids
      // keep the order and the repeats of the request.
      return {
        projectId,
        revision,
        nodes: document.nodes
          .filter(({ id }) => asked.has(id))
          .map((node) => projectCanvasNodeDetail(node, document.nodes)),
        missingNodeIds: nodeIds.filter((id) => !present.has(id)),
      };
    },

    /** Finds what stands anywhere in a node's type and data, names of fields included. */
    async search(request: JsonObject = {}) {
      const query = String(request.query ?? '')
        .trim()
        .toLocaleLowerCase();
      const { projectId, revision, document } = await open(request);
      // Both sides are in lower case, so case does not matter. A blank query matches nothing;
      // without that check the empty text would be found in every node.
      const nodes = document.nodes.filter(
        ({ type, data }) =>
          query !== '' && JSON.stringify({ type, data }).toLocaleLowerCase().includes(query),
      );
      return { projectId, revision, query, nodes };
    },
  });
}
