// The sidebar's width and whether it is folded to a rail, from one start to the next.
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
  const read = (key: string): string | null => {
    try {
      return storage().getItem(key);
    } catch {
      return null;
    }
  };
  const write = (key: string, value: string) => {
    try {
      storage().setItem(key, value);
    } catch {
      // The preference then holds for this window alone.
    }
  };
  function writeWidth(width: number): void {
    const rounded = Math.round(width);
    if (rounded === lastWritten) return;
    lastWritten = rounded;
    write(WIDTH_KEY, String(rounded));
  }
  return Object.freeze<NavigationStorage>({
    readCollapsed: () => read(MODE_KEY) === 'rail',
    writeCollapsed: (collapsed) => write(MODE_KEY, collapsed ? 'rail' : 'full'),
    readWidth() {
      const stored = Number(read(WIDTH_KEY) ?? Number.NaN);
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
