// The canvas among those who hold unsaved work: a window that closes, a backup and a canvas switch flush it first.

import { sameCanvasDocument } from '../../../config/canvas-model/document/canvas-values.ts';
import type { PersistenceParticipant } from '../../persistence/persistence-registry.ts';
import type { CanvasCopies } from '../canvas-state.ts';
import { retryableSaveError } from '../canvas-state.ts';
import type { CanvasWrites } from './canvas-writes.ts';
import { settleCanvasSaves } from './settle-canvas-saves.ts';

export interface CanvasSaveParticipantOptions {
  copies: CanvasCopies;
  writes: Pick<CanvasWrites, 'readPending' | 'wake'>;
  /** The window shows this project. */
  isActive(): boolean;
  /** A drag or a resize is under way. */
  isInGesture(): boolean;
  persistLatest(): Promise<unknown>;
  retryFailedWrite(): Promise<void>;
}

export function createCanvasSaveParticipant(options: CanvasSaveParticipantOptions) {
  const { copies, writes, isActive, isInGesture } = options;
  const { projectId, state } = copies;
  // Compares contents, not writes under way. Without a stored copy there is nothing to compare
  // with, which counts as saved.
  const isSaved = (): boolean =>
    copies.stored === null || sameCanvasDocument(state.getState().document, copies.stored.document);

  // With persist false nothing new is started: no failed write is retried and persistLatest is not
  // handed on.
  async function flushPendingChanges(persist = true): Promise<void> {
    // Read before the first await, so that a change of epoch during the retry is still noticed by
    // isCurrent.
    const { epoch } = state.getState();
    if (isInGesture()) throw new Error('canvas_in_gesture');
    if (persist && retryableSaveError(state.getState())) await options.retryFailedWrite();
    await settleCanvasSaves({
      readPending: writes.readPending,
      wakePending: writes.wake,
      isCurrent: () => state.getState().epoch === epoch,
      isSaved,
      ...(persist && { persistLatest: options.persistLatest }),
    });
  }

  const participant: PersistenceParticipant = {
    label: '画布更改写入',
    scope: { projectId, resource: 'canvas' },
    // A retryable failure counts as unsaved work even when both documents are equal.
    dirty: () => isActive() && (retryableSaveError(state.getState()) || !isSaved()),
    blocker() {
      // Asked before isActive, so a gesture blocks in either case; flushPendingChanges would throw
      // during one.
      if (isInGesture()) return 'window_canvas_in_gesture';
      const current = state.getState();
      // A retryable error does not count as busy: flush can still retry it, whereas blocking would
      // keep that from happening.
      const isBusy = isActive() && current.status !== 'ready' && !retryableSaveError(current);
      return isBusy ? 'window_canvas_busy' : undefined;
    },
    flush: () => (isActive() && copies.stored ? flushPendingChanges() : Promise.resolve()),
  };
  return { participant, flushPendingChanges, isSaved };
}
