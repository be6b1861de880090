/*
 * Shows the annotations sent with a message as a count that opens into the quoted passages and
 * their notes. Whether it is open is kept in the component alone, so it starts closed whenever it
 * is mounted.
 */
import { ChevronDown, ChevronUp } from 'lucide-react';
import { useState } from 'react';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { responseAnnotations } from '../../../config/contracts/agents/response-annotation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { Icon } from '../../ui/controls/icon.tsx';

/** Passages of earlier answers that went along, each with what the user thinks of it. */
export function SentAnnotations({ message }: { message: AgentChatMessage }) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(false);
  const annotations = responseAnnotations(message.annotations);
  // Stands after the hooks, since React needs the same hooks in each render. A message without
  // annotations leaves no empty group on the page.
  if (annotations.length === 0) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: notes, no form
    <div className="chat-annotations" role="group" aria-label={t('响应批注')}>
      <button
        type="button"
        className="agent-quiet-button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t('已添加 {count} 条回复批注', { count: annotations.length })}
        <Icon icon={isOpen ? ChevronUp : ChevronDown} size="menu" />
      </button>
      <MotionDisclosure open={isOpen}>
        {annotations.map(({ id, quote, note, targetMessageId = '' }) => (
          <div key={id} className="agent-card" data-response-annotation-target-id={targetMessageId}>
            <blockquote>{quote}</blockquote>
            {note && <p>{note}</p>}
          </div>
        ))}
      </MotionDisclosure>
    </div>
  );
}
