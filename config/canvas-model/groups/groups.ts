// Groups are frames that own other nodes. All coordinates are absolute, so joining and leaving a group moves
// nothing; only a layout does.
import type {
  CanvasDocument,
  CanvasNode,
  CanvasSticker,
  Point,
  Size,
} from '../../contracts/canvas-document.ts';
import { randomUUID } from '../../contracts/random-uuid.ts';

export interface GroupRequest {
  nodeIds: readonly string[];
  /** For a new group. */
  groupId?: string;
  label?: string;
  layout?: 'grid' | 'vertical';
}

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
  updatedNodeIds: string[];
}

interface Bounds {
  position: Point;
  size: Size;
}

export const PADDING = { x: 24, top: 48, bottom: 24 } as const;

const GRID_GAP = 24;
const DEFAULT_SIZE: Size = { width: 320, height: 120 };
const GROUP_Z_INDEX = -100;
const MAX_TITLE_LENGTH = 40;

/** Groups the selection; a selected group takes the others in. Nothing changes when there is nothing to join. */
export function groupCanvas(document: CanvasDocument, request: GroupRequest): GroupAnswer {
  const nodes = new Map(document.nodes.map((node) => [node.id, node]));
  const ids = [...new Set(request.nodeIds)];
  const selected = ids.flatMap((id) => nodes.get(id) ?? []);
  const [target, ...dissolved] = selected.filter((node) => node.type === 'group');
  const others = selected.filter((node) => node.type !== 'group');
  const loose = new Set(others.filter((node) => !node.parentId).map(({ id }) => id));
  const skippedNodes = [
    ...ids.filter((id) => !nodes.has(id)),
    ...others.filter((node) => node.parentId).map(({ id }) => id),
  ];
  if (target ? loose.size + dissolved.length === 0 : loose.size < 2) {
    return { changed: false, document, groupId: null, skippedNodes };
  }
  const groupId = target?.id ?? (request.groupId || `group_${randomUUID().replaceAll('-', '')}`);
  if (!target && nodes.has(groupId)) throw new Error('canvas_group_id_exists');

  const dissolvedIds = new Set(dissolved.map(({ id }) => id));
  // The group that stays, and the groups around it, cannot become its own content.
  const around = new Set([groupId, ...ancestorsOf(groupId, nodes)]);
  const joined = document.nodes
    .filter((node) => !dissolvedIds.has(node.id))
    .map((node) => {
      const loses = node.parentId !== undefined && dissolvedIds.has(node.parentId);
      if (loses && around.has(node.id)) {
        const outer = ancestorsOf(node.id, nodes).find((id) => !dissolvedIds.has(id));
        return outer ? { ...node, parentId: outer } : withoutParent(node);
      }
      return loses || loose.has(node.id) ? { ...node, parentId: groupId } : node;
    });

  const isMember = (node: CanvasNode) => node.parentId === groupId;
  const activeMode = document.canvasMode ?? 'freeform';
  const modes = new Set([
    activeMode,
    ...joined.filter(isMember).flatMap((node) => Object.keys(node.positionsByMode ?? {})),
  ]);
  const laidOut = request.layout
    ? [...modes].reduce(
        (list, mode) => layOut(list, groupId, mode, mode === activeMode, request.layout === 'vertical'),
        joined,
      )
    : joined;
  const members = laidOut.filter(isMember);
  // Without members there is nothing to measure, and the frame stays as it was.
  const frame = members.length > 0 ? frameAround(members, modes, activeMode) : {};
  const grouped = target
    ? laidOut.map((node) => (node.id === groupId ? { ...node, ...frame } : node))
    : [newGroup(groupId, frame as Frame, titleOf(request.label, members.length)), ...laidOut];
  return { changed: true, document: withNodes(document, grouped, dissolvedIds), groupId, skippedNodes };
}

export function ungroupCanvas(document: CanvasDocument, groupId: string): UngroupAnswer {
  if (!document.nodes.some((node) => node.id === groupId && node.type === 'group')) {
    return { changed: false, document, removed: false, updatedNodeIds: [] };
  }
  const updatedNodeIds = document.nodes.filter((node) => node.parentId === groupId).map(({ id }) => id);
  const nodes = document.nodes
    .filter((node) => node.id !== groupId)
    .map((node) => (node.parentId === groupId ? withoutParent(node) : node));
  return {
    changed: true,
    document: withNodes(document, nodes, new Set([groupId])),
    removed: true,
    updatedNodeIds,
  };
}

type Frame = Bounds & Required<Pick<CanvasNode, 'positionsByMode' | 'sizesByMode'>>;

