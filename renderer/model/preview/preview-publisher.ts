// Stores the picture of the open canvas once nobody has changed it for a while: a picture is worth no delay of an edit.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { CanvasStore } from '../canvas-store.ts';
import { publishCanvasPreview } from './canvas-preview.ts';

const QUIET_MS = 15_000;

export function createPreviewPublisher(backend: () => LocalBackend, quietMs = QUIET_MS) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: CanvasDocument['nodes'] | undefined;
  let drawing: AbortController | undefined;
  /** The nodes of the last picture, or those that were there when the canvas was opened. */
  let shown: { canvas: CanvasStore; canvasId: string; nodes: CanvasDocument['nodes'] } | undefined;

  function stop(): void {
    clearTimeout(timer);
    drawing?.abort();
  }

  /** To be called whenever the canvas may have changed. */
  function follow(canvas: CanvasStore): void {
    const { status, canvasId, document } = canvas.getState();
    if (status !== 'ready') return;
    const { nodes } = document;
    const isSameCanvas = shown?.canvas === canvas && shown.canvasId === canvasId;
    if (isSameCanvas && (shown!.nodes === nodes || waiting === nodes)) return;
    stop();
    waiting = nodes;
    if (!isSameCanvas) {
      shown = { canvas, canvasId, nodes };
      return;
    }
    timer = setTimeout(async () => {
      drawing = new AbortController();
      shown = { canvas, canvasId, nodes };
      const { projectId } = canvas;
      const revision = canvas.getState().projectRevision;
      const { signal } = drawing;
      const authority = backend();
      const outcome = await publishCanvasPreview({ projectId, canvasId, nodes, revision, authority, signal });
      if (!outcome.ok && !signal.aborted) console.error('CANVAS_PREVIEW_FAILED', outcome.reason);
    }, quietMs);
  }

  return Object.freeze({ follow, stop });
}
