// Brush strokes over a picture: those that mark what is erased, and those that correct a mask.
import { hasOnly, isObject, type JsonObject } from '../../json-values.ts';
import { refused, requireWithin } from './checks.ts';
import { IMAGE_PROCESSING } from './table.ts';

/** Points are percentages of the picture; the size is that of the editor's brush. */
export interface MaskStroke {
  mode: 'keep' | 'erase';
  size: number;
  points: { x: number; y: number }[];
}

const SMALLEST_BRUSH = 8;
const LARGEST_BRUSH = 96;

export function eraseFields(settings: JsonObject): { eraseMaskPadding: number; maskStrokes: MaskStroke[] } {
  const { minimum, maximum, default: usual } = IMAGE_PROCESSING.eraseMaskPadding;
  const given = settings.eraseMaskPadding === undefined ? usual : settings.eraseMaskPadding;
  const eraseMaskPadding = requireWithin(given, minimum, maximum, '选区外扩');
  if (!Number.isInteger(eraseMaskPadding)) throw refused('选区外扩需为整数像素。');
  return { eraseMaskPadding, maskStrokes: eraseStrokes(settings.maskStrokes) };
}

function eraseStrokes(given: unknown): MaskStroke[] {
  if (!Array.isArray(given) || given.length === 0 || given.length > IMAGE_PROCESSING.maximumStrokes) {
    throw refused('请先在图片上涂抹要处理的区域。');
  }
  const count = pointCounter('蒙版点数过多。');
  return given.map((stroke: unknown) => {
    if (!isStroke(stroke)) throw refused('蒙版笔划无效。');
    count(stroke.points);
    const size = requireWithin(stroke.size, SMALLEST_BRUSH, LARGEST_BRUSH, '画笔大小');
    const points = stroke.points.map((point) => pointOf(isObject(point) ? point : {}, '横坐标', '纵坐标'));
    return { mode: stroke.mode, size, points };
  });
}

/** Stricter than the others: these belong to a mask that is kept, and carry nothing else. */
export function correctionStrokes(given: unknown): MaskStroke[] {
  if (!Array.isArray(given) || given.length > IMAGE_PROCESSING.maximumStrokes) {
    throw refused('主体调整笔划过多。');
  }
  const count = pointCounter('主体调整点数过多。');
  return given.map((stroke: unknown) => {
    count(isObject(stroke) ? stroke.points : undefined);
    if (!hasOnly(stroke, ['mode', 'size', 'points']) || !isStroke(stroke))
      throw refused('主体调整笔划无效。');
    const size = requireWithin(stroke.size, SMALLEST_BRUSH, LARGEST_BRUSH, '画笔大小');
    return { mode: stroke.mode, size, points: stroke.points.map(correctionPoint) };
  });
}

function correctionPoint(point: unknown): { x: number; y: number } {
  if (!hasOnly(point, ['x', 'y'])) {
    throw refused('主体调整点须为 {x,y} 对象，不是 [x,y] 数组；x/y 为图片宽/高的 0..100 百分比，不是像素。');
  }
  return pointOf(
    point,
    '横坐标（图片宽度百分比 0..100，不是像素）',
    '纵坐标（图片高度百分比 0..100，不是像素）',
  );
}

export const pointOf = ({ x, y }: JsonObject, across: string, down: string): { x: number; y: number } => ({
  x: requireWithin(x, 0, 100, across),
  y: requireWithin(y, 0, 100, down),
});

function isStroke(stroke: unknown): stroke is { mode: MaskStroke['mode']; size: unknown; points: unknown[] } {
  return (
    isObject(stroke) &&
    (stroke.mode === 'erase' || stroke.mode === 'keep') &&
    Array.isArray(stroke.points) &&
    stroke.points.length > 0
  );
}

function pointCounter(sentence: string): (points: unknown) => void {
  let total = 0;
  return (points) => {
    total += Array.isArray(points) ? points.length : 0;
    if (total > IMAGE_PROCESSING.maximumPoints) throw refused(sentence);
  };
}

export function strokesSchema(description: string): JsonObject {
  const coordinate = (side: string) => ({
    type: 'number',
    minimum: 0,
    maximum: 100,
    description: `Percent of source ${side}; NOT pixels or normalized 0..1.`,
  });
  const point = {
    type: 'object',
    properties: { x: coordinate('width'), y: coordinate('height') },
    required: ['x', 'y'],
    additionalProperties: false,
  };
  const stroke = {
    type: 'object',
    properties: {
      mode: { type: 'string', enum: ['keep', 'erase'] },
      size: { type: 'number', minimum: SMALLEST_BRUSH, maximum: LARGEST_BRUSH },
      points: { type: 'array', minItems: 1, maxItems: IMAGE_PROCESSING.maximumPoints, items: point },
    },
    required: ['mode', 'size', 'points'],
    additionalProperties: false,
  };
  return { type: 'array', maxItems: IMAGE_PROCESSING.maximumStrokes, items: stroke, description };
}
