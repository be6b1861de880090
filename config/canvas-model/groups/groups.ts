// Groups are frames that own other nodes. All coordinates are absolute, so joining and leaving a group moves
// nothing; only a layout does.
import type { CanvasDocument, CanvasMode, CanvasNode, Point, Size } from '../../contracts/canvas-document.ts';
import { randomUUID } from '../../contracts/values/random-uuid.ts';
import { ancestorsOf, nodesById } from '../document/document-index.ts';
import { withoutLooseEnds, withoutNodes, withoutParent } from '../edits/loose-ends.ts';
import { frameAround } from '../geometry/group-frame.ts';
import { canvasModeOf, fitGroupsToChildren, nodeBoxSize, nodePosition } from '../geometry/node-geometry.ts';
import { placedNode } from '../geometry/node-place.ts';
import { rewireGroupEdges } from './rewired-edges.ts';

/**
 * The order of nodeIds matters: the first group among them survives and the other groups dissolve
 * into it.
 */
export interface GroupRequest {
  nodeIds: readonly string[];
  /** For a new group. */
  groupId?: string;
  /**
   * Used only as the title of a new group that is not made by hand; a group that takes others in
   * keeps its title.
   */
  label?: string;
  layout?: 'grid' | 'vertical';
}

/**
 * When changed is false, document is the very object passed in and groupId is null, even if a
 * group was selected.
 */
export interface GroupAnswer {
  changed: boolean;
  document: CanvasDocument;
  groupId: string | null;
  /** Selected nodes that are missing or already sit in a group. */
  skippedNodes: string[];
}

export interface UngroupAnswer {
  changed: boolean;
  document: CanvasDocument;
  removed: boolean;
  /**
   * The direct children of the removed group, in document order; deeper nodes keep their parent
   * and are not listed.
   */
  updatedNodeIds: string[];
}

/** What a person groups on the screen looks otherwise than what an agent groups, and links to a merged group live on. */
export interface GroupManner {
  /**
   * Also decides how the frame is measured and whether a surviving group keeps its stored boxes
   * for the other mode.
   */
  byHand?: boolean;
}

const GRID_GAP = 24;
/**
 * Stands in for a node that has no size stored at all, neither for the mode nor of its own.
 */
const DEFAULT_SIZE: Size = { width: 320, height: 120 };
const GROUP_Z_INDEX = -100;
const MAX_TITLE_LENGTH = 40;

