import { useMemo, useState } from 'react';
import { needsWholeText } from '../../agent/answers/media-links.ts';
import { payloadSummary } from '../../agent/answers/structured-payload.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { chatElements, chatUrl } from './chat-elements.tsx';
import { ChatMarkdown } from './chat-markdown.tsx';
import './chat-message-body.css';
import { GrowingMarkdown } from './growing-markdown.tsx';

export interface ChatMessageBodyProps {
  text: string;
  projectId?: string;
  plainText?: boolean;
  /** More of it is on its way. */
  isGrowing?: boolean;
}

/** The words of one message. What is meant for a program is folded away. */
export function ChatMessageBody({
  text,
  projectId,
  plainText = false,
  isGrowing = false,
}: ChatMessageBodyProps) {
  const t = useTranslate();
  const elements = useMemo(() => chatElements(projectId), [projectId]);
  const summary = plainText ? undefined : payloadSummary(text, isGrowing);
  // What one has seen grow stays as it is, with all that was marked in it.
  const [hasGrown] = useState(isGrowing);
  const isInBlocks = isGrowing || (hasGrown && !needsWholeText(text));
  if (summary !== undefined) {
    return (
      <details className="chat-payload">
        <summary>{t(summary)}</summary>
        <pre>{text}</pre>
      </details>
    );
  }
  return (
    <div className="chat-message-body chat-text">
      {isInBlocks && !plainText ? (
        <GrowingMarkdown text={text} isWhole={!isGrowing} components={elements} urlTransform={chatUrl} />
      ) : (
        <ChatMarkdown
          text={text}
          plainText={plainText}
          components={elements}
          urlTransform={chatUrl}
          projectId={projectId}
        />
      )}
    </div>
  );
}
