// The conversations of one canvas: which there are, which one is shown, and what becomes of them. One that is left goes on
// answering where it is.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AgentChatMessage, AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { branchTitle, NEW_CONVERSATION_TITLE } from '../../../config/contracts/agents/conversation-title.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { type ConversationStore, createConversationStore } from './conversation-store.ts';
import { followConversations } from './open-conversations.ts';

/** What works on one conversation. */
export interface Thread {
  readonly conversation: ConversationStore;
  open(): Promise<void>;
  isBusy(): boolean;
}

export interface ThreadEntry {
  id: string;
  title: string;
  createdAt: number;
}

export interface ThreadsState<Own extends Thread> {
  status: 'loading' | 'ready' | 'unavailable';
  /** The newest first. */
  entries: readonly ThreadEntry[];
  active: Own | undefined;
  /** What the last wish met with. */
  problem: string | undefined;
}

export interface Threads<Own extends Thread> {
  readonly state: StoreApi<ThreadsState<Own>>;
  open(): Promise<void>;
  create(): Promise<void>;
  select(id: string): Promise<void>;
  rename(title: string): Promise<boolean>;
  /** A conversation of its own with everything up to a message. */
  fork(messageId: string): Promise<void>;
  /** Into the list of those that can be taken up again. */
  putAway(): Promise<void>;
}

export interface ThreadsHost<Own extends Thread> {
  backend(): LocalBackend | undefined;
  projectId: string;
  canvasId: string;
  threadOf(conversation: ConversationStore): Own;
}

const MAX_ID = 120;
const UNSAVED = '当前对话的草稿暂时无法保存，请稍后重试切换。';
const UNREADABLE = '对话记录暂时无法读取，请重试切换。';
const NOT_PUT_AWAY = '对话暂时无法归档，请稍后重试。';
const GONE = '当前对话已归档或删除，请选择其他对话或新建对话。';

