// Which links a canvas may hold. Windows, agents and the store ask here; what each makes of a fault is its own affair.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { NODE_ID } from '../../contracts/identifiers.ts';
import { isFiniteNumber, isNonEmptyText, isObject } from '../../contracts/json-values.ts';
import { endsOf, joinsOwnGroup, nodesById } from '../document/document-index.ts';
import { compatibleComfyNativeLink, isComfyNativeLink } from '../kinds/comfy-native-node.ts';
import { mayBeLinked } from '../kinds/kinds.ts';
import type { NodePortDefinition } from '../kinds/node-kind.ts';
import { canvasEdgePurpose } from './connected-inputs.ts';
import { isCustomNode, isGenericLink, resolveNodePorts, withGenericPorts } from './node-ports.ts';

export type Graph = Pick<CanvasDocument, 'nodes' | 'edges'>;
type NodesById = ReadonlyMap<string, CanvasNode>;

/** What is wrong with the ports of a link: a native ComfyUI pair, an unreadable declaration, or ports that don't fit. */
export type PortFault = 'native' | 'declaration' | 'ports';

export type EdgeFault = 'form' | 'loop' | 'end' | 'own-group' | 'story' | PortFault;

export interface LinkPorts {
  output: NodePortDefinition | undefined;
  input: NodePortDefinition | undefined;
}

/** Throws when a node declares ports that can't be read. */
export const linkPorts = (edge: CanvasEdge, source: CanvasNode, target: CanvasNode): LinkPorts => ({
  output: resolveNodePorts(source).outputs.find(({ id }) => id === edge.sourcePortId),
  input: resolveNodePorts(target).inputs.find(({ id }) => id === edge.targetPortId),
});

/**
 * With `declaredOnly`, as the store judges, only ports that a custom node lists itself have to fit: the built-in ones
 * change from version to version, and no project may become unreadable by that.
 */
export function portFault(
  edge: CanvasEdge,
  source: CanvasNode,
  target: CanvasNode,
  { declaredOnly = false } = {},
): PortFault | undefined {
  if (isGenericLink(edge)) return undefined;
  if (isComfyNativeLink(edge)) return compatibleComfyNativeLink(source, target, edge) ? undefined : 'native';
  const isCustom = isCustomNode(source) || isCustomNode(target);
  if (declaredOnly && !isCustom) return undefined;
  try {
    const { output, input } = linkPorts(edge, source, target);
    if (declaredOnly) {
      const fits = (port: NodePortDefinition | undefined) => port?.dataType === edge.dataType;
      const isSound =
        (!declaresPorts(source, 'customNodeOutputTypes') || fits(output)) &&
        (!declaresPorts(target, 'customNodeInputTypes') || fits(input));
      return isSound ? undefined : 'ports';
    }
    if (!output || output.dataType !== input?.dataType) return 'ports';
    return isCustom && edge.dataType !== output.dataType ? 'ports' : undefined;
  } catch {
    return 'declaration';
  }
}

const declaresPorts = (node: CanvasNode, list: 'customNodeInputTypes' | 'customNodeOutputTypes'): boolean =>
  isCustomNode(node) && Array.isArray(node.data[list]);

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

/** What speaks against a link, the first of it. Its ends must be there before anything else can be told. */
export function edgeFault(edge: CanvasEdge, nodes: NodesById): EdgeFault | undefined {
  if (!isNonEmptyText(edge?.id)) return 'form';
  const ends = endsOf(edge, nodes);
  if (!ends) return 'end';
  const [source, target] = ends;
  if (source === target) return 'loop';
  if (joinsOwnGroup(source, target, nodes)) return 'own-group';
  const isFree = mayBeLinked(source.type) && mayBeLinked(target.type);
  return !isFree && isGenericLink(edge) ? 'story' : portFault(edge, source, target);
}

export const isValidCanvasEdge = (
  edge: CanvasEdge,
  nodes: readonly CanvasNode[],
  byId: NodesById = new Map(nodes.map((node) => [node.id, node])),
): boolean => edgeFault(edge, byId) === undefined;

