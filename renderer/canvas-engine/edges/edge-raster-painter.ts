// Keeps the picture of the edges current with as little painting as possible: it reaches beyond the surface, and
// moves and scales with the canvas until that no longer does.
import type { CanvasViewport } from '../../../config/contracts/canvas-document.ts';
import type { RasterBackend } from '../raster/gpu-backend.ts';
import { createNativeGpuLayer } from '../raster/native-gpu-layer.ts';
import {
  beginRaster,
  emptyRaster,
  RASTER_MARGIN,
  type SurfaceFrame,
  sameFrame,
  visibleRect,
} from '../raster/raster-extent.ts';
import type { EdgeIndex } from '../scene/edge-index.ts';
import { containsRect, grownRect, type Rect } from '../scene/rect-index.ts';
import { type EdgePaintItem, type EdgeStyle, edgeBucket, paintEdges2d } from './edge-painter-2d.ts';
import { createEdgeTilePainter } from './edge-tile-painter.ts';

/**
 * Decides on each call whether the picture on the canvas still serves, and if not repaints it, on
 * the GPU when that is allowed and ready, else in 2D. The paint function compares the request with
 * last, the record of the latest painting, through canReuse; a repaint gathers the edges of a
 * wider extent and writes a new record. A change of the GPU clears the record, so that the next
 * call paints anew. Scene and style are compared by identity, so they must be replaced, not
 * changed in place.
 */
export interface EdgePaintState {
  viewport: CanvasViewport;
  scene: EdgeIndex;
  style: EdgeStyle;
  selected: string | null;
  hovered: string | null;
}

export interface EdgeRasterPainter {
  (frame: SurfaceFrame, state: EdgePaintState, settled: boolean, allowGpu: boolean): void;
  dispose(): void;
}

interface LastPaint {
  frame: SurfaceFrame;
  state: EdgePaintState;
  extent: Rect;
  /** Null after a 2D paint. */
  rasterZoom: number | null;
}

const ZOOM_BAND = { least: 0.8, most: 1.25 };
const GPU_ZOOM_BAND = 1.18;

/** Without an owner to tell of changes, no GPU is tried. */
export function createEdgeRasterPainter(
  canvas: HTMLCanvasElement,
  owner?: () => void,
  backend: RasterBackend = 'auto',
): EdgeRasterPainter {
  const context = canvas.getContext('2d');
  const paintTile = createEdgeTilePainter();
  let last: LastPaint | null = null;
  let paintedPixels = 0;
  // The record is cleared before the owner hears of it, so a paint that the owner starts at once
  // can't be answered with the lost picture.
  const onGpuChange = () => {
    last = null;
    owner?.();
  };
  // A GPU that breaks down takes the pictures of 2D canvases with it.
  canvas.addEventListener('contextrestored', onGpuChange);
  const gpu = owner ? createNativeGpuLayer<EdgePaintItem>(canvas, onGpuChange, backend) : null;
  const fallBack = gpu?.useFallback;

  function paintWithGpu(
    frame: SurfaceFrame,
    state: EdgePaintState,
    rasterZoom: number,
    extent: Rect,
  ): boolean {
    const { x, y, zoom } = state.viewport;
    const { width, height, dpr } = frame;
    // One canvas unit is half the width of a selected edge, and the rest is one device pixel. At
    // zoom 0.5 and dpr 2 the bounds grow by 1 + 1 = 2 units.
    const grow = 1 + 1 / (zoom * dpr);
    const items = itemsIn(extent, state).map((item) => ({ ...item, bounds: grownRect(item.edge, grow) }));
    return (
      gpu?.paint({
        frame: {
          x: x + RASTER_MARGIN,
          y: y + RASTER_MARGIN,
          zoom,
          rasterZoom,
          dpr,
          width: width + 2 * RASTER_MARGIN,
          height: height + 2 * RASTER_MARGIN,
        },
        items,
        styleKey: state.style,
        // Items are built anew for each paint, so identity would never match; the edge and its
        // look tell whether a tile has changed.
        sameItem: (one, other) => one.edge === other.edge && one.bucket === other.bucket,
        paintTile: (painter, tileItems) => paintTile(painter, tileItems, state.style, rasterZoom * dpr),
      }) ?? false
    );
  }

  const paint: EdgeRasterPainter = (frame, state, settled, allowGpu) => {
    if (last && canReuse(last, frame, state, settled)) return;
    const extent = visibleRect(frame, state.viewport, RASTER_MARGIN);
    const { zoom } = state.viewport;
    // A settled view gets tiles of exactly its zoom, which is also what rasterZoomFits demands of
    // it later.
    const rasterZoom = settled ? zoom : movingRasterZoom(zoom, last?.rasterZoom);
    if (allowGpu && gpu?.ready && paintWithGpu(frame, state, rasterZoom, extent)) {
      last = { frame, state, extent, rasterZoom };
      return;
    }
    // Reached when the GPU is not allowed, not ready, or its paint returned false.
    fallBack?.();
    // No record is written here, so a later call tries again.
    if (!context) return;
    const items = itemsIn(extent, state);
    if (items.length > 0) {
      paintedPixels += beginRaster(canvas, context, frame, state.viewport);
      paintEdges2d(context, items, state.style, zoom);
    } else emptyRaster(canvas);
    canvas.dataset.backend = 'canvas2d';
    canvas.dataset.cpuPaintPixels = String(paintedPixels);
    // An empty picture is recorded too, so that an area without edges isn't queried on each call.
    last = { frame, state, extent, rasterZoom: null };
  };
  paint.dispose = () => {
    // The canvas is shrunk to nothing at the end, which lets go of its pixels.
    canvas.removeEventListener('contextrestored', onGpuChange);
    gpu?.dispose();
    last = null;
    canvas.width = 0;
    canvas.height = 0;
  };
  return paint;
}

