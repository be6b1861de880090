// The sidebar's width and whether it is folded to a rail, from one start to the next.
import { recall, remember } from '../../backend/stored-text.ts';
import { clampSidebarWidth } from '../layout/responsive-layout.ts';

type Store = Pick<Storage, 'getItem' | 'setItem'>;

const MODE_KEY = 'quillion.shell.navigation-mode.v1';
const WIDTH_KEY = 'quillion.shell.navigation-width.v1';
const DEFAULT_WIDTH = 272;
const QUIET_MS = 150;

export interface NavigationStorage {
  readCollapsed(): boolean;
  writeCollapsed(collapsed: boolean): void;
  readWidth(): number;
  writeWidth(width: number): void;
  /** Writes once the width has rested; answers how to call that off. */
  writeWidthLater(width: number): () => void;
}

export function createNavigationStorage(storage: () => Store): NavigationStorage {
  let lastWritten: number | undefined;
  function writeWidth(width: number): void {
    const rounded = Math.round(width);
    if (rounded === lastWritten) return;
    lastWritten = rounded;
    remember(WIDTH_KEY, String(rounded), storage);
  }
  return Object.freeze<NavigationStorage>({
    readCollapsed: () => recall(MODE_KEY, storage) === 'rail',
    writeCollapsed: (collapsed) => remember(MODE_KEY, collapsed ? 'rail' : 'full', storage),
    readWidth() {
      const stored = Number(recall(WIDTH_KEY, storage) ?? Number.NaN);
      return Number.isFinite(stored) && stored > 0 ? clampSidebarWidth(stored) : DEFAULT_WIDTH;
    },
    writeWidth,
    writeWidthLater(width) {
      if (Math.round(width) === lastWritten) return () => {};
      const timer = setTimeout(() => writeWidth(width), QUIET_MS);
      return () => clearTimeout(timer);
    },
  });
}

export interface SidebarDrag {
  move(width: number): void;
  finish(): void;
}

/** One drag of the sidebar's edge: shown as it goes, stored when it ends. */
export function createSidebarDrag(
  setWidth: (width: number) => void,
  persist: (width: number) => void,
  startWidth: number,
): SidebarDrag {
  let width = startWidth;
  return Object.freeze<SidebarDrag>({
    move(wanted) {
      width = clampSidebarWidth(wanted);
      setWidth(width);
    },
    finish: () => persist(width),
  });
}
