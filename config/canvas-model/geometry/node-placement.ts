// Where a new node goes on a canvas that others stand on already.
import type {
  Box,
  CanvasDocument,
  CanvasMode,
  CanvasNode,
  Point,
  Size,
} from '../../contracts/canvas-document.ts';
import { isFiniteNumber, isObject } from '../../contracts/json-values.ts';
import { childrenOf, nodesById } from '../document/document-index.ts';
import { sizeModeOf } from '../kinds/auto-node-size.ts';
import {
  type AnchorOptions,
  computeDerivedNodePosition,
  findFreePositionForRects,
  findFreePositionFromAnchor,
  type PlacementRect,
  rectsOverlap,
} from './derived-placement.ts';
import { boxAround, frameAround } from './group-frame.ts';
import {
  canvasModeOf,
  isCollapsedGroup,
  nodeBoxSize,
  nodePosition,
  nodeSizeForMode,
} from './node-geometry.ts';

const GAP = 32;
const LEAST_STEP = 96;
const MOST_NEIGHBOURS = 60;
/** Comes after every place in view. */
const FAR = 1e9;
export const COPY_GAP = 40;
export const LEAST_COPY_SHIFT = 80;
const UNSIZED: Size = { width: 350, height: 200 };

/** The first free spot near the point and inside the bounds; when they are full, one beside all nodes. */
export function placeNodeNear(
  document: CanvasDocument,
  point: Point,
  size: Size,
  bounds: Box,
  gap = GAP,
): Point {
  const occupied = topLevelRects(document);
  const within = (value: number, start: number, room: number) =>
    Math.min(Math.max(value, start), start + Math.max(0, room));
  const inBounds = ({ x, y }: Point): Point => ({
    x: within(x, bounds.x, bounds.width - size.width),
    y: within(y, bounds.y, bounds.height - size.height),
  });
  const isFree = ({ x, y }: Point): boolean =>
    !occupied.some((other) => rectsOverlap({ x, y, w: size.width, h: size.height }, other, gap));

  const wanted = inBounds(point);
  if (isFree(wanted)) return wanted;
  const across = Math.max(LEAST_STEP, size.width + gap);
  const down = Math.max(LEAST_STEP, size.height + gap);
  const columns = Math.max(1, Math.floor((bounds.width + gap) / across));
  const rows = Math.max(1, Math.floor((bounds.height + gap) / down));
  for (let row = 0; row < rows; row += 1) {
    for (let column = 0; column < columns; column += 1) {
      const candidate = inBounds({ x: bounds.x + column * across, y: bounds.y + row * down });
      if (isFree(candidate)) return candidate;
    }
  }
  return besideAllNodes(document, size, gap);
}

/** The free place nearest to the point, inside the bounds where they have one. */
export function nearestFreePlace(document: CanvasDocument, point: Point, size: Size, bounds: Box): Point {
  const isOutside = ({ x, y }: Point) =>
    x < bounds.x ||
    y < bounds.y ||
    x + size.width > bounds.x + bounds.width ||
    y + size.height > bounds.y + bounds.height;
  return nearestFree(point, size, topLevelRects(document), GAP, (place) => (isOutside(place) ? FAR : 0));
}

/** Beside one of those around the point, and in line with one of them. The detour makes a place as if it were farther away. */
function nearestFree(
  point: Point,
  size: Size,
  rects: readonly PlacementRect[],
  gap: number,
  detour: (place: Point) => number,
): Point {
  const distance = ({ x, y }: Point) => Math.hypot(x - point.x, y - point.y);
  const occupied = rects.toSorted((one, other) => distance(one) - distance(other));
  const isFree = ({ x, y }: Point) =>
    !occupied.some((other) => rectsOverlap({ x, y, w: size.width, h: size.height }, other, gap));
  if (isFree(point) && detour(point) === 0) return point;
  const near = occupied.slice(0, MOST_NEIGHBOURS);
  const across = near.flatMap(({ x, w }) => [x - size.width - gap, x, x + w + gap]);
  const down = near.flatMap(({ y, h }) => [y - size.height - gap, y, y + h + gap]);
  const places = [point, ...across.flatMap((x) => down.map((y) => ({ x, y })))]
    .map((place) => ({ place, order: distance(place) + detour(place) }))
    .sort((one, other) => one.order - other.order);
  return places.find(({ place }) => isFree(place))?.place ?? downOrAcross(point, size, occupied, { gap });
}

/** Down or across from the anchor, whichever is nearer: on a full canvas one of them may lead far away. */
export function findNearestFreePosition(
  document: CanvasDocument,
  anchor: Point,
  size: Size,
  occupied = topLevelRects(document),
): Point {
  return downOrAcross(anchor, size, occupied, { gap: GAP });
}

function downOrAcross(
  anchor: Point,
  size: Size,
  occupied: readonly PlacementRect[],
  options: AnchorOptions,
): Point {
  const [down, across] = (['y', 'x'] as const).map((shiftAxis) =>
    findFreePositionFromAnchor(anchor, size, occupied, { ...options, shiftAxis }),
  ) as [Point, Point];
  return down.y - anchor.y <= across.x - anchor.x ? down : across;
}

