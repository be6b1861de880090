/*
 * Measures the parent of a surface element and works out where a shape of the given width and
 * height stands in it. Measuring waits for an animation frame and is repeated when the parent
 * changes size. The surface ref must be attached when the effect runs, since the parent is found
 * through it.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import { type FittedPlacement, fittedPlacement } from './preview-view.ts';

/** Where a surface of this shape stands in the element around it. */
export function useFittedSurface(
  enabled: boolean,
  width: number | undefined,
  height: number | undefined,
): [RefObject<HTMLDivElement | null>, FittedPlacement | undefined] {
  const surface = useRef<HTMLDivElement>(null);
  const [placement, setPlacement] = useState<FittedPlacement>();
  useEffect(() => {
    const parent = surface.current?.parentElement;
    if (!enabled || !width || !height || !parent) {
      setPlacement(undefined);
      return undefined;
    }
    let frame = 0;
    const place = () => {
      const room = { width: parent.clientWidth, height: parent.clientHeight };
      // A parent without an area leaves the last placement as it was.
      if (room.width > 0 && room.height > 0) setPlacement(fittedPlacement({ width, height }, room));
    };
    const schedule = () => {
      // Several resizes before the next frame end in a single measurement.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(place);
    };
    schedule();
    const sizes = 'ResizeObserver' in window ? new ResizeObserver(schedule) : undefined;
    sizes?.observe(parent);
    return () => {
      cancelAnimationFrame(frame);
      sizes?.disconnect();
    };
  }, [enabled, width, height]);
  return [surface, placement];
}