/** Groups the selection; a selected group takes the others in. Nothing changes when there is nothing to join. */
export function groupCanvas(
  document: CanvasDocument,
  request: GroupRequest,
  { byHand = false }: GroupManner = {},
): GroupAnswer {
  const nodes = nodesById(document);
  // A Set keeps the order of first mention, on which the choice of the surviving group rests.
  const ids = [...new Set(request.nodeIds)];
  const selected = ids.flatMap((id) => nodes.get(id) ?? []);
  const [target, ...dissolved] = selected.filter((node) => node.type === 'group');
  const others = selected.filter((node) => node.type !== 'group');
  const loose = new Set(others.filter((node) => !node.parentId).map(({ id }) => id));
  const skippedNodes = [
    ...ids.filter((id) => !nodes.has(id)),
    ...others.filter((node) => node.parentId).map(({ id }) => id),
  ];
  const unchanged: GroupAnswer = { changed: false, document, groupId: null, skippedNodes };
  // A surviving group needs one loose node or one more group to take in; a new group needs two
  // loose nodes. A card and another card's member are therefore not enough.
  if (target ? loose.size + dissolved.length === 0 : loose.size < 2) {
    return unchanged;
  }
  const groupId = target?.id ?? (request.groupId || `group_${randomUUID().replaceAll('-', '')}`);
  // Checked only after the early return, so a selection too small to group never throws over a
  // taken id.
  if (!target && nodes.has(groupId)) throw new Error('canvas_group_id_exists');

  const dissolvedIds = new Set(dissolved.map(({ id }) => id));
  // The group that stays, and the groups around it, cannot become its own content.
  const around = new Set(target ? [target, ...ancestorsOf(target, nodes)] : []);
  const joined = document.nodes
    .filter((node) => !dissolvedIds.has(node.id))
    .map((node) => {
      // The children of a dissolving group join even if they were not selected themselves.
      const loses = node.parentId !== undefined && dissolvedIds.has(node.parentId);
      if (loses && around.has(node)) {
        // The walk uses the original nodes, in which the dissolved groups are still present;
        // without them the chain to the outer group would break off.
        const outer = ancestorsOf(node, nodes).find(({ id }) => !dissolvedIds.has(id));
        return outer ? { ...node, parentId: outer.id } : withoutParent(node);
      }
      return loses || loose.has(node.id) ? { ...node, parentId: groupId } : node;
    });
  const isMember = (node: CanvasNode) => node.parentId === groupId;
  // Nodes that neither join nor lose a parent pass through the map as the same object, so a member
  // that is a different object has just joined. By hand, merging two empty groups thus changes
  // nothing, while an agent's request does dissolve the second.
  if (byHand && !joined.some((node) => isMember(node) && nodes.get(node.id) !== node)) return unchanged;
  const activeMode = canvasModeOf(document);
  // Besides the current mode, each mode counts in which at least one member has a stored place.
  const modes = new Set<CanvasMode>([
    activeMode,
    ...joined.filter(isMember).flatMap((node) => Object.keys(node.positionsByMode ?? {}) as CanvasMode[]),
  ]);
  // Each round lays out one mode and hands its list to the next, so the places of both modes end
  // up on the same nodes.
  const laidOut = request.layout
    ? [...modes].reduce(
        (list, mode) => layOut(list, groupId, mode, mode === activeMode, request.layout === 'vertical'),
        joined,
      )
    : joined;
  // Read again after the layout, since moved nodes are new objects and the frame has to enclose
  // their new places.
  const members = laidOut.filter(isMember);
  const frame = byHand ? drawnFrame(members, activeMode) : storedFrame(members, modes, activeMode);
  // A group left without members gets an empty frame and so keeps its box. A new group goes to the
  // front of the list.
  const grouped = target
    ? laidOut.map((node) =>
        node.id === groupId ? framed(node, members.length > 0 ? frame : {}, byHand) : node,
      )
    : [newGroup(groupId, frame, byHand ? undefined : titleOf(request.label, members.length)), ...laidOut];
  // Only by hand are the dissolved ids mapped to the survivor; otherwise the map is empty and
  // rewiring gets no replacement for them.
  const replaced = new Map(byHand ? [...dissolvedIds].map((id) => [id, groupId]) : []);
  const edges = target ? rewireGroupEdges(document, grouped, replaced) : document.edges;
  return {
    changed: true,
    document: withoutLooseEnds({ ...document, nodes: grouped, edges }),
    groupId,
    skippedNodes,
  };
}

/** The grouping of the canvas view. Of several selected groups the one stays that comes first in the document. */
export function groupSelection(
  document: CanvasDocument,
  selectedIds: readonly string[],
  newGroupId: string,
): CanvasDocument {
  const wanted = new Set(selectedIds);
  // Puts the ids in document order, because groupCanvas keeps the first group it is given. Unknown
  // ids drop out here.
  const nodeIds = document.nodes.filter(({ id }) => wanted.has(id)).map(({ id }) => id);
  // Both calls start from the untouched document, so the second does the whole grouping anew with
  // more ids and can use the same new id.
  const group = (ids: readonly string[]) =>
    groupCanvas(document, { nodeIds: ids, groupId: newGroupId }, { byHand: true });
  const chosen = group(nodeIds);
  // A merge answers with the id of an existing group, and then nothing is taken in beyond the
  // selection.
  const isNew = chosen.changed && chosen.groupId === newGroupId;
  const framed = isNew ? strangersIn(chosen.document, newGroupId) : [];
  const answer = framed.length > 0 ? group([...nodeIds, ...framed]) : chosen;
  // The group may lie in another one, which grows with it.
  return answer.changed ? fitGroupsToChildren({ ...answer.document, lastModified: Date.now() }) : document;
}

