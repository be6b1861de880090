// Follows the pointer from a press in the timeline until it is let go. Near an edge the film moves on under it, and Escape takes
// back what came of it.
import { HEAD } from './head-width.ts';

/** In pixels of the film as it is laid out, however far that has been moved on. */
export interface Place {
  readonly x: number;
  readonly y: number;
}

interface Following {
  /** Once a frame at the most: more is never seen. */
  onMove(to: Place, from: Place, event: PointerEvent): void;
  onEnd(isKept: boolean, wasMoved: boolean): void;
}

export interface Lane {
  readonly id: string;
  readonly kind: string;
  readonly top: number;
  readonly bottom: number;
}

/** In pixels. */
const STILL = 3;
const EDGE = 32;
const STEP = 16;

const timelineOf = (inside: Element) => inside.closest<HTMLElement>('.film-timeline')!;

/** Of all tracks, from top to bottom. */
export function lanesOf(inside: Element): Lane[] {
  const scroller = timelineOf(inside);
  const above = scroller.getBoundingClientRect().top - scroller.scrollTop;
  return [...scroller.querySelectorAll<HTMLElement>('[data-track]')].map((lane) => {
    const { top, bottom } = lane.getBoundingClientRect();
    return { id: lane.dataset.track!, kind: lane.dataset.kind!, top: top - above, bottom: bottom - above };
  });
}

export function followPointer(press: PointerEvent, { onMove, onEnd }: Following): void {
  const scroller = timelineOf(press.target as Element);
  const box = scroller.getBoundingClientRect();
  const closing = new AbortController();
  const { signal } = closing;
  let last = press;
  let wasMoved = false;
  let request = 0;

  const placeOf = ({ clientX, clientY }: PointerEvent): Place => ({
    x: clientX - box.left - HEAD + scroller.scrollLeft,
    y: clientY - box.top + scroller.scrollTop,
  });
  const from = placeOf(press);

  function look(): void {
    request = 0;
    const isLeft = last.clientX < box.left + HEAD + EDGE;
    const isRight = last.clientX > box.right - EDGE;
    const before = scroller.scrollLeft;
    if (isLeft || isRight) scroller.scrollLeft += isLeft ? -STEP : STEP;
    onMove(placeOf(last), from, last);
    if (scroller.scrollLeft !== before) request = requestAnimationFrame(look);
  }
  function end(isKept: boolean): void {
    closing.abort();
    cancelAnimationFrame(request);
    if (isKept && request) onMove(placeOf(last), from, last);
    onEnd(isKept, wasMoved);
  }

  const move = (event: PointerEvent) => {
    wasMoved ||= Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) >= STILL;
    last = event;
    if (wasMoved) request ||= requestAnimationFrame(look);
  };
  const key = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    end(false);
  };
  addEventListener('pointermove', move, { signal });
  addEventListener('pointerup', () => end(true), { signal });
  addEventListener('pointercancel', () => end(false), { signal });
  addEventListener('keydown', key, { capture: true, signal });
}
