// The open canvas in short, for a model that hasn't read it yet.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { canvasModeOf } from '../../../config/canvas-model/geometry/node-geometry.ts';
import {
  canvasEdgePurpose,
  readCanvasNodeTitle,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import { isReexecutableWorkflowNode } from '../../../config/canvas-model/links/execution-plan.ts';
import {
  GENERIC_SOURCE_PORT,
  GENERIC_TARGET_PORT,
  resolveNodePorts,
} from '../../../config/canvas-model/links/node-ports.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isWholeNumber } from '../../../config/contracts/json-values.ts';
import { isArtifactProvenanceEdge } from './canvas-additions.ts';

/**
 * Writes the canvas as one JSON text with its settings, nodes, ports and edges, cut off at fixed
 * numbers so that a large canvas can't fill the model's context. The counts are those of the whole
 * canvas, and truncated tells whether either list was cut: with 250 nodes, nodeCount is 250, 200
 * are listed and truncated is true.
 */
const MAX_NODES = 200;
const MAX_EDGES = 400;

export function canvasSummaryForModel(document: CanvasDocument, authorityRevision: unknown): string {
  const { nodes, edges, version, title, viewport } = document;
  // Holds all nodes, not just the listed ones, so an edge to a node beyond the cut is still judged
  // with both ends known.
  const known = nodesById(document);
  // A revision that is zero, negative or no whole number is shown as null.
  return JSON.stringify({
    authorityRevision: isWholeNumber(authorityRevision) && authorityRevision > 0 ? authorityRevision : null,
    documentVersion: version,
    title,
    mode: canvasModeOf(document),
    locked: Boolean(document.canvasLocked),
    viewport,
    nodeCount: nodes.length,
    edgeCount: edges.length,
    nodes: nodes.slice(0, MAX_NODES).map((node) => ({
      id: node.id,
      type: node.type,
      title: readCanvasNodeTitle(node),
      position: node.position,
      size: node.size,
      ...(node.parentId && { parentId: node.parentId }),
      reexecutable: isReexecutableWorkflowNode(node),
      ports: portsOf(node),
    })),
    edges: edges.slice(0, MAX_EDGES).map((edge) => ({
      id: edge.id,
      source: edge.sourceNodeId,
      target: edge.targetNodeId,
      dataType: edge.dataType,
      sourcePortId: edge.sourcePortId,
      targetPortId: edge.targetPortId,
      purpose: canvasEdgePurpose(edge, known),
      artifactProvenance: isArtifactProvenanceEdge(edge, known),
    })),
    truncated: nodes.length > MAX_NODES || edges.length > MAX_EDGES,
  });
}

function portsOf(node: CanvasNode) {
  // This type shows no ports at all, not even the generic ones that any other node gets.
  if (node.type === 'story_timeline') return { inputs: [], outputs: [] };
  const { inputs, outputs } = resolveNodePorts(node);
  // The generic port comes first, and the set drops it from the rest if the node lists it too.
  const ids = (generic: string, ports: readonly { id: string }[]) => [
    ...new Set([generic, ...ports.map(({ id }) => id)]),
  ];
  return { inputs: ids(GENERIC_TARGET_PORT, inputs), outputs: ids(GENERIC_SOURCE_PORT, outputs) };
}