/** What lies inside the frame looks like a member, and would stay behind when the group moves. */
function strangersIn(document: CanvasDocument, groupId: string): string[] {
  const mode = canvasModeOf(document);
  const boxOf = (node: CanvasNode) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) });
  // Present for certain, because the caller asks only after a group with this id was made.
  const frame = boxOf(nodesById(document).get(groupId)!);
  // Groups are left out: as part of the second call's selection, one would become the target
  // instead of the new group. Nodes with a parent would only be skipped.
  return document.nodes
    .filter((node) => !node.parentId && node.type !== 'group')
    .filter((node) => {
      const { x, y, width, height } = boxOf(node);
      // Bounds are inclusive: a card that touches the frame from within counts, one that sticks
      // out by a single unit does not.
      const isAcross = x >= frame.x && x + width <= frame.x + frame.width;
      return isAcross && y >= frame.y && y + height <= frame.y + frame.height;
    })
    .map(({ id }) => id);
}

export function ungroupCanvas(document: CanvasDocument, groupId: string): UngroupAnswer {
  if (!document.nodes.some((node) => node.id === groupId && node.type === 'group')) {
    return { changed: false, document, removed: false, updatedNodeIds: [] };
  }
  // Collected from the old document, as the parent links are what the removal takes away.
  const updatedNodeIds = document.nodes.filter((node) => node.parentId === groupId).map(({ id }) => id);
  return {
    changed: true,
    document: withoutNodes(document, new Set([groupId])),
    removed: true,
    updatedNodeIds,
  };
}

type Frame = Required<Pick<CanvasNode, 'position' | 'size' | 'positionsByMode' | 'sizesByMode'>>;

function newGroup(id: string, frame: Frame, title: string | undefined): CanvasNode {
  const { position, size, positionsByMode, sizesByMode } = frame;
  // A missing title is the sign for a group made by hand, so title and look cannot be mixed.
  const look =
    title === undefined
      ? { data: { title: '分组', color: 'ivory', collapsed: false }, zIndex: 0 }
      : {
          data: { title, color: 'purple', collapsed: false, coordinateSpace: 'absolute' },
          zIndex: GROUP_Z_INDEX,
        };
  return { id, type: 'group', position, size, positionsByMode, sizesByMode, ...look };
}

/** An agent's grouping forgets the frames of modes in which no member has a place. */
function framed(group: CanvasNode, frame: Partial<Frame>, keepsOtherModes: boolean): CanvasNode {
  // Spreading the frame swaps both per-mode maps as a whole. With an empty frame the group's own
  // maps stay.
  if (!keepsOtherModes) return { ...group, ...frame };
  return {
    ...group,
    ...frame,
    positionsByMode: { ...group.positionsByMode, ...frame.positionsByMode },
    sizesByMode: { ...group.sizesByMode, ...frame.sizesByMode },
  };
}

function titleOf(label: string | undefined, memberCount: number): string {
  // Trimmed before it is cut, so leading blanks do not use up the 40 characters.
  return (label || `分组 ${memberCount} 个节点`).trim().slice(0, MAX_TITLE_LENGTH);
}

/**
 * Places the direct members in a grid for one mode and carries along what sits inside them. It
 * expects the list in which the new parents are already set. Without members there are no places,
 * and the nodes come back as they were.
 */
