// What a pointer draws on the picture itself: brush strokes, a rectangle, a picked colour.
import type { Point } from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject, listOf } from '../../../../config/contracts/json-values.ts';
import type { MaskStroke } from '../../../../config/contracts/media/image-processing/strokes.ts';
import type { Box } from './handle-drag.ts';

export type SurfaceGesture = 'color' | 'rectangle' | 'brush';

export const USUAL_BRUSH = 28;
/** A thousandth of a percent is less than a pixel of the largest pictures, and keeps thousands of points small. */
const FINENESS = 1000;

/** A pointer that has left the picture counts at its edge. */
export function pointOnPicture({ x, y }: Point, { left, top, width, height }: Box): Point {
  const percent = (place: number, length: number) =>
    Math.round(Math.min(100, Math.max(0, (place / length) * 100)) * FINENESS) / FINENESS;
  return { x: percent(x - left, width), y: percent(y - top, height) };
}

export function surfaceGesture(tool: string, settings: JsonObject): SurfaceGesture | undefined {
  if (tool === 'erase') return 'brush';
  if (tool !== 'annotate') return settings.foregroundBrush === true ? 'brush' : undefined;
  const { annotationSelectionMode: mode = 'rectangle' } = settings;
  return mode === 'color-range' ? 'color' : mode === 'brush' ? 'brush' : 'rectangle';
}

export const strokesOf = (settings: JsonObject): readonly MaskStroke[] =>
  listOf(settings.maskStrokes) as MaskStroke[];

export const withNewStroke = (
  strokes: readonly MaskStroke[],
  { eraseMode, brushSize }: JsonObject,
  point: Point,
): MaskStroke[] => [
  ...strokes,
  {
    mode: eraseMode === 'keep' ? 'keep' : 'erase',
    size: isFiniteNumber(brushSize) ? brushSize : USUAL_BRUSH,
    points: [point],
  },
];

export function withNextPoint(strokes: readonly MaskStroke[], point: Point): MaskStroke[] {
  const last = strokes.at(-1);
  return last ? strokes.with(-1, { ...last, points: [...last.points, point] }) : [];
}

/** Nothing until it has an area. */
export function drawnRectangle(start: Point, end: Point): JsonObject | undefined {
  const cropWidth = Math.abs(start.x - end.x);
  const cropHeight = Math.abs(start.y - end.y);
  if (cropWidth === 0 || cropHeight === 0) return undefined;
  return { cropX: Math.min(start.x, end.x), cropY: Math.min(start.y, end.y), cropWidth, cropHeight };
}