export function createThreads<Own extends Thread>({
  backend,
  projectId,
  canvasId,
  threadOf,
}: ThreadsHost<Own>): Threads<Own> {
  const known = new Map<string, Own>();
  const state = createStore<ThreadsState<Own>>(() => ({
    status: 'loading',
    entries: [],
    active: undefined,
    problem: undefined,
  }));
  /** The ids of all conversations that there are or were: none of them may be written over. */
  const taken = new Set<unknown>();
  let wishes = 0;
  let putAwayHere: Own | undefined;

  async function readIndex(): Promise<ThreadEntry[]> {
    const index = objectOf(await backend()?.projectAgentSessionIndex?.({ projectId }));
    const all = listOf(index.conversations).map(objectOf);
    for (const id of [...all.map((entry) => entry.id), ...listOf(index.deleted)]) taken.add(id);
    return all
      .filter((entry) => entry.status === 'open' && (entry.canvasId ?? projectId) === canvasId)
      .map(({ id, title, createdAt }) => ({
        id: String(id),
        title: textOf(title),
        createdAt: Number(createdAt),
      }));
  }

  function keep(given: AgentConversation | string): Own {
    const thread = threadOf(createConversationStore({ backend, projectId, given }));
    const { conversation } = thread;
    known.set(conversation.id, thread);
    taken.add(conversation.id);
    conversation.state.subscribe(({ status, conversation: now }, before) => {
      if (status === 'gone' && before.status !== 'gone') void leave(thread);
      else if (now && now.title !== before.conversation?.title) list(entryOf(now));
    });
    return thread;
  }

  const entryOf = ({ id, title, createdAt }: AgentConversation): ThreadEntry => ({ id, title, createdAt });

  function list(...entries: readonly ThreadEntry[]): void {
    const ids = new Set(entries.map(({ id }) => id));
    const others = state.getState().entries.filter(({ id }) => !ids.has(id));
    state.setState({ entries: [...entries, ...others].sort((a, b) => b.createdAt - a.createdAt) });
  }

  function start(members: Partial<AgentConversation> = {}): void {
    const now = Date.now();
    const usual = `chat_canvas_${projectId}_${canvasId}`;
    // Providers take plain ids of this length at most.
    const isFree = usual.length <= MAX_ID && !taken.has(usual);
    const id = isFree ? usual : `chat_${now}_${Math.random().toString(36).slice(2, 7)}`;
    const own = { id, projectId, canvasId, title: NEW_CONVERSATION_TITLE, createdAt: now, updatedAt: now };
    const conversation = { ...own, providerSessions: {}, status: 'open', messages: [], ...members } as const;
    const active = keep(conversation);
    list(entryOf(conversation));
    state.setState({ status: 'ready', active, problem: undefined });
  }

  /** With words that are to be kept at once. */
  function startWith(members: Partial<AgentConversation>): void {
    start(members);
    state.getState().active?.conversation.edit({ updatedAt: Date.now() });
  }

  const isUnused = (thread: Own | undefined): boolean =>
    thread?.conversation.state.getState().conversation?.messages.length === 0;

  /** It is no longer there: the next one is shown, and why. */
  async function leave(thread: Own): Promise<void> {
    const { id } = thread.conversation;
    known.delete(id);
    const entries = state.getState().entries.filter((entry) => entry.id !== id);
    state.setState({ entries });
    // What was said after it had gone begins another one.
    const messages = thread.conversation.unsaved();
    if (messages.length > 0) startWith({ messages });
    if (state.getState().active !== thread) return;
    const next = entries[0];
    if (next) await show(next.id);
    else start();
    if (thread !== putAwayHere) state.setState({ problem: GONE });
  }

  async function show(id: string): Promise<void> {
    wishes += 1;
    const own = wishes;
    const thread = known.get(id) ?? keep(id);
    await thread.open();
    if (own !== wishes) return;
    const isThere = thread.conversation.state.getState().status === 'ready';
    if (!isThere) known.delete(id);
    state.setState(isThere ? { active: thread, problem: undefined } : { problem: UNREADABLE });
  }

  /** False when what is being written could get lost. */
  async function saved(): Promise<boolean> {
    try {
      await state.getState().active?.conversation.flush();
      return true;
    } catch {
      state.setState({ problem: UNSAVED });
      return false;
    }
  }

  const threads: Threads<Own> = Object.freeze({
    state,
    async open() {
      try {
        const [newest, ...others] = await readIndex();
        if (!newest) return start();
        list(newest, ...others);
        await show(newest.id);
        state.setState({ status: state.getState().active ? 'ready' : 'unavailable' });
      } catch {
        state.setState({ status: 'unavailable' });
      }
    },
    async create() {
      if (!isUnused(state.getState().active) && (await saved())) start();
    },
    async select(id: string) {
      if (id !== state.getState().active?.conversation.id && !(await saved())) return;
      await show(id);
    },
    async rename(title: string) {
      const { active } = state.getState();
      if (!active || active.isBusy()) return false;
      active.conversation.edit({ title });
      await active.conversation.flush();
      return true;
    },
    async fork(messageId: string) {
      const { active, entries } = state.getState();
      const source = active?.conversation.state.getState().conversation;
      if (!source || active?.isBusy() || !(await saved())) return;
      const title = branchTitle(source.title, new Set(entries.map((entry) => entry.title)));
      const messages = messagesUpTo(source.messages, messageId);
      if (messages.length === 0) return;
      startWith({ title, messages });
    },
    async putAway() {
      const { active } = state.getState();
      if (!active || active.isBusy()) return;
      const { conversation } = active;
      const now = Date.now();
      try {
        if (isUnused(active)) return;
        putAwayHere = active;
        conversation.edit({ status: 'closed', archivedAt: now, updatedAt: now });
        await conversation.flush();
      } catch {
        putAwayHere = undefined;
        conversation.edit({ status: 'open', archivedAt: undefined });
        state.setState({ problem: NOT_PUT_AWAY });
      }
    },
  });

  followConversations({
    projectId,
    canvasId,
    select: threads.select,
    flush: () => Promise.all([...known.values()].map(({ conversation }) => conversation.flush())),
    async refresh() {
      const { status, active } = state.getState();
      if (status === 'loading') return;
      const entries = await readIndex().catch(() => undefined);
      if (!entries) return;
      const ids = new Set(entries.map(({ id }) => id));
      const unsaved = state.getState().entries.filter(({ id }) => !ids.has(id) && known.has(id));
      state.setState({ entries: [...entries, ...unsaved].sort((a, b) => b.createdAt - a.createdAt) });
      if (isUnused(active) && entries[0] && !ids.has(active?.conversation.id ?? ''))
        await show(entries[0].id);
      await Promise.all([...known.values()].map(({ conversation }) => conversation.refresh()));
    },
  });
  return threads;
}

/** With everything that was done for the answers among them. */
function messagesUpTo(messages: readonly AgentChatMessage[], messageId: string): AgentChatMessage[] {
  const shown = messages.filter(({ parentId }) => !parentId);
  const at = shown.findIndex(({ id }) => id === messageId);
  const kept = new Set(shown.slice(0, at + 1).map(({ id }) => id));
  return messages.filter(({ id, parentId }) => kept.has(parentId ?? id));
}
