// The live viewport. It writes straight to the page, so that panning and zooming draw no component.
import type { CanvasViewport, Point, Size } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEditing } from '../canvas-editing.ts';
import { canvasGridStep } from './canvas-grid.ts';
import { sameViewport } from './viewport-math.ts';
import { ensureCanvasViewport, setCanvasViewport, subscribeCanvasViewport } from './viewport-registry.ts';
import { persistCanvasViewport, restoreCanvasViewport } from './viewport-storage.ts';

export interface CanvasCamera {
  readonly live: CanvasViewport;
  /** True from the first change of a gesture until it is committed. */
  readonly moving: boolean;
  /** How far the last change moved the picture on the screen. */
  readonly motion: Point;
  surfaceSize: Size;
  change(viewport: CanvasViewport, moving: boolean): void;
  commit(): void;
  /** The document's viewport changed; a running gesture goes before. */
  follow(viewport: CanvasViewport): void;
  dispose(): void;
}

export interface CameraOptions {
  projectId: string;
  host: HTMLElement;
  world: HTMLElement;
  grid: HTMLElement;
  documentViewport(): CanvasViewport | undefined;
  onViewportChange(viewport: CanvasViewport): void;
  onChange(): void;
}

export const BLANK_VIEWPORT: CanvasViewport = { x: 40, y: 80, zoom: 0.75 };

/** What a window shows of the canvas: after a start that is known before the working copy has it. */
export const shownViewport = ({
  projectId,
  getDocument,
}: Pick<CanvasEditing, 'projectId' | 'getDocument'>): CanvasViewport =>
  ensureCanvasViewport(projectId, getDocument().viewport ?? BLANK_VIEWPORT);

const STILL: Point = { x: 0, y: 0 };

export function createCanvasCamera(options: CameraOptions): CanvasCamera {
  const { projectId, host, world, grid, onChange } = options;
  // No accepted viewport has a zoom of 0, so the first change counts as a change of zoom and sets
  // the grid gap and the zoom property.
  let live: CanvasViewport = { x: 0, y: 0, zoom: 0 };
  let moving = false;
  let motion = STILL;
  let isOwnChange = false;
  let surfaceSize: Size = { width: host.clientWidth, height: host.clientHeight };

  function change(viewport: CanvasViewport, isMoving: boolean): void {
    const { x, y, zoom } = viewport;
    // One sum tests all three numbers, since a NaN or an infinity in any of them makes it
    // non-finite. A refused viewport changes nothing, not even the moving state.
    if (!Number.isFinite(x + y + zoom) || zoom <= 0) return;
    // Must be worked out before live is replaced below.
    motion = { x: x - live.x, y: y - live.y };
    const zoomChanged = zoom !== live.zoom;
    live = { x, y, zoom };

    world.style.transform = `translate(${x}px,${y}px) scale(${zoom})`;
    // At zoom 0.25 the step doubles from 24 to 96, because 6 and 12 pixels are below the least gap
    // of 14; the marks then stand 24 pixels apart.
    const gap = canvasGridStep(zoom) * zoom;
    if (zoomChanged) {
      grid.style.setProperty('--native-grid-gap', `${gap}px`);
      host.style.setProperty('--canvas-zoom', `${zoom}`);
    }
    // The marks repeat after each gap, so the remainder is enough: x = 40 with a gap of 18 gives
    // an offset of 4.
    grid.style.setProperty('--native-grid-x', `${x % gap}px`);
    grid.style.setProperty('--native-grid-y', `${y % gap}px`);
    if (isMoving !== moving) host.classList.toggle('canvas-panning', isMoving);
    moving = isMoving;

    // The registry calls its listeners synchronously. Without this flag the camera's own listener
    // would call change again with moving set to false and end the gesture at its first step.
    isOwnChange = true;
    setCanvasViewport(projectId, live);
    isOwnChange = false;
    onChange();
  }

  // Does nothing unless a gesture is running, so it may be called twice. The moving state is
  // cleared before the callbacks run, because follow ignores viewports while it is set.
  function commit(): void {
    if (!moving) return;
    moving = false;
    motion = STILL;
    host.classList.remove('canvas-panning');
    remember();
    const stored = options.documentViewport();
    // The document hears of the gesture only here, once, and not at all if the view ended where
    // the document already has it.
    if (!stored || !sameViewport(stored, live)) options.onViewportChange(live);
    onChange();
  }

  const remember = () => persistCanvasViewport(projectId, live, surfaceSize.width, surfaceSize.height);

  const fallback = options.documentViewport() ?? BLANK_VIEWPORT;
  const { width, height } = surfaceSize;
  // A stored view is restored only when the host has a size; a host not yet laid out starts from
  // the document's viewport. This already calls onChange, before the caller holds the camera.
  change(
    width > 0 && height > 0 ? restoreCanvasViewport(projectId, fallback, width, height) : fallback,
    false,
  );
  // Someone else moved the view through the registry. The registry's value is adopted and
  // remembered, and a running gesture ends with it.
  const unsubscribe = subscribeCanvasViewport(projectId, () => {
    if (isOwnChange) return;
    change(ensureCanvasViewport(projectId, live), false);
    remember();
  });

  return {
    get live() {
      return live;
    },
    get moving() {
      return moving;
    },
    get motion() {
      return motion;
    },
    get surfaceSize() {
      return surfaceSize;
    },
    // Redraws nothing; the size is used the next time the viewport is persisted.
    set surfaceSize(size) {
      surfaceSize = size;
    },
    change,
    commit,
    // After a commit the document's viewport comes back equal to the live one and is ignored here.
    follow(viewport) {
      if (!moving && !sameViewport(viewport, live)) change(viewport, false);
    },
    dispose() {
      unsubscribe();
    },
  };
}
