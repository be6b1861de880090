// Keeps the picture of the edges current with as little painting as possible: it reaches beyond the surface, and
// moves and scales with the canvas until that no longer does.
import type { CanvasViewport } from '../../config/contracts/canvas-document.ts';
import type { EdgeIndex } from './edge-index.ts';
import { type EdgeStyle, edgeBucket, paintEdges2d } from './edge-painter-2d.ts';
import { beginRaster, RASTER_MARGIN, type SurfaceFrame, sameFrame, visibleRect } from './raster-extent.ts';
import { containsRect, type Rect } from './rect-index.ts';

/**
 * The scene and the style are compared by identity: a new object with the same content costs a new
 * painting.
 */
export interface EdgePaintState {
  viewport: CanvasViewport;
  scene: EdgeIndex;
  style: EdgeStyle;
  selected: string | null;
  hovered: string | null;
}

export interface EdgeRasterPainter {
  (frame: SurfaceFrame, state: EdgePaintState, settled: boolean): void;
  dispose(): void;
}

/**
 * How far a picture may be stretched while the canvas moves. Painted at zoom 1, it still serves at
 * 1.2 but not at 1.3; once settled, even 1.2 is painted anew so that it is sharp.
 */
const ZOOM_BAND = { least: 0.8, most: 1.25 };

export function createEdgeRasterPainter(canvas: HTMLCanvasElement): EdgeRasterPainter {
  const context = canvas.getContext('2d');
  let last: { frame: SurfaceFrame; state: EdgePaintState; extent: Rect } | null = null;
  let paintedPixels = 0;

  // The old picture serves if the same things are shown in the same look, the zoom is near enough,
  // and what is visible now, with a small margin, lies within what was painted.
  function canReuse(frame: SurfaceFrame, state: EdgePaintState, settled: boolean): boolean {
    if (!last) return false;
    const before = last.state;
    const isSame =
      before.scene === state.scene &&
      before.style === state.style &&
      before.selected === state.selected &&
      before.hovered === state.hovered &&
      sameFrame(last.frame, frame);
    // The last viewport is kept by reference; if it were changed in place, this ratio would stay
    // 1.
    const ratio = state.viewport.zoom / before.viewport.zoom;
    const zoomFits = ratio === 1 || (!settled && ratio > ZOOM_BAND.least && ratio < ZOOM_BAND.most);
    return isSame && zoomFits && containsRect(last.extent, visibleRect(frame, state.viewport, 2));
  }

  const paint: EdgeRasterPainter = (frame, state, settled) => {
    if (!context || canReuse(frame, state, settled)) return;
    // The wide margin is what lets later small moves pass without painting.
    const extent = visibleRect(frame, state.viewport, RASTER_MARGIN);
    paintedPixels += beginRaster(canvas, context, frame, state.viewport);
    const items = state.scene
      .query(extent)
      .map((edge) => ({ edge, bucket: edgeBucket(edge, state.selected, state.hovered) }));
    paintEdges2d(context, items, state.style, state.viewport.zoom);
    canvas.dataset.backend = 'canvas2d';
    canvas.dataset.cpuPaintPixels = String(paintedPixels);
    // Noted after painting, with the extent that the next call is measured against.
    last = { frame, state, extent };
  };
  // A canvas of no size gives its pixel memory back, and without a last picture nothing can be
  // reused.
  paint.dispose = () => {
    last = null;
    canvas.width = 0;
    canvas.height = 0;
  };
  return paint;
}
