import { useEffect } from 'react';
import {
  type PersistenceScope,
  registerPersistenceParticipant,
} from '../../persistence/persistence-registry.ts';
import type { TextDraftKeeper } from '../text/text-draft-keeper.ts';

export interface SettlingEditor {
  /** Resolves when everything written so far is stored, and tries again what failed. */
  settle(): Promise<void>;
  isUnsettled(): boolean;
}

export interface Settling {
  projectId: string;
  resource: NonNullable<PersistenceScope['resource']>;
  /** As people call it. */
  label: string;
  /** Where what can't be stored now is kept. */
  keeper?: Pick<TextDraftKeeper, 'leave'>;
}

/** Closing the window, or taking the card away, waits for what is being written. */
export function useSettling(editor: SettlingEditor, settling: Settling): void {
  const { projectId, resource, label, keeper } = settling;
  useEffect(() => {
    const { settle, isUnsettled } = editor;
    const unregister = registerPersistenceParticipant({
      scope: { projectId, resource },
      label,
      prepare: settle,
      flush: settle,
      dirty: isUnsettled,
    });
    return () => {
      const settled = settle().then(unregister, unregister);
      keeper?.leave(settled);
    };
  }, [editor, keeper, projectId, resource, label]);
}
