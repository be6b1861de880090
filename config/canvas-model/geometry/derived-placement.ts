// Where a new node goes on the canvas. One authority for every process: the same rectangles always give the same
// place, and the stated order of the tests decides it.
import type { Point, Size } from '../../contracts/canvas-document.ts';

export interface PlacementRect extends Point {
  w: number;
  h: number;
}

/** A peer without a width counts as wide as the new node. */
export interface PlacementBox extends Point {
  width?: number;
  height: number;
}

/**
 * The y is that of the topmost member, which opened the row.
 */
export interface PlacementRow {
  y: number;
  rects: PlacementRect[];
  maxHeight: number;
}

export interface DerivedCollisionOptions {
  occupied?: readonly PlacementRect[];
  newSize?: Partial<Size>;
  collisionMargin?: number;
  maxCollisionShift?: number;
  maxCollisionAttempts?: number;
  preferAxis?: 'x' | 'y';
  /**
   * Where the shift is measured from; the candidate itself unless given.
   */
  budgetOrigin?: Partial<Point>;
}

export interface FreePositionOptions {
  gap?: number;
  rowTolerance?: number;
  collisionMargin?: number;
  maxCols?: number;
  maxShiftAttempts?: number;
}

export interface AnchorOptions {
  gap?: number;
  maxIterations?: number;
  shiftAxis?: 'x' | 'y';
  maxShift?: number;
}

export const DEFAULT_WORKFLOW_NODE_SPACING = 100;
export const DEFAULT_PLACEMENT_GAP = DEFAULT_WORKFLOW_NODE_SPACING;
export const DEFAULT_WORKFLOW_LAYER_SPACING = 100;
export const LEGACY_WORKFLOW_NODE_SPACING = 100;
/**
 * Serves both as the length of a full column and as the reach of the band in which peers are
 * looked for.
 */
export const MAX_STACK_PER_COLUMN = 5;
export const COLUMN_X_TOLERANCE = 10;
/**
 * Also the distance, on each axis, up to which two boxes count as near each other.
 */
export const DEFAULT_MAX_DERIVED_COLLISION_SHIFT = 1200;

type FullBox = PlacementBox & Size;

/** Rectangles that only touch do not overlap; with a margin they must stay that far apart on some axis. */
export function rectsOverlap(a: PlacementRect, b: PlacementRect, margin = 0): boolean {
  // The comparisons are strict: a box that ends at 350 and one that starts there don't overlap.
  // With a margin of 5 the second has to start at 355 or later.
  return overlapsAcross(a, b, margin) && a.y < b.y + b.h + margin && a.y + a.h + margin > b.y;
}

/** Whether the other one stands above the candidate with less than the gap between them. */
export function verticalClearanceViolation(
  candidate: PlacementRect,
  other: PlacementRect,
  gap: number,
  margin: number,
): boolean {
  // Negative clearance means that they overlap or that the other one lies below; neither is
  // reported here.
  const clearance = candidate.y - (other.y + other.h);
  return overlapsAcross(candidate, other, margin) && clearance >= 0 && clearance < gap;
}

export function groupRectsByRows(rects: readonly PlacementRect[], tolerance: number): PlacementRow[] {
  const rows: PlacementRow[] = [];
  // Going from the top down, each row is measured against its first member and can't drift: with a
  // tolerance of 10, tops at 0 and 8 share a row, but 16 opens a new one.
  for (const rect of rects.toSorted((a, b) => a.y - b.y)) {
    const row = rows.find(({ y }) => Math.abs(y - rect.y) <= tolerance);
    if (row) {
      row.rects.push(rect);
      row.maxHeight = Math.max(row.maxHeight, rect.h);
    } else {
      rows.push({ y: rect.y, rects: [rect], maxHeight: rect.h });
    }
  }
  for (const row of rows) row.rects.sort((a, b) => a.x - b.x);
  return rows;
}

