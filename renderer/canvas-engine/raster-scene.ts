// The frame loop: at most once for each displayed frame it paints the edges and the cards that are not mounted, and
// decides which cards are.

import { mediaKindOf } from '../../config/canvas-model/kinds/kinds.ts';
import type { CanvasViewport } from '../../config/contracts/canvas-document.ts';
import type { ThumbnailService } from '../media/thumbnails/thumbnail-service.ts';
import type { CanvasCamera } from '../model/viewport/canvas-camera.ts';
import { createCardRetention } from './cards/card-retention.ts';
import { isSpeck } from './cards/card-size-on-screen.ts';
import { CARD_COLOURS, type CardTheme, cardTheme } from './cards/card-theme.ts';
import { createCardWindow, limitCardMounts } from './cards/card-window.ts';
import { createCardsLayer } from './cards/cards-layer.ts';
import { createNodeThumbnails } from './cards/node-thumbnails.ts';
import type { EdgeStyle } from './edges/edge-painter-2d.ts';
import { createEdgeRasterPainter } from './edges/edge-raster-painter.ts';
import { observeElementStyle, type StyleSnapshot } from './raster/element-style.ts';
import type { RasterBackend } from './raster/gpu-backend.ts';
import { nextOverviewZoom } from './raster/overview-ratio.ts';
import { RASTER_MARGIN, type SurfaceFrame, visibleRect } from './raster/raster-extent.ts';
import type { CanvasScene } from './scene/canvas-scene.ts';
import { type DragFrame, type DraggedEdges, splitDraggedEdges } from './scene/drag-frame.ts';
import type { EdgeIndex } from './scene/edge-index.ts';
import type { SurfaceStore } from './scene/surface-state.ts';

export interface RasterElements {
  host: HTMLElement;
  /** Below the cards. */
  edgeWorld: HTMLElement;
  edgeCanvas: HTMLCanvasElement;
  movingEdgeCanvas: HTMLCanvasElement;
  /** Above the mounted cards; takes no pointer. */
  cardsWorld: HTMLElement;
  cardsCanvas: HTMLCanvasElement;
  movingCardsCanvas: HTMLCanvasElement;
}

/**
 * State, scene, drag and selection are read anew in each frame. Whoever changes the scene, the
 * drag or the selection must call request, because only the selected edge and the editing are
 * watched here.
 */
export interface RasterSceneOptions {
  projectId: string;
  elements: RasterElements;
  camera: CanvasCamera;
  state: SurfaceStore;
  scene(): CanvasScene;
  drag(): DragFrame | null;
  selected(): readonly string[];
  thumbnails: ThumbnailService;
  /** Asked anew whenever the look changes, the language with it. */
  translate: CardTheme['translate'];
  backend?: RasterBackend;
}

export interface RasterScene {
  request(): void;
  /** A new card stands before the next key reaches it. */
  mountNow(): void;
  dispose(): void;
}

/**
 * Bounds the size of the canvases: a screen with a ratio of 3 is painted at 2.
 */
const MAX_PIXEL_RATIO = 2;
const EDGE_WIDTH = 1.5;
const EDGE_COLOURS = ['--canvas-edge', '--canvas-edge-hover', '--canvas-edge-active'];
const NO_EDGES: EdgeIndex = { byId: new Map(), query: () => [] };
/** New cards in one frame. */
const MOUNTS = { moving: 2, settled: 8 };
const RELEASE_MS = 5000;
const LONG_PAINT_MS = 3;

/**
 * Changes arrive through request, which moves the layers at once and leaves painting to draw in
 * the next animation frame. draw asks for a further frame as long as cards or edges are
 * outstanding, and otherwise the loop rests.
 */
