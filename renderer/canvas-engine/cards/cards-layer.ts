// The picture of all cards that are not mounted. It lies above the mounted ones and is cut open where one shows, so
// that a drawn card in front of a mounted one covers it.
import type { CanvasViewport, Point } from '../../../config/contracts/canvas-document.ts';
import { movingRasterZoom, rasterZoomFits } from '../edges/edge-raster-painter.ts';
import type { RasterBackend } from '../raster/gpu-backend.ts';
import { createNativeGpuLayer } from '../raster/native-gpu-layer.ts';
import {
  beginRaster,
  emptyRaster,
  RASTER_MARGIN,
  rasterTransform,
  type SurfaceFrame,
  sameFrame,
  visibleRect,
} from '../raster/raster-extent.ts';
import { contextPainter } from '../raster/shape-painter.ts';
import type { CanvasScene, SceneCard } from '../scene/canvas-scene.ts';
import { containsRect, type Rect } from '../scene/rect-index.ts';
import { cardRadius, paintCardFrame } from './card-overview.ts';
import { isCompact, isSpeck } from './card-size-on-screen.ts';
import type { CardTheme } from './card-theme.ts';
import { type CardPaintItem, createCardTilePainter, sameCardItem } from './card-tile-painter.ts';
import { type CardPicture, createNodeRasterCache } from './node-raster-cache.ts';

export interface CardsState {
  viewport: CanvasViewport;
  scene: CanvasScene;
  theme: CardTheme;
  /** Mounted, and to be seen through the picture. */
  details: ReadonlySet<string>;
  selected: readonly string[];
  /** On the move: drawn apart from the others. */
  dragged: ReadonlySet<string> | null;
  /** Grows when a picture of some medium arrived. */
  pictures: number;
}

export interface CardsLayer {
  /** True when cards still wait for their picture. */
  paint(frame: SurfaceFrame, state: CardsState, settled: boolean): boolean;
  /** Small cards are drawn, at rest too. */
  readonly drawsCompact: true;
  /** Shows the drawn ones among the dragged cards where the pointer has them. */
  moveDragged(frame: SurfaceFrame, state: CardsState, offset: Point | null): void;
  stats(): { entries: number; pixels: number };
  releaseExpired(): void;
  dispose(): void;
}

export interface CardsPaint {
  frame: SurfaceFrame;
  state: CardsState;
  extent: Rect;
  /** Null after a 2D paint. */
  rasterZoom: number | null;
}

const ZOOM_BAND = { least: 0.92, most: 1.08 };
const BUDGET_MS = { moving: 3, settled: 9 };
/** Finished pictures of cards are shown together: drawing all cards anew is what costs. */
const REFRESH_MS = { moving: 400, settled: 100 };
/** While the zoom changes, a picture is too short-lived to reach far beyond the surface. */
const ZOOMING_MARGIN = 110;
/** In screen pixels: a smaller rounding can't be told from a square corner. */
const LEAST_CORNER = 2;
/** From here on, a card's edge is not drawn apart from its body. */
const MANY_SPECKS = 4000;

export function canReuseCardsPaint(
  last: CardsPaint,
  frame: SurfaceFrame,
  state: CardsState,
  settled: boolean,
): boolean {
  const before = last.state;
  const isSame =
    before.scene === state.scene &&
    before.theme === state.theme &&
    before.details === state.details &&
    before.selected === state.selected &&
    before.dragged === state.dragged &&
    before.pictures === state.pictures &&
    sameFrame(last.frame, frame);
  return (
    isSame &&
    rasterZoomFits(last.rasterZoom, before.viewport.zoom, state.viewport.zoom, settled, ZOOM_BAND) &&
    containsRect(last.extent, visibleRect(frame, state.viewport, 2))
  );
}

export interface CardsLayerOptions {
  canvas: HTMLCanvasElement;
  dragCanvas: HTMLCanvasElement;
  pictureOf: (nodeId: string) => { image: CardPicture; missing: boolean };
  /** Asks for another frame. */
  owner: () => void;
  backend?: RasterBackend;
}