/** Appends to the last row of what is there, or starts a new one. */
export function findFreePositionForRects(
  occupied: readonly PlacementRect[],
  newSize: Size,
  options: FreePositionOptions = {},
): Point {
  const { gap = DEFAULT_PLACEMENT_GAP, rowTolerance = 10, collisionMargin = 5 } = options;
  const { maxCols = 8, maxShiftAttempts = 50 } = options;
  // Eight nodes of 350 with seven gaps of 100 make a row of 3500, counted from the left edge of
  // the topmost row.
  const rowWidth = newSize.width * maxCols + gap * (maxCols - 1);
  const rows = groupRectsByRows(occupied, rowTolerance);
  const rowStart = rows[0]?.rects[0]?.x ?? 0;
  const fitsRow = (x: number) => x + newSize.width - rowStart <= rowWidth;

  const candidate: PlacementRect = { x: 0, y: 0, w: newSize.width, h: newSize.height };
  const lastRow = rows.at(-1);
  // With nothing there the node goes to 0, 0. Otherwise both the number of members and the width
  // must leave room in the last row, else it starts below that row's tallest member.
  if (lastRow) {
    const append = rightEdge(lastRow.rects.at(-1)!) + gap;
    const hasRoom = lastRow.rects.length < maxCols && fitsRow(append);
    candidate.x = hasRoom ? append : rowStart;
    candidate.y = hasRoom ? lastRow.y : lastRow.y + lastRow.maxHeight + gap;
  }

  // Every move is checked again from the start, because it may run into something else. When the
  // attempts run out, the last place is returned unchecked.
  for (let attempt = 0; attempt < maxShiftAttempts; attempt += 1) {
    const blocker = occupied.find((rect) => rectsOverlap(candidate, rect, collisionMargin));
    if (blocker) {
      const nextX = rightEdge(blocker) + gap;
      // Past the end of the row it goes back to the start, below whatever blocked it.
      if (fitsRow(nextX)) candidate.x = nextX;
      else Object.assign(candidate, { x: rowStart, y: bottomEdge(blocker) + gap });
      continue;
    }
    const tooClose = occupied.filter((rect) =>
      verticalClearanceViolation(candidate, rect, gap, collisionMargin),
    );
    if (tooClose.length === 0) break;
    // The lowest of the bottoms, so that one step clears all that stand too close above.
    candidate.y = Math.max(...tooClose.map(bottomEdge)) + gap;
  }
  return { x: candidate.x, y: candidate.y };
}

/** Steps past what is in the way; the anchor itself when that would lead too far. */
export function findFreePositionFromAnchor(
  anchor: Point,
  newSize: Size,
  occupied: readonly PlacementRect[],
  options: AnchorOptions = {},
): Point {
  const { gap = DEFAULT_PLACEMENT_GAP, maxIterations = 200 } = options;
  const { shiftAxis = 'x', maxShift = Number.POSITIVE_INFINITY } = options;
  let position: Point = { x: anchor.x, y: anchor.y };
  // When the rounds are used up, the result may still be covered; callers that need a free place
  // must allow enough of them.
  for (let iteration = 0; iteration < maxIterations; iteration += 1) {
    const blocker = firstBlocker(occupied, position, newSize, 0);
    if (!blocker) break;
    const next = { x: rightEdge(blocker) + gap, y: bottomEdge(blocker) + gap };
    const otherAxis = shiftAxis === 'x' ? 'y' : 'x';
    // The limit counts from the anchor and not from the last step, so many small steps can't add
    // up past it.
    if (next[shiftAxis] - anchor[shiftAxis] <= maxShift) {
      position = { ...position, [shiftAxis]: next[shiftAxis] };
    } else if (next[otherAxis] - anchor[otherAxis] > maxShift) {
      return { x: anchor.x, y: anchor.y };
    } else {
      // The main axis returns to the anchor, so the next row or column is searched from its
      // beginning.
      position = { ...anchor, [otherAxis]: next[otherAxis] };
    }
  }
  return { x: position.x, y: position.y };
}