function layOut(
  nodes: CanvasNode[],
  groupId: string,
  mode: CanvasMode,
  isActive: boolean,
  isVertical: boolean,
): CanvasNode[] {
  const members = nodes.filter((node) => node.parentId === groupId);
  const points = members.map((node) => pointIn(node, mode));
  const sizes = members.map((node) => sizeIn(node, mode));
  // Rounded up so that the grid is at least as wide as it is high: 4 members give 2 columns, 5
  // give 3.
  const columns = isVertical ? 1 : Math.ceil(Math.sqrt(members.length));
  // One cell size serves all members, taken from the widest and the highest, so members of unequal
  // size cannot overlap.
  const cellWidth = Math.max(...sizes.map(({ width }) => width)) + GRID_GAP;
  const cellHeight = Math.max(...sizes.map(({ height }) => height)) + GRID_GAP;
  // The grid starts at the top left corner of the area the members took up before, so the group
  // stays about where it was.
  const left = Math.min(...points.map(({ x }) => x));
  const top = Math.min(...points.map(({ y }) => y));
  const places = new Map(
    members.map((node, index) => [
      node.id,
      { x: left + (index % columns) * cellWidth, y: top + Math.floor(index / columns) * cellHeight },
    ]),
  );
  const byId = new Map(nodes.map((node) => [node.id, node]));

  function placeOf(node: CanvasNode): Point | undefined {
    if (places.has(node.id)) return places.get(node.id);
    // What sits in a member that is itself a group moves along with it.
    const carrier = ancestorsOf(node, byId).find(({ id }) => places.has(id));
    if (carrier === undefined) return undefined;
    // The node moves by the same distance as its carrier: at (7, 8) in a member that goes from (0,
    // 0) to (344, 0), it ends at (351, 8).
    const [own, from, to] = [pointIn(node, mode), pointIn(carrier, mode), places.get(carrier.id)!];
    return { x: own.x + to.x - from.x, y: own.y + to.y - from.y };
  }

  return nodes.map((node) => {
    const place = placeOf(node);
    if (!place) return node;
    // Only the current mode goes through placedNode. For another mode just the map entry is
    // written, so the node's plain position stays as it is.
    if (isActive) return placedNode(node, mode, { position: place });
    return { ...node, positionsByMode: { ...node.positionsByMode, [mode]: place } };
  });
}

/**
 * Measures with the canvas helpers and yields an entry for the current mode alone; framed then
 * adds the entry of the other mode from the group itself.
 */
function drawnFrame(members: readonly CanvasNode[], mode: CanvasMode): Frame {
  const { position, size } = frameAround(
    members.map((node) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) })),
  );
  return { position, size, positionsByMode: { [mode]: position }, sizesByMode: { [mode]: size } };
}

/**
 * Works from the stored numbers and frames each mode separately, since members may lie elsewhere
 * in the other one. The plain position and size are those of the current mode.
 */
function storedFrame(members: readonly CanvasNode[], modes: Iterable<CanvasMode>, active: CanvasMode): Frame {
  const frameIn = (mode: CanvasMode) =>
    frameAround(members.map((node) => ({ ...pointIn(node, mode), ...sizeIn(node, mode) })));
  const frames = [...modes].map((mode) => [mode, frameIn(mode)] as const);
  return {
    ...frameIn(active),
    positionsByMode: Object.fromEntries(frames.map(([mode, { position }]) => [mode, position])),
    sizesByMode: Object.fromEntries(frames.map(([mode, { size }]) => [mode, size])),
  };
}

function pointIn(node: CanvasNode, mode: CanvasMode): Point {
  // A node without a place in this mode is taken to stand at its plain position, and a missing or
  // unusable coordinate counts as 0.
  const point = node.positionsByMode?.[mode] ?? node.position;
  return { x: numberOf(point?.x), y: numberOf(point?.y) };
}

function sizeIn(node: CanvasNode, mode: CanvasMode): Size {
  // The default replaces only a missing size. A size whose width is no number gives a width of 0,
  // not 320.
  const size = node.sizesByMode?.[mode] ?? node.size ?? DEFAULT_SIZE;
  return { width: numberOf(size.width), height: numberOf(size.height) };
}

/**
 * Numeric text such as '12' is read as 12, while NaN and infinite values become 0. A single NaN
 * would otherwise spread through Math.min and Math.max to the whole layout.
 */
function numberOf(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}
