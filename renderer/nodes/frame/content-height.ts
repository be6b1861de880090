/*
 * Measures how high an element's content is and gives that height to the component that uses the
 * hook. Size changes and newly loaded fonts ask for a measurement, which waits for the next
 * animation frame. The height is the sum of the container's vertical paddings and its children's
 * heights and margins.
 */
import { type RefObject, useEffect, useState } from 'react';

/** The height that an element's content takes, with its paddings; nothing without content. */
export function useContentHeight(
  element: RefObject<HTMLElement | null>,
  hasContent: boolean,
  dependency: unknown,
  enabled = true,
): number | undefined {
  const [height, setHeight] = useState<number>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what renews the content
  useEffect(() => {
    // While disabled, the last height stays.
    if (!enabled) return;
    const container = element.current;
    if (!container || !hasContent) {
      setHeight(undefined);
      return;
    }
    let pending = 0;
    const measure = () => {
      pending = 0;
      const measured = Math.ceil(contentHeight(container));
      // A sum of zero, as when the element isn't laid out, doesn't replace the last height.
      if (measured > 0) setHeight(measured);
    };
    const schedule = () => {
      // Several calls before the frame lead to one measurement.
      if (pending === 0) pending = requestAnimationFrame(measure);
    };
    const sizes = new ResizeObserver(schedule);
    // Children are those present now; later ones are observed once the effect runs again, through
    // dependency.
    for (const observed of [container, ...container.children]) sizes.observe(observed);
    document.fonts.addEventListener('loadingdone', schedule);
    schedule();
    return () => {
      cancelAnimationFrame(pending);
      sizes.disconnect();
      document.fonts.removeEventListener('loadingdone', schedule);
    };
  }, [element, hasContent, dependency, enabled]);
  return height;
}

function contentHeight(container: HTMLElement): number {
  const own = getComputedStyle(container);
  let sum = Number.parseFloat(own.paddingTop) + Number.parseFloat(own.paddingBottom);
  for (const child of container.children) {
    const { marginTop, marginBottom } = getComputedStyle(child);
    // Not the box on the screen: the canvas may be zoomed.
    sum +=
      (child as HTMLElement).offsetHeight + Number.parseFloat(marginTop) + Number.parseFloat(marginBottom);
  }
  return sum;
}
