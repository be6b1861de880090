// The conversation of a canvas as this page has it. Every change is written to the project: one write runs and one waits, however
// fast the words come. Two windows that write to it keep what both have said.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AgentChatMessage, AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, isText, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { writeOnNewest } from '../journal/write-on-newest.ts';

export interface ConversationState {
  status: 'loading' | 'ready' | 'unavailable';
  conversation: AgentConversation | undefined;
  /** Why the newest words are only here. */
  saveFailure: unknown;
}

export interface ConversationStore {
  readonly state: StoreApi<ConversationState>;
  load(): Promise<void>;
  /** Takes what another window has written. */
  refresh(): Promise<void>;
  add(...messages: readonly AgentChatMessage[]): void;
  /** Unchanged messages stay the same objects. */
  change(id: string, change: (message: AgentChatMessage) => AgentChatMessage): void;
  /** Settles when everything that was said is in the project. */
  flush(): Promise<void>;
}

export interface ConversationHost {
  backend(): LocalBackend | undefined;
  projectId: string;
  canvasId: string;
}

const TITLE = '新建创作对话';
const MAX_ID = 120;
const ATTEMPTS = 4;
/** Words stream in much faster than anybody could lose them. */
const STREAM_PAUSE_MS = 1000;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export function createConversationStore({
  backend,
  projectId,
  canvasId,
}: ConversationHost): ConversationStore {
  const state = createStore<ConversationState>(() => ({
    status: 'loading',
    conversation: undefined,
    saveFailure: undefined,
  }));
  let bodyHash: string | undefined;
  let written: AgentConversation | undefined;
  let writing: Promise<void> | undefined;

  /** `taken` are the ids of all conversations that there are or were: none of them may be written over. */
  function newConversation(taken: ReadonlySet<unknown>): AgentConversation {
    const now = Date.now();
    const usual = `chat_canvas_${projectId}_${canvasId}`;
    // Providers take plain ids of this length at most.
    const isFree = usual.length <= MAX_ID && !taken.has(usual);
    const id = isFree ? usual : `chat_${now}_${Math.random().toString(36).slice(2, 7)}`;
    const own = { id, projectId, canvasId, title: TITLE, createdAt: now, updatedAt: now };
    return { ...own, providerSessions: {}, status: 'open', messages: [] };
  }

  async function read(
    id: string,
  ): Promise<{ conversation: AgentConversation; bodyHash: string } | undefined> {
    const answer = objectOf(
      await backend()?.projectAgentConversation?.({ projectId, conversationId: id, includeMetadata: true }),
    );
    const { conversation, bodyHash: hash } = answer;
    if (!isObject(conversation) || !isText(hash)) return undefined;
    const messages = listOf(conversation.messages) as AgentChatMessage[];
    return { conversation: { ...conversation, messages } as unknown as AgentConversation, bodyHash: hash };
  }

  async function load(): Promise<void> {
    try {
      const index = objectOf(await backend()?.projectAgentSessionIndex?.({ projectId }));
      const known = listOf(index.conversations).map(objectOf);
      const open = known.find((entry) => entry.canvasId === canvasId && entry.status === 'open');
      const taken = new Set([...known.map(({ id }) => id), ...listOf(index.deleted)]);
      const stored = open && (await read(String(open.id)));
      bodyHash = stored?.bodyHash;
      written = stored?.conversation;
      state.setState({ status: 'ready', conversation: stored?.conversation ?? newConversation(taken) });
    } catch (error) {
      // An empty conversation in its place would overwrite it.
      state.setState({ status: 'unavailable', saveFailure: error });
    }
  }

  function update(change: (messages: readonly AgentChatMessage[]) => readonly AgentChatMessage[]): void {
    const { conversation } = state.getState();
    if (!conversation) return;
    const messages = change(conversation.messages);
    if (messages === conversation.messages) return;
    state.setState({ conversation: { ...conversation, messages, updatedAt: Date.now() } });
    schedule();
  }

  function schedule(): void {
    writing ??= write().finally(() => {
      writing = undefined;
      const { conversation, saveFailure } = state.getState();
      if (conversation !== written && !saveFailure) schedule();
      else void leaveClosed();
    });
  }

  /** It was put away elsewhere: what was said here is in it, and the canvas has another one. */
  async function leaveClosed(): Promise<void> {
    const { conversation } = state.getState();
    if (conversation?.status === 'closed' && conversation === written) await load();
  }

  const isStreaming = ({ messages }: AgentConversation) =>
    messages.some(({ status }) => status === 'running');

  async function write(): Promise<void> {
    const { conversation } = state.getState();
    if (!conversation || conversation === written) return;
    try {
      await send();
      state.setState({ saveFailure: undefined });
      if (isStreaming(conversation)) await pause(STREAM_PAUSE_MS);
    } catch (error) {
      state.setState({ saveFailure: error });
    }
  }

  async function send(): Promise<void> {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
      const conversation = state.getState().conversation!;
      const answer = await writeOnNewest(backend(), projectId, (expectedRevision) => {
        // Of none: another window may have begun one under the same name since.
        const given = { projectId, conversation, expectedRevision, baseBodyHash: bodyHash ?? '' };
        return backend()?.projectUpsertAgentConversation?.(given);
      });
      if (answer.ok === true) {
        bodyHash = String(answer.bodyHash);
        written = conversation;
        return;
      }
      if (answer.error !== 'conversation_body_conflict') throw failure(String(answer.error));
      await takeOthers(conversation.id);
    }
    throw failure('AGENT_CONVERSATION_BUSY');
  }

  /** Ours on top of what another window has written meanwhile. */
  async function takeOthers(id: string): Promise<void> {
    const stored = await read(id);
    // It was deleted.
    if (!stored && written) return load();
    if (!stored || stored.bodyHash === bodyHash) return;
    bodyHash = stored.bodyHash;
    const { conversation } = state.getState();
    if (!conversation) return;
    const theirs = stored.conversation.messages;
    const messages = mergedMessages(written?.messages ?? [], conversation.messages, theirs);
    const isTheirs =
      messages.length === theirs.length && messages.every((message, at) => message === theirs[at]);
    written = stored.conversation;
    state.setState({
      conversation: isTheirs ? stored.conversation : { ...stored.conversation, messages },
    });
  }

  return Object.freeze({
    state,
    load,
    async refresh() {
      const { conversation, status } = state.getState();
      if (status !== 'ready' || !conversation || writing) return;
      const isUnused = !written && conversation.messages.length === 0;
      await (isUnused ? load() : takeOthers(conversation.id));
      await leaveClosed();
    },
    add: (...messages: readonly AgentChatMessage[]) => update((known) => [...known, ...messages]),
    change: (id: string, change: (message: AgentChatMessage) => AgentChatMessage) =>
      update((known) => {
        const at = known.findIndex((message) => message.id === id);
        return at < 0 ? known : known.with(at, change(known[at]!));
      }),
    async flush() {
      const { status } = state.getState();
      if (status !== 'ready') return;
      for (let tries = 0; tries < 2 && state.getState().conversation !== written; tries += 1) {
        await writing;
        if (state.getState().conversation !== written) await write();
      }
      const { saveFailure, conversation } = state.getState();
      if (saveFailure && conversation !== written) throw saveFailure;
    },
  });
}

/** What we have changed or added since the last common state, and everything else as it is stored now. */
export function mergedMessages(
  base: readonly AgentChatMessage[],
  own: readonly AgentChatMessage[],
  stored: readonly AgentChatMessage[],
): AgentChatMessage[] {
  const before = new Map(base.map((message) => [message.id, message]));
  const changed = new Map(
    own.filter((message) => before.get(message.id) !== message).map((message) => [message.id, message]),
  );
  const there = new Set(stored.map(({ id }) => id));
  const added = [...changed.values()].filter(({ id }) => !there.has(id));
  const kept = stored.map((message) => changed.get(message.id) ?? message);
  return [...kept, ...added].sort((one, other) => one.createdAt - other.createdAt);
}
