import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { onPageLeaving } from '../../backend/page-leaving.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { textDraftsOf } from '../../persistence/text-drafts.ts';
import { announceUnsavedDraft } from '../../persistence/unsaved-drafts.ts';
import {
  createTextDraftKeeper,
  isTheirs,
  type TextDraftKeeper,
  type WrittenText,
} from './text-draft-keeper.ts';
import './text-node-card.css';

export interface KeptText {
  text: WrittenText;
  save(): Promise<boolean>;
  projectId: string;
  documentId: string;
  /** What the document was called before its canvas gave it a name of its own. */
  formerDocumentId?: string;
  /** Nothing comes back as long as nothing could be done with it. */
  canRecover: boolean;
}

/** Keeps what is typed in the card, and brings back what an earlier page left. Tell the keeper when the card goes. */
export function useTextDraftKeeper({
  text,
  save,
  projectId,
  documentId,
  formerDocumentId = documentId,
  canRecover,
}: KeptText): TextDraftKeeper {
  const [keeper] = useState(() =>
    createTextDraftKeeper({
      text,
      save,
      drafts: textDraftsOf(window),
      key: `${projectId}/${documentId}`,
      formerKey: `${projectId}/${formerDocumentId}`,
      onDirtyChange: (isUnsaved) => announceUnsavedDraft({ projectId, documentId, isUnsaved }),
    }),
  );
  useEffect(() => {
    if (!canRecover) return;
    const mounted = new AbortController();
    void keeper.recover(mounted.signal);
    return () => mounted.abort();
  }, [keeper, canRecover]);
  useEffect(() => onPageLeaving(keeper.keepNow), [keeper]);
  return keeper;
}

export interface TextDraftOfferProps {
  keeper: TextDraftKeeper;
  readOnly: boolean;
  /** For a text that nobody reads as such. */
  notice?: string;
}

/** Offers what was typed before the text changed elsewhere. */
export function TextDraftOffer({ keeper, readOnly, notice }: TextDraftOfferProps) {
  const t = useTranslate();
  const [offer] = useStore(keeper.offers);
  if (!offer || readOnly) return null;
  return (
    <div className="text-card-message" data-tone="notice" role="status">
      {notice ? (
        <p>{t(notice)}</p>
      ) : (
        <p title={offer.text}>
          {t(isTheirs(offer) ? '这里留着别处刚写下的文字' : '这里有上次没来得及保存的文字')}
        </p>
      )}
      <button type="button" onClick={() => void keeper.restoreOffer()}>
        {t('恢复')}
      </button>
      <button type="button" onClick={keeper.discardOffer}>
        {t('舍弃')}
      </button>
    </div>
  );
}
