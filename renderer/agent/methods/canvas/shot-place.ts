// A new shot stands where one reads on: behind the last of its story, or at the beginning of the next row.
import { rectsOverlap } from '../../../../config/canvas-model/geometry/derived-placement.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../../config/canvas-model/geometry/node-geometry.ts';
import { rectsInMode } from '../../../../config/canvas-model/geometry/node-placement.ts';
import type {
  CanvasDocument,
  CanvasNode,
  Point,
  Size,
} from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';

const GAP = 80;
const USUAL_ROW = 3;

/** Those of the same list get their times later. */
function startOf(shot: CanvasNode): number {
  const { startTime } = dataOf(shot);
  return isFiniteNumber(startTime) ? startTime : Number.MAX_VALUE;
}

/** Nothing before the first shot, and where something else stands there. */
export function placeOfShot(
  document: CanvasDocument,
  script: CanvasNode | undefined,
  size: Size,
): Point | undefined {
  const { nodes, edges } = document;
  const mode = canvasModeOf(document);
  const linked = new Set(
    edges.flatMap((edge) => (edge.sourceNodeId === script?.id ? edge.targetNodeId : [])),
  );
  const shots = nodes
    .filter(({ id, type, parentId }) => type === 'clip' && !parentId && (!script || linked.has(id)))
    .toSorted((one, other) => startOf(one) - startOf(other))
    .map((node) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) }));
  const last = shots.at(-1);
  if (!last) return undefined;
  const rows = Object.values(Object.groupBy(shots, ({ y }) => Math.round(y)));
  const longest = Math.max(USUAL_ROW, ...rows.map((row) => row?.length ?? 0));
  const isFull = shots.filter(({ y }) => Math.round(y) === Math.round(last.y)).length >= longest;
  const place = isFull
    ? {
        x: Math.min(...shots.map(({ x }) => x)),
        y: Math.max(...shots.map(({ y, height }) => y + height)) + GAP,
      }
    : { x: last.x + last.width + GAP, y: last.y };
  const wanted = { ...place, w: size.width, h: size.height };
  return rectsInMode(document, mode).some((other) => rectsOverlap(wanted, other)) ? undefined : place;
}
