/*
 * Draws a conversation with an agent as one scrolling log. A message without a parentId becomes an
 * article; the messages that name it as their parent are drawn inside it, above its own text.
 * ChatMessage then chooses between a one-line note for a tool and text with notes on waiting,
 * stopping or failing. The scroll handler records whether the reader is at the end, and the layout
 * effect reads that record when messages change, so new content moves the list for those who were
 * already there.
 */
import { Check, CircleDashed, CircleSlash, GitBranch, TriangleAlert } from 'lucide-react';
import { memo, useLayoutEffect, useRef } from 'react';
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { finding } from '../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { hasMessage } from '../../config/contracts/messages/message-for.ts';
import type { Said } from '../../config/contracts/messages/message-table.ts';
import { useTranslate } from '../i18n/language.tsx';
import { Icon } from '../ui/controls/icon.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { Spinner } from '../ui/controls/spinner.tsx';

/** What was said and done, the newest at the end. The answer stands below what was done for it. */
export function TurnList({
  messages,
  onFork,
}: {
  messages: readonly AgentChatMessage[];
  /** With the last message that goes along. */
  onFork?: (messageId: string) => void;
}) {
  const t = useTranslate();
  const list = useRef<HTMLDivElement>(null);
  // Kept in a ref so that scrolling causes no render. It starts as true, so a conversation opens
  // at its end.
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    const { current } = list;
    // The new messages are already in the DOM here, but isAtEnd still tells of the last scroll.
    // Measured now, a tall new message would look like a reader who has left the end.
    if (current && isAtEnd.current && messages.length > 0) current.scrollTop = current.scrollHeight;
  }, [messages]);
  const childrenOf = (id: string) => messages.filter(({ parentId }) => parentId === id);
  return (
    <div
      ref={list}
      className="chat-messages"
      role="log"
      aria-label={t('与 Agent 的对话')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: a long conversation is scrolled by keys, too
      tabIndex={0}
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        // With a scrollHeight of 1000 and a clientHeight of 300, a scrollTop of 680 leaves 20 px
        // and still counts as the end; 670 leaves 30 and stops the following.
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < 24;
      }}
    >
      {messages
        .filter(({ parentId }) => !parentId)
        .map((message) => (
          <article key={message.id} className="chat-turn" data-role={message.role}>
            {childrenOf(message.id).map((child) => (
              <ChatMessage key={child.id} message={child} />
            ))}
            <ChatMessage message={message} />
            {onFork && message.role === 'assistant' && (
              <IconButton
                icon={GitBranch}
                label="从这里开始分支对话"
                size="s"
                className="chat-fork"
                actionId="chat.fork"
                onClick={() => onFork(message.id)}
              />
            )}
          </article>
        ))}
    </div>
  );
}

const STATES = { running: CircleDashed, succeeded: Check, failed: TriangleAlert } as const;
/** Names that people understand; others are told in the model's words alone. */
const ACTIONS: Readonly<Record<string, readonly [running: string, done: string]>> = {
  'canvas.edit': ['正在编辑画布节点', '编辑了画布节点'],
  'canvas.get': ['正在查看画布', '查看了画布'],
};

/**
 * Thanks to memo, a parent's render skips messages whose object is the same, so a changed message
 * has to arrive as a new object.
 */
const ChatMessage = memo(function ChatMessage({ message }: { message: AgentChatMessage }) {
  const t = useTranslate();
  const { role, kind, text, status } = message;
  const data = objectOf(message.data);
  if (kind === 'tool') {
    const [running, done] = ACTIONS[textOf(data.method)] ?? ['正在执行', '已执行'];
    // The cast only quiets the type check: a status without an entry, such as 'cancelled', gives
    // undefined and so gets the slashed circle.
    const icon = STATES[status as keyof typeof STATES] ?? CircleSlash;
    return (
      <p className="chat-action" data-status={status}>
        <Icon icon={icon} size="menu" />
        <span>
          {t(status === 'running' ? running : done)}
          {status !== 'running' && status !== 'succeeded' && ` · ${t('未完成')}`}
        </span>
        {textOf(data.actionDescription) && <small>{textOf(data.actionDescription)}</small>}
      </p>
    );
  }
  // The first words to arrive take the place of the spinner, even while the status is still
  // 'running'.
  const isWaiting = status === 'running' && text === '';
  return (
    <>
      {text !== '' &&
        (role === 'user' ? <p className="chat-said">{text}</p> : <p className="chat-answer">{t(text)}</p>)}
      {isWaiting && (
        <p className="chat-note" role="status">
          <Spinner />
          {textOf(data.notice) || t('正在回复…')}
        </p>
      )}
      {status === 'cancelled' && <p className="chat-note">{t('用户停止了本次请求')}</p>}
      {kind === 'unknown-outcome' && (
        <p className="chat-note" data-trouble="">
          {t(ownFailure(data) ?? '连接中断，本次回复的结果未知。')}
        </p>
      )}
      {kind === 'failure' && !text && (
        <p className="chat-note" data-trouble="" role="alert">
          {t(ownFailure(data) ?? textOf(objectOf(data.failure).reason))}
        </p>
      )}
    </>
  );
});

/** What went wrong in our own words, where there are some: a service tells it in its own. */
function ownFailure(data: JsonObject): Said | undefined {
  // An undefined result lets each caller fall back in its own way: an unknown outcome to a fixed
  // sentence, a failure to the reason that came with it.
  const failed = finding(textOf(objectOf(data.failure).code));
  return hasMessage(failed) ? failed : undefined;
}
