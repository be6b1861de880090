// The wheel and the touch pad: they pan, and zoom about the pointer while Ctrl or Cmd is held.
import type { CanvasCamera } from '../../model/viewport/canvas-camera.ts';
import { clampNumber } from '../../model/viewport/viewport-math.ts';
import { CANVAS_INTERACTION, normalizeWheelDelta } from './canvas-interaction.ts';

export interface ZoomLimits {
  minZoom: number;
  maxZoom: number;
}

const COMMIT_AFTER_MS = 130;
const KEEPS_THE_WHEEL =
  'textarea, input, select, [contenteditable="true"], .nowheel, [role="dialog"], [role="menu"]';

/**
 * Moves the live camera at each wheel event and commits once the wheel has rested for 130 ms, as
 * each event restarts the timer. The returned function detaches it.
 */
export function attachCanvasWheel(
  host: HTMLElement,
  camera: CanvasCamera,
  isDisabled: () => boolean,
  { minZoom, maxZoom }: ZoomLimits = CANVAS_INTERACTION,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onWheel = (event: WheelEvent) => {
    if (isDisabled() || !(event.target instanceof Element) || event.target.closest(KEEPS_THE_WHEEL)) return;
    event.preventDefault();
    const { x, y, zoom } = camera.live;
    const step = normalizeWheelDelta(event, host.clientHeight);
    if (step.zoomFactor === undefined) {
      camera.change({ x: x - step.x, y: y - step.y, zoom }, true);
    } else {
      const { left, top } = host.getBoundingClientRect();
      const next = clampNumber(zoom * step.zoomFactor, minZoom, maxZoom);
      // Taken from the clamped zoom, so at a limit the ratio is 1 and the view stays put.
      // Otherwise the point under the pointer holds still: with px 200, x 100 and zoom going from
      // 1 to 2, x becomes 0, and canvas point 100 is still at 200.
      const ratio = next / zoom;
      const [px, py] = [event.clientX - left, event.clientY - top];
      camera.change({ x: px + (x - px) * ratio, y: py + (y - py) * ratio, zoom: next }, true);
    }
    clearTimeout(timer);
    timer = setTimeout(camera.commit, COMMIT_AFTER_MS);
  };
  // A passive listener could not call preventDefault, and the page would scroll or zoom along.
  host.addEventListener('wheel', onWheel, { passive: false });
  return () => {
    host.removeEventListener('wheel', onWheel);
    clearTimeout(timer);
    // Detaching before the timer fires must not lose the last movement.
    if (timer !== undefined) camera.commit();
  };
}

/** Over a text or a toolbar Ctrl and the wheel would enlarge the whole page, which nobody on a canvas means. */
export function keepPageZoom(element: HTMLElement): () => void {
  // A plain wheel turn is left alone, so long texts still scroll.
  const onWheel = (event: WheelEvent) => {
    if (event.ctrlKey || event.metaKey) event.preventDefault();
  };
  element.addEventListener('wheel', onWheel, { passive: false });
  return () => element.removeEventListener('wheel', onWheel);
}
