import { useEffect, useRef } from 'react';

type OpenPopover = { id: string; close: () => void };

export type ExclusivePopovers = {
  register: (popover: OpenPopover) => () => void;
  /** True when the open popover had that id and was closed. */
  close: (id: string) => boolean;
};

/** At most one of them is open: a new one closes the other. */
export function createExclusivePopovers(): ExclusivePopovers {
  let current: OpenPopover | null = null;
  return Object.freeze({
    register(popover) {
      const before = current;
      current = popover;
      if (before && before.id !== popover.id) before.close();
      return () => {
        if (current === popover) current = null;
      };
    },
    close(id) {
      if (current?.id !== id) return false;
      current.close();
      return true;
    },
  });
}

const pagePopovers = createExclusivePopovers();
export function useExclusivePopover(id: string, open: boolean, close: () => void): void {
  const newest = useRef(close);
  newest.current = close;
  useEffect(() => {
    if (open) return pagePopovers.register({ id, close: () => newest.current() });
  }, [id, open]);
}
