// Draws a layer of the canvas from tiles on the GPU. Whenever it can't, the caller paints on its 2D canvas instead.

import type { Rect } from '../scene/rect-index.ts';
import { type AtlasPainter, createAtlasPainter } from './atlas-painter.ts';
import { ATLAS_SLOTS, type GpuBackend, type RasterBackend } from './gpu-backend.ts';
import { assignTiles, type RasterFrame, TILE_SIZE, type TileGrid, tileGrid } from './tile-grid.ts';
import { createWebGlBackend } from './webgl-backend.ts';
import { createWebGpuBackend } from './webgpu-backend.ts';

export interface GpuPaint<Item> {
  frame: RasterFrame;
  items: readonly (Item & { bounds: Rect })[];
  /** Another one makes every tile worthless. */
  styleKey: unknown;
  /**
   * Decides whether a cached tile still holds: items are compared pair by pair in their order, so
   * a new order repaints the tile too.
   */
  sameItem(one: Item, other: Item): boolean;
  /**
   * A tile refused here is neither painted nor placed, and its slot may go to another.
   */
  wantsTile?(x: number, y: number): boolean;
  paintTile(painter: AtlasPainter, items: readonly Item[]): void;
}

export interface NativeGpuLayer<Item> {
  readonly ready: boolean;
  /** False when the caller must paint. */
  paint(paint: GpuPaint<Item>): boolean;
  /**
   * Shows the caller's canvas again but keeps backend and tiles, so that a later paint can reuse
   * them. A paint that returns false does this by itself only when the drawing failed.
   */
  useFallback(): void;
  dispose(): void;
}

interface CachedTile<Item> {
  slot: number;
  items: readonly Item[];
}

interface LastDraw {
  left: number;
  top: number;
  width: number;
  height: number;
  instances: Float32Array;
}

/**
 * Data attributes of the canvas and the painter's counts they show. These are totals since the
 * layer was made, not those of one frame.
 */
const COUNTED = {
  gpuUploads: 'patches',
  gpuPrimitives: 'primitives',
  gpuTextQuads: 'textQuads',
  gpuImageQuads: 'imageQuads',
  gpuPatchPixels: 'pixels',
  gpuMediaPatchPixels: 'mediaPixels',
} as const;

