import { type PointerEvent, type RefObject, useRef } from 'react';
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

/** For every element that is a handle: it names itself in `data-handle`. */
export function useHandleDrag(overlay: RefObject<HTMLElement | null>, options: HandleDragOptions) {
  const { target, settings, disabled, onChange, onQuadChange, onGesture } = options;
  const drag = useRef<HandleDrag | null>(null);
  const end = () => {
    if (!drag.current) return;
    drag.current = null;
    onGesture?.(false);
  };
  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      const { currentTarget, pointerId, clientX: x, clientY: y } = event;
      const box = overlay.current?.getBoundingClientRect();
      if (disabled || event.button !== 0 || !box) return;
      event.preventDefault();
      event.stopPropagation();
      const mark = currentTarget.closest('[data-watermark-transform-target]')?.getBoundingClientRect();
      const handle = currentTarget.dataset.handle as ToolHandle;
      const begun = beginHandleDrag(target, handle, { x, y }, box, settings, mark);
      if (!begun) return;
      drag.current = begun;
      currentTarget.setPointerCapture(pointerId);
      onGesture?.(true);
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      if (disabled || !drag.current) return;
      event.preventDefault();
      event.stopPropagation();
      const change = dragHandle(drag.current, { x: event.clientX, y: event.clientY }, settings);
      if (!change) return;
      if ('quad' in change) onQuadChange?.(change.quad);
      else onChange(change.settings);
    },
    onPointerUp: end,
    onPointerCancel: end,
    onLostPointerCapture: end,
  };
}

export type HandleEvents = ReturnType<typeof useHandleDrag>;
