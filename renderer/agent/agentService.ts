// The conversations of a canvas as the page has them: what is written in them, what waits, and what is answered.
import type { StoreApi } from 'zustand/vanilla';
import type { ComposerReference } from '../../config/contracts/agents/composer-references.ts';
import { draftOf } from '../../config/contracts/agents/composer-tokens.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { keepCopiesWhenHidden, shareConversations } from '../chat/open-conversations.ts';
import {
  isPersistencePreparing,
  onPersistencePreparationChange,
} from '../persistence/persistence-registry.ts';
import type { ActionRuntime } from './actions/action-runtime.ts';
import type { AgentPlace } from './agent-place.ts';
import { createAnswering } from './answering.ts';
import type { GoalControl } from './controller/goal-loop.ts';
import type { UserQuestions } from './controller/user-questions.ts';
import { noteBroughtWords } from './conversations/brought-words.ts';
import { registerComposerQuitGuard, whileLoading } from './conversations/composer-quit-guard.ts';
import { type ComposerSession, createComposerSession } from './conversations/composer-session.ts';
import { type ContextMemory, createContextMemory } from './conversations/context-memory.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import {
  type PreparedMessage,
  prepareMessage,
  type WrittenMessage,
} from './conversations/message-preparation.ts';
import { holdPendingQueue, type MessageQueue } from './conversations/message-queue.ts';
import { chosenMediaNote } from './conversations/message-settings.ts';
import { createQueueOwners, type QueueOwners } from './conversations/queue-owners.ts';
import { importAgentAttachments } from './conversations/references/attachments.ts';
import { createMentionables } from './conversations/references/mentionables.ts';
import { createThreads, type Thread, type Threads } from './conversations/threads.ts';
import { createUnsavedCopies } from './conversations/unsaved-copies.ts';
import type { AgentServiceState } from './one-at-a-time.ts';
import type { AgentTask } from './request-values.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';

export interface AgentService extends Thread {
  readonly state: StoreApi<AgentServiceState>;
  readonly composer: ComposerSession;
  /** What a message may point at. */
  candidates(): Promise<ComposerReference[]>;
  /** Of the canvas, while that is in sight. */
  readonly cards: Pick<AgentPlace, 'nodes' | 'onNodes'>;
  /** Sends what is being written; it stays where it can't be taken. While an answer runs it waits for its turn, or comes next. */
  submit(chosen: ChosenProvider, isNext?: boolean): Promise<boolean>;
  /** Settles when the answer has ended, however it did. Fails when the message was not taken. */
  send(message: WrittenMessage, chosen: ChosenProvider): Promise<void>;
  /** Work that the workspace itself has begun. Settles when it has ended, however it did. */
  carryOut(task: AgentTask, chosen: ChosenProvider): Promise<void>;
  /** What waits is sent only when the person says so; what is being answered ends. */
  pauseQueue(isPaused: boolean): void;
  /** Back into the field. */
  takeBack(itemId: string, revision: number): void;
  /** What could not be sent, once more. */
  retryQueued(itemId: string, revision: number): void;
  /** Takes up what was left unfinished when its window closed. */
  resume(chosen: ChosenProvider): Promise<void>;
  /** Takes up what has stopped. It says in the conversation what keeps it. */
  goOn(chosen: ChosenProvider, nameOf?: (provider: string) => string | undefined): Promise<void>;
  /** Of the goal that is worked on, or pauses. */
  controlGoal(control: GoalControl, chosen: ChosenProvider): Promise<void>;
  saveQueue(change: (queue: MessageQueue) => MessageQueue): void;
  /** To the request at work, else before all others that wait. */
  sendNow(itemId: string, revision: number): Promise<void>;
  /** What the agent may only do when the user says so. */
  readonly questions: ActionRuntime['questions'];
  /** Whether a link in an answer would tell its owner something of this project. */
  isTelling(address: string): Promise<boolean>;
  /** What the provider keeps in mind of the conversation. */
  readonly context: ContextMemory;
  /** What a request can't go on without. */
  readonly userQuestions: UserQuestions;
  stop(): Promise<void>;
}

export type AgentThreads = Threads<AgentService>;

