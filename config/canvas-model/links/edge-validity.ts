// Which edges a canvas may hold.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { isFiniteNumber, isNonEmptyText, isObject } from '../../contracts/json-values.ts';
import { ancestorsOf } from '../document/document-index.ts';
import { NODE_ID } from '../document/document-validator.ts';
import { compatibleComfyNativeLink, isComfyNativeLink } from '../kinds/comfy-native-node.ts';
import { canvasEdgePurpose } from './connected-inputs.ts';
import { isCustomNode } from './custom-node-ports.ts';
import { GENERIC_SOURCE_PORT, GENERIC_TARGET_PORT, resolveNodePorts } from './node-ports.ts';

type NodesById = ReadonlyMap<string, CanvasNode>;

export function isValidCanvasNode(node: unknown): node is CanvasNode {
  if (!isObject(node) || typeof node.id !== 'string' || !NODE_ID.test(node.id)) return false;
  const { position, size } = node;
  return (
    isNonEmptyText(node.type) &&
    isObject(node.data) &&
    isObject(position) &&
    isFiniteNumber(position.x) &&
    isFiniteNumber(position.y) &&
    (size === undefined || (isObject(size) && isFiniteNumber(size.width) && isFiniteNumber(size.height)))
  );
}

export function isValidCanvasEdge(
  edge: CanvasEdge,
  nodes: readonly CanvasNode[],
  byId: NodesById = new Map(nodes.map((node) => [node.id, node])),
): boolean {
  if (!isNonEmptyText(edge?.id) || edge.sourceNodeId === edge.targetNodeId) return false;
  const source = byId.get(edge.sourceNodeId);
  const target = byId.get(edge.targetNodeId);
  if (!source || !target || isInside(source, target, byId) || isInside(target, source, byId)) return false;
  if (isComfyNativeLink(edge)) return compatibleComfyNativeLink(source, target, edge);
  if (isCanvasLink(edge)) return source.type !== 'story_timeline' && target.type !== 'story_timeline';
  try {
    const output = resolveNodePorts(source).outputs.find(({ id }) => id === edge.sourcePortId);
    const input = resolveNodePorts(target).inputs.find(({ id }) => id === edge.targetPortId);
    if (!output || !input || output.dataType !== input.dataType) return false;
    return !(isCustomNode(source) || isCustomNode(target)) || edge.dataType === output.dataType;
  } catch {
    return false;
  }
}

export function isValidCanvasGraph(nodes: readonly CanvasNode[], edges: readonly CanvasEdge[]): boolean {
  const byId = new Map(nodes.map((node) => [node?.id, node]));
  if (byId.size !== nodes.length || !nodes.every(isValidCanvasNode)) return false;
  const ids = new Set<string>();
  const keys = new Set<string>();
  const nativeInputs = new Set<string>();
  return edges.every((edge) => {
    if (!isValidCanvasEdge(edge, nodes, byId) || !addNew(ids, edge.id)) return false;
    if (isComfyNativeLink(edge) && !addNew(nativeInputs, `${edge.targetNodeId} ${edge.targetPortId}`)) {
      return false;
    }
    return addNew(keys, canvasEdgeKey(edge, byId)) || mayRepeat(edge);
  });
}

export const canvasEdgeKey = (edge: CanvasEdge, nodes: NodesById): string =>
  `${edge.sourceNodeId}>${edge.targetNodeId}:${canvasEdgePurpose(edge, nodes)}`;

export const isCanvasLink = (edge: CanvasEdge): boolean =>
  edge.sourcePortId === GENERIC_SOURCE_PORT && edge.targetPortId === GENERIC_TARGET_PORT;

const mayRepeat = (edge: CanvasEdge): boolean =>
  isCanvasLink(edge) && (edge.semanticType === undefined || edge.semanticType === 'derivation');

const isInside = (node: CanvasNode, group: CanvasNode, nodes: NodesById): boolean =>
  group.type === 'group' && node.parentId !== undefined && ancestorsOf(node, nodes).includes(group);

function addNew(seen: Set<string>, key: string): boolean {
  if (seen.has(key)) return false;
  seen.add(key);
  return true;
}

export type Graph = Pick<CanvasDocument, 'nodes' | 'edges'>;
