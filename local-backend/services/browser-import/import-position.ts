// Where an imported node stands: at the place that was asked for, or beside what stands there.
import type { BrowserImportKind } from '../../../config/contracts/browser-import.ts';
import { IMPORT_POSITION } from '../../../config/contracts/browser-import.ts';
import type { CanvasNode, Point, Size } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { holds } from '../../../config/contracts/schema.ts';

export const IMPORT_SIZES: Readonly<Record<BrowserImportKind, Size>> = {
  text: { width: 350, height: 500 },
  audio: { width: 360, height: 260 },
  image: { width: 350, height: 280 },
  video: { width: 350, height: 280 },
};
const UNKNOWN_SIZE: Size = { width: 350, height: 280 };
const CLEARANCE = 36;
const STEP_GAP = 56;

export function importPosition(
  nodes: readonly CanvasNode[],
  kind: BrowserImportKind,
  { x, y }: Point,
  avoidOverlap: boolean,
): Point {
  if (!avoidOverlap) return { x, y };
  const { width, height } = IMPORT_SIZES[kind];
  const others = nodes
    .filter(({ position, parentId }) => position && !parentId)
    .map(({ position, size }) => ({
      ...position,
      width: size?.width || UNKNOWN_SIZE.width,
      height: size?.height || UNKNOWN_SIZE.height,
    }));
  const isFree = (place: Point) =>
    others.every(
      (other) =>
        place.x >= other.x + other.width + CLEARANCE ||
        place.x + width + CLEARANCE <= other.x ||
        place.y >= other.y + other.height + CLEARANCE ||
        place.y + height + CLEARANCE <= other.y,
    );
  for (let step = 0; step <= nodes.length + 1; step += 1) {
    const place = { x: x + step * (width + STEP_GAP), y };
    if (holds(IMPORT_POSITION, place) && isFree(place)) return place;
  }
  throw failure('BROWSER_IMPORT_POSITION_UNAVAILABLE');
}
