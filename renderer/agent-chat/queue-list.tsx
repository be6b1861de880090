import { ArrowUp, ChevronUp, Pencil, X } from 'lucide-react';
import {
  type MessageQueue,
  removeQueued,
  reorderQueue,
  waitingIn,
} from '../agent/conversations/message-queue.ts';
import { useTranslate } from '../i18n/language.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';

export interface QueueListProps {
  queue: MessageQueue;
  onChange(change: (queue: MessageQueue) => MessageQueue): void;
  onSendNow(id: string, revision: number): void;
  /** Into the field, to be written anew. */
  onTakeBack(id: string, revision: number): void;
}

/** What was written while an answer is under way. */
export function QueueList({ queue, onChange, onSendNow, onTakeBack }: QueueListProps) {
  const t = useTranslate();
  const shown = queue.filter(({ status }) => status !== 'sending');
  if (shown.length === 0) return null;
  const waiting = waitingIn(queue).map(({ id }) => id);
  return (
    <ul className="chat-queue" aria-label={t('等待发送的消息')}>
      {shown.map(({ id, text, references, revision, status, manualOnly }) => (
        <li key={id}>
          <span>{text.trim() || references.map(({ label }) => `@${label}`).join(' ')}</span>
          <IconButton
            icon={ArrowUp}
            label={manualOnly || status !== 'queued' ? '发送' : '立即发送'}
            size="s"
            actionId="chat.queue-send"
            onClick={() => onSendNow(id, revision)}
          />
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
      ))}
    </ul>
  );
}

/** One place further to the front. */
function earlier(ids: readonly string[], id: string): string[] {
  const at = ids.indexOf(id);
  return ids.with(at, ids[at - 1]!).with(at - 1, id);
}
