// What was written while an answer was still under way. It waits in the conversation itself, so that a restart loses nothing, and
// is sent in its order; a message that the conversation has is never sent again.
import type { AgentChatMessage, AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import {
  type ComposerReference,
  composerReferencesOf,
  MAX_REFERENCES,
} from '../../../config/contracts/agents/composer-references.ts';
import {
  type ComposerState,
  type ComposerToken,
  messagePromptTokens,
  normalizeComposerTokens,
  reboundTokens,
  referenceIdsIn,
  textToken,
} from '../../../config/contracts/agents/composer-tokens.ts';
import {
  type ResponseAnnotation,
  responseAnnotations,
} from '../../../config/contracts/agents/response-annotation.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isSameText,
  isText,
  isWholeNumber,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { WrittenMessage } from './message-preparation.ts';
import { normalizeQueuedRequestSnapshot, type QueuedRequest } from './queued-request.ts';

export type QueueStatus = 'queued' | 'sending' | 'cancelled' | 'failed';

export interface AgentQueuedMessage {
  readonly id: string;
  readonly text: string;
  readonly references: readonly ComposerReference[];
  readonly snapshot?: QueuedRequest;
  readonly annotations: readonly ResponseAnnotation[];
  readonly revision: number;
  readonly order: number;
  readonly status: QueueStatus;
  /** Sent only when the person says so. */
  readonly manualOnly?: true;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export type MessageQueue = readonly AgentQueuedMessage[];

interface ConversationInState {
  readonly state: { getState(): { readonly conversation: AgentConversation | undefined } };
}

export const MAX_QUEUED = 100;
const STATUSES: readonly unknown[] = ['queued', 'sending', 'cancelled', 'failed'];

export const allQueue = ({ state }: ConversationInState): MessageQueue => {
  const { conversation } = state.getState();
  return normalizeQueuedMessages(conversation?.queue, conversation?.projectId);
};

/** References to other projects are left out where one is named. */
export function normalizeQueuedMessages(stored: unknown, projectId?: string): MessageQueue {
  const now = Date.now();
  return listOf(stored)
    .filter((item) => isObject(item) && isNonEmptyText(item.id) && isText(item.text))
    .slice(0, MAX_QUEUED)
    .map((given, order) => {
      const { id, text, revision, status, manualOnly, createdAt, updatedAt, ...rest } = objectOf(given);
      const snapshot = normalizeQueuedRequestSnapshot(rest.snapshot);
      return {
        id: String(id),
        text: String(text),
        references: composerReferencesOf(rest.references, projectId),
        ...(snapshot && { snapshot }),
        annotations: responseAnnotations(rest.annotations),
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

export type NewMessage = Pick<AgentQueuedMessage, 'text'> &
  Partial<Pick<AgentQueuedMessage, 'references' | 'snapshot' | 'annotations'>>;

/** In its place at the end of the line, or before all others. */
export function queued(queue: MessageQueue, message: NewMessage, isNext = false): MessageQueue {
  if (queue.length >= MAX_QUEUED) throw failure('AGENT_QUEUE_FULL');
  const now = Date.now();
  const id = `queue_${now}_${Math.random().toString(36).slice(2, 7)}`;
  const state = { id, revision: 1, order: queue.length, status: 'queued' } as const;
  const item = { references: [], annotations: [], ...message, ...state, createdAt: now, updatedAt: now };
  return isNext ? [item, ...queue] : [...queue, item];
}

const tokensOfQueued = ({ text, references, snapshot }: AgentQueuedMessage): ComposerToken[] =>
  messagePromptTokens({ snapshot: snapshot ?? {}, commandText: text, references });

/** As it was written. */
export function messageOf(item: AgentQueuedMessage): WrittenMessage {
  const { references, annotations, snapshot } = item;
  const { canvasSelection: selection, skillId, settings } = snapshot ?? {};
  return {
    tokens: tokensOfQueued(item),
    references,
    annotations,
    ...(selection && { selection }),
    ...(skillId && { skillId }),
    ...(settings && { settings }),
  };
}

export interface RestoredMessage extends ComposerState {
  readonly queue: MessageQueue;
  readonly annotations: readonly ResponseAnnotation[];
}

/** Back into the field, before what is being written there. */
export function restoreQueuedToComposer(
  queue: MessageQueue,
  id: string,
  revision: number,
  composer: ComposerState,
): RestoredMessage {
  const item = itemIn(queue, id, revision);
  if (item.status === 'sending') throw failure('AGENT_QUEUE_ITEM_NOT_EDITABLE');
  const { references, annotations } = item;
  const restored = beforeWritten({ tokens: tokensOfQueued(item), references }, composer);
  return { queue: queue.filter((each) => each !== item), ...restored, annotations };
}

/** What was written once, with what is being written now behind it. */
export function beforeWritten(once: ComposerState, now: ComposerState): ComposerState {
  const byId = new Map([...once.references, ...now.references].map((each) => [each.id, each]));
  if (byId.size > MAX_REFERENCES) throw failure('AGENT_QUEUE_COMPOSER_REFERENCE_LIMIT');
  const references = [...byId.values()];
  const separator =
    once.tokens.length > 0 && now.tokens.length > 0
      ? [textToken('\n\n', `queue_separator_${Date.now()}`)]
      : [];
  const tokens = normalizeComposerTokens([...once.tokens, ...separator, ...now.tokens]);
  const bound = reboundTokens(tokens, references);
  if (referenceIdsIn(bound).length !== referenceIdsIn(tokens).length) {
    throw failure('AGENT_QUEUE_COMPOSER_REFERENCE_MISSING');
  }
  return { references, tokens: bound };
}

/** All that wait, in another order. */
export function reorderQueue(queue: MessageQueue, ids: readonly string[]): MessageQueue {
  const waiting = new Map(waitingIn(queue).map((item) => [item.id, item]));
  const isWhole = ids.length === waiting.size && new Set(ids).size === ids.length;
  if (!isWhole || !ids.every((id) => waiting.has(id))) throw failure('AGENT_QUEUE_ORDER_INVALID');
  const moved = ids.map((id) => {
    const item = waiting.get(id)!;
    return { ...item, revision: item.revision + 1, updatedAt: Date.now() };
  });
  return [...moved, ...queue.filter(({ status }) => status !== 'queued')];
}

/** One that waits, in the place of another one. The same line where either has gone meanwhile. */
export function placeQueued(queue: MessageQueue, id: string, targetId: string): MessageQueue {
  const ids = waitingIn(queue).map((item) => item.id);
  const [from, to] = [ids.indexOf(id), ids.indexOf(targetId)];
  if (from < 0 || to < 0 || from === to) return queue;
  return reorderQueue(queue, ids.toSpliced(from, 1).toSpliced(to, 0, id));
}

/** Once more, behind those that wait. */
export function retryTerminalQueue(
  queue: MessageQueue,
  id: string,
  revision: number,
  messages: readonly AgentChatMessage[],
): MessageQueue {
  const item = itemIn(queue, id, revision);
  const isOver = item.status === 'failed' || item.status === 'cancelled';
  if (!isOver || queueMessageAccepted(item, messages)) throw failure('AGENT_QUEUE_ITEM_NOT_RETRYABLE');
  return [...queue.filter((each) => each !== item), changed(item, 'queued')];
}

/** Whether the conversation has it already, also when the answer to that got lost. */
export function queueMessageAccepted(
  { id, text, status, references, createdAt, updatedAt }: AgentQueuedMessage,
  messages: readonly AgentChatMessage[],
): boolean {
  const said = messages.filter(({ role }) => role === 'user');
  if (said.some(({ data }) => data?.queueItemId === id)) return true;
  const idsOf = (given: unknown) => composerReferencesOf(given).map((reference) => reference.id);
  return (
    status === 'cancelled' &&
    references.length > 0 &&
    said.some(
      (message) =>
        !message.data?.queueItemId &&
        message.createdAt >= createdAt &&
        message.createdAt <= updatedAt &&
        message.text.trim() === text.trim() &&
        isSameText(idsOf(message.references), idsOf(references)),
    )
  );
}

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

/** The next one that goes by itself. */
export const headOfQueue = (queue: MessageQueue): AgentQueuedMessage | undefined =>
  waitingIn(queue).find(({ manualOnly }) => !manualOnly);

/** From here on it is being sent. Whoever asks names what he has seen. */
export function claimNextQueued(queue: MessageQueue, id: string, revision: number): MessageQueue {
  const head = headOfQueue(queue);
  if (head?.id !== id) throw failure('AGENT_QUEUE_HEAD_CONFLICT');
  if (head.revision !== revision) throw failure('AGENT_QUEUE_REVISION_CONFLICT');
  return replaced(queue, changed(head, 'sending'));
}

/** One that is chosen, wherever it stands. */
export function claimQueued(queue: MessageQueue, id: string, revision: number): MessageQueue {
  const item = itemIn(queue, id, revision);
  if (item.status === 'sending') throw failure('AGENT_QUEUE_ITEM_NOT_RETRYABLE');
  return replaced(queue, changed(item, 'sending'));
}

export function settleClaimedQueue(
  queue: MessageQueue,
  id: string,
  outcome: 'accepted' | 'failed' | 'cancelled',
  messages: readonly AgentChatMessage[],
): MessageQueue {
  const item = queue.find((each) => each.id === id && each.status === 'sending');
  if (!item) throw failure('AGENT_QUEUE_ITEM_NOT_SENDING');
  if (outcome === 'accepted' || queueMessageAccepted(item, messages))
    return queue.filter((each) => each !== item);
  return replaced(queue, changed(item, outcome));
}

/** The request at work has taken it. */
export const settleQueuedSteering = (queue: MessageQueue, id: string): MessageQueue =>
  queue.filter((item) => item.id !== id);

/**
 * What a window was sending when it closed waits again, unless the conversation has it. The words of a request that goes on may
 * be there without a word of the line.
 */
export function recoverClaimedQueue(
  queue: MessageQueue,
  messages: readonly AgentChatMessage[],
  isAtWork = false,
): MessageQueue {
  if (!queue.some(({ status }) => status === 'sending')) return queue;
  const isSaid = ({ text, updatedAt }: AgentQueuedMessage) =>
    messages.some((each) => {
      const isPlain = each.role === 'user' && !each.data?.queueItemId && each.createdAt >= updatedAt;
      return isPlain && each.text.trim() === text.trim();
    });
  return queue
    .filter((item) => {
      const isTaken = () => queueMessageAccepted(item, messages) || (isAtWork && isSaid(item));
      return item.status !== 'sending' || !isTaken();
    })
    .map((item) => (item.status === 'sending' ? changed(item, 'queued') : item));
}

/** Whoever stops an answer wants to look first: what waits, or one of it, is sent when he says so. */
export const holdPendingQueue = (queue: MessageQueue, id?: string): MessageQueue =>
  queue.map((item) =>
    item.status === 'queued' && (id === undefined || item.id === id)
      ? { ...changed(item, 'queued'), manualOnly: true }
      : item,
  );

/** Next in line, whatever became of it before. */
export function prioritizeQueued(queue: MessageQueue, id: string, revision: number): MessageQueue {
  const item = itemIn(queue, id, revision);
  if (item.status === 'sending') throw failure('AGENT_QUEUE_ITEM_NOT_RETRYABLE');
  return [changed(item, 'queued'), ...queue.filter((each) => each !== item)];
}
