// Which links may end in the typed ports of custom nodes and of native ComfyUI cards.
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { isComfyNativeLink } from '../kinds/comfy-native-node.ts';
import { isPortList } from '../kinds/custom-nodes.ts';
import { portFault } from './edge-validity.ts';
import { isCustomNode, isGenericLink } from './node-ports.ts';

/** Expects nodes and edges that are well formed in themselves. */
export function requireCustomNodePorts(
  document: Pick<CanvasDocument, 'nodes' | 'edges'>,
  nodes: ReadonlyMap<string, CanvasNode> = new Map(document.nodes.map((node) => [node.id, node])),
) {
  // All port lists are judged before any edge, so an unreadable list is reported as such and not
  // as a bad link. A list left undefined passes.
  for (const node of document.nodes) {
    if (!isCustomNode(node)) continue;
    const { customNodeInputTypes, customNodeOutputTypes } = node.data;
    const lists = [customNodeInputTypes, customNodeOutputTypes].filter((types) => types !== undefined);
    if (!lists.every(isPortList)) {
      throw new Error('project_document_custom_ports_invalid');
    }
  }

  const nativeInputs = new Set<string>();
  for (const edge of document.edges) {
    if (isGenericLink(edge)) continue;
    // Both ends are taken as present: the exclamation marks only quiet the type check, and a
    // missing node would reach portFault as undefined.
    const source = nodes.get(edge.sourceNodeId)!;
    const fault = portFault(edge, source, nodes.get(edge.targetNodeId)!, { declaredOnly: true });
    if (isComfyNativeLink(edge)) {
      // Target and port together name one input. A second link to the same pair throws even when
      // its own ports fit, whichever node it comes from.
      const input = `${edge.targetNodeId} ${edge.targetPortId}`;
      if (fault || nativeInputs.has(input)) throw new Error('project_document_comfy_edge_invalid');
      nativeInputs.add(input);
    } else if (fault) throw new Error('project_document_custom_edge_invalid');
  }
}
