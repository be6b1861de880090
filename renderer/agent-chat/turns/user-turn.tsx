/*
 * Draws what the user sent: references, the words in a bubble, whatever is attached, and
 * annotations. UserTurn first takes the put-in text out and marks skill names, then
 * UserPromptBubble renders the rest as Markdown. A status is passed on only for words that steer a
 * request already running, and its presence alone makes the bubble show a status line.
 */
import { memo, type ReactNode } from 'react';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { withSkillNames } from '../../agent/skills/skill-words.ts';
import { withoutPutIn } from '../../chat/put-in.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { SentReferences } from '../composer/composer-sent-references.tsx';
import { chatUrl, PROMPT_ELEMENTS } from '../text/chat-elements.tsx';
import { ChatMarkdown } from '../text/chat-markdown.tsx';
import { SentAnnotations } from './sent-annotations.tsx';

/**
 * A status that isn't listed here, or is missing, gets the general label in UserPromptBubble.
 */
const STEERING: Readonly<Record<string, string>> = {
  accepting: '正在接收补充…',
  failed: '补充未被接收，可重新发送',
  applied: '补充已应用',
};

export interface UserPromptBubbleProps {
  text: string;
  /** Of words that were added to a running request. */
  steeringStatus?: string;
}

export function UserPromptBubble({ text, steeringStatus }: UserPromptBubbleProps) {
  const t = useTranslate();
  return (
    <div className="chat-prompt" data-action-ui-id="shell.collapsible-user-message.layout-or-component-26">
      <div
        className="chat-prompt-text chat-text"
        data-action-ui-id="chat-user-prompt-content"
        data-expanded="true"
      >
        <ChatMarkdown text={text} components={PROMPT_ELEMENTS} urlTransform={chatUrl} />
      </div>
      {steeringStatus !== undefined && (
        <small role="status">{t(STEERING[steeringStatus] ?? '补充已接收')}</small>
      )}
    </div>
  );
}

export interface UserTurnProps {
  message: AgentChatMessage;
  attached?: ReactNode;
}

export const UserTurn = memo(function UserTurn({ message, attached }: UserTurnProps) {
  const { text, status, data } = message;
  const isSteering = objectOf(data).steering === true;
  // Trimmed after the put-in text is gone, so a message with nothing else in it draws no bubble.
  // The asterisks make skill names bold once the Markdown is rendered.
  const own = withSkillNames(withoutPutIn(text).trim(), (name) => `**${name}**`);
  // Steering words keep their bubble even when empty, as their status has no other place. A
  // missing status becomes an empty string, since the bubble hides the line only for undefined.
  return (
    <>
      <SentReferences message={message} />
      {(own !== '' || isSteering) && (
        <UserPromptBubble text={own} {...(isSteering && { steeringStatus: status ?? '' })} />
      )}
      {attached && <div className="chat-attached">{attached}</div>}
      <SentAnnotations message={message} />
    </>
  );
});
