// The points of a stroke. A drawing may have thousands, so a fault says exactly where it is.
import { DRAWING_SCENE_LIMITS, type DrawingPathLayer } from './drawing-scene.ts';
import { drawingFault, isInRange } from './scene-checks.ts';

const MAX_SHOWN = 120;

/** `place` names the layer in a fault. */
export function normalizePoints(
  raw: unknown,
  place: string,
  { width, height }: { width: number; height: number },
): DrawingPathLayer['points'] {
  if (!Array.isArray(raw) || raw.length < DRAWING_SCENE_LIMITS.minPoints) {
    const actual = Array.isArray(raw) ? `数组长度 ${raw.length}` : shown(raw);
    throw drawingFault(`${place}.points：手绘线条至少需要 2 个点，实际值=${actual}。`);
  }
  return Array.from(raw, (point: unknown, index) => {
    const at = `${place}.points[${index}]`;
    if (point === undefined || point === null) {
      throw drawingFault(`${at} 点格式无效：实际值=${shown(point)}，应提供 [x,y] 图层局部坐标。`);
    }
    const [x, y] = [(point as unknown[])[0], (point as unknown[])[1]];
    if (!isInRange(x, [0, width])) {
      throw drawingFault(`线条横坐标超出范围：${at}[0] (x, layer.width=${width})${allowed(x, width)}`);
    }
    if (!isInRange(y, [0, height])) {
      throw drawingFault(`线条纵坐标超出范围：${at}[1] (y, layer.height=${height})${allowed(y, height)}`);
    }
    return [x, y];
  });
}

const allowed = (value: unknown, most: number): string =>
  `，实际值=${shown(value)}，允许有限数值范围=[0, ${most}]（图层局部坐标）。`;

const shown = (value: unknown): string =>
  (typeof value === 'number' ? String(value) : String(JSON.stringify(value))).slice(0, MAX_SHOWN);
