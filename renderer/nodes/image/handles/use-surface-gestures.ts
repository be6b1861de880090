import { type PointerEvent, useRef } from 'react';
import type { Point } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { MaskStroke } from '../../../../config/contracts/media/image-processing/strokes.ts';
import {
  drawnRectangle,
  pointOnPicture,
  type SurfaceGesture,
  strokesOf,
  withNewStroke,
  withNextPoint,
} from './surface-gestures.ts';

export interface SurfaceGestureOptions {
  gesture: SurfaceGesture | undefined;
  settings: JsonObject;
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
  /** A gesture is one step, however many changes it makes. */
  onGesture?: (isUnderWay: boolean) => void;
}

/** Pointer down, move and end on the picture itself. */
export function useSurfaceGestures(options: SurfaceGestureOptions) {
  const { gesture, settings, disabled, onChange, onGesture } = options;
  /** Points may arrive faster than the settings come back. */
  const working = useRef<MaskStroke[] | null>(null);
  const start = useRef<Point | null>(null);

  const pointOf = ({ clientX, clientY, currentTarget }: PointerEvent) =>
    pointOnPicture({ x: clientX, y: clientY }, currentTarget.getBoundingClientRect());
  const handled = (event: PointerEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  const end = () => {
    if (!working.current && !start.current) return;
    working.current = null;
    start.current = null;
    onGesture?.(false);
  };
  return {
    onPointerDown(event: PointerEvent) {
      if (!gesture || disabled || event.button !== 0) return;
      handled(event);
      const point = pointOf(event);
      if (gesture === 'color') return onChange({ ...settings, annotationColorSeed: point });
      event.currentTarget.setPointerCapture(event.pointerId);
      onGesture?.(true);
      start.current = point;
      if (gesture === 'rectangle') return;
      working.current = withNewStroke(strokesOf(settings), settings, point);
      onChange({ ...settings, maskStrokes: working.current });
    },
    onPointerMove(event: PointerEvent) {
      if (disabled || !start.current || !event.currentTarget.hasPointerCapture(event.pointerId)) return;
      handled(event);
      const point = pointOf(event);
      if (working.current) {
        working.current = withNextPoint(working.current, point);
        return onChange({ ...settings, maskStrokes: working.current });
      }
      const rectangle = drawnRectangle(start.current, point);
      if (rectangle) onChange({ ...settings, ...rectangle });
    },
    onPointerUp: end,
    onPointerCancel: end,
    onLostPointerCapture: end,
  };
}
