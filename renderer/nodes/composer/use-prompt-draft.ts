import { useCallback, useEffect, useRef, useState } from 'react';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';

export interface PromptDraft {
  text: string;
  write: (text: string) => void;
  /** Puts what is written into the node. */
  commit: () => void;
}

const PAUSE_MS = 800;

/** What is being written into a field of a node. The node gets it at each pause, not at each letter. */
export function usePromptDraft(projectId: string, stored: string, save: (text: string) => void): PromptDraft {
  const [draft, setDraft] = useState<string | null>(null);
  const newest = useRef({ draft, stored, save });
  newest.current = { draft, stored, save };
  const commit = useCallback(() => {
    const { draft, stored, save } = newest.current;
    if (draft === null) return;
    newest.current.draft = null;
    setDraft(null);
    if (draft !== stored) save(draft);
  }, []);

  useEffect(() => {
    const isDirty = () => newest.current.draft !== null && newest.current.draft !== newest.current.stored;
    const unregister = registerPersistenceParticipant({
      scope: { projectId, resource: 'canvas' },
      label: '提示词',
      dirty: isDirty,
      checkpoint: commit,
    });
    return () => {
      commit();
      unregister();
    };
  }, [projectId, commit]);
  useEffect(() => {
    if (draft === null) return;
    const timer = setTimeout(commit, PAUSE_MS);
    return () => clearTimeout(timer);
  }, [draft, commit]);

  const write = useCallback((text: string) => {
    newest.current.draft = text;
    setDraft(text);
  }, []);
  return { text: draft ?? stored, write, commit };
}
