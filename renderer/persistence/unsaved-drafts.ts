import { useEffect, useState } from 'react';

const UNSAVED_DRAFT_EVENT = 'fabrio:unsaved-draft';

interface UnsavedDraft {
  projectId: string;
  documentId: string;
  isUnsaved: boolean;
}

/** Said by whoever holds a draft, when it begins to differ from what is stored and when it no longer does. */
export function announceUnsavedDraft(detail: UnsavedDraft): void {
  window.dispatchEvent(new CustomEvent(UNSAVED_DRAFT_EVENT, { detail }));
}

/** Whether something that was typed in the project has not reached the store. */
export function useHasUnsavedDrafts(projectId: string): boolean {
  const [unsaved, setUnsaved] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    setUnsaved(new Set());
    const onChange = (event: Event) => {
      const draft = (event as CustomEvent<UnsavedDraft>).detail;
      if (draft.projectId !== projectId) return;
      setUnsaved((before) => {
        const after = new Set(before);
        if (draft.isUnsaved) after.add(draft.documentId);
        else after.delete(draft.documentId);
        return after;
      });
    };
    window.addEventListener(UNSAVED_DRAFT_EVENT, onChange);
    return () => window.removeEventListener(UNSAVED_DRAFT_EVENT, onChange);
  }, [projectId]);
  return unsaved.size > 0;
}