export function createNativeGpuLayer<Item>(
  canvas: HTMLCanvasElement,
  onChange: () => void,
  backendOption: RasterBackend = 'auto',
): NativeGpuLayer<Item> {
  const painter = createAtlasPainter();
  // One buffer serves all frames, with room for three numbers for each slot of the atlas.
  const instances = new Float32Array(ATLAS_SLOTS * 3);
  let backend: GpuBackend | null = null;
  // The order of the map is the order of use, oldest first, because paint() takes out each tile it
  // needs and puts it back at the end.
  let tiles = new Map<string, CachedTile<Item>>();
  let freeSlots = allSlots();
  let lastStyle: unknown;
  let lastScale = 0;
  let last: LastDraw | null = null;
  let isDisposed = false;
  let [dirtyTiles, submissions] = [0, 0];

  // Tries WebGPU, then WebGL2, as far as the option allows. If neither can be had, backend stays
  // null and paint() goes on returning false.
  async function start(withWebGpu: boolean): Promise<void> {
    if (isDisposed) return;
    const isForced = backendOption !== 'auto';
    // Each try gets a canvas of its own, since one that has given out a context of one kind can't
    // give another. It stays hidden until the first paint that succeeds.
    const makeCanvas = () => {
      const made = canvas.ownerDocument.createElement('canvas');
      made.className = 'native-canvas-raster native-gpu-layer';
      made.hidden = true;
      return made;
    };
    let created: GpuBackend | null = null;
    if (withWebGpu && backendOption !== 'webgl2') {
      created = await createWebGpuBackend(makeCanvas(), isForced, lose).catch(() => null);
    }
    if (!created && !isDisposed && backendOption !== 'webgpu') {
      try {
        created = createWebGlBackend(makeCanvas(), isForced, lose);
      } catch {
        // The layer stays without a GPU.
      }
    }
    if (!created) return;
    // The layer may have been disposed of while WebGPU was starting, when dispose() had no backend
    // to release yet.
    if (isDisposed) {
      created.dispose();
      return;
    }
    backend = created;
    created.canvas.dataset.nativeGpu = created.name;
    canvas.after(created.canvas);
    onChange();
  }

  function forgetTiles(): void {
    tiles = new Map();
    freeSlots = allSlots();
    last = null;
  }

  // Clearing last makes the next paint() draw even if nothing has moved.
  function fallBack(): void {
    if (backend) backend.canvas.hidden = true;
    canvas.style.opacity = '';
    canvas.dataset.backend = 'canvas2d';
    last = null;
  }

  // Called by the backends, and by paint() when drawing throws. The backend is set to null before
  // it is disposed of, so that a loss reported meanwhile ends at the first check.
  function lose(): void {
    const lostBackend = backend;
    if (!lostBackend) return;
    fallBack();
    backend = null;
    lostBackend.dispose();
    lostBackend.canvas.remove();
    forgetTiles();
    onChange();
    // Only a lost WebGPU is followed by another try. With false there is nothing to await, so a
    // new backend may be in place, and onChange called again, before this returns.
    if (lostBackend.name === 'webgpu' && !isDisposed) void start(false);
  }

  /** The slot of a tile: its own, a free one, or that of the tile that was needed longest ago. */
  function slotFor(key: string, needed: ReadonlySet<string>): number | undefined {
    const known = tiles.get(key);
    if (known) return known.slot;
    const free = freeSlots.pop();
    if (free !== undefined) return free;
    // Tiles of the current frame are passed over. The evicted one leaves the map, so it is painted
    // anew when it is next wanted.
    for (const [oldKey, tile] of tiles) {
      if (needed.has(oldKey)) continue;
      tiles.delete(oldKey);
      return tile.slot;
    }
    return undefined;
  }

  function paint({ frame, items, styleKey, sameItem, wantsTile, paintTile }: GpuPaint<Item>): boolean {
    const drawing = backend;
    if (!drawing) return false;
    const grid = tileGrid(frame);
    const { left, top, width, height, columns, rows, scale } = grid;
    const isWhole = [left, top, left + width, top + height].every(Number.isSafeInteger);
    // The whole grid must fit into the atlas of 49 slots: 8 by 6 tiles do, 8 by 7 don't. Refused
    // tiles count here as well.
    if (!isWhole || columns <= 0 || rows <= 0 || columns * rows > ATLAS_SLOTS) return false;
    if (scale !== lastScale || styleKey !== lastStyle) {
      forgetTiles();
      lastScale = scale;
      lastStyle = styleKey;
    }
    const wanted = assignTiles(items, grid).filter(({ x, y }) => wantsTile?.(x, y) ?? true);
    const needed = new Set(wanted.map(({ key }) => key));
    let dirty = 0;
    try {
      painter.begin();
      for (const [index, tile] of wanted.entries()) {
        const slot = slotFor(tile.key, needed);
        if (slot === undefined) return false;
        const known = tiles.get(tile.key);
        // A tile not seen before has no length, so even an empty one is painted, which clears what
        // its slot held.
        const isCurrent =
          known?.items.length === tile.items.length &&
          known.items.every((item, at) => sameItem(item, tile.items[at]!));
        if (!isCurrent) {
          painter.tile(slot, tile.x * TILE_SIZE, tile.y * TILE_SIZE, scale);
          paintTile(painter, tile.items);
          dirty += 1;
        }
        tiles.delete(tile.key);
        tiles.set(tile.key, { slot, items: tile.items });
        // Places are counted from the corner of the picture: with left at TILE_SIZE + 10, tile 1
        // starts at -10.
        instances.set([tile.x * TILE_SIZE - left, tile.y * TILE_SIZE - top, slot], index * 3);
      }
    } catch {
      // Some tiles may already be noted as cached though their pictures were never uploaded, so
      // none of the cache can be kept.
      forgetTiles();
      return false;
    }
    const used = instances.subarray(0, wanted.length * 3);
    // With no tile repainted and each in its old place, the picture on the canvas still holds and
    // the GPU is left alone.
    if (dirty > 0 || !last || !sameDraw(last, grid, used)) {
      try {
        drawing.draw(width, height, instances, wanted.length, painter.work());
      } catch {
        lose();
        return false;
      }
      // A copy, because used looks into the shared buffer and would change along with the next
      // frame.
      last = { left, top, width, height, instances: used.slice() };
      submissions += 1;
    }
    dirtyTiles += dirty;
    show(drawing, grid, frame, wanted.length - dirty, dirty);
    return true;
  }

  function show(
    drawing: GpuBackend,
    grid: TileGrid,
    frame: RasterFrame,
    reused: number,
    dirty: number,
  ): void {
    const { style } = drawing.canvas;
    style.width = `${grid.width / grid.pixelsPerCss}px`;
    style.height = `${grid.height / grid.pixelsPerCss}px`;
    // Left and top go from raster pixels back to the units items are painted in. The translation
    // stands before the scale, so 1 / zoom doesn't shrink it.
    style.transform = `translate(${grid.left / grid.scale}px,${grid.top / grid.scale}px) scale(${1 / frame.zoom})`;
    drawing.canvas.hidden = false;
    // Opacity, unlike hidden, leaves the canvas its place in the layout.
    canvas.style.opacity = '0';
    const { dataset } = canvas;
    dataset.backend = drawing.name;
    // Of nine tiles with two painted this reads 7/2. The two counts below add up over all frames.
    dataset.gpuTiles = `${reused}/${dirty}`;
    dataset.gpuDirtyTiles = String(dirtyTiles);
    dataset.gpuSubmissions = String(submissions);
    dataset.gpuTileScale = String(grid.scale);
    const stats = painter.stats();
    for (const [name, counted] of Object.entries(COUNTED)) dataset[name] = String(stats[counted]);
  }

  // Whoever makes the layer has it in hand before it tells of its first change.
  if (backendOption !== 'canvas2d') queueMicrotask(() => void start(true));
  return {
    get ready() {
      return backend !== null;
    },
    paint,
    useFallback: fallBack,
    dispose() {
      // Must come first to stop a start that is still under way.
      isDisposed = true;
      fallBack();
      backend?.dispose();
      backend?.canvas.remove();
      backend = null;
    },
  };
}

/**
 * Highest first, so that pop() hands out slot 0 before the others.
 */
const allSlots = (): number[] => Array.from({ length: ATLAS_SLOTS }, (_, index) => ATLAS_SLOTS - 1 - index);

/**
 * The lengths must be compared too, or a list that merely begins with the last one would pass as
 * the same.
 */
function sameDraw(last: LastDraw, grid: TileGrid, instances: Float32Array): boolean {
  return (
    last.left === grid.left &&
    last.top === grid.top &&
    last.width === grid.width &&
    last.height === grid.height &&
    last.instances.length === instances.length &&
    last.instances.every((value, index) => value === instances[index])
  );
}
