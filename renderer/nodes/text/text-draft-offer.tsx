import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useTranslate } from '../../i18n/language.tsx';
import { announceUnsavedDraft } from '../../persistence/unsaved-drafts.ts';
import { createTextDraftKeeper } from './text-draft-keeper.ts';
import { textDraftsOf } from './text-drafts.ts';
import type { TextNodeEditor } from './text-node-editor.ts';

export interface TextDraftOfferProps {
  editor: TextNodeEditor;
  projectId: string;
  documentId: string;
  readOnly: boolean;
}

/** Keeps what is typed in the card, and offers what an earlier page left where the text has changed since. */
export function TextDraftOffer({ editor, projectId, documentId, readOnly }: TextDraftOfferProps) {
  const t = useTranslate();
  const [keeper] = useState(() =>
    createTextDraftKeeper(editor, textDraftsOf(window), `${projectId}/${documentId}`, (isUnsaved) =>
      announceUnsavedDraft({ projectId, documentId, isUnsaved }),
    ),
  );
  const [offer] = useStore(keeper.offers);
  useEffect(() => {
    if (readOnly) return;
    const mounted = new AbortController();
    void keeper.recover(mounted.signal);
    return () => mounted.abort();
  }, [keeper, readOnly]);
  useEffect(() => keeper.leave, [keeper]);
  if (!offer || readOnly) return null;
  return (
    <div className="text-card-message" data-tone="notice" role="status">
      <p title={offer.text}>{t('这里有上次没来得及保存的文字')}</p>
      <button type="button" onClick={() => void keeper.restoreOffer()}>
        {t('恢复')}
      </button>
      <button type="button" onClick={keeper.discardOffer}>
        {t('舍弃')}
      </button>
    </div>
  );
}
