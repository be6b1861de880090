// What an agent has changed is shown, unless some of it is seen already or somebody is writing on the canvas.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { readCanvasViewportSnapshot, requestCanvasFocus } from '../../model/viewport/viewport-registry.ts';

const WRITING = '#canvas-viewport :is(input, textarea, [contenteditable="true"])';

export function bringIntoSight(
  { projectId, getDocument }: Pick<CanvasStore, 'projectId' | 'getDocument'>,
  nodeIds: readonly string[],
): void {
  const seen = readCanvasViewportSnapshot(projectId)?.visibleWorldRect;
  if (!seen || document.activeElement?.matches(WRITING)) return;
  const canvas = getDocument();
  const mode = canvasModeOf(canvas);
  const nodes = nodeIds.flatMap((id) => nodesById(canvas).get(id) ?? []);
  const isSeen = nodes.some((node) => {
    const { x, y } = nodePosition(node, mode);
    const { width, height } = nodeBoxSize(node, mode);
    return (
      x >= seen.x && y >= seen.y && x + width <= seen.x + seen.width && y + height <= seen.y + seen.height
    );
  });
  const last = nodes.at(-1);
  if (last && !isSeen) requestCanvasFocus(projectId, [last.id]);
}