/** How far copies of these nodes go to stand beside them: all alike, so that they keep their arrangement. */
export function copyShift(document: CanvasDocument, nodes: readonly CanvasNode[]): Point {
  const mode = canvasModeOf(document);
  const copied = new Set(nodes.map(({ id }) => id));
  const outermost = nodes.filter(({ parentId = '' }) => !copied.has(parentId));
  const parents = new Set(outermost.map(({ parentId }) => parentId));
  const peers = document.nodes.filter(({ id, parentId }) => parents.has(parentId) && !parents.has(id));
  const boxOf = (node: CanvasNode): Box => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) });
  const { x, y, width, height } = boxAround(outermost.map(boxOf));
  const beside = { x: x + Math.max(LEAST_COPY_SHIFT, width + COPY_GAP), y: y + COPY_GAP };
  const occupied = peers.map(boxOf).map((box) => ({ x: box.x, y: box.y, w: box.width, h: box.height }));
  const free = findNearestFreePosition(document, beside, { width, height }, occupied);
  return { x: free.x - x, y: free.y - y };
}

/** Beside a node, below what was made from it before: in the first free place near. */
export function placeDerived(document: CanvasDocument, source: CanvasNode, newSize?: Size): Point {
  const mode = canvasModeOf(document);
  const boxOf = (node: CanvasNode) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) });
  const made = new Set(
    document.edges
      .filter(({ sourceNodeId, semanticType }) => sourceNodeId === source.id && semanticType === 'derivation')
      .map(({ targetNodeId }) => targetNodeId),
  );
  const peers = document.nodes.filter(({ id, parentId }) => made.has(id) && !parentId).map(boxOf);
  const occupied = rectsInMode(document, mode);
  const search = { occupied, newSize, preferAxis: 'y' as const };
  return computeDerivedNodePosition(boxOf(source), peers, undefined, search, true);
}

/**
 * What is made from a member of a group belongs to it, too: beside its source, where the frame can grow around it without
 * covering what is not its own.
 */
export function placeInGroupOf(
  document: CanvasDocument,
  source: CanvasNode,
  size: Size,
): { position: Point; parentId: string } | undefined {
  const nodes = nodesById(document);
  const group = nodes.get(source.parentId ?? '');
  if (!group || isCollapsedGroup(group)) return undefined;
  const mode = canvasModeOf(document);
  const rectOf = (node: CanvasNode): PlacementRect => {
    const { width: w, height: h } = nodeBoxSize(node, mode);
    return { ...nodePosition(node, mode), w, h };
  };
  const members = childrenOf(document, group.id).map(rectOf);
  const frame = rectOf(group);
  const others = document.nodes
    .filter((node) => node !== group && (node.parentId || '') === (group.parentId || ''))
    .map(rectOf)
    .filter((other) => !rectsOverlap(other, frame));
  const isFixed = sizeModeOf(group, mode) === 'manual';
  const suits = (place: Point): boolean => {
    const boxes = [...members, { ...place, w: size.width, h: size.height }];
    const grown = frameAround(boxes.map(({ x, y, w, h }) => ({ x, y, width: w, height: h })));
    const around = { ...grown.position, w: grown.size.width, h: grown.size.height };
    if (!isFixed) return !others.some((other) => rectsOverlap(other, around));
    return (
      place.x >= frame.x &&
      place.y >= frame.y &&
      place.x + size.width <= frame.x + frame.w &&
      place.y + size.height <= frame.y + frame.h
    );
  };
  const { x, y, w } = rectOf(source);
  const wanted = { x: x + w + COPY_GAP, y };
  const isBefore = (place: Point) => place.x < x || place.y < y;
  const detour = (place: Point) => (!suits(place) ? 2 * FAR : isBefore(place) ? FAR : 0);
  const position = nearestFree(wanted, size, members, GAP, detour);
  return suits(position) ? { position, parentId: group.id } : undefined;
}

/** In the last row of the canvas, or below it. */
export function besideAllNodes(document: CanvasDocument, size: Size, gap = GAP): Point {
  return findFreePositionForRects(rectsInMode(document, canvasModeOf(document)), size, { gap });
}

/** What stands on the canvas itself, not in a group, as one mode shows it. */
export function rectsInMode(document: CanvasDocument, mode: CanvasMode): PlacementRect[] {
  return document.nodes
    .filter((node) => !node.parentId && isPoint(node.position))
    .map((node) => {
      const { width: w, height: h } = nodeSizeForMode(node, mode);
      return { ...nodePosition(node, mode), w, h };
    });
}

/** To the right of whatever stands at the anchor. */
export function findPositionBeside(anchor: Point, size: Size, occupied: readonly PlacementRect[]): Point {
  return findFreePositionFromAnchor(anchor, size, occupied, { maxIterations: occupied.length + 1 });
}

/** At the anchor, or to the right and below near it: on a full canvas, too, what was made is found beside its source. */
export function findPlaceOfResult(anchor: Point, size: Size, occupied: readonly PlacementRect[]): Point {
  const wanted = { ...anchor, w: size.width, h: size.height };
  if (!occupied.some((other) => rectsOverlap(wanted, other))) return anchor;
  return nearestFree(anchor, size, occupied, GAP, ({ x, y }) => (x < anchor.x || y < anchor.y ? FAR : 0));
}

export const isPoint = (value: unknown): value is Point =>
  isObject(value) && isFiniteNumber(value.x) && isFiniteNumber(value.y);

function topLevelRects(document: CanvasDocument): PlacementRect[] {
  return document.nodes
    .filter((node) => !node.parentId && isPoint(node.position))
    .map(({ position, size = UNSIZED }) => ({
      x: position.x,
      y: position.y,
      w: Math.max(1, size.width),
      h: Math.max(1, size.height),
    }));
}
