// Two fingers move and zoom the canvas: the point that lay between them stays between them.
import type { CanvasViewport, Point } from '../../../config/contracts/canvas-document.ts';
import type { CanvasCamera } from '../../model/viewport/canvas-camera.ts';
import { type Corner, clampNumber } from '../../model/viewport/viewport-math.ts';
import { CANVAS_INTERACTION } from './canvas-interaction.ts';
import type { ZoomLimits } from './canvas-wheel.ts';

export interface TouchPinch {
  /** Each answers whether the pinch took the event. */
  down(event: PointerEvent): boolean;
  move(event: PointerEvent): boolean;
  end(event: PointerEvent): boolean;
}

/**
 * The state when the second finger came down. Each move is reckoned from it, so rounding and
 * clamping don't build up.
 */
interface Pinch {
  centroid: Point;
  span: number;
  view: CanvasViewport;
  host: Corner;
}

/**
 * A finger on one of these is not counted, so it neither starts a pinch nor completes one.
 */
const TAKES_TOUCHES =
  'input, textarea, select, [contenteditable="true"], button, video[controls], audio[controls]';

export function createTouchPinch(
  camera: CanvasCamera,
  host: HTMLElement,
  isDisabled: () => boolean,
  { minZoom, maxZoom }: ZoomLimits = CANVAS_INTERACTION,
): TouchPinch {
  const touches = new Map<number, Point>();
  let pinch: Pinch | null = null;
  /** Holds until every finger has lifted, so that a leftover one does not pan. */
  let wasPinching = false;

  return {
    down(event) {
      if (event.pointerType !== 'touch' || isDisabled()) return false;
      if (event.target instanceof Element && event.target.closest(TAKES_TOUCHES)) return false;
      touches.set(event.pointerId, { x: event.clientX, y: event.clientY });
      if (touches.size < 2) return false;
      // A further finger doesn't start the pinch over; it is taken so that no other gesture begins
      // with it.
      if (!pinch) {
        pinch = { ...spread(touches), view: camera.live, host: host.getBoundingClientRect() };
        wasPinching = true;
        // Both fingers are captured, the first one too, so their events keep reaching the host,
        // where they are followed once the first gesture is dropped.
        for (const id of touches.keys()) host.setPointerCapture(id);
      }
      event.preventDefault();
      return true;
    },
    move(event) {
      if (event.pointerType !== 'touch' || !touches.has(event.pointerId)) return false;
      touches.set(event.pointerId, { x: event.clientX, y: event.clientY });
      // After a pinch, a finger still down is answered with true, which keeps it from panning.
      if (!pinch || isDisabled()) return wasPinching;
      const { view, host: corner, centroid: start } = pinch;
      const now = spread(touches);
      const zoom = clampNumber((view.zoom * now.span) / pinch.span, minZoom, maxZoom);
      const ratio = zoom / view.zoom;
      // Scales the offset around the old centre and shifts it to the new one. With the host at 0,
      // the view at x 0 and a still centre at 200, doubling the span gives 200 + (0 - 200) * 2 =
      // -200, and canvas point 200 stays under the fingers.
      camera.change(
        {
          x: now.centroid.x - corner.left + (view.x - start.x + corner.left) * ratio,
          y: now.centroid.y - corner.top + (view.y - start.y + corner.top) * ratio,
          zoom,
        },
        true,
      );
      return true;
    },
    end(event) {
      if (!touches.delete(event.pointerId)) return false;
      // Read before the reset below, so that the last finger's lift still counts as part of the
      // pinch.
      const took = wasPinching;
      if (pinch && touches.size < 2) {
        pinch = null;
        camera.commit();
      }
      if (touches.size === 0) wasPinching = false;
      return took;
    },
  };
}

function spread(touches: ReadonlyMap<number, Point>): { centroid: Point; span: number } {
  // Needs at least two touches. A Map keeps the order of insertion, and a move doesn't change a
  // finger's place in it. The span is at least 1, so the zoom is not divided by zero.
  const [one, other] = [...touches.values()] as [Point, Point];
  return {
    centroid: { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 },
    span: Math.max(1, Math.hypot(one.x - other.x, one.y - other.y)),
  };
}
