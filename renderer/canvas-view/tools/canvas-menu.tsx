import { useMemo, useRef } from 'react';
import { Menu, type MenuEntry, pointAnchor } from '../../ui/surfaces/menu.tsx';

export interface OpenCanvasMenu {
  label: string;
  x: number;
  y: number;
  entries: readonly MenuEntry[];
}

const NOWHERE: OpenCanvasMenu = { label: '', x: 0, y: 0, entries: [] };

/** A menu at a point of the canvas. It keeps its place while it closes. */
export function CanvasMenu({ menu, onClose }: { menu: OpenCanvasMenu | null; onClose: () => void }) {
  const last = useRef(menu ?? NOWHERE);
  if (menu) last.current = menu;
  const { x, y, label, entries } = last.current;
  const anchor = useMemo(() => pointAnchor(x, y), [x, y]);
  return <Menu open={menu !== null} anchor={anchor} label={label} entries={entries} onClose={onClose} />;
}
