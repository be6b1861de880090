// One conversation as this page has it. Every change is written to the project: one write runs and one waits, however
// fast the words come. Two windows that write to it keep what both have said.
import { createStore, type StoreApi } from 'zustand/vanilla';
import {
  type AgentChatMessage,
  type AgentConversation,
  VIEW_KEYS,
} from '../../../config/contracts/agents/chat-message.ts';
import { retainedRecoverySummary } from '../../../config/contracts/agents/conversation-seed.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { equalJson, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { pause } from '../../persistence/pause.ts';
import { BODY_MISSING, createConversationWriter } from './conversation-writer.ts';
import { DRAFT_KEYS, isBlankDraft, mergedConversation, withLeft, withViewOf } from './merged-conversation.ts';
import { createMessageNormalizer } from './stored-message.ts';
import type { UnsavedConversation, UnsavedCopies } from './unsaved-copies.ts';

export interface ConversationState {
  /** Gone: it was put away or deleted elsewhere. */
  status: 'loading' | 'ready' | 'unavailable' | 'gone';
  conversation: AgentConversation | undefined;
  /** Why the newest words are only here. */
  saveFailure: unknown;
}

export interface AgentConversationStore {
  readonly id: string;
  readonly state: StoreApi<ConversationState>;
  hydrateConversation(): Promise<void>;
  /** Takes what another window has written. */
  refresh(): Promise<void>;
  /** Another window has written: that is read before anything is written here. */
  expectNews(): void;
  appendMessage(...messages: readonly AgentChatMessage[]): void;
  /** All of them at once. */
  mutateMessages(change: (messages: readonly AgentChatMessage[]) => readonly AgentChatMessage[]): void;
  /** Unchanged messages stay the same objects. */
  change(id: string, change: (message: AgentChatMessage) => AgentChatMessage): void;
  /** Of the conversation itself: its title, its state, the words that are being written. */
  edit(members: JsonObject): void;
  /** What was said here and is in no project yet. */
  unsaved(): AgentChatMessage[];
  /** Settles when everything that was said is in the project. */
  flush(): Promise<void>;
  isSaved(): boolean;
  /** Whether what is being written is in the project; what was said looks after itself. */
  isDraftSaved(): boolean;
  /** What no project has yet is kept beside it, at once. */
  keepCopy(): Promise<void>;
  /** Out of memory, until it is loaded again. False while the project lacks anything of it. */
  unload(): boolean;
}

export interface ConversationHost {
  backend(): LocalBackend;
  projectId: string;
  /** The id of one that the project has, or a new one. It is written with its first words. */
  given: AgentConversation | string;
  /** The project has lost the words of the given one: it begins anew, and has them again should they come back. */
  isLost?: boolean;
  /** Where words are that no project has yet. */
  copies?: UnsavedCopies;
  /** What a window that is gone has left of it. */
  left?: UnsavedConversation;
  /** The project has something new of it; only of what changes while one reads and types where that is said. */
  onWritten?(conversationId: string, isView?: boolean): void;
}

const ATTEMPTS = 4;
/** Words stream in much faster than anybody could lose them. */
const STREAM_PAUSE_MS = 1000;
const COPY_PAUSE_MS = 400;
const RETRIES_MS = [2000, 5000, 15_000, 30_000];
/** These are told in full; of what was said before them there is a summary. */
const RECENT = 24;
const SUMMARIZED = 80;