export function resolveDerivedCollision(
  candidate: Point,
  fallbackSize: Size,
  siblingGap: number,
  layerGap: number,
  options: DerivedCollisionOptions,
): Point {
  const { occupied = [], collisionMargin = 0, budgetOrigin } = options;
  // With nothing in the way, the candidate object itself is returned.
  if (occupied.length === 0) return candidate;
  const { maxCollisionShift = DEFAULT_MAX_DERIVED_COLLISION_SHIFT } = options;
  const { maxCollisionAttempts = Math.max(100, occupied.length + 1) } = options;
  const size = { ...fallbackSize, ...definedOf(options.newSize) };
  const budget = { ...candidate, ...definedOf(budgetOrigin) };
  const [axis, otherAxis] = options.preferAxis === 'y' ? (['y', 'x'] as const) : (['x', 'y'] as const);
  // Sideways the gap between layers applies, downwards the one between siblings, whichever axis is
  // preferred.
  const past = (blocker: PlacementRect) => ({
    x: rightEdge(blocker) + layerGap,
    y: bottomEdge(blocker) + siblingGap,
  });

  let position: Point = { x: candidate.x, y: candidate.y };
  for (let attempt = 0; attempt < maxCollisionAttempts; attempt += 1) {
    const blocker = firstBlocker(occupied, position, size, collisionMargin);
    if (!blocker) return position;
    const next = past(blocker);
    // Over budget, the preferred axis goes back to the candidate while the other steps past the
    // blocker. The other axis has no limit of its own.
    position =
      next[axis] - budget[axis] <= maxCollisionShift
        ? { ...position, [axis]: next[axis] }
        : { ...position, [axis]: candidate[axis], [otherAxis]: next[otherAxis] };
  }

  // The budget led in a circle: go straight past everything, however far that is.
  position = { x: candidate.x, y: candidate.y };
  // As long as the gap is no smaller than the margin, a step leaves its blocker behind for good,
  // so one round more than there are rectangles finds a free place.
  for (let attempt = 0; attempt <= occupied.length; attempt += 1) {
    const blocker = firstBlocker(occupied, position, size, collisionMargin);
    if (!blocker) return position;
    position = { ...position, [otherAxis]: past(blocker)[otherAxis] };
  }
  return position;
}

/** Of the nodes made from a source, those that still stand together beside it. */
export function localDerivedPeers<Peer extends PlacementBox>(
  source: FullBox,
  peers: readonly Peer[],
  siblingGap: number,
  layerGap: number,
  newSize: Size,
): Peer[] {
  // Where the first derived node would stand. Nearness is judged from here and not from the
  // source.
  const defaultSlot: FullBox = { x: source.x + source.width + layerGap, y: source.y, ...sizeOf(newSize) };
  const boxes = peers.map((peer) => ({ peer, box: { ...peer, width: peer.width ?? newSize.width } }));

  let seed: FullBox | undefined;
  let smallestGap = Number.POSITIVE_INFINITY;
  // The seed is the near peer closest to that slot; on a tie the earlier one stays. If none is
  // near, the source counts as having no peers.
  for (const { box } of boxes) {
    const gap = squaredGap(defaultSlot, box);
    if (isNear(defaultSlot, box) && gap < smallestGap) {
      seed = box;
      smallestGap = gap;
    }
  }
  if (!seed) return [];

  const localityGap = Math.max(siblingGap, LEGACY_WORKFLOW_NODE_SPACING);
  // With heights of 200 and a gap of 100 a stride is 300, so the band takes tops from 100 above
  // the seed to 1200 below it.
  const stride = Math.max(source.height, newSize.height, seed.height) + localityGap;
  const top = seed.y - localityGap;
  const bottom = seed.y + (MAX_STACK_PER_COLUMN - 1) * stride;
  const band = boxes.filter(({ box }) => box.y >= top && box.y <= bottom);

  const cluster: FullBox[] = [defaultSlot];
  const accepted: Peer[] = [];
  // Nearness passes on from box to box, so a far column still belongs when others bridge the way
  // to it. Passes repeat until one adds nothing; starting at -1 makes sure of the first.
  for (let before = -1; before < accepted.length; ) {
    before = accepted.length;
    // Runs backwards so that taking a box out doesn't skip its neighbour. The accepted peers
    // therefore don't keep their given order.
    for (let index = band.length - 1; index >= 0; index -= 1) {
      const { peer, box } = band[index]!;
      if (!cluster.some((member) => isNear(member, box))) continue;
      cluster.push(box);
      accepted.push(peer);
      band.splice(index, 1);
    }
  }
  return accepted;
}

