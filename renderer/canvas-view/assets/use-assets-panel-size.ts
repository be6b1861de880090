/*
 * Measures the space around the panel and derives the panel's size from it, the form and what the
 * user has set. Pointer and arrow keys on a handle both end in the same clamped resize, which
 * stores the size for the current form.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import type { Size } from '../../../config/contracts/canvas-document.ts';
import {
  clampedPanelSize,
  defaultPanelSize,
  draggedPanelSize,
  type PanelAxis,
  type PanelForm,
  steppedPanelSize,
} from './panel-size.ts';

/** Between the panel and each edge of the canvas. */
const MARGIN = 10;

export function useAssetsPanelSize(form: PanelForm) {
  const panel = useRef<HTMLElement>(null);
  const [bounds, setBounds] = useState<Size | null>(null);
  // A form has an entry only once it was resized; until then its default follows the bounds.
  const [sizes, setSizes] = useState<Partial<Record<PanelForm, Size>>>({});
  const [dragged, setDragged] = useState<{ x: number; y: number; from: Size } | null>(null);

  useEffect(() => {
    const around = panel.current?.offsetParent ?? panel.current?.parentElement;
    if (!around) return undefined;
    const measure = () =>
      setBounds({ width: around.clientWidth - 2 * MARGIN, height: around.clientHeight - 2 * MARGIN });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(around);
    return () => observer.disconnect();
  }, []);

  // Clamped again at each render: a smaller canvas shrinks the panel without changing the stored
  // size, so it can grow back.
  const size = bounds && clampedPanelSize(sizes[form] ?? defaultPanelSize(form, bounds), bounds);
  const resize = (next: Size) =>
    bounds && setSizes((before) => ({ ...before, [form]: clampedPanelSize(next, bounds) }));
  const stop = () => setDragged(null);

  const handle = (axis: PanelAxis) => ({
    'data-axis': axis,
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0 || !size) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      setDragged({ x: event.clientX, y: event.clientY, from: size });
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      if (!dragged) return;
      // Counted from where the drag began, not from the last move. In compact form, 50 pixels down
      // from a height of 540 ask for 640.
      const moved = { x: event.clientX - dragged.x, y: event.clientY - dragged.y };
      resize(draggedPanelSize(dragged.from, moved, axis, form));
    },
    onPointerUp: stop,
    onLostPointerCapture: stop,
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const next = size && steppedPanelSize(size, event.key, axis);
      // Keys that don't resize along this axis pass on untouched, so Escape still reaches the
      // panel.
      if (!next) return;
      event.preventDefault();
      event.stopPropagation();
      resize(next);
    },
  });
  return { panel, size, resizing: dragged !== null, handle };
}
