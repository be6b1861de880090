// The canvas as an agent sees and changes it.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { NODE_KINDS } from '../../../config/canvas-model/kinds/kinds.ts';
import {
  readCanvasNodeText,
  readCanvasNodeTitle,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isCount, isObject, listOf } from '../../../config/contracts/json-values.ts';
import type { AgentMethod } from './agent-method.ts';
import { applyCanvasOperations } from './canvas-operations.ts';
import { writeCanvas } from './canvas-write.ts';

/**
 * Gives an agent one method to read the open canvas and one to change it by a list of operations.
 * An edit first has its parameters checked; then its operations are bound into apply, a function
 * from document to document. A dry run calls apply on the opened document and only compares the
 * two, while a real edit hands the same function to writeCanvas. Both report through
 * changesBetween, so their lists of ids are made alike.
 */
const PLUGIN = 'core-canvas';
const SHOWN_TEXT = 400;
/**
 * A field that the edit is to accept must be named here as well as in the schema, or
 * checkCanvasEditParams refuses it.
 */
const EDIT_FIELDS = ['operations', 'validateOnly', 'expectedRevision'];

const POINT = {
  type: 'object',
  properties: { x: { type: 'number' }, y: { type: 'number' } },
  required: ['x', 'y'],
};
/**
 * Built from the known node kinds, so the description that the model reads follows that list by
 * itself.
 */
const TYPES = NODE_KINDS.map(({ id }) => id).join(', ');

const canvasGet: AgentMethod = {
  mutates: false,
  pluginId: PLUGIN,
  declaration: {
    method: 'canvas.get',
    description:
      'Read the open canvas: its nodes with id, type, title, position, size and the beginning of their text, and its edges. Name nodeIds to read only those, with their whole data.',
    inputSchema: {
      type: 'object',
      properties: { nodeIds: { type: 'array', items: { type: 'string' }, maxItems: 20 } },
      additionalProperties: false,
    },
  },
  async execute({ nodeIds }, { place: { projectId, canvasId }, backend }) {
    // The backend may come without projectOpen; the agent then gets a named failure instead of a
    // type error.
    if (!backend.projectOpen) throw failure('PROJECT_AUTHORITY_UNAVAILABLE');
    const { document, revision } = await backend.projectOpen({ projectId, canvasId });
    const byId = nodesById(document);
    const wanted = listOf(nodeIds).map(String);
    // Named nodes come whole and in the order asked for. An id that isn't on the canvas is left
    // out without an error, because an empty list vanishes in flatMap.
    const nodes =
      wanted.length > 0 ? wanted.flatMap((id) => byId.get(id) ?? []) : document.nodes.map(summary);
    const edges = document.edges.map(({ id, sourceNodeId, targetNodeId }) => ({
      id,
      sourceNodeId,
      targetNodeId,
    }));
    // Edges are part of the overview only: with nodeIds given, the spread of false adds nothing.
    return {
      data: { projectId, revision, title: document.title, nodes, ...(wanted.length === 0 && { edges }) },
    };
  },
};

function summary(node: CanvasNode) {
  const { id, type, position, size, parentId } = node;
  // Only the beginning of the text is shown, and a node with no text gets no text member at all.
  const text = readCanvasNodeText(node).slice(0, SHOWN_TEXT);
  return { id, type, title: readCanvasNodeTitle(node), position, size, parentId, ...(text && { text }) };
}

const canvasEdit: AgentMethod = {
  mutates: true,
  pluginId: PLUGIN,
  declaration: {
    method: 'canvas.edit',
    description: `Change the open canvas by an ordered list of operations, all of them or none: addNode {node: {id, type, position, title, text}}, updateNode {nodeId, data}, moveNode {nodeId, position}, resizeNode {nodeId, size}, setParent {nodeId, parentId}, deleteNode {nodeId}, addEdge {edge: {id, sourceNodeId, targetNodeId}}, deleteEdge {edgeId}. "$0" stands for the id that operation 0 has made. Node types: ${TYPES}. With validateOnly nothing is written.`,
    inputSchema: {
      type: 'object',
      properties: {
        operations: {
          type: 'array',
          minItems: 1,
          maxItems: 200,
          items: {
            type: 'object',
            properties: {
              op: { type: 'string' },
              node: { type: 'object' },
              nodeId: { type: 'string' },
              data: { type: 'object' },
              position: POINT,
              edge: { type: 'object' },
              edgeId: { type: 'string' },
              parentId: { type: 'string' },
            },
          },
        },
        validateOnly: { type: 'boolean' },
      },
      required: ['operations'],
    },
  },
  async execute(params, call) {
    checkCanvasEditParams(params);
    const operations = listOf(params.operations);
    // Takes the document as a parameter instead of holding one, so the dry run and the write can
    // each pass in the document they have opened.
    const apply = (document: CanvasDocument) => applyCanvasOperations(document, operations);
    if (params.validateOnly === true) {
      const { projectId, canvasId } = call.place;
      const opened = await call.backend.projectOpen!({ projectId, canvasId });
      // A fault in the operations throws here too, so a dry run refuses the same lists that apply
      // would refuse in a write.
      const changes = changesBetween(opened.document, apply(opened.document));
      return { data: { status: 'validation_only', validateOnly: true, persisted: false, ...changes } };
    }
    return writeCanvas(
      {
        action: 'canvas.edit',
        summary: 'Agent 编辑画布',
        apply,
        resultOf: (document, before) => changesBetween(before, document),
      },
      call,
    );
  },
};

function checkCanvasEditParams(params: Readonly<Record<string, unknown>>): void {
  // Names that begin with __agent are let through although no schema names them; any other unknown
  // name is refused, so a misspelt validateOnly can't turn a dry run into a write.
  const foreign = Object.keys(params).filter(
    (name) => !EDIT_FIELDS.includes(name) && !name.startsWith('__agent'),
  );
  const { validateOnly, expectedRevision } = params;
  // Only builds the failure; the callers throw it. The checks run in order, and the first that
  // fails is the one reported.
  const refuse = (text: string) => failure('INVALID_PARAMS', { text: `INVALID_PARAMS: canvas.edit ${text}` });
  if (foreign.length > 0) {
    throw refuse(`unsupported fields ${foreign.join(', ')}; use validateOnly:true for a dry run`);
  }
  if (validateOnly !== undefined && typeof validateOnly !== 'boolean')
    throw refuse('validateOnly must be boolean');
  if (expectedRevision !== undefined && !isCount(expectedRevision)) {
    throw refuse('expectedRevision must be a nonnegative integer');
  }
}

function changesBetween(before: CanvasDocument, after: CanvasDocument) {
  // Updated means that the same id now has another object, so this relies on edits that reuse the
  // nodes they don't touch. A node that is deleted and added again under its old id counts as
  // updated, not as removed and added. Edges aren't compared: a list with nothing but addEdge
  // gives three empty lists.
  const [old, now] = [nodesById(before), nodesById(after)];
  const ids = (nodes: readonly CanvasNode[]) => nodes.map(({ id }) => id);
  return {
    addedNodeIds: ids(after.nodes.filter(({ id }) => !old.has(id))),
    updatedNodeIds: ids(
      after.nodes.filter((node) => isObject(old.get(node.id)) && old.get(node.id) !== node),
    ),
    removedNodeIds: ids(before.nodes.filter(({ id }) => !now.has(id))),
  };
}

export const CANVAS_METHODS: readonly AgentMethod[] = [canvasGet, canvasEdit];
