// Who moves a group takes its members along. Whoever moves one of these meanwhile contradicts nothing: both moves count.
import type { CanvasDocument, CanvasMode, CanvasNode, Point } from '../../contracts/canvas-document.ts';
import { childrenOf, nodesById } from '../document/document-index.ts';
import { nodePosition } from '../geometry/node-geometry.ts';
import { movedNode, placedNode, samePoint } from '../geometry/node-place.ts';

export interface GroupMove {
  /** How far all members have moved together; one alone may have been moved by itself. */
  by?: Point;
  /** Some member is where it was. */
  isStill: boolean;
}

export type GroupMoves = (groupId: string) => GroupMove;

/** What has become of the members of groups since `base`. */
export function groupMoves(base: CanvasDocument, side: CanvasDocument, mode: CanvasMode): GroupMoves {
  const known = new Map<string, GroupMove>();
  return (groupId) => {
    const move = known.get(groupId) ?? moveOf(base, side, groupId, mode);
    known.set(groupId, move);
    return move;
  };
}

function moveOf(base: CanvasDocument, side: CanvasDocument, groupId: string, mode: CanvasMode): GroupMove {
  const before = nodesById(base);
  const moves = childrenOf(side, groupId).flatMap((node) => {
    const old = before.get(node.id);
    if (old?.parentId !== groupId) return [];
    const [from, to] = [nodePosition(old, mode), nodePosition(node, mode)];
    return { x: to.x - from.x, y: to.y - from.y };
  });
  const [by, ...others] = moves;
  const isStill = moves.some(({ x, y }) => x === 0 && y === 0);
  const isTogether = by && !isStill && others.length > 0 && others.every((move) => samePoint(move, by));
  return { isStill, ...(isTogether && { by }) };
}

/**
 * Both sides of a changed node, in one place where one of them moved it and the other one its group. Where no member is still
 * in place, the one side may know of the other's move already.
 */
export function withBothMoves(
  base: CanvasNode,
  local: CanvasNode,
  incoming: CanvasNode,
  { mode, ofLocal, ofIncoming }: { mode: CanvasMode; ofLocal: GroupMoves; ofIncoming: GroupMoves },
): [CanvasNode, CanvasNode] {
  const { parentId } = base;
  const isMember = parentId !== undefined && local.parentId === parentId && incoming.parentId === parentId;
  if (!isMember) return [local, incoming];
  const [own, theirs] = [ofLocal(parentId), ofIncoming(parentId)];
  const by = theirs.isStill ? own.by : own.isStill ? theirs.by : undefined;
  const movedAlone = own.by ? incoming : local;
  if (!by || samePoint(nodePosition(movedAlone, mode), nodePosition(base, mode))) return [local, incoming];
  const { position } = movedNode(movedAlone, by.x, by.y, mode);
  return [placedNode(local, mode, { position }), placedNode(incoming, mode, { position })];
}
