// The size that a card takes from its content and the frame that a group draws around its members are nobody's edit.
// Two sides that come to different ones don't contradict each other.
import type { CanvasMode, CanvasNode } from '../../contracts/canvas-document.ts';
import { equalJson } from '../../contracts/json-values.ts';
import { isCollapsedGroup, nodePosition } from '../geometry/node-geometry.ts';
import { samePoint } from '../geometry/node-place.ts';
import { sameSize, sizeModeOf } from '../kinds/auto-node-size.ts';

export interface BoxMerge {
  mode: CanvasMode;
  /** Groups that have members on both sides. */
  framedGroups: ReadonlySet<string>;
}

const SIZE_MEMBERS = ['size', 'sizeMode', 'sizesByMode', 'sizeModesByMode'] as const;
const FRAME_MEMBERS = [...SIZE_MEMBERS, 'position', 'positionsByMode'] as const;

/** Both sides of a changed node, in agreement unless a person chose the box on each of them. */
export function withAgreedBox(
  base: CanvasNode,
  local: CanvasNode,
  incoming: CanvasNode,
  { mode, framedGroups }: BoxMerge,
): [CanvasNode, CanvasNode] {
  const isFrame = framedGroups.has(base.id) && !isCollapsedGroup(local) && !isCollapsedGroup(incoming);
  const isByHand = (node: CanvasNode) => sizeModeOf(node, mode) === 'manual';
  const isChanged = (node: CanvasNode) =>
    isByHand(node) !== isByHand(base) ||
    !sameSize(node.sizesByMode?.[mode] ?? node.size, base.sizesByMode?.[mode] ?? base.size) ||
    (isFrame && !samePoint(nodePosition(node, mode), nodePosition(base, mode)));

  if (isByHand(local) && isByHand(incoming)) return [local, incoming];
  const isIncomingKept = isChanged(incoming) && (!isChanged(local) || isByHand(incoming));
  const members = isFrame ? FRAME_MEMBERS : SIZE_MEMBERS;
  return isIncomingKept
    ? [withMembersOf(local, incoming, members), incoming]
    : [local, withMembersOf(incoming, local, members)];
}

function withMembersOf(
  node: CanvasNode,
  other: CanvasNode,
  members: readonly (keyof CanvasNode)[],
): CanvasNode {
  const differing = members.filter((name) => !equalJson(node[name], other[name]));
  if (differing.length === 0) return node;
  const named = Object.entries({
    ...node,
    ...Object.fromEntries(differing.map((name) => [name, other[name]])),
  });
  return Object.fromEntries(named.filter(([, value]) => value !== undefined)) as unknown as CanvasNode;
}
