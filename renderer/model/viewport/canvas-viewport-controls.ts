// Moves the view of a project from outside the canvas: menus, agents and focus requests. It writes no document.

import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { boxAround } from '../../../config/canvas-model/geometry/group-frame.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type { Box, CanvasViewport, Size } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { CanvasEditing } from '../canvas-editing.ts';
import { BLANK_VIEWPORT, shownViewport } from './canvas-camera.ts';
import { type Insets, MIN_ZOOM, sameViewport, viewportFitting, zoomViewportAt } from './viewport-math.ts';

export interface CanvasViewportControls {
  setViewport(next: CanvasViewport | ((current: CanvasViewport) => CanvasViewport)): void;
  /** The canvas point under the screen point stays where it is. */
  zoomAt(x: number, y: number, factor: number): void;
  /** The insets are those that a view of this box has. */
  fitToAll(width: number, height: number, insetsFor?: (box: Size, screen: Size) => Insets): void;
  /** False while the node is not on the canvas. */
  focusNodeById(nodeId: string, width: number, height: number, notify?: boolean): boolean;
}

const MARGIN = 64;

export function createCanvasViewportControls(
  editing: CanvasEditing,
  backend?: LocalBackend,
  minZoom = MIN_ZOOM,
): CanvasViewportControls {
  const { projectId } = editing;

  function setViewport(next: CanvasViewport | ((current: CanvasViewport) => CanvasViewport)): void {
    const current = shownViewport(editing);
    const wanted = typeof next === 'function' ? next(current) : next;
    if (!sameViewport(current, wanted)) editing.setViewport?.(wanted);
  }

  function boxes(ids?: readonly string[]): Box[] {
    const document = editing.getDocument();
    const mode = canvasModeOf(document);
    const nodes = ids ? ids.flatMap((id) => nodesById(document).get(id) ?? []) : document.nodes;
    return nodes.map((node) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) }));
  }

  return Object.freeze<CanvasViewportControls>({
    setViewport,
    zoomAt: (x, y, factor) =>
      setViewport((current) => zoomViewportAt(current, current.zoom * factor, x, y, minZoom)),
    fitToAll(width, height, insetsFor) {
      const all = boxes();
      if (all.length === 0) return;
      const [box, screen] = [boxAround(all), { width, height }];
      setViewport(viewportFitting(box, screen, insetsFor?.(box, screen) ?? MARGIN, minZoom));
    },
    focusNodeById(nodeId, width, height, notify = true) {
      const [box] = boxes([nodeId]);
      if (!box) return false;
      // A card that fits is shown no larger than it was.
      setViewport(({ zoom }) =>
        viewportFitting(box, { width, height }, MARGIN, minZoom, Math.max(zoom, BLANK_VIEWPORT.zoom)),
      );
      if (notify && backend?.offers('canvasFocus')) {
        const { canvasId } = editing;
        backend.canvasFocus({ projectId, canvasId, nodeIds: [nodeId] }).catch(() => {});
      }
      return true;
    },
  });
}