export function createCardsLayer(options: CardsLayerOptions): CardsLayer {
  const { canvas, dragCanvas, pictureOf, owner } = options;
  const context = canvas.getContext('2d');
  const dragContext = dragCanvas.getContext('2d');
  let picked: { dragged: ReadonlySet<string>; viewport: CanvasViewport } | null = null;
  const rasters = createNodeRasterCache(canvas.ownerDocument);
  let last: CardsPaint | null = null;
  let isIncomplete = false;
  let paintedAt = 0;
  /** Cards that were drawn without their own picture, or with one of another size. */
  let waiting: SceneCard[] = [];
  /** Drawn on the move with some pictures scaled, to be sharpened once the view rests. */
  let isRough = false;
  const tilePainter = createCardTilePainter();
  const onGpuChange = () => {
    last = null;
    owner();
  };
  const onRestored = () => {
    rasters.dispose();
    onGpuChange();
  };
  canvas.addEventListener('contextrestored', onRestored);
  const gpu = createNativeGpuLayer<CardPaintItem>(canvas, onGpuChange, options.backend);
  const fallBack = gpu.useFallback;

  /** While something is dragged the tiles would change with every frame. */
  function paintWithGpu(frame: SurfaceFrame, state: CardsState, rasterZoom: number, extent: Rect): boolean {
    const { viewport, scene, details, selected, theme, dragged } = state;
    if (!gpu.ready || dragged) return false;
    const { x, y, zoom } = viewport;
    const chosen = new Set(selected);
    const items = scene
      .query(extent)
      .filter(({ node }) => node.type !== 'group' || !details.has(node.id))
      .map((card) => ({
        card,
        detail: details.has(card.node.id),
        compact: false,
        selected: chosen.has(card.node.id),
        ...pictureOf(card.node.id),
        bounds: card,
      }));
    return gpu.paint({
      frame: {
        x: x + RASTER_MARGIN,
        y: y + RASTER_MARGIN,
        zoom,
        rasterZoom,
        dpr: frame.dpr,
        width: frame.width + 2 * RASTER_MARGIN,
        height: frame.height + 2 * RASTER_MARGIN,
      },
      items,
      styleKey: theme,
      sameItem: sameCardItem,
      paintTile: (painter, tileItems) =>
        tilePainter.paint(painter, tileItems, theme, rasterZoom, rasterZoom * frame.dpr),
    });
  }

  function paintCard(
    target: CanvasRenderingContext2D,
    card: SceneCard,
    state: CardsState,
    scale: number,
    deadline: number,
    settled: boolean,
  ): 'sharp' | 'scaled' | 'waiting' {
    const request = { card, scale, theme: state.theme, ...pictureOf(card.node.id) };
    let raster = rasters.read(request, !settled);
    if (!raster && performance.now() < deadline) raster = rasters.paint(request);
    const shown = raster ?? rasters.readLast(card.node.id);
    const isSharp = shown?.width === Math.ceil(card.width * scale);
    if (shown && isSharp) drawPixels(target, shown, card);
    else if (shown) target.drawImage(shown, card.left, card.top, card.width, card.height);
    else if (cardRadius(card.node.type) * state.viewport.zoom < LEAST_CORNER)
      paintSpeck(target, card, state.theme, state.viewport.zoom, false);
    else paintCardFrame(contextPainter(target), card.node, card, state.theme, card.left, card.top, scale);
    if (!raster) return 'waiting';
    return isSharp ? 'sharp' : 'scaled';
  }

  /** Paints pictures for the next time that the cards are drawn. */
  function prepareWaiting({ frame, state }: CardsPaint, deadline: number): void {
    const scale = state.viewport.zoom * frame.dpr;
    while (waiting.length > 0 && performance.now() < deadline) {
      const card = waiting.pop()!;
      rasters.paint({ card, scale, theme: state.theme, ...pictureOf(card.node.id) });
    }
  }

  return Object.freeze<CardsLayer>({
    paint(frame, state, settled) {
      if (!context) return false;
      const pace = settled ? 'settled' : 'moving';
      const now = performance.now();
      if (last && canReuseCardsPaint(last, frame, state, settled)) {
        if (!isIncomplete && !(isRough && settled)) return false;
        if (waiting.length > 0 && now - paintedAt < REFRESH_MS[pace]) {
          prepareWaiting(last, now + BUDGET_MS[pace]);
          return true;
        }
      }
      const { viewport, scene, details, dragged, selected, theme } = state;
      const extent = visibleRect(frame, viewport, RASTER_MARGIN);
      const rasterZoom = settled ? viewport.zoom : movingRasterZoom(viewport.zoom, last?.rasterZoom);
      if (paintWithGpu(frame, state, rasterZoom, extent)) {
        last = { frame, state, extent, rasterZoom };
        isIncomplete = false;
        return false;
      }
      fallBack();
      const isZooming = !settled && last !== null && last.state.viewport.zoom !== viewport.zoom;
      const painted = isZooming ? visibleRect(frame, viewport, ZOOMING_MARGIN) : extent;
      const cards = scene.query(painted);
      const deadline = now + BUDGET_MS[pace];
      const scale = viewport.zoom * frame.dpr;
      if (cards.length > 0) beginRaster(canvas, context, frame, viewport);
      else emptyRaster(canvas);
      const painter = contextPainter(context);
      const chosen = new Set(selected);
      const isCrowded = cards.length > MANY_SPECKS;
      const visible = new Set<string>();
      waiting = [];
      isRough = false;
      for (const card of cards) {
        const { node, left, top, width, height } = card;
        if (dragged?.has(node.id)) continue;
        if (details.has(node.id)) {
          // Groups lie below all others and hide nothing: there is nothing to cut.
          if (node.type !== 'group')
            painter.rect(left, top, width, height, '', cardRadius(node.type), '', 0, true);
          continue;
        }
        if (node.type === 'group') {
          paintCardFrame(painter, node, card, theme, left, top, scale);
        } else if (isSpeck(card, viewport.zoom)) {
          paintSpeck(context, card, theme, viewport.zoom, isCrowded);
        } else {
          visible.add(node.id);
          const look = paintCard(context, card, state, scale, deadline, settled);
          if (look === 'waiting') waiting.push(card);
          else if (look === 'scaled' && !settled) isRough = true;
        }
        if (chosen.has(node.id)) outline(context, card, theme, viewport.zoom);
      }
      rasters.protect(visible);
      isIncomplete = waiting.length > 0;
      paintedAt = now;
      last = { frame, state, extent: painted, rasterZoom: null };
      return isIncomplete;
    },
    moveDragged(frame, state, offset) {
      const { dragged, viewport, scene, theme } = state;
      if (!dragContext || !dragged || !offset) {
        if (picked) dragCanvas.hidden = true;
        picked = null;
        return;
      }
      // They move together: the picture is painted once and carried along.
      if (picked?.dragged !== dragged || picked.viewport !== viewport) {
        picked = { dragged, viewport };
        const cards = [...dragged].flatMap((id) => scene.byId.get(id) ?? []);
        const drawn = cards.filter((card) => card.node.type !== 'group' && isCompact(card, viewport.zoom));
        dragCanvas.hidden = drawn.length === 0;
        if (drawn.length === 0) return;
        beginRaster(dragCanvas, dragContext, frame, viewport);
        const deadline = performance.now() + BUDGET_MS.moving;
        for (const card of drawn.sort((one, other) => one.rank - other.rank)) {
          if (isSpeck(card, viewport.zoom)) paintSpeck(dragContext, card, theme, viewport.zoom, false);
          else paintCard(dragContext, card, state, viewport.zoom * frame.dpr, deadline, false);
          outline(dragContext, card, theme, viewport.zoom);
        }
      }
      if (dragCanvas.hidden) return;
      const { x, y, zoom } = viewport;
      dragCanvas.style.transform = `translate(${offset.x}px,${offset.y}px) ${rasterTransform(x, y, zoom)}`;
    },
    drawsCompact: true,
    stats: rasters.stats,
    releaseExpired: rasters.releaseExpired,
    dispose() {
      canvas.removeEventListener('contextrestored', onRestored);
      gpu.dispose();
      rasters.dispose();
      last = null;
      canvas.width = 0;
      canvas.height = 0;
    },
  });
}

