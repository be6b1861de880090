// A card that is put on others lies on top of them, wherever it stands in the document.
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { withDescendants } from './document-index.ts';
import { canvasModeOf, nodeBoxSize, nodePosition } from './node-geometry.ts';
import { type Rect, unionOf } from './rect-index.ts';

/** Raises the nodes and their members together when a card that lies higher covers one of them. */
export function raiseCovered(document: CanvasDocument, ids: Iterable<string>): CanvasDocument {
  // Position and size depend on the document's mode, so both are read in the same one.
  const mode = canvasModeOf(document);
  const raised = withDescendants(document, ids);
  const placed = document.nodes.flatMap((node, order) => {
    // Groups neither cover nor are covered here, and a node without a position has no place to
    // compare.
    if (node.type === 'group' || !node.position) return [];
    const { x, y } = nodePosition(node, mode);
    const { width, height } = nodeBoxSize(node, mode);
    return [
      { id: node.id, order, layer: layerOf(node), left: x, top: y, right: x + width, bottom: y + height },
    ];
  });
  const own = placed.filter(({ id }) => raised.has(id));
  const others = placed.filter(({ id }) => !raised.has(id));
  // The same document is returned when there is nothing to raise, so a caller can tell by
  // identity.
  if (own.length === 0 || others.length === 0) return document;

  const bounds = unionOf(own);
  // The common bounds sort out far cards cheaply before the comparison in pairs.
  const near = others.filter((card) => overlap(card, bounds));
  // The higher layer lies on top; in the same layer it is the later one in the document.
  const isCovered = near.some((above) =>
    own.some((card) => (above.layer - card.layer || above.order - card.order) > 0 && overlap(above, card)),
  );
  if (!isCovered) return document;
  const highest = near.reduce((most, { layer }) => Math.max(most, layer), -Infinity);
  const lowest = own.reduce((least, { layer }) => Math.min(least, layer), Infinity);
  // All are lifted by the same amount, which keeps their order among themselves. With own layers 0
  // and 2 and a highest neighbour at 5 they rise by 6, to 6 and 8, so even the lowest lies above.
  const nodes = document.nodes.map((node) =>
    raised.has(node.id) && node.type !== 'group'
      ? { ...node, zIndex: layerOf(node) + highest + 1 - lowest }
      : node,
  );
  return { ...document, nodes };
}

const layerOf = ({ zIndex = 0 }: CanvasNode): number => zIndex;

/**
 * Cards that merely touch at a side don't overlap.
 */
const overlap = (one: Rect, other: Rect): boolean =>
  one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top;
