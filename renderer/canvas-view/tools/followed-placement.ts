import { type RefObject, useLayoutEffect, useRef } from 'react';
import { subscribeCanvasViewport } from '../../model/viewport/viewport-registry.ts';

/**
 * Places an element anew whenever the view moves, its container or itself changes size, or one of the keys changes.
 * Answers the reference for the element.
 */
export function useFollowedPlacement(
  container: RefObject<HTMLElement | null>,
  projectId: string,
  enabled: boolean,
  subjectKey: string,
  refreshKey: unknown,
  place: (element: HTMLDivElement) => void,
): RefObject<HTMLDivElement | null> {
  const element = useRef<HTMLDivElement>(null);
  const newest = useRef(place);
  newest.current = place;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the keys stand for whatever else moves the cards
  useLayoutEffect(() => {
    if (!enabled) return;
    let pending = 0;
    const placeNow = () => {
      pending = 0;
      if (container.current && element.current) newest.current(element.current);
    };
    const schedule = () => {
      if (pending === 0) pending = requestAnimationFrame(placeNow);
    };
    placeNow();
    // The engine puts the cards in their new places right after the components are drawn.
    schedule();
    const sizes = new ResizeObserver(schedule);
    if (container.current) sizes.observe(container.current);
    if (element.current) sizes.observe(element.current);
    const unsubscribe = subscribeCanvasViewport(projectId, schedule);
    return () => {
      cancelAnimationFrame(pending);
      sizes.disconnect();
      unsubscribe();
    };
  }, [container, projectId, subjectKey, enabled, refreshKey]);
  return element;
}
