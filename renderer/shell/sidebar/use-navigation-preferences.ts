/*
 * Keeps the sidebar's fold and width and runs the drag that resizes it. Both values start from
 * storage and are written back by effects, while a drag is given the state setter and a direct
 * write of its own. The `endResize` ref joins the two paths: it holds the ending of the running
 * drag, and while it is set the width effect writes nothing. The window's width joins the
 * sidebar's to give the layout.
 */
import { type PointerEvent, useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { type ResponsiveLayout, resolveResponsiveLayout } from '../layout/responsive-layout.ts';
import { createNavigationStorage, createSidebarDrag } from './sidebar-width.ts';

const RESIZING = 'workspace-stage-resizing';
/** A press on the edge of a folded sidebar is not yet a drag. */
const EXPAND_AFTER = 3;

export interface NavigationPreferences {
  sidebarCollapsed: boolean;
  setSidebarCollapsed(collapsed: boolean): void;
  sidebarWidth: number;
  setSidebarWidth(width: number): void;
  responsiveLayout: ResponsiveLayout;
  beginSidebarResize(event: PointerEvent<HTMLElement>): void;
}

export function useNavigationPreferences(): NavigationPreferences {
  const [storage] = useState(() => createNavigationStorage(() => localStorage));
  const [sidebarCollapsed, setSidebarCollapsed] = useState(storage.readCollapsed);
  const [sidebarWidth, setSidebarWidth] = useState(storage.readWidth);
  const viewportWidth = useSyncExternalStore(onWindowResize, () => window.innerWidth);
  const endResize = useRef<(() => void) | null>(null);

  useEffect(() => storage.writeCollapsed(sidebarCollapsed), [storage, sidebarCollapsed]);
  useEffect(() => {
    if (!endResize.current) return storage.writeWidthLater(sidebarWidth);
  }, [storage, sidebarWidth]);
  // Unmounting in the middle of a drag ends it, so that no window listener or body class stays
  // behind.
  useEffect(() => () => endResize.current?.(), []);

  const beginSidebarResize = useCallback(
    (event: PointerEvent<HTMLElement>) => {
      if (event.button !== 0 || !event.isPrimary) return;
      event.preventDefault();
      // A drag that still runs is ended first, or its listeners would go on beside the new ones.
      endResize.current?.();
      const { pointerId, clientX: startX, currentTarget: handle } = event;
      const drag = createSidebarDrag(setSidebarWidth, storage.writeWidth, sidebarWidth);
      // The listeners keep seeing the values of the press, so the fold is followed in a local
      // copy, and each move counts from the width at the press: 240 wide and pressed at x 500, a
      // pointer at 520 asks for 260.
      let isCollapsed = sidebarCollapsed;
      const listening = new AbortController();
      const end = () => {
        endResize.current = null;
        listening.abort();
        drag.finish();
        document.body.classList.remove(RESIZING);
        // Releasing throws for a pointer that is no longer active, hence the check.
        if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
      };
      const on = (type: 'pointermove' | 'pointerup' | 'pointercancel', act: (x: number) => void) =>
        window.addEventListener(type, (moved) => moved.pointerId === pointerId && act(moved.clientX), {
          signal: listening.signal,
        });
      on('pointermove', (x) => {
        const offset = x - startX;
        if (isCollapsed) {
          if (Math.abs(offset) < EXPAND_AFTER) return;
          isCollapsed = false;
          setSidebarCollapsed(false);
        }
        drag.move(sidebarWidth + offset);
      });
      on('pointerup', end);
      on('pointercancel', end);
      window.addEventListener('blur', end, { signal: listening.signal });
      handle.setPointerCapture(pointerId);
      document.body.classList.add(RESIZING);
      endResize.current = end;
    },
    [storage, sidebarWidth, sidebarCollapsed],
  );

  return {
    sidebarCollapsed,
    setSidebarCollapsed,
    sidebarWidth,
    setSidebarWidth,
    responsiveLayout: resolveResponsiveLayout(viewportWidth, sidebarWidth),
    beginSidebarResize,
  };
}

function onWindowResize(listener: () => void): () => void {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}
