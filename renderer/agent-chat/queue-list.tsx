/*
 * Lists the messages that wait to be sent or need a retry, leaving out those being sent right now.
 * The list works out the order of the waiting ids once and hands it to its rows, which use it for
 * dragging and for moving a message up. The queue itself belongs to the parent: reordering and
 * removing go up as functions from queue to queue, while sending, retrying and taking back go up
 * as an id with its revision.
 */
import { ArrowUp, ChevronUp, Pencil, RotateCw, X } from 'lucide-react';
import { type DragEvent, useEffect, useRef, useState } from 'react';
import type { ComposerReference } from '../../config/contracts/agents/composer-references.ts';
import {
  type AgentQueuedMessage,
  type MessageQueue,
  placeQueued,
  removeQueued,
  waitingIn,
} from '../agent/conversations/message-queue.ts';
import { providerOfSnapshot } from '../agent/conversations/queued-request.ts';
import { shownWishOf } from '../agent/skills/skill-words.ts';
import type { ChosenProvider } from '../agent/turns/agent-transport.ts';
import { useTranslate } from '../i18n/language.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { useRestoreFocus } from '../ui/surfaces/focus.ts';
import { shortenModelLabel } from './agent-models.ts';
import { openReference, ReferencePicture, shownReferenceName } from './composer/composer-reference-chip.tsx';

export interface QueueListProps {
  queue: MessageQueue;
  /** Who answers what is written now. */
  chosen?: ChosenProvider | undefined;
  /**
   * Takes a function rather than a finished queue, so that the change can be applied to the queue
   * as it is then and not to the one this row was drawn from.
   */
  onChange(change: (queue: MessageQueue) => MessageQueue): void;
  onSendNow(id: string, revision: number): void;
  /** Into the field, to be written anew. */
  onTakeBack(id: string, revision: number): void;
  /** Of one that could not be sent, or was stopped. */
  onRetry(id: string, revision: number): void;
}

/**
 * A type of its own lets a row tell a dragged message from files or text dragged in from
 * elsewhere.
 */
const DRAGGED = 'application/x-fabrio-waiting-message';
/** The others are counted: the line is short. */
const MAX_SHOWN = 3;

/** What was written while an answer is under way. It is sent in the order in which it stands. */
export function QueueList({ queue, ...does }: QueueListProps) {
  const t = useTranslate();
  const shown = queue.filter(({ status }) => status !== 'sending');
  const list = useRef<HTMLUListElement>(null);
  // Starts at the current number, so mounting with messages already present does not scroll.
  const known = useRef(shown.length);
  // What was just written is seen, however many wait before it.
  useEffect(() => {
    // Scrolls only on growth: from 3 to 4 shown it goes to the end, from 4 to 3 it stays where the
    // reader is.
    if (shown.length > known.current) list.current?.scrollTo(0, list.current.scrollHeight);
    known.current = shown.length;
  }, [shown.length]);
  // Has to stay below the hooks, since React needs the same hooks to run on every render, whether
  // or not the list is empty.
  if (shown.length === 0) return null;
  const waiting = waitingIn(queue).map(({ id }) => id);
  return (
    <ul ref={list} className="chat-queue" aria-label={t('等待发送的消息')}>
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
  // Both sides may be undefined, which counts as equal. If only the message lacks a provider this
  // is true, yet no label appears, because that also requires the message's own model.
  const isOther = meant?.provider !== chosen?.provider || meant?.model !== chosen?.model;
  const row = useRef<HTMLLIElement>(null);
  const [isOver, setOver] = useState(false);
  // Every other status that reaches a row gets the retry button instead of send, and can be
  // neither dragged nor dropped upon.
  const isWaiting = status === 'queued';
  const onDragOver = (event: DragEvent) => {
    // Browsers reveal only the types of the dragged data while it hovers; the id itself can be
    // read no earlier than the drop.
    if (!isWaiting || !event.dataTransfer.types.includes(DRAGGED)) return;
    // Without this the browser does not accept the row as a place to drop, and onDrop would not
    // fire.
    event.preventDefault();
    setOver(true);
  };
  const onDrop = (event: DragEvent) => {
    // A drop is not followed by a dragleave, so the highlight must be taken away here, before any
    // early return.
    setOver(false);
    // Gives an empty string when the drag carries no data of this type, which the next check turns
    // away.
    const dragged = event.dataTransfer.getData(DRAGGED);
    if (!isWaiting || !dragged) return;
    event.preventDefault();
    // The row dropped upon is the target. The button for moving up uses the same call with the
    // preceding id: in a waiting order of a, b, c, the button on c names b.
    onChange((now) => placeQueued(now, dragged, id));
  };
  // Whoever wrote it writes on once it has left.
  useRestoreFocus(true, row);
  return (
    <li
      ref={row}
      draggable={isWaiting && waiting.length > 1}
      data-over={isOver || undefined}
      onDragStart={({ dataTransfer }) => {
        dataTransfer.setData(DRAGGED, id);
        dataTransfer.effectAllowed = 'move';
      }}
      onDragOver={onDragOver}
      onDragLeave={() => setOver(false)}
      onDrop={onDrop}
    >
      <span>{shownWishOf(text) || references.map(({ label }) => `@${label}`).join(' ')}</span>
      {references.slice(0, MAX_SHOWN).map((reference) => (
        <Attached key={reference.id} reference={reference} />
      ))}
      {references.length > MAX_SHOWN && <small>+{references.length - MAX_SHOWN}</small>}
      {isOther && meant?.model && <small>{shortenModelLabel({ model: meant.model }).model}</small>}
      {isWaiting ? (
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
      {isWaiting && waiting[0] !== id && (
        <IconButton
          icon={ChevronUp}
          label="提前"
          size="s"
          actionId="chat.queue-earlier"
          onClick={() => onChange((now) => placeQueued(now, id, waiting[waiting.indexOf(id) - 1]!))}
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

/** A file opens, a card comes into sight. */
function Attached({ reference }: { reference: ComposerReference }) {
  // Serves both as the accessible name and as the hover text, since the button itself holds only a
  // picture.
  const label = shownReferenceName(reference, useTranslate());
  const { projectId } = reference;
  return (
    <button
      type="button"
      className="chat-chip"
      aria-label={label}
      data-hover-label={label}
      onClick={() => openReference(projectId, reference)}
    >
      <ReferencePicture projectId={projectId} reference={reference} />
    </button>
  );
}