/** A little sharper than needed, so that tiles last while the view zooms in. */
export function movingRasterZoom(zoom: number, before: number | null | undefined): number {
  // From zoom 1 a moving view gets tiles for about 1.086. They serve until the zoom rises above
  // 1.086 or falls below about 0.92, which is 1.086 / 1.18. A zoom of 0 or null before counts as
  // none.
  const stillFits = before && before >= zoom && before <= zoom * GPU_ZOOM_BAND;
  return stillFits ? before : zoom * Math.sqrt(GPU_ZOOM_BAND);
}

/** After a 2D paint the picture may be scaled a little; tiles of the GPU must be at least as sharp as the screen. */
export function rasterZoomFits(
  rasterZoom: number | null,
  paintedZoom: number,
  zoom: number,
  settled: boolean,
  band: { least: number; most: number },
): boolean {
  if (rasterZoom !== null) {
    return settled ? rasterZoom === zoom : rasterZoom >= zoom && rasterZoom <= zoom * GPU_ZOOM_BAND;
  }
  // With the band of 0.8 to 1.25, a picture painted at zoom 1 is kept at 1.2 while moving, but not
  // at 1.25, and not at 1.2 once settled.
  const ratio = zoom / paintedZoom;
  return ratio === 1 || (!settled && ratio > band.least && ratio < band.most);
}

/**
 * The view is checked with a margin of 2, far simpler to satisfy than a repaint at each step:
 * panning reuses the picture until the view nears the end of the painted extent.
 */
function canReuse(last: LastPaint, frame: SurfaceFrame, state: EdgePaintState, settled: boolean): boolean {
  const before = last.state;
  return (
    before.scene === state.scene &&
    before.style === state.style &&
    before.selected === state.selected &&
    before.hovered === state.hovered &&
    sameFrame(last.frame, frame) &&
    rasterZoomFits(last.rasterZoom, before.viewport.zoom, state.viewport.zoom, settled, ZOOM_BAND) &&
    containsRect(last.extent, visibleRect(frame, state.viewport, 2))
  );
}

function itemsIn(extent: Rect, { scene, selected, hovered }: EdgePaintState): EdgePaintItem[] {
  return scene.query(extent).map((edge) => ({ edge, bucket: edgeBucket(edge, selected, hovered) }));
}