function newGroup(id: string, frame: Frame, title: string): CanvasNode {
  const { position, size, positionsByMode, sizesByMode } = frame;
  const data = { title, color: 'purple', collapsed: false, coordinateSpace: 'absolute' };
  return { id, type: 'group', position, size, positionsByMode, sizesByMode, data, zIndex: GROUP_Z_INDEX };
}

function titleOf(label: string | undefined, memberCount: number): string {
  return (label || `分组 ${memberCount} 个节点`).trim().slice(0, MAX_TITLE_LENGTH);
}

/** Edges that touched the removed groups go with them; a sticker on one keeps its place on the canvas. */
function withNodes(
  document: CanvasDocument,
  nodes: CanvasNode[],
  removedIds: ReadonlySet<string>,
): CanvasDocument {
  const edges = document.edges.filter(
    (edge) => !removedIds.has(edge.sourceNodeId) && !removedIds.has(edge.targetNodeId),
  );
  const stickers = document.stickers?.map((sticker): CanvasSticker => {
    if (sticker.targetId === undefined || !removedIds.has(sticker.targetId)) return sticker;
    const { targetId: _id, targetOffset: _offset, targetAnchor: _anchor, ...free } = sticker;
    return free as CanvasSticker;
  });
  return { ...document, nodes, edges, ...(stickers && { stickers }) };
}

function layOut(
  nodes: CanvasNode[],
  groupId: string,
  mode: string,
  isActive: boolean,
  isVertical: boolean,
): CanvasNode[] {
  const members = nodes.filter((node) => node.parentId === groupId);
  const points = members.map((node) => pointIn(node, mode));
  const sizes = members.map((node) => sizeIn(node, mode));
  const columns = isVertical ? 1 : Math.ceil(Math.sqrt(members.length));
  const cellWidth = Math.max(...sizes.map(({ width }) => width)) + GRID_GAP;
  const cellHeight = Math.max(...sizes.map(({ height }) => height)) + GRID_GAP;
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
    const carrier = ancestorsOf(node.id, byId).find((id) => places.has(id));
    if (carrier === undefined) return undefined;
    const [own, from, to] = [pointIn(node, mode), pointIn(byId.get(carrier)!, mode), places.get(carrier)!];
    return { x: own.x + to.x - from.x, y: own.y + to.y - from.y };
  }

  return nodes.map((node) => {
    const place = placeOf(node);
    if (!place) return node;
    const positionsByMode = { ...node.positionsByMode, [mode]: place };
    return { ...node, positionsByMode, ...(isActive && { position: place }) };
  });
}

function frameAround(members: CanvasNode[], modes: ReadonlySet<string>, activeMode: string): Frame {
  const bounds = [...modes].map((mode) => [mode, boundsOf(members, mode)] as const);
  return {
    ...bounds.find(([mode]) => mode === activeMode)![1],
    positionsByMode: Object.fromEntries(bounds.map(([mode, { position }]) => [mode, position])),
    sizesByMode: Object.fromEntries(bounds.map(([mode, { size }]) => [mode, size])),
  };
}

function boundsOf(members: CanvasNode[], mode: string): Bounds {
  const boxes = members.map((node) => ({ ...pointIn(node, mode), ...sizeIn(node, mode) }));
  const left = Math.min(...boxes.map(({ x }) => x));
  const top = Math.min(...boxes.map(({ y }) => y));
  const right = Math.max(...boxes.map(({ x, width }) => x + width));
  const bottom = Math.max(...boxes.map(({ y, height }) => y + height));
  return {
    position: { x: left - PADDING.x, y: top - PADDING.top },
    size: {
      width: right - left + 2 * PADDING.x,
      height: bottom - top + PADDING.top + PADDING.bottom,
    },
  };
}

function pointIn(node: CanvasNode, mode: string): Point {
  const point = node.positionsByMode?.[mode as 'freeform'] ?? node.position;
  return { x: numberOf(point?.x), y: numberOf(point?.y) };
}

function sizeIn(node: CanvasNode, mode: string): Size {
  const size = node.sizesByMode?.[mode as 'freeform'] ?? node.size ?? DEFAULT_SIZE;
  return { width: numberOf(size.width), height: numberOf(size.height) };
}

function numberOf(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}

/** From the nearest outwards. */
function ancestorsOf(id: string, nodes: ReadonlyMap<string, CanvasNode>): string[] {
  const ancestors = new Set<string>();
  let parentId = nodes.get(id)?.parentId;
  while (parentId && !ancestors.has(parentId)) {
    ancestors.add(parentId);
    parentId = nodes.get(parentId)?.parentId;
  }
  return [...ancestors];
}

function withoutParent(node: CanvasNode): CanvasNode {
  const { parentId: _, ...free } = node;
  return free;
}
