import { useEffect, useRef } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { finding } from '../../../config/contracts/failure.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import {
  type PersistenceScope,
  registerPersistenceParticipant,
} from '../../persistence/persistence-registry.ts';
import { showToast } from '../../ui/notices/toasts.ts';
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
  /** The card that is written on, as it is called there. */
  card: { id: string; name: string };
  /** Where what can't be stored now is kept. */
  keeper?: Pick<TextDraftKeeper, 'leave' | 'waitForCard'>;
}

/** Closing the window, or taking the card away, waits for what is being written. */
export function useSettling(editor: SettlingEditor, settling: Settling): void {
  const { projectId, resource, label, keeper } = settling;
  const { editing } = useCanvasCards();
  const newest = useRef({ editing, card: settling.card });
  newest.current = { editing, card: settling.card };
  useEffect(() => {
    const { settle, isUnsettled } = editor;
    const unregister = registerPersistenceParticipant({
      scope: { projectId, resource },
      label,
      prepare: settle,
      flush: settle,
      dirty: isUnsettled,
    });
    const { canvasId } = newest.current.editing;
    /** Somebody else may have deleted the card under the hands of its writer. */
    const tellIfDeleted = () => {
      const { editing, card } = newest.current;
      if (editing.canvasId !== canvasId || nodesById(editing.getDocument()).has(card.id)) return;
      keeper?.waitForCard();
      showToast(finding('node_deleted_while_written', { name: card.name }), { tone: 'error' });
    };
    return () => {
      const settled = settle().catch(tellIfDeleted).finally(unregister);
      keeper?.leave(settled);
    };
  }, [editor, keeper, projectId, resource, label]);
}
