import { ArrowUp, ChevronUp, Pencil, RotateCw, X } from 'lucide-react';
import { useRef } from 'react';
import {
  type AgentQueuedMessage,
  type MessageQueue,
  removeQueued,
  reorderQueue,
  waitingIn,
} from '../agent/conversations/message-queue.ts';
import { providerOfSnapshot } from '../agent/conversations/queued-request.ts';
import type { ChosenProvider } from '../agent/turns/agent-transport.ts';
import { useTranslate } from '../i18n/language.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { useRestoreFocus } from '../ui/surfaces/focus.ts';
import { shortenModelLabel } from './agent-models.ts';

export interface QueueListProps {
  queue: MessageQueue;
  /** Who answers what is written now. */
  chosen?: ChosenProvider | undefined;
  onChange(change: (queue: MessageQueue) => MessageQueue): void;
  onSendNow(id: string, revision: number): void;
  /** Into the field, to be written anew. */
  onTakeBack(id: string, revision: number): void;
  /** Of one that could not be sent, or was stopped. */
  onRetry(id: string, revision: number): void;
}

/** What was written while an answer is under way. */
export function QueueList({ queue, ...does }: QueueListProps) {
  const t = useTranslate();
  const shown = queue.filter(({ status }) => status !== 'sending');
  if (shown.length === 0) return null;
  const waiting = waitingIn(queue).map(({ id }) => id);
  return (
    <ul className="chat-queue" aria-label={t('等待发送的消息')}>
      {shown.map((item) => (
        <QueueRow key={item.id} item={item} waiting={waiting} {...does} />
      ))}
    </ul>
  );
}

interface QueueRowProps extends Omit<QueueListProps, 'queue'> {
  item: AgentQueuedMessage;
  /** Ids, in their order. */
  waiting: readonly string[];
}

function QueueRow({ item, waiting, chosen, onChange, onSendNow, onTakeBack, onRetry }: QueueRowProps) {
  const { id, text, references, revision, status, manualOnly, snapshot } = item;
  const meant = providerOfSnapshot(snapshot);
  const isOther = meant?.provider !== chosen?.provider || meant?.model !== chosen?.model;
  const row = useRef<HTMLLIElement>(null);
  // Whoever wrote it writes on once it has left.
  useRestoreFocus(true, row);
  return (
    <li ref={row}>
      <span>{text.trim() || references.map(({ label }) => `@${label}`).join(' ')}</span>
      {isOther && meant?.model && <small>{shortenModelLabel({ model: meant.model }).model}</small>}
      {status === 'queued' ? (
        <IconButton
          icon={ArrowUp}
          label={manualOnly ? '发送' : '立即发送'}
          size="s"
          actionId="chat.queue-send"
          onClick={() => onSendNow(id, revision)}
        />
      ) : (
        <IconButton
          icon={RotateCw}
          label="重试"
          size="s"
          actionId="chat.queue-retry"
          onClick={() => onRetry(id, revision)}
        />
      )}
      {status === 'queued' && waiting[0] !== id && (
        <IconButton
          icon={ChevronUp}
          label="提前"
          size="s"
          actionId="chat.queue-earlier"
          onClick={() => onChange((now) => reorderQueue(now, earlier(waiting, id)))}
        />
      )}
      <IconButton
        icon={Pencil}
        label="重新编辑"
        size="s"
        actionId="chat.queue-edit"
        onClick={() => onTakeBack(id, revision)}
      />
      <IconButton
        icon={X}
        label="移除"
        size="s"
        actionId="chat.queue-remove"
        onClick={() => onChange((now) => removeQueued(now, id, revision))}
      />
    </li>
  );
}

/** One place further to the front. */
function earlier(ids: readonly string[], id: string): string[] {
  const at = ids.indexOf(id);
  return ids.with(at, ids[at - 1]!).with(at - 1, id);
}
