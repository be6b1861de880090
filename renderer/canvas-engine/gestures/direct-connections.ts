// Links from port to port, in a view that handles the pointer itself.

import type { NodePortDefinition } from '../../../config/canvas-model/kinds/node-kind.ts';
import { resolveNodePorts } from '../../../config/canvas-model/links/node-ports.ts';
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasNode,
  Point,
  Size,
} from '../../../config/contracts/canvas-document.ts';
import { portTop } from '../edges/port-points.ts';

export interface ActiveConnection {
  nodeId: string;
  portId: string;
  dataType: string;
  /** In client pixels. */
  start: Point;
  /** From the corner of the surface. */
  current: Point;
  fromInput: boolean;
}

export interface PortTarget {
  nodeId: string;
  portId: string;
}

const MENU_DISTANCE = 30;
const UNSIZED_WIDTH = 380;
const EDGE_TYPES: Readonly<Record<string, string>> = {
  camera: 'camera_link',
  asset: 'asset_link',
  script: 'script_link',
  video: 'to_master',
};

/** What letting go of a link does: it joins a port, opens the menu for a new node, or nothing. */
export function dropConnection(
  document: Pick<CanvasDocument, 'edges'>,
  connection: ActiveConnection,
  target: PortTarget | undefined,
  at: Point,
  now = Date.now(),
): { edge: CanvasEdge } | { menu: true } | undefined {
  if (target) {
    const edge = edgeTo(document, connection, target, now);
    return edge && { edge: { ...edge, semanticType: 'derivation' } };
  }
  const travel = Math.hypot(at.x - connection.start.x, at.y - connection.start.y);
  return travel > MENU_DISTANCE ? { menu: true } : undefined;
}

/** A link that ends on a port by key or release keeps the kind of its data. */
export function completeConnection(
  document: Pick<CanvasDocument, 'edges'>,
  connection: ActiveConnection,
  target: PortTarget,
  dataType: string,
  now = Date.now(),
): (CanvasEdge & { type: string }) | undefined {
  if (connection.dataType !== dataType) return undefined;
  const edge = edgeTo(document, connection, target, now);
  return edge && { ...edge, type: EDGE_TYPES[dataType] ?? 'continuation' };
}

/** Where an edge meets the port of a card, in canvas units. An unknown port counts as the first. */
export function portPoint(
  node: CanvasNode & { size?: Size },
  side: 'input' | 'output',
  portId: string | undefined,
): Point {
  const { inputs, outputs } = resolveNodePorts(node);
  const ports = side === 'input' ? inputs : outputs;
  const found = ports.findIndex(({ id }) => id === portId);
  if (found < 0) warnOfPort(node, side, portId, ports);
  const x = side === 'output' ? node.position.x + (node.size?.width ?? UNSIZED_WIDTH) : node.position.x;
  return { x, y: node.position.y + portTop(Math.max(0, found)) };
}

function edgeTo(
  { edges }: Pick<CanvasDocument, 'edges'>,
  { nodeId, portId, dataType }: ActiveConnection,
  target: PortTarget,
  now: number,
): CanvasEdge | undefined {
  const isKnown = edges.some(
    (edge) =>
      edge.sourceNodeId === nodeId &&
      edge.targetNodeId === target.nodeId &&
      edge.targetPortId === target.portId,
  );
  if (nodeId === target.nodeId || isKnown) return undefined;
  return {
    id: `edge_${nodeId}_${target.nodeId}_${now}`,
    sourceNodeId: nodeId,
    sourcePortId: portId,
    targetNodeId: target.nodeId,
    targetPortId: target.portId,
    dataType,
    animated: true,
  };
}

function warnOfPort(
  node: CanvasNode,
  side: string,
  portId: string | undefined,
  ports: readonly NodePortDefinition[],
): void {
  const expected = ports.map(({ id }) => id).join(', ') || '(none)';
  console.warn(
    `[EdgeRenderer] Port "${portId}" (${side}) not found on node "${node.id}" (type "${node.type}"). ` +
      `Expected one of: ${expected}. Falling back to index 0.`,
  );
}
