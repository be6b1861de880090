// The conversations of a project as one of its canvases shows them: which there are, which one is in sight, and what becomes of
// them. One that is left goes on answering where it is; one of another canvas opens that canvas.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { NEW_CONVERSATION_TITLE } from '../../../config/contracts/agents/conversation-title.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { equalJson, pick } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { followConversations, takeWantedConversation } from '../../chat/open-conversations.ts';
import { withExitGuard } from '../../persistence/persistence-registry.ts';
import { branchOf } from './conversation-branch.ts';
import {
  createConversationIndex,
  emptyConversation,
  newestFirst,
  type ThreadEntry,
} from './conversation-index.ts';
import { type AgentConversationStore, createConversationStore } from './conversation-store.ts';
import { BODY_MISSING } from './conversation-writer.ts';
import { DRAFT_KEYS, isBlankDraft } from './merged-conversation.ts';
import { allQueue } from './message-queue.ts';
import { putConversationAway, tellNotArchived } from './put-away.ts';
import type { UnsavedConversation, UnsavedCopies } from './unsaved-copies.ts';

/** What goes on in a conversation: it is being answered, and may wait for the user's word. */
export type ThreadWork = 'answering' | 'asking';

/** What works on one conversation. */
export interface Thread {
  readonly conversation: AgentConversationStore;
  open(): Promise<void>;
  isBusy(): boolean;
  work(): ThreadWork | undefined;
  /** Tells whenever that may have changed. */
  onWork(tell: () => void): void;
}

export interface ThreadsState<Own extends Thread> {
  status: 'loading' | 'ready' | 'unavailable';
  /** What was used last stands first. */
  entries: readonly ThreadEntry[];
  active: Own | undefined;
  /** Of those in which something goes on, by their ids. */
  work: ReadonlyMap<string, ThreadWork>;
  /** Another one was chosen and is on its way: what is written now isn't meant for the one in sight. */
  isSwitching: boolean;
  /** What the last wish met with. */
  problem: string | undefined;
}

export interface Threads<Own extends Thread> {
  readonly state: StoreApi<ThreadsState<Own>>;
  hydrateProject(): Promise<void>;
  create(): Promise<void>;
  /** Those of this canvas in which something was under way when their window closed, opened without being shown. */
  openInterrupted(): Promise<readonly Own[]>;
  /** A conversation for work that nobody has to watch: the one in sight stays. */
  begin(title: string): Promise<Own>;
  select(id: string): Promise<void>;
  /** The one in sight, unless another is named. False while it is at work. */
  rename(title: string, id?: string): Promise<boolean>;
  /** A conversation of its own with everything up to a message. */
  fork(messageId: string): Promise<void>;
  /** Into the list of those that can be taken up again: the one in sight, unless another is named. */
  archive(id?: string): Promise<void>;
}

export interface ThreadsHost<Own extends Thread> {
  backend(): LocalBackend;
  projectId: string;
  canvasId: string;
  threadOf(conversation: AgentConversationStore): Own;
  /** With that conversation in sight. */
  openCanvas?(canvasId: string, conversationId: string): void;
  copies?: UnsavedCopies;
  onWritten?(conversationId: string, isView?: boolean): void;
}

const UNSAVED = '当前对话的草稿暂时无法保存，请稍后重试切换。';
const LOST = '这段对话的内容已经丢失，可以在这里重新开始。';
const UNREADABLE = '对话记录暂时无法读取，请重试切换。';
const NOT_PUT_AWAY = '对话暂时无法归档，请稍后重试。';
const GONE = '当前对话已归档或删除，请选择其他对话或新建对话。';
const SWITCHING = '对话正在切换或归档，请稍后重试退出。';
/** Beside those that are in sight, at work or unsaved. */
const MAX_LOADED = 5;

