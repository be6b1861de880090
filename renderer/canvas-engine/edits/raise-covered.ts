// A card that is put on others lies on top of them, wherever it stands in the document.

import { withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type { CanvasDocument, CanvasMode, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Rect, unionOf } from '../scene/rect-index.ts';

interface PlacedCard extends Rect {
  /**
   * Index in document.nodes, which decides who lies higher when two layers are equal.
   */
  order: number;
  layer: number;
}

/** Raises the nodes and their members together when a card that lies higher covers one of them. */
export function raiseCovered(document: CanvasDocument, ids: Iterable<string>): CanvasDocument {
  const mode = canvasModeOf(document);
  const raised = withDescendants(document, ids);
  // A group only passes the lift on to its members: it is neither measured nor given a new zIndex
  // itself.
  const isRaised = (node: CanvasNode) => node.type !== 'group' && raised.has(node.id);
  const own = document.nodes.flatMap((node, order) => (isRaised(node) ? placed(node, order, mode) : []));
  if (own.length === 0) return document;

  // One box around all raised cards serves as a cheap first test. A card can meet this box and
  // still miss each raised card, so the pairs are compared again below.
  const bounds = unionOf(own);
  const near: PlacedCard[] = [];
  document.nodes.forEach((node, order) => {
    if (node.type === 'group' || !node.position || raised.has(node.id)) return;
    const { x, y } = nodePosition(node, mode);
    // Most cards are elsewhere: no need to ask for their size.
    if (x >= bounds.right || y >= bounds.bottom) return;
    const card = placed(node, order, mode);
    if (overlap(card, bounds)) near.push(card);
  });
  const isCovered = own.some((card) => near.some((other) => liesAbove(other, card) && overlap(other, card)));
  if (!isCovered) return document;

  // A covering card was found, so near holds at least one card and the maximum is a finite number.
  const highest = Math.max(...near.map(({ layer }) => layer));
  const lowest = own.reduce((least, { layer }) => Math.min(least, layer), Infinity);
  // One lift for all keeps the raised cards in their order among themselves. With own layers 0 and
  // 2 and a highest neighbour of 5, the lift is 6 and they end at 6 and 8.
  const lift = highest + 1 - lowest;
  const nodes = document.nodes.map((node) =>
    isRaised(node) ? { ...node, zIndex: (node.zIndex ?? 0) + lift } : node,
  );
  return { ...document, nodes };
}

function placed(node: CanvasNode, order: number, mode: CanvasMode): PlacedCard {
  const { x, y } = nodePosition(node, mode);
  const { width, height } = nodeBoxSize(node, mode);
  return { order, layer: node.zIndex ?? 0, left: x, top: y, right: x + width, bottom: y + height };
}

/**
 * Equal layers subtract to 0, which is falsy, so the later place in the document wins.
 */
const liesAbove = (one: PlacedCard, other: PlacedCard): boolean =>
  (one.layer - other.layer || one.order - other.order) > 0;

/**
 * The comparisons are strict: cards that merely share an edge do not overlap.
 */
const overlap = (one: Rect, other: Rect): boolean =>
  one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top;
