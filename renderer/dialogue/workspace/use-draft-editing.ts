/*
 * Keeps an undoable draft twice: in React state, which drives rendering, and in a ref, which is
 * current before the next render. Edits, undo and redo compute a new history from the ref and pass
 * it to one function that updates both.
 */
import { useCallback, useMemo, useRef, useState } from 'react';
import type { AudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';
import { type DraftHistory, historyOf, redone, undone, withEdit } from '../draft/draft-history.ts';

export interface DraftEditing {
  readonly draft: AudioDialogueDraft;
  /** Also between two renders. */
  latest(): AudioDialogueDraft;
  /** Edits with one name in a row are one step. */
  edit(change: (draft: AudioDialogueDraft) => AudioDialogueDraft, name?: string): void;
  /** Absent while there is nothing to step to. */
  readonly undo?: () => void;
  readonly redo?: () => void;
}

export function useDraftEditing(first: () => AudioDialogueDraft, onChange: () => void): DraftEditing {
  const [history, setHistory] = useState(() => historyOf(first()));
  const latest = useRef(history);
  const tell = useRef(onChange);
  tell.current = onChange;
  const put = useCallback((next: DraftHistory | undefined) => {
    // No history, or the very same object, means no change: the owner isn't told and nothing is
    // drawn anew.
    if (!next || next === latest.current) return;
    // Set before the owner is told, so that latest() called from onChange, or a second edit in the
    // same event, builds on this history.
    latest.current = next;
    tell.current();
    setHistory(next);
  }, []);
  return useMemo(
    () => ({
      draft: history.draft,
      latest: () => latest.current.draft,
      edit: (change, name) => put(withEdit(latest.current, change(latest.current.draft), name)),
      ...(history.past.length > 0 && { undo: () => put(undone(latest.current)) }),
      ...(history.future.length > 0 && { redo: () => put(redone(latest.current)) }),
    }),
    [history, put],
  );
}
