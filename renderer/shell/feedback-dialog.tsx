/*
 * Listens for requests for feedback on the window and shows them in a dialog where the user can
 * write a note. The hook holds the current request, and null means closed; its owner hands the
 * request to the dialog and clears it in `onClose`. The note lives only in the state of the
 * dialog.
 */
import { useEffect, useState } from 'react';
import { useTranslate } from '../i18n/language.tsx';
import { Button } from '../ui/controls/button.tsx';
import { TextArea } from '../ui/controls/field.tsx';
import { type FeedbackRequest, OPEN_FEEDBACK_EVENT } from '../ui/notices/feedback-request.ts';
import { Dialog } from '../ui/surfaces/dialog.tsx';
import { useRetainedValue } from '../ui/surfaces/presence.ts';

/** What some part of the page wants the user to say something about. */
export function useFeedbackRequest() {
  const [feedbackRequest, setFeedbackRequest] = useState<FeedbackRequest | null>(null);
  useEffect(() => {
    const onOpen = (event: Event) => {
      // An event without detail carries null, which the empty object replaces, so each field then
      // gets its fallback.
      const { category, source, reason } = (event as CustomEvent).detail ?? {};
      setFeedbackRequest({
        category: textOr(category, 'problem'),
        source: textOr(source, ''),
        reason: textOr(reason, ''),
      });
    };
    window.addEventListener(OPEN_FEEDBACK_EVENT, onOpen);
    return () => window.removeEventListener(OPEN_FEEDBACK_EVENT, onOpen);
  }, []);
  return { feedbackRequest, setFeedbackRequest };
}

export interface FeedbackDialogProps {
  request: FeedbackRequest | null;
  onClose: () => void;
}

/** A place to put a thought into words. Nothing of it is sent, and the dialog says so. */
export function FeedbackDialog({ request, onClose }: FeedbackDialogProps) {
  const t = useTranslate();
  const [note, setNote] = useState('');
  // The text is read from the retained request, since `request` itself turns null on closing.
  const shown = useRetainedValue(request).current;
  // Both the button and the dialog close through here, so a note never turns up under the next
  // request.
  const close = () => {
    setNote('');
    onClose();
  };
  return (
    <Dialog
      open={request !== null}
      title={shown?.category === 'feature-request' ? '功能建议' : '问题反馈'}
      size="s"
      onClose={close}
      closeLabel="关闭反馈"
      footer={<Button onClick={close}>{t('关闭')}</Button>}
    >
      <p>{t('可以在这里整理遇到的问题或期望的功能。填写的内容不会发送，关闭后不保留。')}</p>
      {shown?.reason && (
        <p>
          {t('来源：')}
          {t(shown.source || '画布')} · {shown.reason}
        </p>
      )}
      <TextArea
        label="补充说明"
        hideLabel
        rows={3}
        placeholder="补充说明（可选）"
        data-initial-focus=""
        value={note}
        onValueChange={setNote}
      />
    </Dialog>
  );
}

/**
 * Only other types are replaced; an empty string stays, which is why the dialog has its own word
 * for an empty source.
 */
const textOr = (value: unknown, fallback: string): string => (typeof value === 'string' ? value : fallback);
