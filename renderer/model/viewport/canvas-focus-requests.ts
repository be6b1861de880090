// Brings nodes into view, waiting a moment for those that are still on their way to the canvas.
import { isNonEmptyText } from '../../../config/contracts/json-values.ts';
import { coveredWidth } from './covered-width.ts';
import { CANVAS_FOCUS_REQUEST_EVENT } from './viewport-registry.ts';

export interface CanvasFocusTarget {
  projectId: string;
  select(nodeIds: string[]): void;
  focusNodeById(nodeId: string, width: number, height: number, notify?: boolean): boolean;
}

const PATIENCE_MS = 5000;
const WINDOW_BARS = 56;

export interface CanvasFocusRequests {
  focusNodes(nodeIds: readonly string[], notify?: boolean): void;
  dispose(): void;
}

export function createCanvasFocusRequests(
  target: CanvasFocusTarget,
  page: Window = window,
): CanvasFocusRequests {
  // The one scheduled attempt, or undefined when none is waiting. All requests share it, so two of
  // them never pull the view in turns.
  let frame: number | undefined;

  // Selects all the given nodes but brings only the last one into view. An empty list changes
  // nothing, and an earlier request keeps running.
  function focusNodes(nodeIds: readonly string[], notify = true): void {
    const last = nodeIds.at(-1);
    if (last === undefined) return;
    target.select([...nodeIds]);
    const deadline = Date.now() + PATIENCE_MS;
    const attempt = (): void => {
      frame = undefined;
      // Measured anew at each attempt, since the panels and the window may change during the wait.
      const area = page.document.getElementById('canvas-viewport');
      const width = area ? area.clientWidth - coveredWidth(area) : page.innerWidth;
      const height = area?.clientHeight ?? page.innerHeight - WINDOW_BARS;
      // The deadline is tested after the attempt, so at least one is made. When it passes, the
      // request ends silently and the selection stays.
      if (target.focusNodeById(last, width, height, notify) || Date.now() >= deadline) return;
      frame = page.requestAnimationFrame(attempt);
    };
    if (frame !== undefined) page.cancelAnimationFrame(frame);
    frame = page.requestAnimationFrame(attempt);
  }

  function onRequest(event: Event): void {
    // An event without detail yields no project id and is ignored, like one meant for another
    // project.
    const { projectId, nodeIds } = (event as CustomEvent).detail ?? {};
    if (projectId === target.projectId && Array.isArray(nodeIds)) focusNodes(nodeIds.filter(isNonEmptyText));
  }

  page.addEventListener(CANVAS_FOCUS_REQUEST_EVENT, onRequest);
  return Object.freeze({
    focusNodes,
    // Also cancels a waiting attempt, which would otherwise go on moving the view of a canvas that
    // has been left.
    dispose() {
      if (frame !== undefined) page.cancelAnimationFrame(frame);
      page.removeEventListener(CANVAS_FOCUS_REQUEST_EVENT, onRequest);
    },
  });
}
