import { type RefObject, useCallback, useLayoutEffect, useRef } from 'react';
import { createPageSurfaces, type Surface } from './surface-stack.ts';

export const FOCUSABLE_SELECTOR = [
  'a[href]',
  'button:not(:disabled)',
  'input:not(:disabled)',
  'select:not(:disabled)',
  'textarea:not(:disabled)',
  '[tabindex]:not([tabindex="-1"])',
].join(',');

type Container = RefObject<HTMLElement | null>;

const pageSurfaces = createPageSurfaces(() => window);

/** Puts a surface on the page's stack while `active`; what it does may change between renders. */
export function useSurface(active: boolean, surface: Surface): void {
  const newest = useRef(surface);
  newest.current = surface;
  useLayoutEffect(() => {
    if (active) return pageSurfaces.open(() => newest.current);
  }, [active]);
}

export function useEscapeKey(active: boolean, onEscape: () => void): void {
  useSurface(active, { onEscape });
}

/** Tab stays inside the container, which also takes the focus when it opens. */
export function useFocusTrap(active: boolean, container: Container): void {
  useSurface(active, { onTab: (event) => keepTabInside(event, container.current) });
  useInitialFocus(active, container);
}

/** What one opened it to write in. A number or a colour may well stay as it is. */
const WRITTEN_FIRST =
  'textarea:not(:disabled), input:not(:disabled, [type]), input:is([type="text"], [type="search"], [type="url"], [type="password"]):not(:disabled)';

/**
 * An element marked `data-initial-focus` goes first, then the first field for words, then what matches: below the title,
 * whose button only closes it again.
 */
export function useInitialFocus(active: boolean, container: Container, selector = FOCUSABLE_SELECTOR): void {
  useLayoutEffect(() => {
    if (!active) return;
    let waiting = true;
    queueMicrotask(() => {
      const root = container.current;
      if (!waiting || !root?.isConnected || root.contains(document.activeElement)) return;
      const below = `:is(${selector}):not([hidden], :scope > header *)`;
      const first = ['[data-initial-focus]', WRITTEN_FIRST, below, selector];
      focusQuietly(first.map((each) => root.querySelector(each)).find((each) => each !== null) ?? root);
    });
    return () => {
      waiting = false;
    };
  }, [active, container, selector]);
}

/**
 * Gives the focus back to where it was. With a container, only when the focus is still inside it or
 * nowhere: who pressed another control means to be there. The answer gives it back at once.
 */
export function useRestoreFocus(active: boolean, container?: Container): () => void {
  const before = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (!active) return;
    before.current = document.activeElement;
    const surface = container?.current;
    return () => {
      const now = document.activeElement;
      const moved = surface && now && now !== document.body && !surface.contains(now);
      const target = before.current;
      if (!moved) queueMicrotask(() => focusQuietly(target));
    };
  }, [active, container]);
  return useCallback(() => focusQuietly(before.current), []);
}

export function focusQuietly(element: Element | null | undefined): void {
  if (element instanceof HTMLElement) element.focus({ preventScroll: true });
}

/** What Tab can reach inside the container, in order. */
export function focusableElements(container: Element): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter(
    (element) => !element.hidden && element.getAttribute('aria-hidden') !== 'true',
  );
}

function keepTabInside(event: KeyboardEvent, container: HTMLElement | null): void {
  if (!container?.isConnected) return;
  const candidates = focusableElements(container);
  const at = candidates.indexOf(document.activeElement as HTMLElement);
  const leaves = at < 0 || (event.shiftKey ? at === 0 : at === candidates.length - 1);
  if (!leaves) return;
  event.preventDefault();
  focusQuietly(candidates.at(event.shiftKey ? -1 : 0) ?? container);
}
