// Puts new nodes on the canvas: in a free place of the view, or at the end of a link.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import {
  findNearestFreePosition,
  placeInGroupOf,
  placeNodeNear,
} from '../../../config/canvas-model/geometry/node-placement.ts';
import { nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import type {
  CanvasDocument,
  CanvasNode,
  CanvasViewport,
  Point,
  Size,
} from '../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { screenToCanvasPoint, visibleCanvasBox } from '../../model/viewport/viewport-math.ts';
import { CANVAS_INTERACTION } from '../gestures/canvas-interaction.ts';
import { newNodeGeometry } from './node-factory.ts';

/**
 * Builds new nodes and finds places for them. A node is made by newNodeGeometry first, because its
 * size is needed to place it. The function from createAddNode then asks the host for a free place,
 * or else placeNodeInViewport, while nodeAfterLink takes the drop point, or else placedBeside. The
 * document is only read here; a new node enters it through host.addNode.
 */
export interface AddNodeHost {
  document(): CanvasDocument;
  viewport(): CanvasViewport;
  addNode(node: CanvasNode): void;
  /** Where the new node has room; else in the middle of the screen. */
  freePlace?(node: CanvasNode): Point;
}

export type HandleAddNode = (
  kind: string,
  text?: string,
  clipTitle?: string,
  extra?: unknown,
  options?: { skipLocalAdd?: boolean },
) => CanvasNode;

export function createAddNode(host: AddNodeHost): HandleAddNode {
  return function handleAddNode(kind, text, clipTitle, extra, { skipLocalAdd = false } = {}) {
    const screen = canvasScreenSize();
    const viewport = host.viewport();
    const centre = screenToCanvasPoint(screen.width / 2, screen.height / 2, viewport);
    // Text is used only for kinds that are written in place, and a blank clipTitle is left out.
    // Fields of extra come last and win over both.
    const data = {
      ...(text && nodeKind(kind)?.isWrittenInPlace ? { title: text, text } : {}),
      ...(clipTitle?.trim() ? { clipTitle: clipTitle.trim() } : {}),
      ...objectOf(extra),
    };
    // The centre is provisional: position replaces it below.
    const created = newNodeGeometry(kind, centre, data);
    const position =
      host.freePlace?.(created) ?? placeNodeInViewport(host.document(), created.size, viewport, screen);
    const node = { ...created, position };
    // With skipLocalAdd the node is placed and returned, but adding it is left to the caller.
    if (!skipLocalAdd) host.addNode(node);
    return node;
  };
}

/** In the middle of the view, or in a free place of it. */
export function placeNodeInViewport(
  document: CanvasDocument,
  size: Size,
  viewport: CanvasViewport,
  screenSize: Size,
): Point {
  const visible = visibleCanvasBox(viewport, screenSize);
  // In a view 1000 wide that starts at x 0, a node 350 wide goes to x 325.
  const centred = {
    x: visible.x + (visible.width - size.width) / 2,
    y: visible.y + (visible.height - size.height) / 2,
  };
  return placeNodeNear(document, centred, size, visible);
}

/** The node that continues a link: where it was dropped, or beside its source. */
export function nodeAfterLink(
  document: CanvasDocument,
  sourceId: string,
  type: string,
  droppedAt: Point | undefined,
): CanvasNode {
  const node = newNodeGeometry(type);
  // The middle of the node's left side lands on the drop point: dropped at y 500, a node 320 high
  // gets y 340.
  if (droppedAt) return { ...node, position: { x: droppedAt.x, y: droppedAt.y - node.size.height / 2 } };
  return placedBeside(document, sourceId, node);
}

export function placedBeside(document: CanvasDocument, sourceId: string, node: CanvasNode): CanvasNode {
  const source = nodesById(document).get(sourceId);
  // Without its source the node keeps the position it was made with.
  if (!source) return node;
  // A place in the source's group goes before a free one on the canvas.
  const inGroup = placeInGroupOf(document, source, node.size);
  if (inGroup) return { ...node, ...inGroup };
  // Nodes can stand elsewhere in the other mode, so the source's place and width are read in the
  // current one.
  const mode = canvasModeOf(document);
  const { x, y } = nodePosition(source, mode);
  // The search starts to the right of the source, level with its top.
  const anchor = { x: x + nodeBoxSize(source, mode).width + CANVAS_INTERACTION.connectSpawnOffset, y };
  return { ...node, position: findNearestFreePosition(document, anchor, node.size) };
}

export function canvasScreenSize(): Size {
  // This is the browser's document, not a canvas document. Without the element, the size of the
  // window serves.
  const element = document.getElementById('canvas-viewport');
  const { width, height } = element?.getBoundingClientRect() ?? { width: innerWidth, height: innerHeight };
  return { width, height };
}
