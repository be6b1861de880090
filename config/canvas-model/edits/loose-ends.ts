import type { CanvasDocument, CanvasNode, CanvasSticker } from '../../contracts/canvas-document.ts';
import { nodesById } from '../document/document-index.ts';

/**
 * Lets go of what held on to nodes that are gone: edges end, members leave, stickers stay where they are. The store
 * refuses a canvas with references into nothing.
 */
export function withoutLooseEnds(document: CanvasDocument): CanvasDocument {
  const present = nodesById(document);
  const isGone = (id: string | undefined): boolean => Boolean(id) && !present.has(id!);
  const nodes = changedList(document.nodes, (node) => (isGone(node.parentId) ? withoutParent(node) : node));
  const edges = document.edges.some((edge) => isGone(edge.sourceNodeId) || isGone(edge.targetNodeId))
    ? document.edges.filter((edge) => present.has(edge.sourceNodeId) && present.has(edge.targetNodeId))
    : document.edges;
  const stickers = changedList(document.stickers ?? [], (sticker) => {
    if (!isGone(sticker.targetId)) return sticker;
    const { targetId: _id, targetOffset: _offset, targetAnchor: _anchor, ...free } = sticker;
    return free as CanvasSticker;
  });
  const isWhole =
    nodes === document.nodes && edges === document.edges && stickers === (document.stickers ?? stickers);
  return isWhole ? document : { ...document, nodes, edges, ...(document.stickers && { stickers }) };
}

/** The document without some nodes, and without all that held on to them. */
export const withoutNodes = (document: CanvasDocument, ids: ReadonlySet<string>): CanvasDocument =>
  withoutLooseEnds({ ...document, nodes: document.nodes.filter(({ id }) => !ids.has(id)) });

export function withoutParent({ parentId: _, ...free }: CanvasNode): CanvasNode {
  return free;
}

function changedList<Item>(list: Item[], change: (item: Item) => Item): Item[] {
  const changed = list.map(change);
  return changed.every((item, index) => item === list[index]) ? list : changed;
}
