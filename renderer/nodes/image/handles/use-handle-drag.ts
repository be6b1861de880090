/*
 * Turns pointer and arrow key events on a handle into changed tool settings or a changed tracking
 * quad. A press or a first arrow key begins a drag, later moves are worked out from that drag and
 * reported at once, and release, lost capture or blur ends it. Both ways share one drag, and a set
 * `keyed` tells that the keys own it.
 */
import { type KeyboardEvent, type PointerEvent, type RefObject, useRef } from 'react';
import type { Point } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { TrackingQuad } from '../../../../config/contracts/media/video-tracking-recipe.ts';
import {
  beginHandleDrag,
  dragHandle,
  type HandleDrag,
  type HandleTarget,
  type ToolHandle,
} from './handle-drag.ts';

export interface HandleDragOptions {
  target: HandleTarget;
  settings: JsonObject;
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
  onQuadChange?: (quad: TrackingQuad) => void;
  onGesture?: (isUnderWay: boolean) => void;
}

const ARROWS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};
const LARGE_STEP = 10;

/** For every element that is a handle: it names itself in `data-handle`. Arrow keys move it as the pointer would. */
export function useHandleDrag(overlay: RefObject<HTMLElement | null>, options: HandleDragOptions) {
  const { target, settings, disabled, onChange, onQuadChange, onGesture } = options;
  const drag = useRef<HandleDrag | null>(null);
  /** Where the arrow keys have taken the handle, in place of a pointer. */
  const keyed = useRef<Point | null>(null);
  // Release is followed by lost capture, so this can run twice for one drag. Only the first call
  // finds a drag and reports its end.
  const end = () => {
    if (!drag.current) return;
    drag.current = null;
    keyed.current = null;
    onGesture?.(false);
  };
  const begin = (element: HTMLElement, at: Point): boolean => {
    const box = overlay.current?.getBoundingClientRect();
    if (disabled || !box) return false;
    const mark = element.closest('[data-watermark-transform-target]')?.getBoundingClientRect();
    const begun = beginHandleDrag(target, element.dataset.handle as ToolHandle, at, box, settings, mark);
    if (!begun) return false;
    drag.current = begun;
    onGesture?.(true);
    return true;
  };
  const moveTo = (at: Point) => {
    const change = drag.current && dragHandle(drag.current, at, settings);
    if (!change) return;
    if ('quad' in change) onQuadChange?.(change.quad);
    else onChange(change.settings);
  };
  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      const { currentTarget, pointerId, clientX: x, clientY: y } = event;
      if (event.button !== 0 || disabled) return;
      event.preventDefault();
      event.stopPropagation();
      // A drag still under way, for instance by keys, is closed first, so that its start gets an
      // end of its own.
      end();
      if (begin(currentTarget, { x, y })) currentTarget.setPointerCapture(pointerId);
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      if (disabled || !drag.current || keyed.current) return;
      event.preventDefault();
      event.stopPropagation();
      moveTo({ x: event.clientX, y: event.clientY });
    },
    onPointerUp: end,
    onPointerCancel: end,
    onLostPointerCapture: end,
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const arrow = ARROWS[event.key];
      // While a pointer holds the handle, arrow keys do nothing. Other keys pass on untouched.
      if (!arrow || disabled || (drag.current && !keyed.current)) return;
      event.preventDefault();
      event.stopPropagation();
      if (!keyed.current) {
        const { left, top, width, height } = event.currentTarget.getBoundingClientRect();
        // Keys have no position, so the drag begins in the middle of the handle: one of 10 by 10
        // at left 100, top 40 begins at 105, 45, and ArrowRight with Shift then moves it to 115,
        // 45.
        const middle = { x: left + width / 2, y: top + height / 2 };
        if (!begin(event.currentTarget, middle)) return;
        keyed.current = middle;
      }
      const step = event.shiftKey ? LARGE_STEP : 1;
      const { x, y } = keyed.current;
      // Steps add up from the remembered point, not from where the handle is on screen, so they do
      // not depend on a render in between.
      keyed.current = { x: x + arrow.x * step, y: y + arrow.y * step };
      moveTo(keyed.current);
    },
    onKeyUp: end,
    onBlur: end,
  };
}

export type HandleEvents = ReturnType<typeof useHandleDrag>;
