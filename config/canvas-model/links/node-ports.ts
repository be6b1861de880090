// The typed ports of a node. Every node also has the generic pair, which needs no declaration.
import type { CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { isNonBlank } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { nodeKind } from '../kinds/kinds.ts';
import type { NodePorts } from '../kinds/node-kind.ts';

export const GENERIC_SOURCE_PORT = 'canvas-source';
export const GENERIC_TARGET_PORT = 'canvas-target';

/** A file card with ports of its own. */
export const isCustomNode = (node: CanvasNode | undefined): node is CanvasNode =>
  node?.type === 'file' && isNonBlank(dataOf(node).customNodeTypeId);

/** A link between the generic ports, which any two nodes can have. */
export const isGenericLink = ({ sourcePortId, targetPortId }: CanvasEdge): boolean =>
  sourcePortId === GENERIC_SOURCE_PORT && targetPortId === GENERIC_TARGET_PORT;

/** A link that names no port joins the nodes as a whole. */
export function withGenericPorts(edge: CanvasEdge): CanvasEdge {
  const { sourcePortId, targetPortId } = edge;
  const isPlain =
    (!sourcePortId || sourcePortId === GENERIC_SOURCE_PORT) &&
    (!targetPortId || targetPortId === GENERIC_TARGET_PORT);
  if (!isPlain || isGenericLink(edge)) return edge;
  return { ...edge, sourcePortId: GENERIC_SOURCE_PORT, targetPortId: GENERIC_TARGET_PORT };
}

const NO_PORTS: NodePorts = { inputs: [], outputs: [] };

export function resolveNodePorts(node: Pick<CanvasNode, 'type' | 'data'>): NodePorts {
  const ports = nodeKind(node.type)?.ports ?? NO_PORTS;
  return typeof ports === 'function' ? ports(dataOf(node)) : ports;
}
