/*
 * Follows pointer, keyboard and selection events of the whole document and turns them into two
 * calls, `onStart` and `onSettled`. During a drag the selection changes many times, so settling
 * waits for the pointer to come up; without a pointer, each change settles at once.
 */
import { useEffect, useRef, useState } from 'react';

const SELECTING_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End', 'Escape']);

/** Tells when a text selection starts and when it has settled; answers whether the pointer is selecting. */
export function useTextSelectionGesture(onSettled: () => void, onStart: () => void, enabled = true): boolean {
  const [selecting, setSelecting] = useState(false);
  // The listeners read the callbacks from here, so new functions on a render do not register
  // everything anew.
  const newest = useRef({ onSettled, onStart });
  newest.current = { onSettled, onStart };

  useEffect(() => {
    if (!enabled) return;
    const stop = new AbortController();
    const capture = { capture: true, signal: stop.signal };
    // A plain variable beside the state: the listeners need the value at once, and the state in
    // their closure would be stale.
    let byPointer = false;
    const change = (next: boolean) => {
      byPointer = next;
      setSelecting(next);
    };
    const settleUnlessPointer = () => {
      if (!byPointer) newest.current.onSettled();
    };
    // A cancelled gesture or a lost window reports a start, not a settled selection.
    const withdraw = () => {
      change(false);
      newest.current.onStart();
    };
    const onPointerDown = (event: PointerEvent) => {
      const onAction =
        event.target instanceof Element && event.target.closest('[data-text-selection-action]');
      if (event.button !== 0 || onAction) return;
      change(true);
      newest.current.onStart();
    };
    const onPointerUp = () => {
      change(false);
      newest.current.onSettled();
    };
    const onKeyUp = (event: KeyboardEvent) => {
      if (event.shiftKey || SELECTING_KEYS.has(event.key)) settleUnlessPointer();
    };
    document.addEventListener('pointerdown', onPointerDown, capture);
    document.addEventListener('pointerup', onPointerUp, capture);
    document.addEventListener('pointercancel', withdraw, capture);
    document.addEventListener('selectionchange', settleUnlessPointer, { signal: stop.signal });
    document.addEventListener('keyup', onKeyUp, { signal: stop.signal });
    window.addEventListener('blur', withdraw, { signal: stop.signal });
    return () => {
      stop.abort();
      // Disabling in the middle of a drag would otherwise leave `selecting` true.
      setSelecting(false);
    };
  }, [enabled]);

  return selecting;
}
