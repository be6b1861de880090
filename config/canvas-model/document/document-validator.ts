// The one gate through which every canvas passes before it is stored and after it is read back. It repairs
// nothing: older shapes are brought up to date by the canonical projection, which writers run first.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { NODE_ID } from '../../contracts/identifiers.ts';
import { isNonEmptyText, isObject } from '../../contracts/json-values.ts';
import { utf8LengthExceeds } from '../../contracts/values/utf8-length.ts';
import { requireNodeData } from '../kinds/kinds.ts';
import { requireCustomNodePorts } from '../links/custom-node-ports.ts';
import { requireStickers } from '../story/stickers.ts';
import { requireStoryReview } from '../story/story-review.ts';
import { endsOf, groupInCircle, parentFault } from './document-index.ts';

export const MAX_JSON_BYTES = 50 * 1024 * 1024;

/**
 * Answers the document's compact JSON, which is the text to store. The first rule that fails decides the code
 * of the error.
 */
export function requireDocument(value: unknown): string {
  requireSoundDocument(value);
  return requireSize(value);
}

/** The same for a writer who makes the text on his own, and bounds it by `MAX_JSON_BYTES`. Answers the nodes by their ids. */
export function requireSoundDocument(value: unknown): ReadonlyMap<string, CanvasNode> {
  if (!isObject(value)) throw new Error('project_document_invalid');
  if (!Array.isArray(value.nodes) || !Array.isArray(value.edges)) {
    throw new Error('project_document_graph_invalid');
  }
  if (!value.nodes.every(isNode)) throw new Error('project_document_node_invalid');
  const nodes = requireNodes(value.nodes);
  requireStickers(value, nodes);
  requireParents(nodes);
  requireEdges(value.edges, nodes);
  requireCustomNodePorts(value as CanvasDocument, nodes);
  requireStoryReview(value);
  return nodes;
}

function isNode(node: unknown): node is CanvasNode {
  return (
    isObject(node) &&
    typeof node.id === 'string' &&
    NODE_ID.test(node.id) &&
    typeof node.type === 'string' &&
    node.type !== ''
  );
}

function requireNodes(list: CanvasNode[]): Map<string, CanvasNode> {
  const nodes = new Map<string, CanvasNode>();
  for (const node of list) {
    if (nodes.has(node.id)) throw new Error('project_document_node_duplicate');
    requireNodeData(node);
    nodes.set(node.id, node);
  }
  return nodes;
}

function requireParents(nodes: Map<string, CanvasNode>) {
  for (const node of nodes.values()) {
    if (parentFault(node, nodes)) throw new Error('project_document_parent_invalid');
  }
  if (groupInCircle(nodes)) throw new Error('project_document_parent_cycle');
}

function requireEdges(edges: unknown[], nodes: Map<string, CanvasNode>) {
  for (const edge of edges) {
    if (!isObject(edge) || !isNonEmptyText(edge.id) || !endsOf(edge as unknown as CanvasEdge, nodes)) {
      throw new Error('project_document_edge_invalid');
    }
  }
}

function requireSize(document: unknown): string {
  let text: string;
  try {
    text = JSON.stringify(document);
  } catch (error) {
    // The engine has a limit of its own for one text, far above ours.
    if (error instanceof RangeError) throw new Error('project_document_too_large');
    throw error;
  }
  if (utf8LengthExceeds(text, MAX_JSON_BYTES)) throw new Error('project_document_too_large');
  return text;
}
