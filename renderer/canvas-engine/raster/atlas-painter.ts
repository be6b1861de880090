// Draws tiles and hands them to the GPU. Letters and curves come out as on a 2D canvas, so that all ways of drawing
// give the same picture.
import { contextPainter, type ShapePainter } from './shape-painter.ts';
import { TILE_SIZE } from './tile-grid.ts';

export interface TilePatch {
  slot: number;
  picture: OffscreenCanvas;
}

export interface AtlasStats {
  patches: number;
  pixels: number;
  mediaPixels: number;
  primitives: number;
  textQuads: number;
  imageQuads: number;
}

export interface AtlasPainter extends ShapePainter {
  begin(): void;
  /** Starts a tile whose corner lies at that raster pixel. */
  tile(slot: number, x: number, y: number, scale: number): void;
  /** What waits to be uploaded. The pictures may be reused once the next frame begins. */
  work(): readonly TilePatch[];
  stats(): AtlasStats;
}

interface Stroke {
  colour: string;
  width: number;
}

export function createAtlasPainter(): AtlasPainter {
  const pool: OffscreenCanvas[] = [];
  let patches: TilePatch[] = [];
  let context: OffscreenCanvasRenderingContext2D | null = null;
  let shapes: ShapePainter | null = null;
  let stroke: Stroke | null = null;
  let hasImage = false;
  const stats: AtlasStats = {
    patches: 0,
    pixels: 0,
    mediaPixels: 0,
    primitives: 0,
    textQuads: 0,
    imageQuads: 0,
  };

  /** Lines of one look go into one path. */
  function endStroke(): void {
    if (stroke) context?.stroke();
    stroke = null;
  }

  function draw(
    count: 'primitives' | 'textQuads' | 'imageQuads',
    paint: (painter: ShapePainter) => void,
  ): void {
    endStroke();
    if (shapes) paint(shapes);
    stats[count] += 1;
  }

  function endTile(): void {
    endStroke();
    if (hasImage) stats.mediaPixels += TILE_SIZE * TILE_SIZE;
    hasImage = false;
  }

  return {
    begin() {
      pool.push(...patches.map(({ picture }) => picture));
      patches = [];
    },
    tile(slot, x, y, scale) {
      endTile();
      const picture = pool.pop() ?? new OffscreenCanvas(TILE_SIZE, TILE_SIZE);
      context = picture.getContext('2d');
      if (!context) throw new Error('No 2D context for a tile');
      context.setTransform(1, 0, 0, 1, 0, 0);
      context.clearRect(0, 0, TILE_SIZE, TILE_SIZE);
      context.setTransform(scale, 0, 0, scale, -x, -y);
      shapes = contextPainter(context);
      patches.push({ slot, picture });
      stats.patches += 1;
      stats.pixels += TILE_SIZE * TILE_SIZE;
    },
    line(x1, y1, x2, y2, width, colour) {
      if (!context) return;
      if (stroke?.colour !== colour || stroke.width !== width) {
        endStroke();
        stroke = { colour, width };
        context.strokeStyle = colour;
        context.lineWidth = width;
        context.lineCap = 'round';
        context.lineJoin = 'round';
        context.beginPath();
      }
      context.moveTo(x1, y1);
      context.lineTo(x2, y2);
      stats.primitives += 1;
    },
    rect: (...shape) => draw('primitives', (painter) => painter.rect(...shape)),
    text: (...shape) => draw('textQuads', (painter) => painter.text(...shape)),
    image(...shape) {
      hasImage = true;
      draw('imageQuads', (painter) => painter.image(...shape));
    },
    measure: (text, font) => shapes?.measure(text, font) ?? 0,
    work() {
      endTile();
      return patches;
    },
    stats: () => stats,
  };
}
