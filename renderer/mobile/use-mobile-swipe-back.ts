import { type PointerEvent, useEffect, useRef } from 'react';
import type { Point } from '../../config/contracts/canvas-document.ts';
import { isSwipeBack } from './swipe-back.ts';

const KEY = 'fabrio-mobile-layer';
const isLayerEntry = () => (history.state as Record<string, unknown> | null)?.[KEY] === true;

/** As long as a layer is open, the phone's way back closes it and never leaves the page. Answers what follows a swipe. */
export function useMobileSwipeBack(onBack: () => void, isOpen = true) {
  const newest = useRef(onBack);
  newest.current = onBack;
  useEffect(() => {
    if (!isOpen) return undefined;
    const hold = () => history.pushState({ ...history.state, [KEY]: true }, '');
    if (!isLayerEntry()) hold();
    // Of several layers the one on top closes, as by the Escape key.
    const onPop = (event: PopStateEvent) => {
      event.stopImmediatePropagation();
      hold();
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    };
    window.addEventListener('popstate', onPop);
    return () => window.removeEventListener('popstate', onPop);
  }, [isOpen]);
  const start = useRef<(Point & { id: number }) | null>(null);
  return {
    onPointerDown({ pointerType, isPrimary, pointerId: id, clientX: x, clientY: y, target }: PointerEvent) {
      // What moves sideways itself keeps its finger.
      const isOwn = (target as Element).closest('input, textarea, [role="slider"], [data-sideways]');
      start.current = pointerType !== 'mouse' && isPrimary && !isOwn ? { id, x, y } : null;
    },
    onPointerUp({ pointerId, clientX: x, clientY: y }: PointerEvent) {
      const from = start.current;
      start.current = null;
      if (from?.id === pointerId && isSwipeBack(from, { x, y })) newest.current();
    },
    onPointerCancel() {
      start.current = null;
    },
  };
}
