/*
 * Fills a Dialog with the question, its two buttons and an optional note and error. It keeps no
 * state: the caller sets open, busy and error, and hears the answer through onCancel and
 * onConfirm.
 */
import type { ReactNode } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../controls/button.tsx';
import { Dialog } from './dialog.tsx';

export type AssetDeleteConfirmDialogProps = {
  open: boolean;
  labels: readonly string[];
  /**
   * Blocks both buttons and closing, and hides the note.
   */
  busy?: boolean;
  /**
   * Blocks only the delete button; one can still cancel.
   */
  disabled?: boolean;
  error?: string | null;
  title?: string;
  /**
   * Replaces the question, while note and error still follow below.
   */
  children?: ReactNode;
  /** What else goes with them. */
  note?: string;
  onCancel: () => void;
  onConfirm: () => void;
};

/** Asks before assets are deleted for good. */
export function AssetDeleteConfirmDialog({
  open,
  labels,
  busy = false,
  disabled = false,
  error,
  title,
  children,
  note,
  onCancel,
  onConfirm,
}: AssetDeleteConfirmDialogProps) {
  const t = useTranslate();
  // Dialog translates its title, so the heading for one asset stays a plain key here; the other is
  // joined from translated parts.
  const count = labels.length;
  // One asset has a text of its own, for the languages that say it in another way.
  const heading = count === 1 ? '删除 1 项资产' : `${t('删除')} ${count} ${t('项资产')}`;
  // A single label is quoted untranslated, as in “a.png”; three labels give the number 3 between
  // two translated parts.
  const what = count === 1 ? `“${labels[0]}”` : `${t('已选择的')} ${count} ${t('项资产')}`;
  return (
    <Dialog
      open={open}
      size="s"
      title={title ?? heading}
      onClose={onCancel}
      busy={busy}
      actionId="canvas.assets-delete-confirm"
      footer={
        <>
          <Button
            disabled={busy}
            onClick={onCancel}
            data-initial-focus=""
            actionId="canvas.assets-delete-cancel"
          >
            {t('取消')}
          </Button>
          <Button
            look="danger"
            busy={busy}
            disabled={disabled}
            onClick={onConfirm}
            actionId="canvas.assets-delete-apply"
          >
            {t(busy ? '正在删除…' : '确认删除')}
          </Button>
        </>
      }
    >
      {children || (
        <p>
          {t('确认彻底删除')}
          {what}
          {t('？')}
        </p>
      )}
      {note && !busy && <p>{t(note)}</p>}
      {error && (
        <p className="ui-error" role="alert">
          {t(error)}
        </p>
      )}
    </Dialog>
  );
}
