// Draws brush strokes as the edit will take them: on a square of 100 units that is stretched over the picture.
import type { MaskStroke } from '../../../config/contracts/media/image-processing/strokes.ts';

export interface StrokeColors {
  erase: string;
  /** Without one, a stroke that keeps takes away from what was marked before. */
  keep?: string;
}

/** What a canvas shows already. */
export interface PaintedStrokes {
  strokes: readonly MaskStroke[];
  points: number;
}

export const NOTHING_PAINTED: PaintedStrokes = { strokes: [], points: 0 };

type Pen = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

const UNITS = 100;
const SHORTEST_LINE = 0.01;

/** Only what is new while a stroke grows, so that a long one costs no more than a short one. */
export function paintStrokes(
  canvas: HTMLCanvasElement | OffscreenCanvas,
  strokes: readonly MaskStroke[],
  before: PaintedStrokes,
  colors: StrokeColors,
): PaintedStrokes {
  const pen = canvas.getContext('2d') as Pen;
  const goesOn = continues(before, strokes);
  if (!goesOn) {
    pen.setTransform(1, 0, 0, 1, 0, 0);
    pen.clearRect(0, 0, canvas.width, canvas.height);
  }
  pen.setTransform(canvas.width / UNITS, 0, 0, canvas.height / UNITS, 0, 0);
  pen.lineCap = 'round';
  pen.lineJoin = 'round';
  const first = goesOn ? Math.max(0, before.strokes.length - 1) : 0;
  for (let index = first; index < strokes.length; index += 1) {
    const isOpen = goesOn && index === before.strokes.length - 1;
    paintStroke(pen, strokes[index]!, isOpen ? before.points - 1 : 0, colors);
  }
  return { strokes, points: strokes.at(-1)?.points.length ?? 0 };
}

function continues({ strokes: before, points }: PaintedStrokes, strokes: readonly MaskStroke[]): boolean {
  const last = before.at(-1);
  if (!last) return false;
  const grown = strokes[before.length - 1];
  return (
    grown !== undefined &&
    before.slice(0, -1).every((stroke, index) => stroke === strokes[index]) &&
    grown.mode === last.mode &&
    grown.size === last.size &&
    grown.points[0] === last.points[0] &&
    grown.points[points - 1] === last.points[points - 1]
  );
}

function paintStroke(pen: Pen, { mode, size, points }: MaskStroke, from: number, colors: StrokeColors): void {
  const isTaken = mode === 'keep' && colors.keep === undefined;
  pen.globalCompositeOperation = isTaken ? 'destination-out' : 'source-over';
  pen.strokeStyle = (mode === 'keep' && colors.keep) || colors.erase;
  pen.lineWidth = Math.max(1, size / 12);
  pen.beginPath();
  const start = points[from];
  if (!start) return;
  pen.moveTo(start.x, start.y);
  // A single dab is the round ends of a line; one without any length is not drawn.
  if (from === points.length - 1) pen.lineTo(start.x + SHORTEST_LINE, start.y);
  for (const { x, y } of points.slice(from + 1)) pen.lineTo(x, y);
  pen.stroke();
}
