// Keeps the picture of the edges current with as little painting as possible: it reaches beyond the surface, and
// moves and scales with the canvas until that no longer does.
import type { CanvasViewport } from '../../config/contracts/canvas-document.ts';
import type { EdgeIndex } from './edge-index.ts';
import { type EdgeStyle, edgeBucket, paintEdges2d } from './edge-painter-2d.ts';
import { containsRect, type Rect } from './rect-index.ts';

export interface SurfaceFrame {
  width: number;
  height: number;
  dpr: number;
}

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

const MARGIN = 200;
const ZOOM_BAND = { least: 0.8, most: 1.25 };

export function createEdgeRasterPainter(canvas: HTMLCanvasElement): EdgeRasterPainter {
  const context = canvas.getContext('2d');
  let last: { frame: SurfaceFrame; state: EdgePaintState; extent: Rect } | null = null;
  let paintedPixels = 0;

  function canReuse(frame: SurfaceFrame, state: EdgePaintState, settled: boolean): boolean {
    if (!last) return false;
    const before = last.state;
    const isSame =
      before.scene === state.scene &&
      before.style === state.style &&
      before.selected === state.selected &&
      before.hovered === state.hovered &&
      last.frame.width === frame.width &&
      last.frame.height === frame.height &&
      last.frame.dpr === frame.dpr;
    const ratio = state.viewport.zoom / before.viewport.zoom;
    const zoomFits = ratio === 1 || (!settled && ratio > ZOOM_BAND.least && ratio < ZOOM_BAND.most);
    return isSame && zoomFits && containsRect(last.extent, visibleRect(frame, state.viewport, 2));
  }

  const paint: EdgeRasterPainter = (frame, state, settled) => {
    if (!context || canReuse(frame, state, settled)) return;
    const { x, y, zoom } = state.viewport;
    const width = frame.width + 2 * MARGIN;
    const height = frame.height + 2 * MARGIN;
    const extent = visibleRect(frame, state.viewport, MARGIN);
    const [pixelWidth, pixelHeight] = [Math.round(width * frame.dpr), Math.round(height * frame.dpr)];
    if (canvas.width !== pixelWidth || canvas.height !== pixelHeight) {
      canvas.width = pixelWidth;
      canvas.height = pixelHeight;
      canvas.style.width = `${width}px`;
      canvas.style.height = `${height}px`;
    }
    canvas.style.transform = `translate(${(-x - MARGIN) / zoom}px,${(-y - MARGIN) / zoom}px) scale(${1 / zoom})`;
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.clearRect(0, 0, pixelWidth, pixelHeight);
    const scale = zoom * frame.dpr;
    context.setTransform(scale, 0, 0, scale, (x + MARGIN) * frame.dpr, (y + MARGIN) * frame.dpr);
    const items = state.scene
      .query(extent)
      .map((edge) => ({ edge, bucket: edgeBucket(edge, state.selected, state.hovered) }));
    paintEdges2d(context, items, state.style);

    paintedPixels += pixelWidth * pixelHeight;
    canvas.dataset.backend = 'canvas2d';
    canvas.dataset.cpuPaintPixels = String(paintedPixels);
    last = { frame, state, extent };
  };
  paint.dispose = () => {
    last = null;
    canvas.width = 0;
    canvas.height = 0;
  };
  return paint;
}

function visibleRect(frame: SurfaceFrame, { x, y, zoom }: CanvasViewport, margin: number): Rect {
  return {
    left: (-x - margin) / zoom,
    top: (-y - margin) / zoom,
    right: (frame.width - x + margin) / zoom,
    bottom: (frame.height - y + margin) / zoom,
  };
}
