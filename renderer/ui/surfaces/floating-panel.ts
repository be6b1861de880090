/*
 * Lets a floating panel be dragged by its handle while keeping it inside the window. A press on
 * the handle records where panel and pointer began, then window listeners turn each pointer move
 * into a clamped position, which is stored in a ref and passed to `onMove`. Release, cancel,
 * window blur, unmounting or a replaced panel element ends the drag.
 */
import {
  type PointerEvent as ReactPointerEvent,
  type RefObject,
  useCallback,
  useEffect,
  useRef,
} from 'react';

export type PanelPosition = { left: number; top: number };

const MARGIN = 8;
const CONTROLS =
  'button, input, textarea, select, a, summary, [contenteditable]:not([contenteditable="false"])';

/** Inside the window; a panel larger than it starts at the upper left. */
export function clampFloatingPanelPosition(
  panel: Pick<HTMLElement, 'offsetWidth' | 'offsetHeight'>,
  left: number,
  top: number,
  viewport = { width: window.innerWidth, height: window.innerHeight },
): PanelPosition {
  // The lower bound is applied last, so it wins when the panel doesn't fit. In a window 1000 wide,
  // a panel of 300 may sit from 8 to 692; one of 1200 gets 8.
  const within = (value: number, room: number) => Math.max(MARGIN, Math.min(value, room - MARGIN));
  return {
    left: within(left, viewport.width - panel.offsetWidth),
    top: within(top, viewport.height - panel.offsetHeight),
  };
}

/** Moves a panel by what is marked `data-floating-panel-drag-handle` in it. */
export function useFloatingPanelDrag(
  panelRef: RefObject<HTMLElement | null>,
  onMove: (left: number, top: number) => void,
): { begin: (event: ReactPointerEvent) => void; position: RefObject<PanelPosition | null> } {
  const position = useRef<PanelPosition | null>(null);
  const endDrag = useRef<(() => void) | null>(null);
  const newest = useRef(onMove);
  newest.current = onMove;
  // Unmounting in mid-drag would otherwise leave the window listeners behind.
  useEffect(() => () => endDrag.current?.(), []);

  const begin = useCallback(
    (event: ReactPointerEvent) => {
      const panel = panelRef.current;
      // `endDrag` is set only during a drag, so a second pointer can't start another.
      if (endDrag.current || event.button !== 0 || !panel || !isOnHandle(event.target)) return;
      const { pointerId, clientX, clientY } = event;
      const start = panel.getBoundingClientRect();
      const catcher = event.currentTarget;
      const stop = new AbortController();
      const end = () => {
        endDrag.current = null;
        stop.abort();
        if (catcher.hasPointerCapture(pointerId)) catcher.releasePointerCapture(pointerId);
      };
      endDrag.current = end;
      catcher.setPointerCapture(pointerId);
      event.preventDefault();

      // Capturing on the window sees the event before the page's elements do; the one signal
      // removes all four listeners.
      const options = { capture: true, signal: stop.signal };
      const ofThisPointer = (react: (event: PointerEvent) => void) => (next: PointerEvent) => {
        if (next.pointerId !== pointerId) return;
        next.stopPropagation();
        react(next);
      };
      const move = (next: PointerEvent) => {
        if (panelRef.current !== panel) return end();
        // Measured from the start of the drag, not the last clamped position, so the panel meets
        // the pointer again after being held at an edge.
        const left = start.left + next.clientX - clientX;
        const top = start.top + next.clientY - clientY;
        position.current = clampFloatingPanelPosition(panel, left, top);
        newest.current(position.current.left, position.current.top);
      };
      window.addEventListener('pointermove', ofThisPointer(move), options);
      window.addEventListener('pointerup', ofThisPointer(end), options);
      window.addEventListener('pointercancel', ofThisPointer(end), options);
      window.addEventListener('blur', end, { signal: stop.signal });
    },
    [panelRef],
  );
  return { begin, position };
}

function isOnHandle(target: EventTarget): boolean {
  return (
    target instanceof Element &&
    target.closest('[data-floating-panel-drag-handle]') !== null &&
    target.closest(CONTROLS) === null
  );
}
