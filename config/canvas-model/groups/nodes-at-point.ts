// What of a canvas lies under a point, as far as folded groups let it be seen.
import type { CanvasDocument, CanvasNode, Point } from '../../contracts/canvas-document.ts';
import { ancestorsOf, nodesById } from '../document/document-index.ts';
import { canvasModeOf, isCollapsedGroup, nodeBoxSize, nodePosition } from '../geometry/node-geometry.ts';

/** The innermost group there, for dropping nodes into it. */
export function findGroupAtPoint(
  document: CanvasDocument,
  point: Point,
  except?: ReadonlySet<string>,
): string | undefined {
  const nodes = nodesById(document);
  // Because nodesAtPoint skips folded content, a group inside a collapsed one is no drop target.
  const candidates = nodesAtPoint(document, point, (node) => node.type === 'group' && !except?.has(node.id));
  const area = ({ size }: CanvasNode) => (size ? size.width * size.height : 0);
  // Deeper nesting wins, then the higher zIndex, then the smaller area: of two root groups with
  // equal zIndex, 200 by 100 (20000) beats 400 by 300 (120000). A group without a size counts as
  // area 0. No candidate gives undefined.
  return candidates
    .map((node) => ({ node, depth: ancestorsOf(node, nodes).length }))
    .sort(
      (one, other) =>
        other.depth - one.depth ||
        (other.node.zIndex ?? 0) - (one.node.zIndex ?? 0) ||
        area(one.node) - area(other.node),
    )[0]?.node.id;
}

/**
 * Hits come in document order, not by what lies on top; whoever needs a single node has to rank
 * them.
 */
export function nodesAtPoint(
  document: CanvasDocument,
  { x, y }: Point,
  wanted: (node: CanvasNode) => boolean,
): CanvasNode[] {
  const mode = canvasModeOf(document);
  const nodes = nodesById(document);
  const collapsed = collapsedGroupIds(document);
  return document.nodes.filter((node) => {
    if (!node.position || !wanted(node)) return false;
    const { x: left, y: top } = nodePosition(node, mode);
    const { width, height } = nodeBoxSize(node, mode);
    // Borders count as inside: a box at x 10 with width 100 takes 10 to 110.
    const isInside = x >= left && x <= left + width && y >= top && y <= top + height;
    return isInside && !isHiddenInCollapsedGroup(node, nodes, collapsed);
  });
}

export function collapsedGroupIds({ nodes }: Pick<CanvasDocument, 'nodes'>): ReadonlySet<string> {
  return new Set(nodes.filter(isCollapsedGroup).map(({ id }) => id));
}

export function isHiddenInCollapsedGroup(
  node: CanvasNode,
  nodes: ReadonlyMap<string, CanvasNode>,
  collapsed: ReadonlySet<string>,
): boolean {
  // A folded group at the root can itself still be hit; only what lies in it is hidden, at any
  // depth.
  if (!node.parentId || collapsed.size === 0) return false;
  return ancestorsOf(node, nodes).some(({ id }) => collapsed.has(id));
}
