// Which links may end in the typed ports of custom nodes and of native ComfyUI cards.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { isNonBlank } from '../../contracts/json-values.ts';
import { compatibleComfyNativeLink, isComfyNativeLink } from '../kinds/comfy-native-node.ts';
import { customNodeContract } from '../kinds/custom-nodes.ts';

const DATA_TYPES: readonly unknown[] = customNodeContract.dataTypes;

/** Expects nodes and edges that are well formed in themselves. */
export function requireCustomNodePorts(document: Pick<CanvasDocument, 'nodes' | 'edges'>) {
  // Only file nodes have ports of their own.
  const files = new Map<string, CanvasNode>();
  for (const node of document.nodes) {
    if (node.type === 'file') files.set(node.id, node);
    if (!isCustomNode(node)) continue;
    const { customNodeInputTypes, customNodeOutputTypes } = node.data;
    if (!isPortList(customNodeInputTypes) || !isPortList(customNodeOutputTypes)) {
      throw new Error('project_document_custom_ports_invalid');
    }
  }

  const nativeInputs = new Set<string>();
  for (const edge of document.edges) {
    if (isGenericLink(edge)) continue;
    const source = files.get(edge.sourceNodeId);
    const target = files.get(edge.targetNodeId);
    if (isComfyNativeLink(edge)) {
      const input = `${edge.targetNodeId} ${edge.targetPortId}`;
      if (nativeInputs.has(input) || !compatibleComfyNativeLink(source, target, edge)) {
        throw new Error('project_document_comfy_edge_invalid');
      }
      nativeInputs.add(input);
    } else if (!fitsOutput(source, edge) || !fitsInput(target, edge)) {
      throw new Error('project_document_custom_edge_invalid');
    }
  }
}

export function isCustomNode(node: CanvasNode | undefined): node is CanvasNode {
  return node?.type === 'file' && isNonBlank(node.data.customNodeTypeId);
}

function isPortList(value: unknown): boolean {
  if (value === undefined) return true;
  return (
    Array.isArray(value) &&
    value.length <= customNodeContract.maxPorts &&
    value.every((type) => DATA_TYPES.includes(type))
  );
}

function isGenericLink(edge: CanvasEdge): boolean {
  return edge.sourcePortId === 'canvas-source' && edge.targetPortId === 'canvas-target';
}

function fitsOutput(source: CanvasNode | undefined, edge: CanvasEdge): boolean {
  const types = isCustomNode(source) ? source.data.customNodeOutputTypes : undefined;
  return fitsPort(types, 'custom-out', edge.sourcePortId, edge.dataType);
}

function fitsInput(target: CanvasNode | undefined, edge: CanvasEdge): boolean {
  const types = isCustomNode(target) ? target.data.customNodeInputTypes : undefined;
  return fitsPort(types, 'custom-in', edge.targetPortId, edge.dataType);
}

/** A node without a list of declared types takes any link. */
function fitsPort(types: unknown, prefix: string, portId: unknown, dataType: unknown): boolean {
  if (!Array.isArray(types)) return true;
  return types.some((type, index) => portId === `${prefix}-${index}` && type === dataType);
}
