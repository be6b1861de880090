import type { ReactNode } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { PageMessages } from './catalog-page.tsx';
import type { PageAction } from './page-action.ts';

export interface PageDialogProps {
  open: boolean;
  title: string;
  action: PageAction;
  confirmLabel: string;
  /** Whether there is enough to go on with. */
  isReady?: boolean;
  danger?: boolean;
  size?: 's' | 'm' | 'l';
  /** Names the dialog; its button is "….commit". */
  actionId: string;
  /** Other ways on, before the main one. */
  choices?: ReactNode;
  onConfirm(): void;
  onClose(): void;
  children?: ReactNode;
}

/** Asks for what an action needs, and stays open with the reason when that fails. */
export function PageDialog(props: PageDialogProps) {
  const { open, title, action, confirmLabel, isReady = true, danger = false, size = 's' } = props;
  const { actionId, choices, onConfirm, onClose, children } = props;
  const t = useTranslate();
  const isBusy = action.busy !== '';
  return (
    <Dialog
      open={open}
      title={title}
      size={size}
      busy={isBusy}
      actionId={actionId}
      onClose={() => {
        action.fail(null);
        onClose();
      }}
      footer={
        <>
          {choices}
          <Button
            look={danger ? 'danger' : 'primary'}
            busy={isBusy}
            disabled={!isReady}
            actionId={`${actionId}.commit`}
            onClick={onConfirm}
          >
            {t(isBusy ? '处理中…' : confirmLabel)}
          </Button>
        </>
      }
    >
      {children}
      <PageMessages action={{ status: '', error: open ? action.error : null }} />
    </Dialog>
  );
}
