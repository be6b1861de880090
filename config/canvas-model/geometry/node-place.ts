// A node stands twice in its record: in `position` and `size`, which every reader knows, and once for each canvas mode,
// which is what the screen shows. Whoever moves or resizes a node does it here, so that the two stay the same.
import type { CanvasMode, CanvasNode, Point, Size } from '../../contracts/canvas-document.ts';
import { sameSize } from '../kinds/auto-node-size.ts';

export interface NodePlace {
  position?: Point;
  size?: Size;
}

export function placedNode(node: CanvasNode, mode: CanvasMode, { position, size }: NodePlace): CanvasNode {
  return {
    ...node,
    ...(position && { position, positionsByMode: { ...node.positionsByMode, [mode]: position } }),
    ...(size && { size, sizesByMode: { ...node.sizesByMode, [mode]: size } }),
  };
}

export function movedNode(node: CanvasNode, dx: number, dy: number, mode: CanvasMode): CanvasNode {
  const { x, y } = node.positionsByMode?.[mode] ?? node.position;
  return placedNode(node, mode, { position: { x: x + dx, y: y + dy } });
}

/** For a copy: moved in one mode alone, it would lie exactly over its original in the other one. */
export function movedInAllModes(node: CanvasNode, by: number, mode: CanvasMode): CanvasNode {
  const moved = ({ x, y }: Point): Point => ({ x: x + by, y: y + by });
  const places = Object.entries(node.positionsByMode ?? {}).map(([each, place]) => [each, moved(place)]);
  const position = moved(node.positionsByMode?.[mode] ?? node.position);
  return { ...node, position, positionsByMode: { ...Object.fromEntries(places), [mode]: position } };
}

/**
 * A node after an edit that may have named its place or size in one of the two ways only. What the edit left alone
 * follows; where it changed both, the screen decides.
 */
export function withPlaceInStep(node: CanvasNode, before: CanvasNode, mode: CanvasMode): CanvasNode {
  const position = agreed(
    node.position,
    node.positionsByMode,
    before.position,
    before.positionsByMode,
    mode,
    samePoint,
  );
  const size = agreed(node.size, node.sizesByMode, before.size, before.sizesByMode, mode, sameSize);
  return position || size ? placedNode(node, mode, { position, size }) : node;
}

/** Nothing where both say the same, or where the edit touched neither. */
function agreed<Value>(
  plain: Value | undefined,
  byMode: Partial<Record<CanvasMode, Value>> | undefined,
  plainBefore: Value | undefined,
  byModeBefore: Partial<Record<CanvasMode, Value>> | undefined,
  mode: CanvasMode,
  isSame: (one: Value | undefined, other: Value | undefined) => boolean,
): Value | undefined {
  const shown = byMode?.[mode];
  if (!shown || isSame(plain, shown)) return undefined;
  if (!isSame(shown, byModeBefore?.[mode])) return shown;
  return isSame(plain, plainBefore) ? undefined : plain;
}

export const samePoint = (one: Point | undefined, other: Point | undefined): boolean =>
  one === other || (one?.x === other?.x && one?.y === other?.y);