/** To the right of the source, under the nodes already made from it, five to a column. */
export function computeDerivedNodePosition(
  source: FullBox,
  peers: readonly PlacementBox[],
  siblingGap = DEFAULT_WORKFLOW_NODE_SPACING,
  collision?: DerivedCollisionOptions,
  probeOnStack = false,
  layerGap = DEFAULT_WORKFLOW_LAYER_SPACING,
): Point {
  const fallbackSize = sizeOf(source);
  // A size that is not given is taken from the source, member by member.
  const newSize = { ...fallbackSize, ...definedOf(collision?.newSize) };
  const probe = (candidate: Point) =>
    collision ? resolveDerivedCollision(candidate, fallbackSize, siblingGap, layerGap, collision) : candidate;

  const local = localDerivedPeers(source, peers, siblingGap, layerGap, newSize);
  // The first place is checked whenever collision options are given; places in or after a stack
  // only if probeOnStack asks for it.
  if (local.length === 0) return probe({ x: source.x + source.width + layerGap, y: source.y });

  const column = rightmostColumn(local);
  // A full column opens the next one beyond its widest member and level with its highest, not with
  // the source: 450 + 350 + 100 = 900.
  if (column.length >= MAX_STACK_PER_COLUMN) {
    const right = Math.max(...column.map(({ x, width = newSize.width }) => x + width));
    const candidate = { x: right + layerGap, y: Math.min(...column.map(({ y }) => y)) };
    return probeOnStack ? probe(candidate) : candidate;
  }
  // Chosen by bottom edge, so a tall node that starts higher can still be the one to go under. The
  // new node also takes over its x.
  const lowest = column.reduce((low, peer) => (peer.y + peer.height > low.y + low.height ? peer : low));
  const candidate = { x: lowest.x, y: lowest.y + lowest.height + siblingGap };
  return probeOnStack ? probe(candidate) : candidate;
}

function rightmostColumn(peers: readonly PlacementBox[]): PlacementBox[] {
  const columns: PlacementBox[][] = [];
  for (const peer of peers) {
    // Compared with the first member of the column, so small offsets within the tolerance can't
    // add up.
    const column = columns.find(([first]) => Math.abs(first!.x - peer.x) <= COLUMN_X_TOLERANCE);
    if (column) column.push(peer);
    else columns.push([peer]);
  }
  // Needs at least one peer, as reducing an empty list throws; the caller has returned before
  // that.
  return columns.reduce((right, column) => (column[0]!.x > right[0]!.x ? column : right));
}

function firstBlocker(
  occupied: readonly PlacementRect[],
  position: Point,
  size: Size,
  margin: number,
): PlacementRect | undefined {
  const candidate = { x: position.x, y: position.y, w: size.width, h: size.height };
  // The first in the given order and not the nearest, so the order of the rectangles can influence
  // the result.
  return occupied.find((rect) => rectsOverlap(candidate, rect, margin));
}

function overlapsAcross(a: PlacementRect, b: PlacementRect, margin: number): boolean {
  return a.x < b.x + b.w + margin && a.x + a.w + margin > b.x;
}

function isNear(a: FullBox, b: FullBox): boolean {
  // Each axis is held to the limit by itself: 1200 across and 1200 down is still near.
  return gapsBetween(a, b).every((gap) => gap <= DEFAULT_MAX_DERIVED_COLLISION_SHIFT);
}

function squaredGap(a: FullBox, b: FullBox): number {
  // Only used to compare distances, so the square root can be spared.
  const [across, down] = gapsBetween(a, b);
  return across * across + down * down;
}

function gapsBetween(a: FullBox, b: FullBox): [across: number, down: number] {
  // Zero on an axis where the boxes touch or overlap. A box that ends at 350 and one that starts
  // at 450 are 100 apart across.
  return [
    Math.max(0, b.x - (a.x + a.width), a.x - (b.x + b.width)),
    Math.max(0, b.y - (a.y + a.height), a.y - (b.y + b.height)),
  ];
}

function rightEdge(rect: PlacementRect): number {
  return rect.x + rect.w;
}

function bottomEdge(rect: PlacementRect): number {
  return rect.y + rect.h;
}

function sizeOf({ width, height }: Size): Size {
  return { width, height };
}

/** Each member of an option falls back on its own. */
function definedOf<T extends object>(
  options: T | undefined,
): { [Name in keyof T]?: Exclude<T[Name], undefined> } {
  // An explicit undefined would overwrite the fallback when spread. With { width: 500, height:
  // undefined } only the width is replaced; zero is kept as a value.
  return Object.fromEntries(
    Object.entries(options ?? {}).filter(([, value]) => value !== undefined && value !== null),
  ) as { [Name in keyof T]?: Exclude<T[Name], undefined> };
}
