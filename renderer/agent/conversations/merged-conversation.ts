// Two windows, or a window and one that is gone, have written to the same conversation: what each has said is kept.
import {
  type AgentChatMessage,
  type AgentConversation,
  VIEW_KEYS,
} from '../../../config/contracts/agents/chat-message.ts';
import { equalJson, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import { type MessageQueue, normalizeQueuedMessages, queueMessageAccepted } from './message-queue.ts';
import type { UnsavedConversation } from './unsaved-copies.ts';

export const DRAFT_KEYS: readonly string[] = ['draft', 'composerReferences', 'composerTokens'];
export const isBlankDraft = ({ draft, composerReferences }: JsonObject): boolean =>
  !draft && listOf(composerReferences).length === 0;

/** Where one reads is each window's own. */
const PLACE_KEYS = ['scrollTop', 'scrollIndex'];

/** Ours on top of what others have stored since the last common state; the stored one itself where nothing is ours. */
export function mergedConversation(
  base: AgentConversation | undefined,
  own: AgentConversation,
  stored: AgentConversation,
  isTypedHere = false,
): AgentConversation {
  const theirs = stored.messages;
  const merged = mergedMessages(base?.messages ?? [], own.messages, theirs);
  const isSame = merged.length === theirs.length && merged.every((message, at) => message === theirs[at]);
  const isChanged = (name: string) => !equalJson(base?.[name], own[name]);
  const isOwnDraft = isTypedHere || DRAFT_KEYS.some(isChanged);
  // What was changed here stays on top. What others have sent or cleared since doesn't come back by a window that only looked on.
  const isMine = (name: string): boolean => {
    if (name === 'messages' || name === 'updatedAt') return false;
    if (PLACE_KEYS.includes(name)) return true;
    if (DRAFT_KEYS.includes(name)) return isOwnDraft;
    return VIEW_KEYS.includes(name) ? isChanged(name) : base !== undefined && base[name] !== own[name];
  };
  const mine = Object.keys({ ...own, ...stored }).filter(
    (name) => isMine(name) && !equalJson(own[name], stored[name]),
  );
  const queue = mine.includes('queue') ? mergedQueue(base?.queue, own.queue, stored.queue, merged) : [];
  const isSameQueue = !mine.includes('queue') || equalJson(queue, normalizeQueuedMessages(stored.queue));
  const names = mine.filter((name) => name !== 'queue' || !isSameQueue);
  if (isSame && names.length === 0) return stored;
  const kept = Object.fromEntries(names.map((name) => [name, name === 'queue' ? queue : own[name]]));
  // The very list: otherwise two windows would write to each other for ever.
  return { ...stored, ...kept, messages: isSame ? theirs : merged };
}

/** The same one where others have changed nothing that changes while one reads and types. */
export function withViewOf(known: AgentConversation, stored: AgentConversation): AgentConversation {
  if (VIEW_KEYS.every((name) => equalJson(known[name], stored[name]))) return known;
  const view = Object.fromEntries(VIEW_KEYS.map((name) => [name, stored[name]]));
  return { ...known, ...view };
}

/** What a window has left, on top of what the project has by now. */
export function withLeft(
  { bodyHash, members, messages }: UnsavedConversation,
  stored: AgentConversation | undefined,
): AgentConversation | undefined {
  // What the project had and has no more was deleted.
  if (!stored) return bodyHash ? undefined : ({ ...members, messages } as unknown as AgentConversation);
  const merged = mergedMessages([], messages, stored.messages);
  const queue = members.queue ? mergedQueue([], members.queue, stored.queue, merged) : undefined;
  return { ...stored, ...members, ...(queue && { queue }), messages: merged };
}

/** What one window has sent or taken out stays out, and of the others the latest word counts. */
function mergedQueue(
  base: unknown,
  own: unknown,
  stored: unknown,
  messages: readonly AgentChatMessage[],
): MessageQueue {
  const before = new Set(normalizeQueuedMessages(base).map(({ id }) => id));
  const theirs = new Map(normalizeQueuedMessages(stored).map((item) => [item.id, item]));
  const mine = normalizeQueuedMessages(own);
  const known = new Set(mine.map(({ id }) => id));
  const kept = mine.flatMap((item) => {
    const other = theirs.get(item.id);
    if (!other) return before.has(item.id) ? [] : item;
    return other.revision > item.revision ? other : item;
  });
  const added = [...theirs.values()].filter(({ id }) => !known.has(id) && !before.has(id));
  return [...kept, ...added]
    .filter((item) => !queueMessageAccepted(item, messages))
    .map((item, order) => ({ ...item, order }));
}

/** What we have changed, added or taken out since the last common state, and everything else as it is stored now. */
function mergedMessages(
  base: readonly AgentChatMessage[],
  own: readonly AgentChatMessage[],
  stored: readonly AgentChatMessage[],
): AgentChatMessage[] {
  const before = new Map(base.map((message) => [message.id, message]));
  const changed = new Map(
    own.filter((message) => before.get(message.id) !== message).map((message) => [message.id, message]),
  );
  const ours = new Set(own.map(({ id }) => id));
  const there = new Set(stored.map(({ id }) => id));
  const added = [...changed.values()].filter(({ id }) => !there.has(id));
  // What others have changed since stays.
  const isTakenOut = (message: AgentChatMessage) =>
    !ours.has(message.id) && equalJson(before.get(message.id), message);
  const kept = stored.flatMap((message) => (isTakenOut(message) ? [] : (changed.get(message.id) ?? message)));
  return [...kept, ...added].sort((one, other) => one.createdAt - other.createdAt);
}
