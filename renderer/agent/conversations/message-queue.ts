// What was written while an answer was still under way. It waits in the conversation itself, so that a restart loses nothing, and
// is sent in its order; a message that the conversation has is never sent again.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  isWholeNumber,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';

export type QueueStatus = 'queued' | 'sending' | 'cancelled' | 'failed';

export interface AgentQueuedMessage {
  readonly id: string;
  readonly text: string;
  readonly revision: number;
  readonly order: number;
  readonly status: QueueStatus;
  /** Sent only when the person says so. */
  readonly manualOnly?: true;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export type MessageQueue = readonly AgentQueuedMessage[];

export const MAX_QUEUED = 100;
const STATUSES: readonly unknown[] = ['queued', 'sending', 'cancelled', 'failed'];

export function normalizeQueuedMessages(stored: unknown): MessageQueue {
  const now = Date.now();
  return listOf(stored)
    .filter((item) => isObject(item) && isNonEmptyText(item.id) && isText(item.text))
    .slice(0, MAX_QUEUED)
    .map((given, order) => {
      const { id, text, revision, status, manualOnly, createdAt, updatedAt } = objectOf(given);
      return {
        id: String(id),
        text: String(text),
        revision: isWholeNumber(revision) && revision >= 1 ? revision : 1,
        order,
        status: STATUSES.includes(status) ? (status as QueueStatus) : 'queued',
        ...(manualOnly === true && { manualOnly }),
        createdAt: isFiniteNumber(createdAt) ? createdAt : now,
        updatedAt: isFiniteNumber(updatedAt) ? updatedAt : now,
      };
    });
}

export const waitingIn = (queue: MessageQueue): MessageQueue =>
  queue.filter(({ status }) => status === 'queued');

/** In its place at the end of the line. */
export function queued(queue: MessageQueue, text: string): MessageQueue {
  if (queue.length >= MAX_QUEUED) throw failure('AGENT_QUEUE_FULL');
  const now = Date.now();
  const id = `queue_${now}_${Math.random().toString(36).slice(2, 7)}`;
  const item = { id, text, revision: 1, order: queue.length, status: 'queued' } as const;
  return [...queue, { ...item, createdAt: now, updatedAt: now }];
}

const isAccepted = (item: AgentQueuedMessage, messages: readonly AgentChatMessage[]): boolean =>
  messages.some(({ role, data }) => role === 'user' && data?.queueItemId === item.id);

const changed = (item: AgentQueuedMessage, status: QueueStatus): AgentQueuedMessage => {
  const { manualOnly: _, ...rest } = item;
  return { ...rest, status, revision: item.revision + 1, updatedAt: Date.now() };
};

function itemIn(queue: MessageQueue, id: string, revision: number): AgentQueuedMessage {
  const item = queue.find((each) => each.id === id);
  if (!item) throw failure('AGENT_QUEUE_ITEM_NOT_FOUND');
  if (item.revision !== revision) throw failure('AGENT_QUEUE_REVISION_CONFLICT');
  return item;
}

const replaced = (queue: MessageQueue, next: AgentQueuedMessage): MessageQueue =>
  queue.map((item) => (item.id === next.id ? next : item));

export function removeQueued(queue: MessageQueue, id: string, revision: number): MessageQueue {
  const item = itemIn(queue, id, revision);
  if (item.status === 'sending') throw failure('AGENT_QUEUE_ITEM_NOT_EDITABLE');
  return queue.filter((each) => each !== item);
}

/** The next one that goes by itself, and the queue in which it is being sent. */
export function claimNextQueued(
  queue: MessageQueue,
): { item: AgentQueuedMessage; queue: MessageQueue } | undefined {
  const head = waitingIn(queue).find(({ manualOnly }) => !manualOnly);
  if (!head) return undefined;
  const item = changed(head, 'sending');
  return { item, queue: replaced(queue, item) };
}

export function settleClaimedQueue(
  queue: MessageQueue,
  id: string,
  outcome: 'accepted' | 'failed' | 'cancelled',
  messages: readonly AgentChatMessage[],
): MessageQueue {
  const item = queue.find((each) => each.id === id && each.status === 'sending');
  if (!item) throw failure('AGENT_QUEUE_ITEM_NOT_SENDING');
  if (outcome === 'accepted' || isAccepted(item, messages)) return queue.filter((each) => each !== item);
  return replaced(queue, changed(item, outcome));
}

/** What a window was sending when it closed waits again, unless the conversation has it. */
export function recoverClaimedQueue(
  queue: MessageQueue,
  messages: readonly AgentChatMessage[],
): MessageQueue {
  if (!queue.some(({ status }) => status === 'sending')) return queue;
  return queue
    .filter((item) => item.status !== 'sending' || !isAccepted(item, messages))
    .map((item) => (item.status === 'sending' ? changed(item, 'queued') : item));
}

/** Whoever stops an answer wants to look first: what waits is sent when he says so. */
export const holdPendingQueue = (queue: MessageQueue): MessageQueue =>
  queue.map((item) => (item.status === 'queued' ? { ...changed(item, 'queued'), manualOnly: true } : item));

/** Next in line, whatever became of it before. */
export function prioritizeQueued(queue: MessageQueue, id: string, revision: number): MessageQueue {
  const item = itemIn(queue, id, revision);
  if (item.status === 'sending') throw failure('AGENT_QUEUE_ITEM_NOT_RETRYABLE');
  return [changed(item, 'queued'), ...queue.filter((each) => each !== item)];
}
