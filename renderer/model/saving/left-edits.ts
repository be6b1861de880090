// Edits that a window has left behind with their canvas.
import type { Failure } from '../../../config/contracts/failure.ts';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { type CanvasCopies, type CanvasState, createCanvasCopies } from '../canvas-state.ts';
import { reasonOf } from './canvas-save-failure.ts';

interface LeftCanvas {
  getState(): CanvasState;
  flushPendingChanges(): Promise<void>;
  dispose(): void;
}

export interface LeftEditsOptions {
  retryAfterMs: number;
  /** A store that no window shows. */
  openStore(copies: CanvasCopies): LeftCanvas;
  onEditsLost?(reason: Failure): void;
}

/** Of the first one. */
export const LONGEST_REST = 8;

/** A window may leave a canvas before all is stored: the rest goes on its way without it, and is tried a few times. */
export async function saveLeftEdits(left: CanvasCopies, options: LeftEditsOptions): Promise<void> {
  const { retryAfterMs, openStore, onEditsLost } = options;
  const copies = createCanvasCopies(left.projectId, left.state.getState().canvasId);
  copies.state.setState({ ...left.state.getState(), selection: [] });
  copies.stored = left.stored;
  copies.steps = left.steps.filter(({ sent }) => sent);
  const store = openStore(copies);
  // The window must not close on them as if all were saved; saves within a project have nothing to do with them.
  const unregister = registerPersistenceParticipant({
    label: '画布更改写入',
    scope: { projectId: '' },
    dirty: () => true,
    flush: () => store.flushPendingChanges(),
  });
  // The edits of a deleted project went with it.
  const isProjectGone = () => {
    const { failure } = store.getState();
    return failure !== null && reasonOf(failure.reason).code === 'project_not_found';
  };
  for (let rest = retryAfterMs; rest <= LONGEST_REST * retryAfterMs; rest *= 2) {
    try {
      await store.flushPendingChanges();
      break;
    } catch {
      if (isProjectGone()) break;
      await new Promise((resolve) => setTimeout(resolve, rest));
    }
  }
  const { failure } = store.getState();
  unregister();
  copies.stored = null;
  store.dispose();
  if (!failure || isProjectGone()) return;
  console.error('PROJECT_LEFT_EDITS_LOST', failure.reason);
  onEditsLost?.(failure.reason);
}
