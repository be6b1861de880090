// What another class makes of a ComfyUI node, and of the links that no longer fit it.
import {
  compatibleComfyNativeLink,
  isComfyNativeLink,
} from '../../../../config/canvas-model/kinds/comfy-native-node.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { dataOf, type NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import type { ComfyNodeCatalogEntry } from '../../../media-actions/workflows/comfy-node-catalog.ts';

type Chosen = Pick<ComfyNodeCatalogEntry, 'className' | 'label' | 'ports'>;

export function comfyClassData({ className, label, ports }: Chosen, before: NodeData = {}) {
  // Input values are kept only while the class stays the same, since another class may not have
  // those inputs. comfyRunId is listed as undefined because the result is spread over the old
  // data: leaving the key out would keep the old run id.
  const isSame = before.comfyNodeClass === className;
  return {
    comfyNativeNode: true,
    comfyNodeClass: className,
    comfyNativePorts: ports,
    comfyNodeInputs: (isSame && before.comfyNodeInputs) || {},
    comfyRunId: undefined,
    title: label,
    name: label,
    status: 'ready',
  };
}

/** The same document when the node is of that class already. */
export function withComfyClass(document: CanvasDocument, nodeId: string, chosen: Chosen): CanvasDocument {
  const node = document.nodes.find(({ id }) => id === nodeId);
  const before = dataOf(node);
  // A node of the right class that has no ports yet still goes on, to be given them; its input
  // values stay.
  const isSame = before.comfyNodeClass === chosen.className && before.comfyNativePorts;
  if (!node || isSame) return document;
  const changed = { ...node, data: { ...node.data, ...comfyClassData(chosen, before) } };
  const nodes = document.nodes.map((each) => (each === node ? changed : each));
  // Built from the new nodes, so that links are judged by the changed ports.
  const byId = new Map(nodes.map((each) => [each.id, each]));
  const edges = document.edges.filter((edge) => {
    const touches = edge.sourceNodeId === nodeId || edge.targetNodeId === nodeId;
    // Links between other nodes, and links of this node that aren't native ones, stay without a
    // check.
    if (!touches || !isComfyNativeLink(edge)) return true;
    return compatibleComfyNativeLink(byId.get(edge.sourceNodeId), byId.get(edge.targetNodeId), edge);
  });
  return { ...document, nodes, edges };
}
