// One conversation as this page has it. Every change is written to the project: one write runs and one waits, however
// fast the words come. Two windows that write to it keep what both have said.
import { createStore, type StoreApi } from 'zustand/vanilla';
import {
  type AgentChatMessage,
  type AgentConversation,
  VIEW_KEYS,
} from '../../../config/contracts/agents/chat-message.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  pick,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { writeOnNewest } from '../journal/write-on-newest.ts';

export interface ConversationState {
  /** Gone: it was put away or deleted elsewhere. */
  status: 'loading' | 'ready' | 'unavailable' | 'gone';
  conversation: AgentConversation | undefined;
  /** Why the newest words are only here. */
  saveFailure: unknown;
}

export interface ConversationStore {
  readonly id: string;
  readonly state: StoreApi<ConversationState>;
  load(): Promise<void>;
  /** Takes what another window has written. */
  refresh(): Promise<void>;
  add(...messages: readonly AgentChatMessage[]): void;
  /** Unchanged messages stay the same objects. */
  change(id: string, change: (message: AgentChatMessage) => AgentChatMessage): void;
  /** Of the conversation itself: its title, its state, the words that are being written. */
  edit(members: JsonObject): void;
  /** What was said here and is in no project yet. */
  unsaved(): AgentChatMessage[];
  /** Settles when everything that was said is in the project. */
  flush(): Promise<void>;
}

export interface ConversationHost {
  backend(): LocalBackend | undefined;
  projectId: string;
  /** The id of one that the project has, or a new one. It is written with its first words. */
  given: AgentConversation | string;
}

const ATTEMPTS = 4;
/** Words stream in much faster than anybody could lose them. */
const STREAM_PAUSE_MS = 1000;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export function createConversationStore({ backend, projectId, given }: ConversationHost): ConversationStore {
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
    if (state.getState().status === 'ready') return;
    try {
      const stored = await read(ownId);
      bodyHash = stored?.bodyHash;
      written = stored?.conversation;
      state.setState({ status: stored ? 'ready' : 'gone', conversation: written, saveFailure: undefined });
    } catch (error) {
      // An empty conversation in its place would overwrite it.
      state.setState({ status: 'unavailable', saveFailure: error });
    }
  }

  function update(change: (messages: readonly AgentChatMessage[]) => readonly AgentChatMessage[]): void {
    const { conversation } = state.getState();
    if (!conversation) return;
    const messages = change(conversation.messages);
    if (messages !== conversation.messages) edit({ messages, updatedAt: Date.now() });
  }

  function edit(members: JsonObject): void {
    const { conversation } = state.getState();
    if (!conversation) return;
    state.setState({ conversation: { ...conversation, ...members } });
    schedule();
  }

  function schedule(): void {
    writing ??= write().finally(() => {
      writing = undefined;
      const { conversation, saveFailure } = state.getState();
      if (state.getState().status === 'gone') return;
      if (conversation !== written && !saveFailure) schedule();
      else leaveClosed();
    });
  }

  /** It was put away, here or elsewhere, and everything that was said is in it. */
  function leaveClosed(): void {
    const { conversation } = state.getState();
    if (conversation?.status === 'closed' && conversation === written) state.setState({ status: 'gone' });
  }

  const isStreaming = ({ messages }: AgentConversation) =>
    messages.some(({ status }) => status === 'running');

  async function write(): Promise<void> {
    const { conversation } = state.getState();
    if (!conversation || conversation === written) return;
    try {
      const isView = isOnlyView(conversation);
      if (!isView || !(await sendView(conversation))) await send();
      state.setState({ saveFailure: undefined });
      if (isView || isStreaming(conversation)) await pause(STREAM_PAUSE_MS);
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

  /** A draft goes without the words that were said; false where they must go along. */
  async function sendView(conversation: AgentConversation): Promise<boolean> {
    const view = pick(conversation, VIEW_KEYS);
    const answer = await writeOnNewest(backend(), projectId, (expectedRevision) =>
      backend()?.projectUpdateAgentConversationView?.({
        projectId,
        conversationId: ownId,
        view,
        bodyHash,
        expectedRevision,
      }),
    );
    if (answer.ok === true) written = conversation;
    return answer.ok === true;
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
    if (!stored && written) state.setState({ status: 'gone' });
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
    id: ownId,
    state,
    load,
    edit,
    unsaved() {
      const known = new Set(written?.messages);
      return (state.getState().conversation?.messages ?? []).filter((message) => !known.has(message));
    },
    async refresh() {
      const { conversation, status } = state.getState();
      if (status !== 'ready' || !conversation || writing) return;
      await takeOthers(conversation.id);
      leaveClosed();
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