/** One for each canvas that was open in this window: an answer goes on while one looks elsewhere. */
export function createAgentServices(placeOf: (projectId: string, canvasId: string) => AgentPlace) {
  const canvases = new Map<string, AgentThreads>();
  const copies = createUnsavedCopies(window);
  keepCopiesWhenHidden(window);
  const owners = createQueueOwners(isPersistencePreparing);
  onPersistencePreparationChange(owners.pump);
  const tellOthers = shareConversations(new BroadcastChannel('fabrio-conversations'));
  return (projectId: string, canvasId: string): AgentThreads => {
    const key = JSON.stringify([projectId, canvasId]);
    const place = placeOf(projectId, canvasId);
    const threads =
      canvases.get(key) ??
      createThreads({
        backend: () => getLocalBackend(),
        projectId,
        canvasId,
        threadOf: (conversation) => createAgentService(place, conversation, owners),
        openCanvas: place.openCanvas,
        copies,
        onWritten: (id, isView) => tellOthers(projectId, id, isView),
      });
    canvases.set(key, threads);
    return threads;
  };
}

/** What this installation has begun goes on after a start, whoever looks on. */
export async function goOnWithInterrupted(
  threads: Pick<AgentThreads, 'openInterrupted'>,
  chosenProvider: AgentPlace['chosenProvider'],
): Promise<void> {
  const left = (await threads.openInterrupted()).filter(({ state }) => state.getState().hasUnfinished);
  const chosen = left.length > 0 ? await chosenProvider() : undefined;
  if (chosen) await Promise.allSettled(left.map((service) => service.resume(chosen)));
}

export function createAgentService(
  place: AgentPlace,
  conversation: AgentConversationStore,
  owners: QueueOwners,
): AgentService {
  const { projectId, canvasId } = place;
  const backend = () => getLocalBackend({ projectId, canvasId });
  const messagesNow = () => conversation.state.getState().conversation?.messages ?? [];
  const mentionables = createMentionables({
    projectId,
    sessionId: conversation.id,
    backend,
    nodes: place.nodes,
    messages: messagesNow,
  });
  const composer = createComposerSession(conversation, projectId, (files) =>
    importAgentAttachments(projectId, canvasId, backend(), files),
  );

  async function prepared(message: WrittenMessage, ignoreStaleSelection: boolean): Promise<PreparedMessage> {
    // Also a card that was only just begun may be the one that is meant.
    if (message.references.length + (message.selection?.nodeIds.length ?? 0) > 0) await place.savePage();
    const structuredById = await mentionables.structuredById(message.references);
    const sent = await prepareMessage(message, {
      projectId,
      canvasId,
      backend: backend(),
      ...(structuredById && { structuredById }),
      ignoreStaleSelection,
    });
    const note = chosenMediaNote(draftOf(message.tokens), message.settings);
    return note ? { ...sent, providerPrompt: `${sent.providerPrompt}\n\n${note}` } : sent;
  }

  const answering = createAnswering({ place, conversation, composer, owners, prepared });
  const { state, isRunning, questions, userQuestions, waiting, controls } = answering;
  registerComposerQuitGuard({ projectId, conversation, state });
  let opening: Promise<void> | undefined;
  let wasOpened = false;

  return Object.freeze({
    conversation,
    state,
    isBusy: isRunning,
    work() {
      const { waiting: approval } = questions.state.getState();
      const isAsking = userQuestions.state.getState().waiting || (approval && !approval.isDecided);
      return isAsking ? 'asking' : isRunning() ? 'answering' : undefined;
    },
    onWork(tell: () => void) {
      for (const each of [state, questions.state, userQuestions.state]) each.subscribe(tell);
    },
    open() {
      if (conversation.state.getState().status === 'ready' && !opening) return Promise.resolve();
      opening ??= whileLoading(async () => {
        waiting.hold();
        await conversation.hydrateConversation();
        if (!wasOpened) await noteBroughtWords(conversation, projectId, backend());
        wasOpened = conversation.state.getState().status === 'ready';
        await answering.settle();
        await waiting.takeUp();
      }).finally(() => {
        opening = undefined;
      });
      return opening;
    },
    saveQueue: waiting.saveQueue,
    sendNow: waiting.sendNow,
    composer,
    cards: place,
    candidates: mentionables.candidates,
    submit: answering.submit,
    send: (message: WrittenMessage, chosen: ChosenProvider) => answering.answer(message, chosen),
    pauseQueue(isPaused: boolean) {
      conversation.edit({ automaticPaused: isPaused || undefined });
      // A goal ends its round first.
      if (isPaused && !state.getState().goal) void answering.end().catch(() => {});
    },
    takeBack: waiting.takeBack,
    retryQueued: waiting.retry,
    resume: answering.resume,
    carryOut: answering.carryOut,
    goOn: controls.goOn,
    controlGoal: controls.control,
    questions,
    isTelling: answering.isTelling,
    context: createContextMemory(answering.transport, { projectId, threadKey: conversation.id }),
    userQuestions,
    async stop() {
      if (isRunning()) waiting.saveQueue(holdPendingQueue);
      owners.cancelQueueClaim(conversation);
      await answering.end();
    },
  });
}