export function createConversationStore(host: ConversationHost): AgentConversationStore {
  const { backend, projectId, given, copies } = host;
  const isStored = typeof given === 'string';
  const ownId = isStored ? given : given.id;
  const state = createStore<ConversationState>(() => ({
    status: isStored ? 'loading' : 'ready',
    conversation: isStored ? undefined : given,
    saveFailure: undefined,
  }));
  let bodyHash: string | undefined;
  let written: AgentConversation | undefined;
  let writing: Promise<void> | undefined;
  let { left } = host;
  let isCopying = false;
  let hurry = () => {};
  let awaited = 0;
  let hasNews = false;
  /** What stands in the field was written in this window. */
  let isTypedHere = false;
  /** Nobody misses a conversation in which nothing was ever written. */
  let isTouched = isStored;
  let failures = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  const normalize = createMessageNormalizer(projectId);
  const writer = createConversationWriter(backend, projectId, ownId);

  let loading: Promise<void> | undefined;
  /** Whoever asks while it is read waits for the same. */
  function hydrateConversation(): Promise<void> {
    loading ??= readBody().finally(() => {
      loading = undefined;
    });
    return loading;
  }

  async function readBody(): Promise<void> {
    if (state.getState().status === 'ready') return;
    try {
      const stored = await writer.read();
      bodyHash = stored?.bodyHash;
      written = stored?.conversation;
      const conversation = left ? withLeft(left, written) : written;
      state.setState({ status: conversation ? 'ready' : 'gone', conversation, saveFailure: undefined });
      if (conversation === written) return;
      await copyUnsaved();
      if (left) await copies?.forget(left);
      left = undefined;
      schedule();
    } catch (error) {
      // An empty conversation in its place would overwrite it.
      state.setState({ status: 'unavailable', saveFailure: error });
    }
  }

  function update(change: (messages: readonly AgentChatMessage[]) => readonly AgentChatMessage[]): void {
    const { conversation } = state.getState();
    if (!conversation) return;
    const before = conversation.messages;
    const changed = change(before);
    if (changed === before) return;
    let byId: ReadonlyMap<string, AgentChatMessage> | undefined;
    const known = (id: string) => {
      byId ??= new Map(before.map((message) => [message.id, message]));
      return byId.get(id);
    };
    const messages = changed.map((message, at) => {
      if (message === before[at]) return message;
      const next = normalize(message);
      const old = before[at]?.id === next.id ? before[at] : known(next.id);
      return old && equalJson(old, next) ? old : next;
    });
    if (messages.length === before.length && messages.every((message, at) => message === before[at])) return;
    const isSaid = messages.some(
      (message, at) => message !== before[at] && message.role === 'user' && !known(message.id),
    );
    edit({
      messages,
      ...(isSaid && { updatedAt: Date.now() }),
      ...(messages.length !== before.length && {
        recoverySummary: retainedRecoverySummary(conversation.recoverySummary, {
          messages: messages.slice(0, -RECENT).slice(-SUMMARIZED),
        }),
      }),
    });
  }

  function edit(members: JsonObject): void {
    const { conversation } = state.getState();
    if (!conversation) return;
    isTouched = true;
    const isSame = Object.entries(members).every(
      ([name, value]) => name !== 'messages' && equalJson(conversation[name], value),
    );
    if (isSame && conversation === written) return;
    if (DRAFT_KEYS.some((name) => name in members))
      isTypedHere = !isBlankDraft({ ...conversation, ...members });
    state.setState({ conversation: { ...conversation, ...members } });
    void keepCopy();
    schedule();
  }

  const isUnsaved = () => {
    const { conversation, status } = state.getState();
    return status === 'ready' && conversation !== written;
  };

  /** Now, and once more for what follows closely. */
  async function keepCopy(): Promise<void> {
    if (isCopying) return;
    isCopying = true;
    await copyUnsaved();
    await pause(COPY_PAUSE_MS);
    isCopying = false;
    await copyUnsaved();
  }

  async function copyUnsaved(): Promise<void> {
    const { conversation } = state.getState();
    if (!copies || !conversation || !isTouched || !isUnsaved()) return;
    const known = new Set(written?.messages);
    const { messages, ...rest } = conversation;
    const members = Object.entries(rest).filter(([name, value]) => written?.[name] !== value);
    await copies.keep({
      projectId,
      conversationId: ownId,
      ...(bodyHash && { bodyHash }),
      members: Object.fromEntries(members),
      messages: messages.filter((message) => !known.has(message)),
    });
  }

  function schedule(): void {
    clearTimeout(retry);
    writing ??= write()
      .then(takeNews)
      .finally(() => {
        writing = undefined;
        const { conversation, saveFailure, status } = state.getState();
        if (status !== 'ready') return;
        if (conversation === written) {
          void copies?.drop(projectId, ownId);
          leaveClosed();
        } else if (!saveFailure) schedule();
        else {
          const again = () => {
            failures += 1;
            schedule();
          };
          retry = setTimeout(again, RETRIES_MS[failures] ?? RETRIES_MS.at(-1));
        }
      });
  }

  /** What another window has written since. */
  async function takeNews(): Promise<void> {
    if (!hasNews) return;
    hasNews = false;
    await takeOthers().catch(() => {
      hasNews = true;
    });
  }

  /** It was put away, here or elsewhere, and everything that was said is in it. */
  function leaveClosed(): void {
    const { conversation } = state.getState();
    if (conversation?.status === 'closed' && conversation === written) state.setState({ status: 'gone' });
  }

  /** Whoever waits for the words to be saved ends it. */
  async function restBetweenWrites(): Promise<void> {
    if (awaited > 0) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, STREAM_PAUSE_MS);
    hurry = resolve;
    await promise;
    clearTimeout(timer);
  }

  const isStreaming = ({ messages }: AgentConversation) =>
    messages.some(({ status }) => status === 'running');

  async function write(): Promise<void> {
    await takeNews();
    const { conversation } = state.getState();
    if (!conversation || conversation === written) return;
    try {
      const isView = isOnlyView(conversation);
      if (isView && (await writer.writeView(conversation, bodyHash))) {
        written = conversation;
        host.onWritten?.(ownId, true);
      } else await send();
      failures = 0;
      if (state.getState().saveFailure) state.setState({ saveFailure: undefined });
      if (isView || isStreaming(conversation)) await restBetweenWrites();
    } catch (error) {
      // Deleted by another window while something was said here.
      if (failureOf(error).code === 'agent_conversation_deleted') state.setState({ status: 'gone' });
      else state.setState({ saveFailure: error });
    }
  }

  const isOnlyView = (conversation: AgentConversation): boolean =>
    written !== undefined &&
    Object.keys({ ...written, ...conversation }).every(
      (name) => VIEW_KEYS.includes(name) || written?.[name] === conversation[name],
    );

  async function send(): Promise<void> {
    let isUnconfirmed = false;
    let lostHash: string | undefined;
    for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
      const conversation = state.getState().conversation!;
      const hash = await writer.write(conversation, lostHash ?? bodyHash);
      if (hash === undefined) {
        lostHash = await takeOthers().then(() => undefined, hashOfLost);
        continue;
      }
      bodyHash = hash;
      // What is still being said is written again at once.
      isUnconfirmed = !isStreaming(conversation) && !(await writer.isStored(conversation, hash));
      if (isUnconfirmed) continue;
      written = conversation;
      host.onWritten?.(ownId);
      return;
    }
    throw failure(isUnconfirmed ? 'AGENT_CONVERSATION_WRITE_NOT_CONFIRMED' : 'AGENT_CONVERSATION_BUSY');
  }

  /** Looked for just now, and still missing: only then it is written over. */
  function hashOfLost(error: unknown): string {
    const { code, values } = failureOf(error);
    if (!host.isLost || written || code !== BODY_MISSING) throw error;
    return textOf(values.bodyHash);
  }

  /** Ours on top of what another window has written meanwhile. */
  async function takeOthers(): Promise<void> {
    const stored = await writer.read();
    if (!stored && written) state.setState({ status: 'gone' });
    if (!stored) return;
    const isSameBody = written !== undefined && stored.bodyHash === bodyHash;
    const theirs = isSameBody ? withViewOf(written!, stored.conversation) : stored.conversation;
    bodyHash = stored.bodyHash;
    const { conversation } = state.getState();
    if (!conversation || theirs === written) return;
    const merged = mergedConversation(written, conversation, theirs, isTypedHere);
    written = theirs;
    state.setState({ conversation: merged });
  }

  return Object.freeze({
    id: ownId,
    state,
    hydrateConversation,
    edit,
    unsaved() {
      const known = new Set(written?.messages);
      return (state.getState().conversation?.messages ?? []).filter((message) => !known.has(message));
    },
    async refresh() {
      const { conversation, status } = state.getState();
      if (status !== 'ready' || !conversation) return;
      if (writing) {
        hasNews = true;
        // While an answer streams in here, nobody else writes: the news is of these words themselves.
        if (!isStreaming(conversation)) hurry();
        await writing;
      } else {
        // Where the project can't be read, what is here stays.
        await takeOthers().catch(() => {});
        if (isTouched && isUnsaved()) schedule();
      }
      leaveClosed();
    },
    expectNews() {
      hasNews = true;
    },
    mutateMessages: update,
    appendMessage: (...messages: readonly AgentChatMessage[]) => update((known) => [...known, ...messages]),
    change: (id: string, change: (message: AgentChatMessage) => AgentChatMessage) =>
      update((known) => {
        const at = known.findIndex((message) => message.id === id);
        return at < 0 ? known : known.with(at, change(known[at]!));
      }),
    async flush() {
      if (state.getState().status !== 'ready' || !isTouched) return;
      awaited += 1;
      hurry();
      try {
        for (let tries = 0; tries < 2 && state.getState().conversation !== written; tries += 1) {
          schedule();
          await writing;
        }
      } finally {
        awaited -= 1;
      }
      const { saveFailure, conversation } = state.getState();
      if (saveFailure && conversation !== written) throw saveFailure;
    },
    isSaved: () => !(isTouched && isUnsaved()) && !writing,
    isDraftSaved() {
      const { conversation } = state.getState();
      return !isTouched || DRAFT_KEYS.every((name) => conversation?.[name] === written?.[name]);
    },
    keepCopy: copyUnsaved,
    unload() {
      if (isUnsaved() || writing || state.getState().status !== 'ready') return false;
      if (!bodyHash) return false;
      written = undefined;
      isTypedHere = false;
      state.setState({ status: 'loading', conversation: undefined });
      return true;
    },
  });
}