export function createThreads<Own extends Thread>({
  backend,
  projectId,
  canvasId,
  threadOf,
  openCanvas,
  copies,
  onWritten,
}: ThreadsHost<Own>): Threads<Own> {
  const known = new Map<string, Own>();
  const index = createConversationIndex(projectId, backend);
  const state = createStore<ThreadsState<Own>>(() => ({
    status: 'loading',
    entries: index.remembered(),
    active: undefined,
    work: new Map(),
    isSwitching: false,
    problem: undefined,
  }));
  state.subscribe(({ entries }, before) => {
    if (entries !== before.entries) index.remember(entries);
  });
  let wishes = 0;
  let switches = 0;
  /** Whose words were missing when it was chosen last. */
  let missed: string | undefined;
  let putAwayHere: Own | undefined;
  /** Begun because the person wanted another one. */
  let begunByHand: Own | undefined;

  const ofThisCanvas = (entries = state.getState().entries) =>
    entries.filter((entry) => entry.canvasId === canvasId);

  function keep(given: AgentConversation | string, left?: UnsavedConversation, isLost = false): Own {
    const host = {
      backend,
      projectId,
      given,
      isLost,
      ...(copies && { copies }),
      ...(left && { left }),
      ...(onWritten && { onWritten }),
    };
    const thread = threadOf(createConversationStore(host));
    const { conversation } = thread;
    known.set(conversation.id, thread);
    index.take(conversation.id);
    thread.onWork(lookAtWork);
    conversation.state.subscribe(({ status, conversation: now }, before) => {
      if (status === 'gone' && before.status !== 'gone') void leave(thread);
      else if (now && isListedOtherwise(now, before.conversation)) list(entryOf(now));
    });
    return thread;
  }

  function lookAtWork(): void {
    const work = new Map<string, ThreadWork>();
    for (const [id, thread] of known) {
      const now = thread.work();
      if (now) work.set(id, now);
    }
    if (!equalJson([...work], [...state.getState().work])) state.setState({ work });
  }

  const entryOf = ({ id, title, createdAt, updatedAt }: AgentConversation): ThreadEntry => ({
    id,
    title,
    createdAt,
    updatedAt,
    canvasId,
  });
  const isListedOtherwise = (now: AgentConversation, before: AgentConversation | undefined) =>
    now.title !== before?.title || now.updatedAt !== before.updatedAt;

  function list(...entries: readonly ThreadEntry[]): void {
    const ids = new Set(entries.map(({ id }) => id));
    const others = state.getState().entries.filter(({ id }) => !ids.has(id));
    state.setState({ entries: newestFirst([...entries, ...others]) });
  }

  function start(members: Partial<AgentConversation> = {}): void {
    state.setState({ status: 'ready', active: add(members), problem: undefined });
  }

  /** The one that a canvas has without anybody asking for it. */
  function ensure(): void {
    const id = index.defaultId(canvasId);
    start(id ? { id } : {});
  }

  function add(members: Partial<AgentConversation>): Own {
    if (!PROJECT_ID.test(projectId)) throw failure('AGENT_CONVERSATION_PROJECT_INVALID');
    if (!PROJECT_ID.test(canvasId)) throw failure('AGENT_CONVERSATION_CANVAS_INVALID');
    const now = Date.now();
    const id = index.newId(now);
    const entry = { id, canvasId, title: NEW_CONVERSATION_TITLE, createdAt: now, updatedAt: now };
    const conversation = { ...emptyConversation(projectId, entry), ...members };
    const thread = keep(conversation);
    list(entryOf(conversation));
    return thread;
  }

  /** One whose words are lost still has its name. Nothing is written until something is changed in it. */
  function beginAnew(id: string): Own | undefined {
    const entry = ofThisCanvas().find((each) => each.id === id);
    return entry && keep(emptyConversation(projectId, entry), undefined, true);
  }

  const isReady = ({ conversation }: Own) => conversation.state.getState().status === 'ready';
  const isMissing = ({ conversation }: Own): boolean => {
    const { status, saveFailure } = conversation.state.getState();
    return status === 'unavailable' && failureOf(saveFailure).code === BODY_MISSING;
  };

  /** With words that are to be kept at once. */
  function addWith(members: Partial<AgentConversation>): Own {
    const thread = add(members);
    thread.conversation.edit({ updatedAt: Date.now() });
    return thread;
  }

  /** Nothing was said in it, nothing is being written, and nobody gave it a name. */
  function isUnused(thread: Own | undefined): boolean {
    const conversation = thread?.conversation.state.getState().conversation;
    if (!conversation || conversation.title !== NEW_CONVERSATION_TITLE) return false;
    return conversation.messages.length === 0 && isBlankDraft(conversation);
  }

  /** Those that nobody looks at give way to those that were used last. */
  function trim(): void {
    const usedAt = ({ conversation }: Own) => conversation.state.getState().conversation?.updatedAt ?? 0;
    const idle = [...known.values()]
      .filter((thread) => thread.conversation.state.getState().status === 'ready')
      .filter((thread) => thread !== state.getState().active && isIdle(thread))
      .sort((one, other) => usedAt(other) - usedAt(one));
    for (const thread of idle.slice(MAX_LOADED)) thread.conversation.unload();
  }

  const isIdle = (thread: Own): boolean =>
    !thread.isBusy() &&
    allQueue(thread.conversation).every(({ status }) => status !== 'queued' && status !== 'sending');

  /** What a window that was killed has left goes into the project. */
  async function takeUpLeft(entries: readonly ThreadEntry[]): Promise<void> {
    const all = (await copies?.leftIn(projectId)) ?? [];
    const own = all.filter(({ conversationId: id, members }) => {
      const entry = entries.find((each) => each.id === id);
      return (entry?.canvasId ?? members.canvasId) === canvasId;
    });
    for (const left of own) {
      const thread = keep(left.conversationId, left);
      await thread.open();
      const { status, conversation } = thread.conversation.state.getState();
      if (status === 'gone') {
        known.delete(left.conversationId);
        await copies?.forget(left);
      } else if (conversation) list(entryOf(conversation));
    }
  }

  /** What was said after it had gone begins another one, and what is being written when it is deleted elsewhere. */
  function keptOf({ conversation }: Own, isInSight: boolean): Partial<AgentConversation> | undefined {
    const messages = conversation.unsaved();
    const known = conversation.state.getState().conversation;
    const isWritten = isInSight && known?.status !== 'closed' && !isBlankDraft(known ?? {});
    if (messages.length === 0 && !isWritten) return undefined;
    return { messages, ...(isWritten && pick(known!, DRAFT_KEYS)) };
  }

  /** It is no longer there: the next one is shown, and why. */
  async function leave(thread: Own): Promise<void> {
    const { id } = thread.conversation;
    known.delete(id);
    const entries = state.getState().entries.filter((entry) => entry.id !== id);
    state.setState({ entries });
    const isInSight = state.getState().active === thread;
    const kept = keptOf(thread, isInSight);
    const begun = kept && addWith(kept);
    if (!isInSight) return;
    if (begun) state.setState({ active: begun });
    else await showFirst(ofThisCanvas(entries));
    if (thread !== putAwayHere) state.setState({ problem: GONE });
  }

  /** Answers why it is not shown: its words are missing for now, or something else keeps it. */
  async function show(id: string, isChosen = false): Promise<'missing' | 'kept' | undefined> {
    wishes += 1;
    const own = wishes;
    const left = state.getState().active;
    const thread = await opened(id);
    if (own !== wishes) return undefined;
    const isLeft = isChosen && left !== thread && thread.conversation.state.getState().status === 'ready';
    if (isLeft && (state.getState().active !== left || !(await saved()))) return 'kept';
    if (own !== wishes) return undefined;
    const isThere = isReady(thread);
    if (!isThere) known.delete(id);
    const before = state.getState().active;
    state.setState(isThere ? { active: thread, problem: undefined } : { problem: UNREADABLE });
    if (isThere && before !== thread && isUnused(before)) forgetUnused(before!);
    trim();
    if (isThere) return undefined;
    return isMissing(thread) ? 'missing' : 'kept';
  }

  /** One whose words can't be found keeps nobody from the others. */
  async function showFirst(entries: readonly ThreadEntry[]): Promise<void> {
    for (const { id } of entries) if ((await show(id)) !== 'missing') return;
    ensure();
    if (entries.length > 0) state.setState({ problem: UNREADABLE });
  }

  /** Words may be away for a moment: only who chooses it once more gets it without them. */
  async function choose(id: string): Promise<void> {
    const kept = await show(id, true);
    if (!kept) touch(id);
    const isLost = kept === 'missing' && missed === id;
    missed = kept === 'missing' && !isLost ? id : undefined;
    if (isLost && beginAnew(id) && !(await show(id, true))) state.setState({ problem: LOST });
  }

  /** It is the one to begin with the next time. */
  function touch(id: string): void {
    const thread = known.get(id);
    if (thread && thread === state.getState().active && !isUnused(thread)) {
      thread.conversation.edit({ updatedAt: Date.now() });
    }
  }

  /** One that was begun and not used leaves no trace. */
  function forgetUnused({ conversation }: Own): void {
    if (index.isStored(conversation.id)) return;
    known.delete(conversation.id);
    index.leave(conversation.id);
    state.setState(({ entries }) => ({ entries: entries.filter(({ id }) => id !== conversation.id) }));
  }

  /** False when what is being written could get lost. */
  async function saved(): Promise<boolean> {
    if (await isSaved(state.getState().active)) return true;
    state.setState({ problem: UNSAVED });
    return false;
  }

  const isSaved = async (thread: Own | undefined): Promise<boolean> => {
    try {
      await thread?.conversation.flush();
      return true;
    } catch {
      return false;
    }
  };

  /** With its words; the one in sight where none is named. */
  async function named(id?: string): Promise<Own | undefined> {
    const { active, entries } = state.getState();
    if (id === undefined || id === active?.conversation.id) return active;
    if (!entries.some((entry) => entry.id === id && entry.canvasId === canvasId)) return undefined;
    const thread = await opened(id);
    if (isMissing(thread)) return beginAnew(id);
    return isReady(thread) ? thread : undefined;
  }

  async function opened(id: string): Promise<Own> {
    const thread = known.get(id) ?? keep(id);
    await thread.open();
    return thread;
  }

  let opening: Promise<void> | undefined;
  async function read(): Promise<void> {
    try {
      const entries = await index.read();
      state.setState({ entries });
      await takeUpLeft(entries);
      const own = ofThisCanvas();
      const wanted = takeWantedConversation(projectId, canvasId);
      await showFirst(own.toSorted((one, other) => Number(other.id === wanted) - Number(one.id === wanted)));
      state.setState({ status: state.getState().active ? 'ready' : 'unavailable' });
    } catch {
      state.setState({ status: 'unavailable' });
    }
  }

  const threads: Threads<Own> = Object.freeze({
    state,
    hydrateProject() {
      // The column beside the canvas and what a card hands over may both ask for it.
      opening ??= read().finally(() => {
        opening = undefined;
      });
      return opening;
    },
    async create() {
      const left = state.getState().active;
      // At once: what is written next is meant for the new one, however long the other takes to be saved.
      if (!isUnused(left)) start();
      const begun = state.getState().active;
      begunByHand = begun;
      if (begun === left || (await isSaved(left))) return;
      if (state.getState().active !== begun || !isUnused(begun)) return;
      state.setState({ active: left, problem: UNSAVED });
      forgetUnused(begun!);
    },
    async openInterrupted() {
      const left = await index.unsettled();
      if (left.length === 0) return [];
      if (state.getState().status !== 'ready') await threads.hydrateProject();
      const own = ofThisCanvas().filter(({ id }) => left.includes(id));
      return (await Promise.all(own.map(({ id }) => opened(id)))).filter(isReady);
    },
    async begin(title: string) {
      if (state.getState().status !== 'ready') await threads.hydrateProject();
      const thread = add({ title });
      thread.conversation.edit({ updatedAt: Date.now() });
      return thread;
    },
    select: withExitGuard(async (id: string) => {
      const entry = state.getState().entries.find((each) => each.id === id);
      switches += 1;
      state.setState({ isSwitching: true });
      try {
        if (!entry || entry.canvasId === canvasId) await choose(id);
        else if (await saved()) openCanvas?.(entry.canvasId, id);
      } finally {
        switches -= 1;
        state.setState({ isSwitching: switches > 0 });
      }
    }, SWITCHING),
    async rename(title: string, id?: string) {
      const thread = await named(id);
      if (!thread || thread.isBusy()) return false;
      thread.conversation.edit({ title });
      await thread.conversation.flush();
      return true;
    },
    async fork(messageId: string) {
      const { active, entries } = state.getState();
      const source = active?.conversation.state.getState().conversation;
      if (!source || active?.isBusy() || !(await saved())) return;
      const branch = branchOf(source, messageId, new Set(entries.map((entry) => entry.title)));
      if (!branch) throw failure('AGENT_CONVERSATION_MESSAGE_NOT_FOUND');
      state.setState({ active: addWith(branch), problem: undefined });
    },
    archive: withExitGuard(async (id?: string) => {
      const thread = await named(id);
      if (!thread || thread.isBusy()) return;
      if (isUnused(thread) && !index.isStored(thread.conversation.id)) return;
      const isInSight = thread === state.getState().active;
      // It gives its place only to one that can be read.
      const [next] = isInSight ? ofThisCanvas().filter((entry) => entry.id !== thread.conversation.id) : [];
      const beside = next && (await opened(next.id));
      if (beside && !isReady(beside) && !isMissing(beside)) return state.setState({ problem: NOT_PUT_AWAY });
      if (isInSight && state.getState().active !== thread) return;
      if (isInSight) putAwayHere = thread;
      await putConversationAway(thread.conversation).catch((error) => {
        if (!isInSight) return tellNotArchived(thread.conversation, error);
        putAwayHere = undefined;
        state.setState({ problem: NOT_PUT_AWAY });
      });
    }, SWITCHING),
  });

  /** False where it can't be read. */
  async function refreshIndex(): Promise<boolean> {
    const { status, active } = state.getState();
    const entries = status === 'loading' ? undefined : await index.read().catch(() => undefined);
    if (!entries) return false;
    const ids = new Set(entries.map(({ id }) => id));
    const isHere = (id: string) => known.get(id)?.conversation.state.getState().status === 'ready';
    const unsaved = state.getState().entries.filter(({ id }) => !ids.has(id) && isHere(id));
    state.setState({ entries: newestFirst([...entries, ...unsaved]) });
    const [newest] = ofThisCanvas(entries);
    const isSpare = active !== begunByHand && isUnused(active) && !ids.has(active?.conversation.id ?? '');
    if (isSpare && newest) await show(newest.id);
    return true;
  }

  followConversations({
    projectId,
    canvasId,
    select: threads.select,
    flush: () => Promise.all([...known.values()].map(({ conversation }) => conversation.flush())),
    keepCopies() {
      for (const { conversation } of known.values()) void conversation.keepCopy();
    },
    async refresh() {
      if (!(await refreshIndex())) return;
      await Promise.all([...known.values()].map(({ conversation }) => conversation.refresh()));
    },
    expectNews: (id: string) => known.get(id)?.conversation.expectNews(),
    async refreshOne(id: string) {
      const thread = known.get(id);
      const before = thread?.conversation.state.getState().conversation?.title;
      await thread?.conversation.refresh();
      // Its name may be another one, or it is new.
      if (!thread || thread.conversation.state.getState().conversation?.title !== before)
        await refreshIndex();
    },
    isIdle: () =>
      [...known.values()].every(
        (thread) => isIdle(thread) && (thread.conversation.isSaved() || isUnused(thread)),
      ),
    unload() {
      for (const { conversation } of known.values()) conversation.unload();
    },
    reload: async () => state.getState().active?.open(),
  });
  return threads;
}
