/*
 * Follows a pointer over the picture and writes what it draws into the settings: a colour point on
 * the press, a rectangle during the move, brush strokes at the end. A set `start` means that a
 * gesture is under way. While a brush draws, the returned strokes are the working ones, otherwise
 * those of the settings.
 */
import { type PointerEvent, useLayoutEffect, useRef, useState } from 'react';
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
  /** The settings get a stroke when it ends: nothing but the picture has to follow its thousands of points. */
  const [strokes, setStrokes] = useState<MaskStroke[] | null>(null);
  // Kept beside the state, because the next pointer event may come before a render and must add to
  // the newest points.
  const working = useRef<MaskStroke[] | null>(null);
  const start = useRef<Point | null>(null);

  const draw = (next: MaskStroke[] | null) => {
    working.current = next;
    setStrokes(next);
  };
  const pointOf = ({ clientX, clientY, currentTarget }: PointerEvent) =>
    pointOnPicture({ x: clientX, y: clientY }, currentTarget.getBoundingClientRect());
  const handled = (event: PointerEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  const end = () => {
    // Pointer up and lost capture both lead here, and the second finds no start and reports
    // nothing.
    if (!start.current) return;
    start.current = null;
    if (working.current) onChange({ ...settings, maskStrokes: working.current });
    draw(null);
    onGesture?.(false);
  };
  // The cleanup below is made once, on mount. Through this ref it calls the `end` of the last
  // render, with the settings and `onChange` of that render.
  const newestEnd = useRef(end);
  newestEnd.current = end;
  // A tool that closes under the pointer keeps what was drawn.
  useLayoutEffect(() => () => newestEnd.current(), []);

  const events = {
    onPointerDown(event: PointerEvent) {
      if (!gesture || disabled || event.button !== 0) return;
      handled(event);
      const point = pointOf(event);
      // The press alone completes a colour. Without a start and a capture, later moves and the
      // release are ignored.
      if (gesture === 'color') return onChange({ ...settings, annotationColorSeed: point });
      event.currentTarget.setPointerCapture(event.pointerId);
      onGesture?.(true);
      start.current = point;
      if (gesture === 'brush') draw(withNewStroke(strokesOf(settings), settings, point));
    },
    onPointerMove(event: PointerEvent) {
      if (disabled || !start.current || !event.currentTarget.hasPointerCapture(event.pointerId)) return;
      handled(event);
      const point = pointOf(event);
      if (working.current) return draw(withNextPoint(working.current, point));
      // Places are in percent: from 10, 20 to 30, 25 gives cropX 10, cropY 20, cropWidth 20 and
      // cropHeight 5. A rectangle without an area changes nothing, so the last one stays.
      const rectangle = drawnRectangle(start.current, point);
      if (rectangle) onChange({ ...settings, ...rectangle });
    },
    onPointerUp: end,
    onPointerCancel: end,
    onLostPointerCapture: end,
  };
  return { strokes: strokes ?? strokesOf(settings), events };
}