export function createRasterScene(options: RasterSceneOptions): RasterScene {
  const { elements, camera, state, scene, drag, selected, translate } = options;
  const { host, edgeWorld, cardsWorld } = elements;
  const { backend } = options;
  const paintEdges = createEdgeRasterPainter(elements.edgeCanvas, () => request(), backend);
  const paintMovingEdges = createEdgeRasterPainter(elements.movingEdgeCanvas);
  const cards = createCardsLayer({
    canvas: elements.cardsCanvas,
    dragCanvas: elements.movingCardsCanvas,
    // The arrow puts off reading thumbnails, which is assigned further down.
    pictureOf: (nodeId) => thumbnails.read(nodeId),
    owner: () => request(),
    backend,
  });
  const thumbnails = createNodeThumbnails(options.thumbnails, options.projectId, () => {
    // The count is part of the state handed to the cards layer, so a new picture shows there as a
    // changed number.
    pictures += 1;
    request();
  });
  const cardWindow = createCardWindow();
  let pictures = 0;
  let seen: { current: CanvasScene; viewport: CanvasViewport } | null = null;
  const retention = createCardRetention();
  let pending = 0;
  let expiry: ReturnType<typeof setTimeout> | undefined;
  let transform = '';
  // The set from the last frame. Comparing it by identity tells that cards were taken up or
  // dropped.
  let dragged: ReadonlySet<string> | null = null;
  let split: { scene: CanvasScene; frame: DragFrame; edges: DraggedEdges } | null = null;

  const style = observeElementStyle(host, [...EDGE_COLOURS, ...CARD_COLOURS], () => {
    // Every card would be drawn anew for another theme: the window's size and focus rings make none.
    if (lookOf() !== look) takeThemes();
    // The size is passed on with each notice, even when the look is unchanged and the themes are
    // kept.
    const { clientWidth: width, clientHeight: height } = host;
    camera.surfaceSize = { width, height };
    state.setState({ size: camera.surfaceSize });
    request();
  });
  const lookOf = (): string => {
    const { colors, fontFamily } = style.snapshot();
    // A string compares by value. The language counts as part of the look because the theme holds
    // translated text.
    return JSON.stringify([colors, fontFamily, host.ownerDocument.documentElement.lang]);
  };
  let look = lookOf();
  let themes = readThemes(style.snapshot(), translate);
  function takeThemes(): void {
    look = lookOf();
    themes = readThemes(style.snapshot(), translate);
  }
  // Letters drawn before their font had come would stay as they are.
  const onFonts = () => {
    takeThemes();
    request();
  };
  host.ownerDocument.fonts.addEventListener('loadingdone', onFonts);
  const releasing = setInterval(cards.releaseExpired, RELEASE_MS);

  function request(): void {
    const { x, y, zoom } = camera.live;
    const next = `translate(${x}px,${y}px) scale(${zoom})`;
    // The mounted cards follow the camera right away, before the canvases are painted again. An
    // unchanged transform is not written.
    if (next !== transform) {
      transform = next;
      edgeWorld.style.transform = next;
      cardsWorld.style.transform = next;
    }
    // Any number of calls before the next frame lead to one draw.
    if (pending === 0) pending = requestAnimationFrame(draw);
  }

  function draw(): void {
    // Reset first, so that a request made during this frame gets the next one.
    pending = 0;
    const current = scene();
    const frame = drag();
    const viewport = camera.live;
    const settled = !camera.moving;
    const surface = {
      ...camera.surfaceSize,
      dpr: Math.min(devicePixelRatio || 1, MAX_PIXEL_RATIO),
    };
    // Must run before the state below is put together, which reads the set of shown cards that
    // this call may replace.
    const isMounting = updateWindow(current, settled);
    const cardsState = {
      viewport,
      scene: current,
      theme: themes.cards,
      details: state.getState().window.shown,
      selected: selected(),
      dragged: frame?.ids ?? null,
      pictures,
    };
    const started = performance.now();
    const isPainting = cards.paint(surface, cardsState, settled);
    const isTakenOrDropped = dragged !== cardsState.dragged;
    dragged = cardsState.dragged;
    cards.moveDragged(surface, cardsState, frame?.ids ? frame.offset : null);
    // Taking up a card or dropping it changes both pictures. On a large canvas that is too much for one frame.
    const edgesWait = isTakenOrDropped && performance.now() - started > LONG_PAINT_MS;
    // Waiting lasts one frame: in the next the set is no longer new, so the edges are drawn
    // whatever the painting took.
    if (!edgesWait) drawEdges(current, frame, surface, settled);
    if (isMounting || isPainting || edgesWait) request();
    // Pictures are asked for at rest and without a drag, so loading doesn't compete with movement.
    if (settled && !frame) showMedia(current, viewport, surface);
    reportZoom(viewport.zoom, settled);
  }

  function drawEdges(
    current: CanvasScene,
    frame: DragFrame | null,
    surface: SurfaceFrame,
    settled: boolean,
  ): void {
    // The last split is handed in along with the new frame. Without a drag it becomes null, which
    // gives the still canvas all edges and the moving one none.
    split = frame && { scene: current, frame, edges: splitDraggedEdges(current, frame, split ?? undefined) };
    const { selectedEdge } = state.getState();
    const edges = { viewport: camera.live, style: themes.edges, selected: selectedEdge, hovered: null };
    paintEdges(surface, { ...edges, scene: split?.edges.still ?? current.edges }, settled, !frame);
    paintMovingEdges(surface, { ...edges, scene: split?.edges.moving ?? NO_EDGES }, settled, false);
  }

  function reportZoom(zoom: number, settled: boolean): void {
    const before = state.getState();
    const overviewZoom = nextOverviewZoom(zoom, !settled, before.overviewZoom) ?? zoom;
    // The store keeps the old zoom until the view rests, so its subscribers aren't woken for each
    // step of a zoom.
    const settledZoom = settled ? zoom : before.zoom;
    if (settledZoom !== before.zoom || overviewZoom !== before.overviewZoom) {
      state.setState({ zoom: settledZoom, overviewZoom });
    }
  }

  /** Once the view rests. Mounted cards have theirs ready for when the view leaves them, and they are drawn. */
  function showMedia(current: CanvasScene, viewport: CanvasViewport, surface: SurfaceFrame): void {
    // Compares by identity: with the same scene and viewport objects, the pictures were already
    // asked for.
    if (seen?.current === current && seen.viewport === viewport) return;
    seen = { current, viewport };
    const near = current.query(visibleRect(surface, viewport, RASTER_MARGIN));
    thumbnails.update(near.filter((card) => mediaKindOf(card.node.type) && !isSpeck(card, viewport.zoom)));
  }

  /** Answers whether more cards are to come. */
  function updateWindow(current: CanvasScene, settled: boolean): boolean {
    const { window, editing } = state.getState();
    const { visible, wanted } = cardWindow({
      scene: current,
      viewport: camera.live,
      surface: camera.surfaceSize,
      motion: camera.motion,
      moving: !settled,
      drawsCompact: cards.drawsCompact,
    });
    // The card that was chosen last is mounted at any zoom, for its toolbar and the keys.
    const inUse = [...selected().slice(-1), ...(editing ? [editing] : [])];
    // A card that shows stays while the view moves: it would only be mounted again at its end.
    const kept = settled ? [] : [...window.shown].filter((id) => visible.has(id));
    // The lists may overlap, and the selection may name a card that is gone from the scene. The
    // Set drops the repeats and the filter the missing ones.
    const all = [...new Set([...wanted, ...kept, ...inUse])].filter((id) => current.byId.has(id));
    // Cards in use are passed as mounted even before they are. What the limit leaves over comes
    // back as pending, for which draw asks for another frame.
    const { ids, pending: more } = limitCardMounts({
      wanted: all,
      mounted: new Set([...window.shown, ...window.retained, ...inUse]),
      visible,
      limit: settled ? MOUNTS.settled : MOUNTS.moving,
      frozen: false,
    });
    // The ids hold no repeats, so equal size and full membership mean the same set. Keeping the
    // old object then lets the comparison below skip the store.
    const isSame = ids.length === window.shown.size && ids.every((id) => window.shown.has(id));
    const shown = isSame ? window.shown : new Set(ids);
    const { retained, expires } = retention.update(shown, window.shown);
    if (shown !== window.shown || retained !== window.retained)
      state.setState({ window: { shown, retained } });
    clearTimeout(expiry);
    // A resting view asks for no frames, so a timer wakes the loop when a retained card runs out.
    // The wait is at least one millisecond, also for a time already past.
    if (expires !== null) expiry = setTimeout(request, Math.max(1, expires - performance.now()));
    return more;
  }

  // Just these two fields ask for a frame. draw writes the window and the zoom itself, and
  // answering those too would make it call for more frames on its own account.
  const unsubscribe = state.subscribe((now, before) => {
    if (now.selectedEdge !== before.selectedEdge || now.editing !== before.editing) request();
  });
  return Object.freeze({
    request,
    // Chooses and limits the cards at once, outside the frame loop, and paints nothing. What is
    // still pending is not followed up here.
    mountNow: () => void updateWindow(scene(), !camera.moving),
    dispose() {
      // Stops the frame, the timers and the notices before the painters they use are disposed of.
      cancelAnimationFrame(pending);
      clearTimeout(expiry);
      clearInterval(releasing);
      unsubscribe();
      host.ownerDocument.fonts.removeEventListener('loadingdone', onFonts);
      style.disconnect();
      paintEdges.dispose();
      paintMovingEdges.dispose();
      cards.dispose();
      thumbnails.dispose();
    },
  });
}

function readThemes(
  snapshot: StyleSnapshot,
  translate: CardTheme['translate'],
): { edges: EdgeStyle; cards: CardTheme } {
  const { colors } = snapshot;
  // The other two colours fall back to this one, so an edge has a colour in each state even if the
  // page defines none.
  const normal = colors['--canvas-edge'] || '#a3a6af';
  return {
    edges: {
      normal,
      hover: colors['--canvas-edge-hover'] || normal,
      selected: colors['--canvas-edge-active'] || normal,
      width: EDGE_WIDTH,
    },
    cards: cardTheme(snapshot, translate),
  };
}
