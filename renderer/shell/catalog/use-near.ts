import { type RefObject, useEffect, useState } from 'react';

const MARGIN = '120px';

/** Whether the element is in sight, or about to be. */
export function useNear(element: RefObject<HTMLElement | null>): boolean {
  const [isNear, setNear] = useState(() => !('IntersectionObserver' in globalThis));
  useEffect(() => {
    if (!element.current || !('IntersectionObserver' in globalThis)) return undefined;
    // A margin counts from the edges of what scrolls.
    const root = element.current.closest('.catalog-page');
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)?.isIntersecting === true), {
      root,
      rootMargin: MARGIN,
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return isNear;
}
