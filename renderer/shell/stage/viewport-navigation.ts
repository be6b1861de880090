// Commands of the shell that move the view of the open canvas.
import { useMemo } from 'react';
import type { Point, Size } from '../../../config/contracts/canvas-document.ts';
import type { CanvasNavigation } from '../../model/canvas-editing.ts';
import type { CanvasViewportControls } from '../../model/viewport/canvas-viewport-controls.ts';
import { coveredWidth } from '../../model/viewport/covered-width.ts';
import { zoomViewportAt } from '../../model/viewport/viewport-math.ts';
import { overviewInsets } from '../../model/viewport/viewport-registry.ts';

export interface ViewportNavigationInputs
  extends Pick<CanvasViewportControls, 'fitToAll' | 'zoomAt' | 'setViewport'> {
  focusCanvasNodes(nodeIds: readonly string[]): void;
}

/**
 * Just the parts of a window that are read here, so a test can pass a plain object.
 */
type NavigationPage = Pick<Window, 'innerWidth' | 'innerHeight'> & {
  document: Pick<Document, 'getElementById'>;
};

/**
 * Taken off the window's height only when the canvas element is missing or has no size.
 */
const WINDOW_BARS = 56;

export const useViewportNavigation = (inputs: ViewportNavigationInputs): CanvasNavigation => {
  // The functions are taken out one by one because the inputs object may be new at each render;
  // the commands stay the same as long as these four do.
  const { fitToAll, zoomAt, setViewport, focusCanvasNodes } = inputs;
  return useMemo(
    () => createViewportNavigation({ fitToAll, zoomAt, setViewport, focusCanvasNodes }),
    [fitToAll, zoomAt, setViewport, focusCanvasNodes],
  );
};

export function createViewportNavigation(
  inputs: ViewportNavigationInputs,
  page: NavigationPage = window,
): CanvasNavigation {
  const { focusCanvasNodes } = inputs;
  // Looked up at each use, since the element can appear or be replaced after the commands were
  // made.
  const canvas = () => page.document.getElementById('canvas-viewport');

  /** What no panel covers. */
  function freeArea(): Size {
    const area = canvas();
    // Panels reduce the width alone: 1000 by 600 with 300 covered gives 700 by 600.
    return area && area.clientWidth > 0 && area.clientHeight > 0
      ? { width: area.clientWidth - coveredWidth(area), height: area.clientHeight }
      : { width: page.innerWidth, height: page.innerHeight - WINDOW_BARS };
  }
  // The middle of the free area, not of the whole canvas: 700 by 600 gives 350 and 300.
  function centre(): Point {
    const { width, height } = freeArea();
    return { x: width / 2, y: height / 2 };
  }
  function zoomBy(factor: number): void {
    const { x, y } = centre();
    inputs.zoomAt(x, y, factor);
  }

  return Object.freeze<CanvasNavigation>({
    handleFitToAll() {
      const { width, height } = freeArea();
      const area = canvas();
      // The insets are worked out only when fitToAll asks, for the view it passes; without an
      // element it gets undefined.
      inputs.fitToAll(width, height, area ? (...view) => overviewInsets(area, ...view) : undefined);
    },
    handleFocusNode: (nodeId) => focusCanvasNodes([nodeId]),
    handleZoomIn: () => zoomBy(1.2),
    handleZoomOut: () => zoomBy(0.8),
    handleZoomTo(zoom) {
      const { x, y } = centre();
      // The updater form starts from the viewport of that moment, not from one remembered here.
      inputs.setViewport((current) => zoomViewportAt(current, zoom, x, y));
    },
  });
}