/** Whether a person may link two nodes: where an input leads from one to the other already, a second says nothing. */
export function canConnectNodes(document: Graph, sourceId: string, targetId: string): boolean {
  const nodes = nodesById(document);
  const link = withGenericPorts({ id: 'new', sourceNodeId: sourceId, targetNodeId: targetId });
  return (
    edgeFault(link, nodes) === undefined &&
    !document.edges.some(
      (edge) =>
        edge.sourceNodeId === sourceId &&
        edge.targetNodeId === targetId &&
        canvasEdgePurpose(edge, nodes) === 'input',
    )
  );
}

/**
 * Judges what a change brings, never what was there: one bad link in a stored canvas must stop no edit elsewhere.
 */
export function isSoundGraphChange(before: Graph, after: Graph): boolean {
  const old = nodesById(before);
  const nodes = new Map(after.nodes.map((node) => [node?.id, node]));
  if (nodes.size !== after.nodes.length) return false;
  const relinked = new Set<string>();
  for (const node of after.nodes) {
    const known = old.get(node?.id);
    if (known === node) continue;
    if (!isValidCanvasNode(node) && (!known || isValidCanvasNode(known))) return false;
    if (known && !hasSameLinks(known, node)) relinked.add(node.id);
  }
  const known = new Set(before.edges);
  const added = before.edges === after.edges ? [] : after.edges.filter((edge) => !known.has(edge));
  const touched =
    relinked.size === 0 ? [] : after.edges.filter((edge) => known.has(edge) && touches(edge, relinked));
  if (added.length + touched.length === 0) return true;
  const oldEdges = new Map(before.edges.map((edge) => [edge?.id, edge]));
  const wasBad = (edge: CanvasEdge) => {
    const known = oldEdges.get(edge?.id);
    return known !== undefined && !isValidCanvasEdge(known, before.nodes, old);
  };
  return (
    [...added, ...touched].every((edge) => isValidCanvasEdge(edge, after.nodes, nodes) || wasBad(edge)) &&
    areNewAmong(added, after.edges, nodes)
  );
}

const touches = ({ sourceNodeId, targetNodeId }: CanvasEdge, ids: ReadonlySet<string>): boolean =>
  ids.has(sourceNodeId) || ids.has(targetNodeId);

/** Moving a node or giving it another size changes nothing for its links. */
const hasSameLinks = (one: CanvasNode, other: CanvasNode): boolean =>
  one.data === other.data && one.type === other.type && one.parentId === other.parentId;

/** No two edges have the same id or mean the same, and each native input takes one link. */
function areNewAmong(added: readonly CanvasEdge[], edges: readonly CanvasEdge[], nodes: NodesById): boolean {
  if (added.length === 0) return true;
  const taken = new Map<string, number>();
  const marksOf = (edge: CanvasEdge): string[] => [
    `id ${edge.id}`,
    ...(isComfyNativeLink(edge) ? [`input ${edge.targetNodeId} ${edge.targetPortId}`] : []),
    ...(mayRepeat(edge) ? [] : [`key ${canvasEdgeKey(edge, nodes)}`]),
  ];
  for (const edge of edges) for (const mark of marksOf(edge)) taken.set(mark, (taken.get(mark) ?? 0) + 1);
  return added.every((edge) => marksOf(edge).every((mark) => taken.get(mark) === 1));
}

/** What makes two edges one. A ComfyUI card may feed several inputs of another. */
export const canvasEdgeKey = (edge: CanvasEdge, nodes: NodesById): string =>
  `${edge.sourceNodeId}>${edge.targetNodeId}:${isComfyNativeLink(edge) ? edge.targetPortId : canvasEdgePurpose(edge, nodes)}`;

const mayRepeat = (edge: CanvasEdge): boolean =>
  isGenericLink(edge) && (edge.semanticType === undefined || edge.semanticType === 'derivation');
