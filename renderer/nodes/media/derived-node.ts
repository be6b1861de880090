// A node that another one leads to: it stands beside it, linked from it.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { placedBeside } from '../../canvas-engine/edits/add-node.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';
import { wholeNodeLink } from '../../canvas-engine/gestures/connect-nodes.ts';

export interface DerivedNode {
  node: CanvasNode;
  edges: CanvasEdge[];
}

/**
 * The node is made first, because the link needs its id. A caller has to take both together: the
 * link names the new node as its far end.
 */
export function nodeBeside(
  document: CanvasDocument,
  source: CanvasNode,
  type: string,
  data: JsonObject,
): DerivedNode {
  // Type and data shape the node; the source's id says what it is placed beside.
  const node = placedBeside(document, source.id, newNodeGeometry(type, undefined, data));
  return { node, edges: [wholeNodeLink(document, source.id, node.id)] };
}
