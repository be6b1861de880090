// What an agent has changed is shown, unless some of it is seen already or somebody is writing on the canvas.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { boxAround } from '../../../config/canvas-model/geometry/group-frame.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type { Box, CanvasViewport } from '../../../config/contracts/canvas-document.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import {
  hasRoomFor,
  screenToCanvasPoint,
  viewportFitting,
  viewportRevealing,
} from '../../model/viewport/viewport-math.ts';
import { freeViewOf, readCanvasViewportSnapshot } from '../../model/viewport/viewport-registry.ts';

const WRITING = '#canvas-viewport :is(input, textarea, [contenteditable="true"])';
/** What stands before the cards. */
const CONTROLS =
  '.canvas-minimap:not([aria-hidden="true"]), .canvas-toolbar, .canvas-viewport-controls-group';
/** The tools below the canvas stand within it. */
const MARGIN = 96;
/** What touches the edge looks as if it went on behind it. */
const EDGE = 8;
/** Smaller cards say nothing: of many, those that came first are shown. */
const READABLE_ZOOM = 0.4;

export function bringIntoSight(
  canvas: Pick<CanvasStore, 'projectId' | 'getDocument' | 'setViewport'>,
  nodeIds: readonly string[],
): void {
  const { projectId } = canvas;
  const shown = readCanvasViewportSnapshot(projectId);
  if (!shown || document.activeElement?.matches(WRITING)) return;
  const known = canvas.getDocument();
  const mode = canvasModeOf(known);
  const nodes = nodeIds.flatMap((id) => nodesById(known).get(id) ?? []);
  const boxes = nodes.map((node) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) }));
  const area = document.getElementById('canvas-viewport');
  if (boxes.length === 0 || !area) return;
  // What lies beside the small map is seen, too.
  const [size, insets] = freeViewOf(area, { width: area.clientWidth, height: area.clientHeight });
  const { viewport } = shown;
  const { x: left, y: top } = screenToCanvasPoint(EDGE, EDGE, viewport);
  const { x: right, y: bottom } = screenToCanvasPoint(size.width - EDGE, size.height - EDGE, viewport);
  const isFree = isBesideControls(area, viewport);
  const isSeen = boxes.some(
    (box) =>
      box.x >= left &&
      box.y >= top &&
      box.x + box.width <= right &&
      box.y + box.height <= bottom &&
      isFree(box),
  );
  if (isSeen) return;
  const { zoom } = viewport;
  const fitting = (count: number) =>
    viewportFitting(boxAround(boxes.slice(0, count)), size, MARGIN, 0, Math.max(zoom, 1));
  let count = boxes.length;
  while (count > 1 && fitting(count).zoom < READABLE_ZOOM) count -= 1;
  const box = boxAround(boxes.slice(0, count));
  const rect = { left: box.x, top: box.y, right: box.x + box.width, bottom: box.y + box.height };
  const isRoomy = zoom >= READABLE_ZOOM && hasRoomFor(box, zoom, size, insets);
  // No further than it takes: what lies beside it tells where it has come to. Nothing is chosen by it: what is chosen goes along
  // with the next message.
  canvas.setViewport?.(isRoomy ? viewportRevealing(rect, viewport, size, insets) : fitting(count));
}

function isBesideControls(area: Element, { x, y, zoom }: CanvasViewport): (box: Box) => boolean {
  const { left, top } = area.getBoundingClientRect();
  const controls = [...area.querySelectorAll(CONTROLS)].map((control) => control.getBoundingClientRect());
  return (box) =>
    controls.every(
      (control) =>
        left + x + (box.x + box.width) * zoom <= control.left ||
        left + x + box.x * zoom >= control.right ||
        top + y + (box.y + box.height) * zoom <= control.top ||
        top + y + box.y * zoom >= control.bottom,
    );
}
