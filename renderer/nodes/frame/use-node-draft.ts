import { useCallback, useEffect, useRef, useState } from 'react';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';

export interface NodeDraft<Value> {
  value: Value;
  write: (value: Value) => void;
  /** Puts what is there now into the node. */
  commit: () => void;
  /** The node stays as it is. */
  drop: () => void;
}

export interface NodeDraftOptions<Value> {
  projectId: string;
  stored: Value;
  save: (value: Value) => void;
  /** As people call it. */
  label: string;
  isSame?: (one: Value, other: Value) => boolean;
  /** The node gets it only when the field is left. */
  waitsForCommit?: boolean;
}

const PAUSE_MS = 800;

/** What is being changed in a field of a node. The node gets it at each pause, not at each letter or step. */
export function useNodeDraft<Value>(options: NodeDraftOptions<Value>): NodeDraft<Value> {
  const { projectId, stored, label, waitsForCommit = false } = options;
  const [draft, setDraft] = useState<{ value: Value } | null>(null);
  const { locked } = useCanvasCards();
  const newest = useRef({ ...options, draft, locked });
  newest.current = { ...options, draft, locked };
  const isDirty = useCallback(() => {
    const { draft, stored, isSame = Object.is } = newest.current;
    return draft !== null && !isSame(draft.value, stored);
  }, []);
  const commit = useCallback(() => {
    const { draft, save, locked } = newest.current;
    // A locked canvas takes nothing: what was written before somebody locked it waits for the end of that.
    if (draft === null || locked) return;
    const hasChanged = isDirty();
    newest.current.draft = null;
    setDraft(null);
    if (hasChanged) save(draft.value);
  }, [isDirty]);

  useEffect(() => {
    const unregister = registerPersistenceParticipant({
      scope: { projectId, resource: 'canvas' },
      label,
      dirty: isDirty,
      checkpoint: commit,
    });
    return () => {
      commit();
      unregister();
    };
  }, [projectId, label, isDirty, commit]);
  useEffect(() => {
    if (draft === null || waitsForCommit) return;
    const timer = setTimeout(commit, PAUSE_MS);
    return () => clearTimeout(timer);
  }, [draft, commit, waitsForCommit]);

  useEffect(() => {
    if (!locked) commit();
  }, [locked, commit]);

  const write = useCallback((value: Value) => {
    newest.current.draft = { value };
    setDraft({ value });
  }, []);
  const drop = useCallback(() => {
    newest.current.draft = null;
    setDraft(null);
  }, []);
  return { value: draft ? draft.value : stored, write, commit, drop };
}
