// What another class makes of a ComfyUI node, and of the links that no longer fit it.
import {
  compatibleComfyNativeLink,
  isComfyNativeLink,
} from '../../../../config/canvas-model/kinds/comfy-native-node.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import type { ComfyNodeCatalogEntry } from '../../../media-actions/workflows/comfy-node-catalog.ts';

type Chosen = Pick<ComfyNodeCatalogEntry, 'className' | 'label' | 'ports'>;

export function comfyClassData({ className, label, ports }: Chosen, before: CanvasNode['data'] = {}) {
  const isSame = before.comfyNodeClass === className;
  return {
    comfyNativeNode: true,
    comfyNodeClass: className,
    comfyNativePorts: ports,
    comfyNodeInputs: isSame ? objectOf(before.comfyNodeInputs) : {},
    comfyRunId: undefined,
    title: label,
    name: label,
    status: 'ready',
  };
}

/** The same document when the node is of that class already. */
export function withComfyClass(document: CanvasDocument, nodeId: string, chosen: Chosen): CanvasDocument {
  const node = document.nodes.find(({ id }) => id === nodeId);
  const isSame = node?.data.comfyNodeClass === chosen.className && node.data.comfyNativePorts;
  if (!node || isSame) return document;
  const changed = { ...node, data: { ...node.data, ...comfyClassData(chosen, node.data) } };
  const nodes = document.nodes.map((each) => (each === node ? changed : each));
  const byId = new Map(nodes.map((each) => [each.id, each]));
  const edges = document.edges.filter((edge) => {
    const touches = edge.sourceNodeId === nodeId || edge.targetNodeId === nodeId;
    if (!touches || !isComfyNativeLink(edge)) return true;
    return compatibleComfyNativeLink(byId.get(edge.sourceNodeId), byId.get(edge.targetNodeId), edge);
  });
  return { ...document, nodes, edges };
}
