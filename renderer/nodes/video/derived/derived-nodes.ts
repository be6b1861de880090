// Nodes that a film leads to: a drawing over what is said in it, and a shot that is made from it.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { applyEdgeChanges } from '../../../../config/canvas-model/edits/change-lists.ts';
import { canvasEdgeKey } from '../../../../config/canvas-model/links/edge-validity.ts';
import { resolveNodePorts } from '../../../../config/canvas-model/links/node-ports.ts';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  DRAWING_ANIMATION_PRESET,
  type DrawingScene,
} from '../../../../config/contracts/drawingAnimation.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../../config/contracts/values/random-uuid.ts';
import { type DerivedNode, nodeBeside } from '../../media/derived-node.ts';

export interface NarrationSource {
  videoAssetId: string;
  /** Where in the film the drawing begins, in seconds. */
  start: number;
}

export const narrationNode = (
  document: CanvasDocument,
  film: CanvasNode,
  narrationSource: NarrationSource,
  drawingScene: DrawingScene,
): DerivedNode => {
  const { id: customNodeTypeId } = DRAWING_ANIMATION_PRESET;
  return nodeBeside(document, film, 'file', {
    title: '字幕动效',
    customNodeTypeId,
    drawingScene,
    narrationSource,
    // Whoever speaks in a film may be a stranger.
    ...(drawingScene.layers.length > 0 && { ofOthers: true }),
  });
};

/** `request` is what the new shot starts with. */
export const effectShotNode = (
  document: CanvasDocument,
  film: CanvasNode,
  request: JsonObject,
): DerivedNode => nodeBeside(document, film, 'video', request);

export type FrameRole = 'first-frame' | 'last-frame' | 'reference';

export interface FrameInput {
  role: FrameRole;
  sourceNodeId?: string;
}

const PORTS: Readonly<Record<FrameRole, string>> = {
  'first-frame': 'in_first_frame',
  'last-frame': 'in_last_frame',
  reference: 'in_ref_image',
};

/** A film begins and ends with one picture each; the same document when nothing changes. */
export function withFrameInputs(
  document: CanvasDocument,
  filmId: string,
  inputs: readonly FrameInput[],
): CanvasDocument {
  const nodes = nodesById(document);
  return inputs.reduce((now, { role, sourceNodeId }) => {
    const port = PORTS[role];
    const source = sourceNodeId === undefined ? undefined : nodes.get(sourceNodeId);
    const output = source && resolveNodePorts(source).outputs.find(({ dataType }) => dataType === 'frame');
    if (source && !output) return now;
    const item: CanvasEdge | undefined = output && {
      id: `edge_${randomUUID()}`,
      sourceNodeId: source!.id,
      sourcePortId: output.id,
      targetNodeId: filmId,
      targetPortId: port,
      dataType: 'frame',
      semanticType: 'derivation',
      purpose: 'input' as const,
      animated: false,
    };
    // Two nodes have one link: that of the picture gets its new meaning.
    const isReplaced = (edge: CanvasEdge) =>
      (edge.targetNodeId === filmId && edge.targetPortId === port && role !== 'reference') ||
      (item !== undefined && canvasEdgeKey(edge, nodes) === canvasEdgeKey(item, nodes));
    const removed = now.edges.filter(isReplaced).map(({ id }) => ({ type: 'remove' as const, id }));
    return applyEdgeChanges(now, [...removed, ...(item ? [{ type: 'add' as const, item }] : [])]);
  }, document);
}
