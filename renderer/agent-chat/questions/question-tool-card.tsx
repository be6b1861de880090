/*
 * Draws what is left of a question chain after it has stopped waiting, choosing the form by the
 * chain's phase. Dismissed and interrupted chains become a one-line status, an error becomes an
 * alert, and whatever remains is drawn as an optional request for a free reply followed by the
 * answered questions. A reply goes up through the callback that the parent hands in; whether a
 * detail is open and whether a reply was sent is kept locally.
 */
import { ChevronDown, ChevronUp } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import type { QuestionChain } from '../../agent/answers/question-chain.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { AnsweredQuestionHistory } from './question-history.tsx';
import { QuestionIcon } from './question-pieces.tsx';

export interface QuestionToolCardProps {
  chain: QuestionChain;
  onInteract?: (reply: string) => void;
}

/** What was asked, once it no longer waits. */
export function QuestionToolCard({ chain, onInteract }: QuestionToolCardProps) {
  const t = useTranslate();
  // A chain without a phase counts as awaiting, so it draws nothing here. Without a history the
  // list is empty and its section is left out.
  const { phase = 'awaiting', detail, interact, history = [] } = chain;
  if (phase === 'awaiting') return null;
  // Only the interrupted case passes the detail on; a dismissed chain is shown without one, even
  // if the chain carries it.
  if (phase === 'dismissed' || phase === 'interrupted') {
    return (
      <div data-question-tool-card={phase}>
        {phase === 'dismissed' ? (
          <QuestionStatusCard statusSuffix="已忽略" />
        ) : (
          <QuestionStatusCard statusSuffix="已中断" detail={detail} />
        )}
      </div>
    );
  }
  if (phase === 'error') {
    return (
      <div className="chat-question-status" data-question-tool-card="error" role="alert">
        <QuestionIcon actionId="chat-question-error-icon" />
        <strong>{t('问题卡片')}</strong>
        <span>{t(detail || '问题流程失败。')}</span>
      </div>
    );
  }
  // Reached by every phase not handled above, not by one named value. With neither a request nor a
  // history, the wrapper stays empty.
  return (
    <div data-question-tool-card="resolved">
      {interact && <InteractRequest {...interact} onSend={onInteract} />}
      {history.length > 0 && <AnsweredQuestionHistory questions={history} />}
    </div>
  );
}

export interface QuestionStatusCardProps {
  statusSuffix: string;
  /**
   * Decides whether the line can be opened: without it, or with an empty one, the button is
   * disabled, has no chevron and announces no expanded state.
   */
  detail?: string | undefined;
  label?: string;
}

/** Of questions that nobody has answered. */
export function QuestionStatusCard({ statusSuffix, detail, label = '问题卡片' }: QuestionStatusCardProps) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        className="chat-question-status"
        disabled={!detail}
        aria-expanded={detail ? isOpen : undefined}
        onClick={() => setIsOpen(!isOpen)}
      >
        <QuestionIcon actionId="chat-question-status-icon" />
        <strong>{t(label)}</strong>
        <span>{t(statusSuffix)}</span>
        {detail && <Icon icon={isOpen ? ChevronUp : ChevronDown} size="menu" />}
      </button>
      {detail && (
        <MotionDisclosure open={isOpen}>
          <p className="chat-question-detail">{t(detail)}</p>
        </MotionDisclosure>
      )}
    </>
  );
}

export interface InteractRequestProps {
  content: string;
  resolved?: boolean;
  hint?: string;
  /**
   * Receives the trimmed text. Without it the field still gives way to the sent note, as the local
   * flag is set either way.
   */
  onSend?: ((text: string) => void) | undefined;
}

/** The agent would like to hear something, in whichever words. */
export function InteractRequest({ content, resolved = false, hint, onSend }: InteractRequestProps) {
  const t = useTranslate();
  const [text, setText] = useState('');
  const [isSent, setIsSent] = useState(false);
  // Derived on each render and kept after sending, because the closing note quotes it: "  yes " is
  // sent and shown as "yes". A hint takes precedence over the quote, and a request already
  // resolved with nothing typed gets the plain submitted note.
  const reply = text.trim();
  const send = () => {
    // The button is disabled for a blank reply, but Enter in the field comes here directly, so the
    // check is needed here too.
    if (reply === '') return;
    onSend?.(reply);
    setIsSent(true);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter confirms the candidate word; without this check it
    // would send a half-written reply.
    if (event.key === 'Enter' && !event.nativeEvent.isComposing) send();
  };
  return (
    <div className="chat-question-interact">
      <p>{content}</p>
      {resolved || isSent ? (
        <small>{hint ? t(hint) : reply ? t('已回复 {reply}', { reply }) : t('已提交')}</small>
      ) : (
        <div>
          <input
            type="text"
            className="ui-input"
            aria-label={t('回复内容')}
            placeholder={t('输入回复…')}
            value={text}
            onChange={({ target }) => setText(target.value)}
            onKeyDown={onKeyDown}
          />
          <Button size="s" disabled={reply === ''} actionId="chat-question-interact-send" onClick={send}>
            {t('发送')}
          </Button>
        </div>
      )}
    </div>
  );
}
