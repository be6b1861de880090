// Stores the picture of the open canvas once nobody has changed it for a while, or when it is left: a picture is worth no
// delay of an edit.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { CanvasStore } from '../canvas-store.ts';
import { publishCanvasPreview } from './canvas-preview.ts';

const QUIET_MS = 15_000;

/** Whoever shows a canvas by its picture reads it anew. */
export const CANVAS_PICTURE_EVENT = 'quillion:canvas-picture';

interface Shown {
  canvas: CanvasStore;
  canvasId: string;
  nodes: CanvasDocument['nodes'];
}

export function createPreviewPublisher(backend: () => LocalBackend, quietMs = QUIET_MS) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: Shown | undefined;
  let drawing: AbortController | undefined;
  /** What the last picture shows, or what was there when the canvas was opened. */
  let shown: Shown | undefined;

  function stop(): void {
    clearTimeout(timer);
    waiting = undefined;
    drawing?.abort();
  }

  /** To be called whenever the canvas may have changed. */
  function follow(canvas: CanvasStore): void {
    const { status, canvasId, document } = canvas.getState();
    if (status !== 'ready') return;
    const now: Shown = { canvas, canvasId, nodes: document.nodes };
    if (shown?.canvas !== canvas || shown.canvasId !== canvasId) {
      finish();
      drawing = undefined;
      shown = now;
      return;
    }
    if ((waiting ?? shown).nodes === now.nodes) return;
    stop();
    waiting = now;
    timer = setTimeout(finish, quietMs);
  }

  /** Draws at once what still waits for its picture. */
  function finish(): void {
    if (!waiting) return;
    clearTimeout(timer);
    shown = waiting;
    waiting = undefined;
    drawing = new AbortController();
    void draw(shown, drawing.signal);
  }

  async function draw({ canvas, canvasId, nodes }: Shown, signal: AbortSignal): Promise<void> {
    const { projectId } = canvas;
    const revision = canvas.getState().projectRevision;
    const authority = backend();
    const outcome = await publishCanvasPreview({ projectId, canvasId, nodes, revision, authority, signal });
    if (outcome.ok) {
      window.dispatchEvent(new CustomEvent(CANVAS_PICTURE_EVENT, { detail: { projectId, canvasId } }));
    } else if (!signal.aborted) console.error('CANVAS_PREVIEW_FAILED', outcome.reason);
  }

  return Object.freeze({ follow, finish, stop });
}
