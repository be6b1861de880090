// A canvas as an agent reads it: an overview first, then whole cards, then long texts piece by piece.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  readCanvasNodeText,
  readCanvasNodeTitle,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isCount, isText, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { AgentMethod, MethodCall } from './agent-method.ts';
import { canvasInspection } from './canvas-inspection.ts';
import { openCanvas } from './canvas-write.ts';
import { TEXT_WINDOW, textWindow } from './text-window.ts';

/**
 * Gives an agent four ways to read the open canvas, none of which changes it: a short overview or
 * named nodes whole, the stored data page by page, one long text in windows, and a check for
 * faults. The reading helper turns each into a method by wrapping its result as data. Each read
 * opens the canvas anew and returns the revision it saw, so an agent that puts pages together can
 * tell whether the canvas has changed between them.
 */
const SHOWN_TEXT = 400;
const MAX_WHOLE = 20;
const MAX_SNAPSHOT = 200;
const NODE_IDS = { type: 'array', items: { type: 'string' }, maxItems: MAX_WHOLE };

/**
 * The schema refuses further properties, so each parameter that a read uses must stand in its
 * properties. What a read throws passes through to the caller.
 */
const reading = (
  method: string,
  description: string,
  properties: object,
  read: (params: Readonly<Record<string, unknown>>, call: MethodCall) => Promise<unknown>,
  required: readonly string[] = [],
): AgentMethod => ({
  mutates: false,
  pluginId: 'core-canvas',
  declaration: {
    method,
    description,
    inputSchema: { type: 'object', properties, required, additionalProperties: false },
  },
  execute: async (params, call) => ({ data: await read(params, call) }),
});

const summary = (node: CanvasNode) => {
  const { id, type, position, size, parentId } = node;
  // Cut short to keep the overview small; an empty text is left out altogether.
  const text = readCanvasNodeText(node).slice(0, SHOWN_TEXT);
  return { id, type, title: readCanvasNodeTitle(node), position, size, parentId, ...(text && { text }) };
};

const canvasGet = reading(
  'canvas.get',
  'Read the open canvas: its nodes with id, type, title, position, size and the beginning of their text, and its edges. Name nodeIds to read only those, with their whole data.',
  { nodeIds: NODE_IDS },
  async ({ nodeIds }, call) => {
    const { document, revision } = await openCanvas(call);
    const { projectId } = call.place;
    const known = nodesById(document);
    const wanted = listOf(nodeIds).map(String);
    if (wanted.length > 0) {
      // Ids that aren't on the canvas are named in the answer, so a wrong one doesn't spoil the
      // rest. The member is missing when all were found.
      const missingNodeIds = wanted.filter((id) => !known.has(id));
      const nodes = wanted.flatMap((id) => known.get(id) ?? []);
      return { projectId, revision, nodes, ...(missingNodeIds.length > 0 && { missingNodeIds }) };
    }
    const edges = document.edges.map(({ id, sourceNodeId, targetNodeId }) => ({
      id,
      sourceNodeId,
      targetNodeId,
    }));
    return { projectId, revision, title: document.title, nodes: document.nodes.map(summary), edges };
  },
);

const canvasSnapshot = reading(
  'canvas.snapshot',
  `Read the canvas as it is stored, with the whole data of its nodes and edges, at most ${MAX_SNAPSHOT} nodes at a time from offset on.`,
  { offset: { type: 'integer', minimum: 0 }, limit: { type: 'integer', minimum: 1, maximum: MAX_SNAPSHOT } },
  async ({ offset, limit }, call) => {
    const { document, revision } = await openCanvas(call);
    const { nodes, edges, ...members } = document;
    const start = isCount(offset) ? offset : 0;
    // The limit is capped here as well as in the schema, and without a valid one a full page is
    // given.
    const shown = nodes.slice(start, start + Math.min(isCount(limit) ? limit : MAX_SNAPSHOT, MAX_SNAPSHOT));
    const ids = new Set(shown.map(({ id }) => id));
    // With 450 nodes and full pages, nextOffset is 200, then 400, then null after the last 50. An
    // offset past the end gives no nodes and null.
    const end = start + shown.length;
    // An edge is shown if either end is on the page, so one that joins nodes of two pages comes
    // with both. The count is that of the whole canvas, not of the page.
    return {
      projectId: call.place.projectId,
      revision,
      title: members.title,
      canvasMode: members.canvasMode,
      nodes: shown,
      edges: edges.filter(({ sourceNodeId, targetNodeId }) => ids.has(sourceNodeId) || ids.has(targetNodeId)),
      totalNodeCount: nodes.length,
      nextOffset: end < nodes.length ? end : null,
    };
  },
);

const canvasReadText = reading(
  'canvas.read_text',
  `Read a text of a node, at most ${TEXT_WINDOW} characters at a time: read on at nextOffset. The contentHash is what canvas.apply_text_edits asks for.`,
  {
    nodeId: { type: 'string' },
    field: { type: 'string' },
    start: { type: 'integer', minimum: 0 },
    length: { type: 'integer', minimum: 1, maximum: TEXT_WINDOW },
  },
  async ({ nodeId, field = 'text', start, length }, call) => {
    const { document, revision } = await openCanvas(call);
    const content = objectOf(nodesById(document).get(String(nodeId))?.data)[String(field)];
    // An unknown node, a missing field and a field that holds no text all end in this same
    // failure.
    if (!isText(content)) throw failure('canvas_text_target_not_found');
    const window = textWindow(content, { offset: start, length });
    const { projectId } = call.place;
    // The hash covers the whole text, not just the window: it is the same for every piece, and a
    // different one means that the text has changed since the last piece.
    return { projectId, revision, nodeId, field, contentHash: sha256Hex(content), ...window };
  },
  ['nodeId'],
);

const canvasDiagnostics = reading(
  'canvas.diagnostics',
  'Check the canvas: faults, cards that overlap or leave their group, and facts worth a second look.',
  {},
  async (_, call) => {
    const { document, revision } = await openCanvas(call);
    return { projectId: call.place.projectId, revision, ...canvasInspection(document) };
  },
);

export const CANVAS_READS: readonly AgentMethod[] = [
  canvasGet,
  canvasSnapshot,
  canvasReadText,
  canvasDiagnostics,
];
