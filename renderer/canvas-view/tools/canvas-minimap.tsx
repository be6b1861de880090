/*
 * Draws the nodes and the visible part of the canvas as SVG paths in canvas coordinates, and
 * leaves the scaling to the `viewBox`. A press captures the pointer and freezes the bounds; from
 * then on each move is turned back into a canvas point and handed to `onPanTo`, until the pointer
 * is let go. The component never moves the view itself: it sees the result as a new viewport.
 */
import { type PointerEvent, useDeferredValue, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import type { Box, CanvasViewport, Size } from '../../../config/contracts/canvas-document.ts';
import {
  type MappedNode,
  minimapBounds,
  minimapNodePaths,
  pointByFraction,
  rectPath,
} from '../../canvas-engine/raster/minimap-paths.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { visibleCanvasBox } from '../../model/viewport/viewport-math.ts';
import { ensureCanvasViewport, subscribeCanvasViewport } from '../../model/viewport/viewport-registry.ts';

export interface CanvasMinimapProps {
  /**
   * With it the viewport is followed through the registry; without it the `viewport` property is
   * drawn as given.
   */
  projectId?: string;
  nodes: readonly MappedNode[];
  viewport: CanvasViewport;
  /** Of the canvas, in pixels. */
  viewportSize: Size;
  onPanTo: (x: number, y: number) => void;
  motionState?: 'open' | 'exiting' | 'entering';
}

/**
 * The smaller scale wins when the bounds are fitted in. Bounds of 3200 by 1300 allow 0.05 across
 * and 0.1 down, so they are drawn at 0.05 as 160 by 65, with 32.5 pixels left over above and
 * below.
 */
const WIDTH = 160;
const HEIGHT = 130;

/** The whole canvas in small; a press or a drag on it moves the view. */
export function CanvasMinimap(props: CanvasMinimapProps) {
  const { projectId, nodes, viewportSize, onPanTo, motionState = 'open' } = props;
  const t = useTranslate();
  const viewport = useSyncExternalStore(
    (listener) => (projectId ? subscribeCanvasViewport(projectId, listener) : () => {}),
    () => (projectId ? ensureCanvasViewport(projectId, props.viewport) : props.viewport),
  );
  // The map may lag behind the canvas; it must not hold it up.
  const mapped = useDeferredValue(nodes);
  // Depends on the nodes alone, so panning doesn't build the paths again.
  const paths = useMemo(() => minimapNodePaths(mapped), [mapped]);
  // Drawn twice: as the hole that the even-odd rule leaves in the mask, and as the frame around
  // it.
  const visible = visibleCanvasBox(viewport, viewportSize);
  // The pointer that is dragging, or null. A ref, so that the very next event sees it without
  // waiting for a render.
  const pointer = useRef<number | null>(null);
  // While the pointer drags, the map keeps its scale under it.
  const [frozen, setFrozen] = useState<Box | null>(null);
  const bounds = frozen ?? minimapBounds(paths, visible);
  // The drawing is wider or higher than the map, which is fitted into it.
  const around = {
    x: bounds.x - bounds.width,
    y: bounds.y - bounds.height,
    width: 3 * bounds.width,
    height: 3 * bounds.height,
  };

  const panTo = (event: PointerEvent<SVGSVGElement>) => {
    const drawing = event.currentTarget;
    // The inverse matrix also undoes the leftover strips beside the fitted map. Where there is no
    // matrix, the place within the element's rectangle is used instead.
    const matrix = drawing.getScreenCTM();
    const point = matrix
      ? new DOMPoint(event.clientX, event.clientY).matrixTransform(matrix.inverse())
      : pointByFraction({ x: event.clientX, y: event.clientY }, drawing.getBoundingClientRect(), bounds);
    onPanTo(point.x, point.y);
  };
  const consume = (event: PointerEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  // Serves release, cancel and lost capture; only a release pans once more. The pointer is cleared
  // before the capture is released, so the lost-capture event that follows finds no match and
  // returns.
  const end = (event: PointerEvent<SVGSVGElement>) => {
    if (pointer.current !== event.pointerId) return;
    consume(event);
    if (event.type === 'pointerup') panTo(event);
    pointer.current = null;
    setFrozen(null);
    if (event.currentTarget.hasPointerCapture(event.pointerId)) {
      event.currentTarget.releasePointerCapture(event.pointerId);
    }
  };
  return (
    <div
      className="canvas-minimap"
      data-canvas-control=""
      data-motion-state={motionState}
      aria-hidden={motionState === 'exiting' || undefined}
    >
      <svg
        width={WIDTH}
        height={HEIGHT}
        viewBox={`${bounds.x} ${bounds.y} ${bounds.width} ${bounds.height}`}
        role="img"
        aria-label={t('画布缩略图')}
        data-action-ui-id="canvas.minimap-navigation-surface"
        onPointerDown={(event) => {
          // A second finger or another button can't take over a drag in progress.
          if (event.button !== 0 || pointer.current !== null) return;
          consume(event);
          pointer.current = event.pointerId;
          // Moves keep arriving here even when the pointer leaves the small map.
          event.currentTarget.setPointerCapture(event.pointerId);
          setFrozen(bounds);
          panTo(event);
        }}
        onPointerMove={(event) => {
          if (pointer.current !== event.pointerId) return;
          consume(event);
          panTo(event);
        }}
        onPointerUp={end}
        onPointerCancel={end}
        onLostPointerCapture={end}
      >
        <path className="canvas-minimap-groups" d={paths.groupPath} />
        <path className="canvas-minimap-nodes" d={paths.path} />
        <path className="canvas-minimap-mask" d={rectPath(around) + rectPath(visible)} fillRule="evenodd" />
        <path
          className="canvas-minimap-view"
          d={rectPath(visible)}
          style={{ strokeWidth: Math.max(bounds.width / 240, 8) }}
        />
      </svg>
    </div>
  );
}