/** Pixel on pixel, so that letters stay sharp. */
function drawPixels(
  context: CanvasRenderingContext2D,
  raster: HTMLCanvasElement,
  { left, top }: SceneCard,
): void {
  const view = context.getTransform();
  context.setTransform(1, 0, 0, 1, Math.round(left * view.a + view.e), Math.round(top * view.d + view.f));
  context.drawImage(raster, 0, 0);
  context.setTransform(view);
}

function paintSpeck(
  context: CanvasRenderingContext2D,
  { left, top, width, height }: SceneCard,
  theme: CardTheme,
  zoom: number,
  isCrowded: boolean,
): void {
  context.fillStyle = theme.border;
  context.fillRect(left, top, width, height);
  if (isCrowded) return;
  const line = 1 / zoom;
  context.fillStyle = theme.body;
  context.fillRect(left + line, top + line, width - 2 * line, height - 2 * line);
}

/** Two screen pixels at every zoom. */
function outline(context: CanvasRenderingContext2D, card: SceneCard, theme: CardTheme, zoom: number): void {
  const { left, top, width, height } = card;
  const inset = Math.min(1 / zoom, width / 2, height / 2);
  context.beginPath();
  context.roundRect(
    left + inset,
    top + inset,
    width - 2 * inset,
    height - 2 * inset,
    Math.max(0, cardRadius(card.node.type) - inset),
  );
  context.strokeStyle = theme.foreground;
  context.lineWidth = 2 * inset;
  context.stroke();
}
