/*
 * Works out the zoom at which a drawing is shown in its scrolling room: fitted to the measured
 * size until a wheel or a step chooses another. Both of these first note an anchor point and the
 * zoom before it in held, then set the state. The layout effect that follows a changed zoom uses
 * that note up and corrects the scroll position before the browser paints.
 */
import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import type { Size } from '../../../config/contracts/canvas-document.ts';

export interface StageZoom {
  /** Pixels of the screen for one of the drawing. */
  zoom: number;
  isFitted: boolean;
  fit(): void;
  step(direction: 1 | -1): void;
}

const MARGIN = 24;
const LARGEST_FIT = 2;
const STEP = 1.25;
const [LEAST, MOST] = [0.1, 8];

const within = (zoom: number): number => Math.min(MOST, Math.max(LEAST, zoom));

/** The drawing fills its room until one zooms; then what lies under the pointer stays there. */
export function useStageZoom(room: RefObject<HTMLElement | null>, { width, height }: Size): StageZoom {
  const [available, setAvailable] = useState<Size>({ width: 0, height: 0 });
  const [chosen, setChosen] = useState<number | null>(null);
  const held = useRef<{ x: number; y: number; zoom: number } | null>(null);
  const fitting = Math.min(
    LARGEST_FIT,
    (available.width - 2 * MARGIN) / width,
    (available.height - 2 * MARGIN) / height,
  );
  // Before the first measurement the room is 0 by 0 and the fit comes out negative, so the floor
  // of 0.02 keeps the zoom above zero. A fitted zoom may lie below LEAST, which bounds chosen ones
  // only.
  const zoom = chosen ?? Math.max(0.02, fitting);
  // The wheel listener outlives a render; through this it reads the zoom of the latest one.
  const newest = useRef(zoom);
  newest.current = zoom;

  useLayoutEffect(() => {
    const element = room.current!;
    const measure = () => setAvailable({ width: element.offsetWidth, height: element.offsetHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    const onWheel = (event: WheelEvent) => {
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      event.stopPropagation();
      const box = element.getBoundingClientRect();
      held.current = { x: event.clientX - box.left, y: event.clientY - box.top, zoom: newest.current };
      // The exponent makes equal turns cancel out: a deltaY of -100 multiplies by about 1.28, and
      // 100 divides by the same.
      setChosen(within(newest.current * Math.exp(-event.deltaY * 0.0025)));
    };
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => {
      observer.disconnect();
      element.removeEventListener('wheel', onWheel);
    };
  }, [room]);
  useLayoutEffect(() => {
    const element = room.current;
    const before = held.current;
    held.current = null;
    if (!element || !before) return;
    const grown = zoom / before.zoom;
    // Scrolled by 100, with the pointer at 50 and the zoom doubled: (100 + 50) * 2 - 50 = 250, and
    // the point under the pointer is the same.
    element.scrollLeft = (element.scrollLeft + before.x) * grown - before.x;
    element.scrollTop = (element.scrollTop + before.y) * grown - before.y;
  }, [zoom, room]);

  return {
    zoom,
    isFitted: chosen === null,
    fit: () => setChosen(null),
    step(direction) {
      const element = room.current!;
      held.current = { x: element.clientWidth / 2, y: element.clientHeight / 2, zoom };
      setChosen(within(zoom * STEP ** direction));
    },
  };
}
