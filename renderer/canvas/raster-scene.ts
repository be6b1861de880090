// The frame loop: at most once for each displayed frame it paints the edges and decides which cards are mounted.
import type { CanvasCamera } from './canvas-camera.ts';
import { type DragFrame, overlayDraggedEdges } from './drag-frame.ts';
import type { EdgeIndex } from './edge-index.ts';
import type { EdgeStyle } from './edge-painter-2d.ts';
import { createEdgeRasterPainter } from './edge-raster-painter.ts';
import { observeElementStyle } from './element-style.ts';
import type { CanvasScene } from './scene.ts';
import type { SurfaceStore } from './surface-state.ts';

export interface RasterSceneOptions {
  elements: { host: HTMLElement; edgeWorld: HTMLElement; edgeCanvas: HTMLCanvasElement };
  camera: CanvasCamera;
  state: SurfaceStore;
  scene(): CanvasScene;
  drag(): DragFrame | null;
  selected(): readonly string[];
}

export interface RasterScene {
  request(): void;
  /** A new card stands before the next key reaches it. */
  mountNow(): void;
  dispose(): void;
}

/**
 * A screen with ratio 3 is painted at 2, which takes 4 instead of 9 pixels for each CSS pixel.
 */
const MAX_PIXEL_RATIO = 2;
const EDGE_WIDTH = 1.5;
const EDGE_COLOURS = ['--canvas-edge', '--canvas-edge-hover', '--canvas-edge-active'];

/**
 * A request moves the existing picture at once and books a frame; the frame then reads the scene,
 * drag and camera as they are by then, paints the edges if needed and updates the mounted cards.
 */
export function createRasterScene({ elements, camera, state, scene, drag }: RasterSceneOptions): RasterScene {
  const { host, edgeWorld, edgeCanvas } = elements;
  const paintEdges = createEdgeRasterPainter(edgeCanvas);
  // Zero means that no frame is booked.
  let pending = 0;
  let transform = '';
  // Kept from frame to frame, since the painter takes a new edge index for a change and would
  // paint again.
  let overlay: { scene: CanvasScene; frame: DragFrame | null; index: EdgeIndex } | null = null;

  // Colours and surface size are both read again here, before the request, so the next frame has
  // them.
  const style = observeElementStyle(host, EDGE_COLOURS, () => {
    theme = readTheme();
    camera.surfaceSize = { width: host.clientWidth, height: host.clientHeight };
    request();
  });
  // A colour that isn't set falls back to the normal one, and that to a fixed grey.
  const readTheme = (): EdgeStyle => {
    const { colors } = style.snapshot();
    const normal = colors['--canvas-edge'] || '#a3a6af';
    return {
      normal,
      hover: colors['--canvas-edge-hover'] || normal,
      selected: colors['--canvas-edge-active'] || normal,
      width: EDGE_WIDTH,
    };
  };
  // Stays the same object until the style changes, as the painter compares it by identity.
  let theme = readTheme();

  function request(): void {
    const { x, y, zoom } = camera.live;
    const next = `translate(${x}px,${y}px) scale(${zoom})`;
    if (next !== transform) {
      transform = next;
      // Moving the element needs no painting, so the edges follow the camera even where their
      // picture is kept.
      edgeWorld.style.transform = next;
    }
    if (pending === 0) pending = requestAnimationFrame(draw);
  }

  function draw(): void {
    // Cleared first, so that a request made during this frame books the next one.
    pending = 0;
    const current = scene();
    const frame = drag();
    // Compared by identity: a drag has to hand over a new frame object for each move, or the edges
    // stay where they were.
    if (overlay?.scene !== current || overlay.frame !== frame) {
      overlay = { scene: current, frame, index: overlayDraggedEdges(current, frame) };
    }
    const { width, height } = camera.surfaceSize;
    const dpr = Math.min(devicePixelRatio || 1, MAX_PIXEL_RATIO);
    const viewport = camera.live;
    const { selectedEdge: selected } = state.getState();
    paintEdges(
      { width, height, dpr },
      { viewport, scene: overlay.index, style: theme, selected, hovered: null },
      !camera.moving,
    );
    mountCards(current);
    // The zoom reaches the store once the camera rests; its subscribers aren't called for every
    // step of a zoom.
    if (!camera.moving && state.getState().zoom !== viewport.zoom) state.setState({ zoom: viewport.zoom });
  }

  function mountCards(current: CanvasScene): void {
    const { window } = state.getState();
    const ids = current.cards.map(({ node }) => node.id);
    // Equal size and every id found mean the same set, as ids don't repeat in a scene. Without
    // this return each frame would set a new state.
    if (ids.length === window.shown.size && ids.every((id) => window.shown.has(id))) return;
    state.setState({ window: { shown: new Set(ids), retained: window.retained } });
  }

  // Other changes, such as the zoom and window set by a frame itself, book no new frame here.
  const unsubscribe = state.subscribe((now, before) => {
    if (now.selectedEdge !== before.selectedEdge) request();
  });
  return Object.freeze({
    request,
    // Works without waiting for the animation frame, and paints no edges.
    mountNow: () => mountCards(scene()),
    dispose() {
      // A frame still booked would otherwise run after the painter has been disposed of.
      cancelAnimationFrame(pending);
      unsubscribe();
      style.disconnect();
      paintEdges.dispose();
    },
  });
}
