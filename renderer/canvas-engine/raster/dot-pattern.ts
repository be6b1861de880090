// Dots on the points of the canvas grid, as large at every zoom.
export interface DotPattern {
  width: number;
  height: number;
  dpr: number;
  gap: number;
  radius: number;
  x: number;
  y: number;
  color: string;
}

type Context = CanvasRenderingContext2D;

/**
 * Keeps one pattern tile between calls; moving the grid changes only its transform, not the tile.
 */
export function createDotPatternPainter(): (context: Context, dots: DotPattern) => void {
  let key = '';
  let pattern: CanvasPattern | null = null;
  let side = 1;

  function build(context: Context, { gap, radius, dpr, color }: DotPattern): boolean {
    // Larger than life, so that the dots stay round.
    side = Math.max(1, Math.ceil(gap * Math.min(4, Math.max(1, dpr * 3))));
    const tile = context.canvas.ownerDocument.createElement('canvas');
    tile.width = side;
    tile.height = side;
    const drawing = tile.getContext('2d');
    if (!drawing) return false;
    drawing.fillStyle = color;
    drawing.beginPath();
    // With gap 20, radius 1 and dpr 1 the side is 60 and this radius 3; the later scale of 20 / 60
    // brings it back to 1.
    drawing.arc(side / 2, side / 2, (radius * side) / gap, 0, 2 * Math.PI);
    drawing.fill();
    pattern = context.createPattern(tile, 'repeat');
    return pattern !== null;
  }

  return (context, dots) => {
    const { width, height, dpr, gap, radius, x, y, color } = dots;
    const wanted = `${gap}:${radius}:${dpr}:${color}`;
    if (wanted !== key) {
      if (!build(context, dots)) return;
      // Set only after a build that worked, so a failed one is tried again on the next call.
      key = wanted;
    }
    if (!pattern) return;
    const step = gap * dpr;
    const scale = step / side;
    // The dot sits in the middle of its tile, so half a step is taken off to put it on x and y.
    pattern.setTransform(new DOMMatrix([scale, 0, 0, scale, x * dpr - step / 2, y * dpr - step / 2]));
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.fillStyle = pattern;
    context.fillRect(0, 0, width * dpr, height * dpr);
  };
}

/** Where the lines of a grid cross an edge of the given length. */
export function gridLines(offset: number, gap: number, length: number): number[] {
  const lines: number[] = [];
  // Starts at the last line at or before 0: offset 25, gap 10 and length 20 give -5, 5 and 15. The
  // gap must be above zero.
  for (let at = offset + Math.floor(-offset / gap) * gap; at <= length; at += gap) lines.push(Math.round(at));
  return lines;
}
