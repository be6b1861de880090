/*
 * Shows a progress message of an agent: short text as plain paragraphs, long text folded inside an
 * AgentDisclosure with a preview and a button for more. The open state lives here and follows
 * initialOpen when that changes, while a toggle by the reader is kept and reported. The chevron's
 * class must stay agent-thinking-toggle, directly under the summary, because AgentDisclosure looks
 * for it there to time its unmounting.
 */
import { ChevronRight } from 'lucide-react';
import { useRef, useState } from 'react';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import {
  COMMENTARY_PAGE,
  commentaryParagraphs,
  commentaryPreview,
  isCommentary,
} from '../../agent/answers/commentary.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { AgentDisclosure } from './agent-disclosure.tsx';
import './parts.css';

export interface CommentaryProgressMessageProps {
  message: AgentChatMessage;
  initialOpen?: boolean;
  /** Of the reader's own hand. */
  onToggle?: (isOpen: boolean) => void;
}

/** What a program says between its actions: no part of its answer. */
export function CommentaryProgressMessage({
  message,
  initialOpen = false,
  onToggle,
}: CommentaryProgressMessageProps) {
  const t = useTranslate();
  const { text, requestId } = message;
  const isLong = text.length > COMMENTARY_PAGE;
  // How much of the text is asked for; it grows by one page per click, and the button goes once
  // the whole length is covered.
  const [length, setLength] = useState(COMMENTARY_PAGE);
  const [isOpen, setIsOpen] = useState(initialOpen);
  /** Toggles that nobody made by hand. */
  const own = useRef({ initialOpen, isLong, count: 0 });
  // Runs during render, so the outdated state is never painted. Say isOpen is false and
  // initialOpen turns true: count becomes 1, the details element opens, its toggle event brings
  // count back to 0, and onToggle isn't called.
  if (own.current.initialOpen !== initialOpen || own.current.isLong !== isLong) {
    own.current = { initialOpen, isLong, count: own.current.count + (isOpen === initialOpen ? 0 : 1) };
    if (isOpen !== initialOpen) setIsOpen(initialOpen);
  }
  // Stays below the hooks, which must run in the same order on each render.
  if (!isCommentary(message)) return null;
  const paragraphs = commentaryParagraphs(text, length).map((paragraph, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a paragraph stays in its place
    <p key={at}>{paragraph}</p>
  ));
  return (
    <section
      className="agent-commentary"
      aria-label={t('Agent 进度说明')}
      data-agent-message-kind="progress"
      data-agent-request-id={requestId}
    >
      {isLong ? (
        <AgentDisclosure
          lazy
          open={isOpen}
          onToggle={({ currentTarget }) => {
            if (own.current.count > 0) own.current.count -= 1;
            else if (currentTarget.open !== isOpen) {
              // Reached when the element differs from isOpen and no toggle of our own is awaited,
              // so the reader did it.
              setIsOpen(currentTarget.open);
              onToggle?.(currentTarget.open);
            }
          }}
          summary={
            <>
              {t('进度说明')}
              {!isOpen && <small>{commentaryPreview(text)}</small>}
              <span className="agent-thinking-toggle">
                <Icon icon={ChevronRight} size="menu" />
              </span>
            </>
          }
        >
          {paragraphs}
          {text.length > length && (
            <button
              type="button"
              className="agent-quiet-button"
              onClick={() => setLength(length + COMMENTARY_PAGE)}
            >
              {t('继续显示 200 字')}
            </button>
          )}
          {objectOf(message.data).truncated === true && <small>{t('已按对话上限保留前 24,000 字。')}</small>}
        </AgentDisclosure>
      ) : (
        paragraphs
      )}
    </section>
  );
}
