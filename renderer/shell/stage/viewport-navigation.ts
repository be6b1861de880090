// Commands of the shell, of agents and of imports that move the view of the open canvas.
import { useMemo } from 'react';
import type { CanvasViewport, Point, Size } from '../../../config/contracts/canvas-document.ts';
import type { CanvasNavigation } from '../../model/canvas-editing.ts';
import type { CanvasViewportControls } from '../../model/viewport/canvas-viewport-controls.ts';
import { coveredWidth } from '../../model/viewport/covered-width.ts';
import { screenToCanvasPoint, zoomViewportAt } from '../../model/viewport/viewport-math.ts';
import { overviewInsets } from '../../model/viewport/viewport-registry.ts';
import { NAVIGATE_EVENT } from '../layout/use-shell-view.ts';

export interface ViewportNavigationInputs
  extends Pick<CanvasViewportControls, 'fitToAll' | 'zoomAt' | 'setViewport'> {
  viewport: CanvasViewport;
  focusCanvasNodes(nodeIds: readonly string[]): void;
  selectMany(nodeIds: readonly string[]): void;
  selectNode(nodeId: string): void;
}

export interface ViewportNavigation extends CanvasNavigation {
  handleFocusAgentNodes(nodeIds: readonly string[]): void;
  /** Where something that comes from the browser is placed: in the middle of what the user sees. */
  resolveBrowserImportPosition(): Point;
  handleBrowserImported(nodeId: string): void;
}

type NavigationPage = Pick<
  Window,
  'innerWidth' | 'innerHeight' | 'requestAnimationFrame' | 'dispatchEvent'
> & {
  document: Pick<Document, 'getElementById'>;
};

const WINDOW_BARS = 56;
const IMPORTED: Size = { width: 350, height: 280 };

export const useViewportNavigation = (inputs: ViewportNavigationInputs): ViewportNavigation => {
  const { viewport, fitToAll, zoomAt, setViewport, focusCanvasNodes, selectMany, selectNode } = inputs;
  return useMemo(
    () =>
      createViewportNavigation({
        viewport,
        fitToAll,
        zoomAt,
        setViewport,
        focusCanvasNodes,
        selectMany,
        selectNode,
      }),
    [viewport, fitToAll, zoomAt, setViewport, focusCanvasNodes, selectMany, selectNode],
  );
};

export function createViewportNavigation(
  inputs: ViewportNavigationInputs,
  page: NavigationPage = window,
): ViewportNavigation {
  const { focusCanvasNodes } = inputs;
  const canvas = () => page.document.getElementById('canvas-viewport');

  /** What no panel covers. */
  function freeArea(): Size {
    const area = canvas();
    return area && area.clientWidth > 0 && area.clientHeight > 0
      ? { width: area.clientWidth - coveredWidth(area), height: area.clientHeight }
      : { width: page.innerWidth, height: page.innerHeight - WINDOW_BARS };
  }
  function centre(): Point {
    const { width, height } = freeArea();
    return { x: width / 2, y: height / 2 };
  }
  function zoomBy(factor: number): void {
    const { x, y } = centre();
    inputs.zoomAt(x, y, factor);
  }

  return Object.freeze<ViewportNavigation>({
    handleFitToAll() {
      const { width, height } = freeArea();
      const area = canvas();
      inputs.fitToAll(width, height, area ? (...view) => overviewInsets(area, ...view) : undefined);
    },
    handleFocusNode: (nodeId) => focusCanvasNodes([nodeId]),
    handleFocusAgentNodes(nodeIds) {
      inputs.selectMany(nodeIds);
      const last = nodeIds.at(-1);
      if (last !== undefined) page.requestAnimationFrame(() => focusCanvasNodes([last]));
    },
    resolveBrowserImportPosition() {
      const middle = centre();
      const { x, y } = screenToCanvasPoint(middle.x, middle.y, inputs.viewport);
      return { x: Math.round(x - IMPORTED.width / 2), y: Math.round(y - IMPORTED.height / 2) };
    },
    handleBrowserImported(nodeId) {
      page.dispatchEvent(new CustomEvent(NAVIGATE_EVENT, { detail: { view: 'workspace' } }));
      page.requestAnimationFrame(() => {
        inputs.selectNode(nodeId);
        page.requestAnimationFrame(() => focusCanvasNodes([nodeId]));
      });
    },
    handleZoomIn: () => zoomBy(1.2),
    handleZoomOut: () => zoomBy(0.8),
    handleZoomTo(zoom) {
      const { x, y } = centre();
      inputs.setViewport((current) => zoomViewportAt(current, zoom, x, y));
    },
  });
}
