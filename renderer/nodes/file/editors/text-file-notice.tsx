/*
 * Tells what went wrong with an open text file and offers the buttons that fit its state: save
 * again, copy the draft or read the file again. The text draft offer is rendered whether or not
 * there is a message.
 */
import { useStore } from 'zustand';
import type { Said } from '../../../../config/contracts/messages/said.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { copyTextToClipboard } from '../../../ui/notices/clipboard.ts';
import { showToast } from '../../../ui/notices/toasts.ts';
import { TextDraftOffer } from '../../text/text-draft-offer.tsx';
import type { OpenTextFile } from './use-text-file.ts';

export interface TextFileNoticeProps {
  open: OpenTextFile;
  /** Of the editor itself; goes before those of the file. */
  fault?: Said | null;
}

/** What went wrong with the file, and the ways out of it: none loses what was typed. */
export function TextFileNotice({ open, fault }: TextFileNoticeProps) {
  const t = useTranslate();
  const { locked } = useCanvasCards();
  const { file, keeper, reread } = open;
  const { message, isDirty, isSaving, isRead } = useStore(file.state);
  // An editor's fault hides the file's message, and the buttons with it, since they act on the
  // file and not on the fault.
  const said = fault ?? message;
  const copy = async () => {
    // Read from the store at the click, so the newest draft is copied.
    const isCopied = await copyTextToClipboard(file.state.getState().draft);
    showToast(isCopied ? '已复制' : '复制失败');
  };
  // Retry needs unsaved text and an unlocked canvas; copying works under a lock too. Reading again
  // is also offered for a file that was never read, where there is no draft.
  return (
    <>
      {said && (
        <div className="text-card-message" role="alert">
          <p>{t(said)}</p>
          {!fault && isDirty && !locked && (
            <button type="button" disabled={isSaving} onClick={() => void file.save()}>
              {t('重试')}
            </button>
          )}
          {!fault && isDirty && (
            <button type="button" onClick={() => void copy()}>
              {t('复制草稿')}
            </button>
          )}
          {!fault && (isDirty || !isRead) && (
            <button type="button" onClick={reread}>
              {t('重新读取')}
            </button>
          )}
        </div>
      )}
      <TextDraftOffer keeper={keeper} readOnly={locked} />
    </>
  );
}
