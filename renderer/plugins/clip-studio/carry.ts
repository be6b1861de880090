import type { PointerEvent as Press } from 'react';
import type { Point } from '../../../config/contracts/canvas-document.ts';

/** In pixels: less is a press. */
const STILL = 5;

/**
 * Carries what was pressed with the pointer until it is let go, or Escape is pressed. The browser's own dragging doesn't reach
 * into a frame of another origin. What was let go stays there until it has arrived.
 */
export function carry(press: Press<HTMLElement>, onDrop: (point: Point) => Promise<void> | undefined): void {
  if (press.button !== 0) return;
  const { currentTarget: source, clientX, clientY, pointerId } = press;
  const closing = new AbortController();
  const { signal } = closing;
  let carried: HTMLElement | undefined;
  const surface = source.closest<HTMLElement>('.clip-editor')!;
  // The frame would take the pointer as soon as it is over it.
  surface.dataset.carrying = 'true';
  source.setPointerCapture(pointerId);

  function end(arrival?: Promise<void>): void {
    closing.abort();
    delete surface.dataset.carrying;
    if (!carried) return;
    const left = carried;
    left.dataset.landing = '';
    void Promise.resolve(arrival).finally(() => left.remove());
    // It was no press.
    const stop = (event: Event) => event.stopPropagation();
    source.addEventListener('click', stop, { once: true });
    setTimeout(() => source.removeEventListener('click', stop));
  }
  const move = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (!carried && Math.hypot(x - clientX, y - clientY) < STILL) return;
    if (!carried) {
      carried = source.cloneNode(true) as HTMLElement;
      carried.classList.add('clip-editor-carried');
      source.after(carried);
    }
    carried.style.translate = `${x}px ${y}px`;
  };
  const drop = ({ clientX: x, clientY: y }: PointerEvent) => {
    end(carried && onDrop({ x, y }));
  };
  const key = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !carried) return;
    event.stopPropagation();
    end();
  };
  source.addEventListener('pointermove', move, { signal });
  source.addEventListener('pointerup', drop, { signal });
  source.addEventListener('pointercancel', () => end(), { signal });
  addEventListener('keydown', key, { capture: true, signal });
}
