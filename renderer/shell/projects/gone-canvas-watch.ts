// What is open here may be moved or deleted elsewhere: by another window, or by the agent. Whoever went on writing on it
// would find no place where it is stored, so the window leaves it once it is known to be gone.
import { failureOf } from '../../../config/contracts/failure.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';

export interface GoneCanvasHost {
  backend(): Pick<LocalBackend, 'projectOpen'>;
  /** Nothing while it holds unsaved edits, which are only here, and while this window itself takes it elsewhere. */
  settledCanvas(): { projectId: string; canvasId: string } | undefined;
  leave(reason: 'canvas_not_found' | 'project_not_found'): void;
}

export interface GoneCanvasWatch {
  /** To be called when a list no longer names the open canvas. Lists can be older than the canvas: the store decides. */
  check(): void;
  dispose(): void;
}

/** Time for this window to leave by itself what it has just deleted. */
const PATIENCE_MS = 1000;

export function createGoneCanvasWatch(host: GoneCanvasHost, patienceMs = PATIENCE_MS): GoneCanvasWatch {
  let timer: ReturnType<typeof setTimeout> | undefined;
  async function leaveWhenGone(): Promise<void> {
    const open = host.settledCanvas();
    if (!open) return;
    const reason = await host
      .backend()
      .projectOpen(open)
      .then(
        () => undefined,
        (error) => failureOf(error).code,
      );
    if (reason !== 'canvas_not_found' && reason !== 'project_not_found') return;
    if (equalJson(host.settledCanvas(), open)) host.leave(reason);
  }
  return Object.freeze<GoneCanvasWatch>({
    check() {
      clearTimeout(timer);
      timer = setTimeout(() => void leaveWhenGone(), patienceMs);
    },
    dispose: () => clearTimeout(timer),
  });
}
