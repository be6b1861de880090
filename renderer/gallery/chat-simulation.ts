// Events from outside the page that put sample content into a conversation. Only this page listens for them: a start of the
// application never does.
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import type { ComposerReference } from '../../config/contracts/agents/composer-references.ts';
import { isFiniteNumber, objectOf } from '../../config/contracts/json-values.ts';
import type { ControllerQuestionRequest } from '../agent/controller/questions.ts';
import type { MessageQueue } from '../agent/conversations/message-queue.ts';
import type { ShownFile } from '../agent-chat/parts/file-views.tsx';
import {
  chronologyMessages,
  composerFilesMessages,
  connectorMessage,
  failureMessage,
  firstMessages,
  mediaResultMessage,
  mentionSamples,
  planMessage,
  queueSample,
  SAMPLE_FILES,
  SAMPLE_QUESTION,
  threadSamples,
  timelineMessage,
} from './chat-samples.ts';
import type { SampleWorkflow } from './workflow-sample.tsx';

/** What is shown beside the messages. */
export interface SimulatedStates {
  /**
   * All fields are optional because each event sets just the ones it is about. The composer-files
   * event is the one that both sets a state and appends messages.
   */
  files?: { files: readonly ShownFile[]; loading: boolean };
  questionChain?: Readonly<Record<string, unknown>>;
  question?: ControllerQuestionRequest;
  queue?: MessageQueue;
  mentions?: readonly ComposerReference[] | undefined;
  /** Titles of conversations, in their order. */
  threads?: readonly string[];
  workflow?: SampleWorkflow;
  /** Of the panel, in pixels. */
  frame?: { width?: number; height?: number };
}

/**
 * The handlers change nothing on their own: every effect goes through one of these three
 * functions. They are taken out of the object before use, so they must work without a this.
 */
export interface SimulationHost {
  append(...messages: readonly AgentChatMessage[]): void;
  /** In place of all that was said. */
  show(messages: readonly AgentChatMessage[]): void;
  /**
   * Receives a partial object. A key that is absent was not part of the event, which differs from
   * a key that is there and undefined.
   */
  set(states: SimulatedStates): void;
}

/**
 * An event is heard under this prefix followed by a key of the handlers, so renaming a key below
 * also renames the event that outside callers have to send.
 */
const PREFIX = 'quillion:simulate-';

/** Answers what takes all listeners away. */
export function listenForSimulation({ append, show, set }: SimulationHost): () => void {
  // One controller serves all the listeners, so none of them has to be kept by reference for its
  // removal.
  const stop = new AbortController();
  // Handlers that need a time read the clock when the event arrives, not when listening starts, so
  // repeating an event at a later moment gives messages with new ids.
  const handlers: Record<string, (detail: Readonly<Record<string, unknown>>) => void> = {
    'comfyui-confirm': (workflow) => set({ workflow }),
    'media-result': (detail) => append(mediaResultMessage(detail, Date.now())),
    'question-chain'({ phase = 'awaiting', detail, interact, history, withRequest }) {
      // The default phase applies only when the field is undefined; a null is passed on as null.
      const questionChain = { phase, detail, interact, history };
      // Spreading false adds nothing, so withRequest: false leaves the question key out entirely.
      // Otherwise a fresh copy of the sample is made, and repeating the event gives a new object;
      // its nested lists are still the shared ones.
      set({ questionChain, ...(withRequest !== false && { question: { ...SAMPLE_QUESTION } }) });
    },
    'composer-files'({ files, loading }) {
      // The same rule as listOr has: a missing or empty list means the sample files.
      const shown = Array.isArray(files) && files.length > 0 ? files : SAMPLE_FILES;
      // Files count as still loading unless the event says loading: false.
      set({ files: { files: shown, loading: loading !== false } });
      append(...composerFilesMessages(Date.now()));
    },
    'queued-messages': (detail) => set({ queue: queueSample(detail) }),
    'composer-mentions': (detail) => set({ mentions: mentionSamples(detail) }),
    'timeline-entry': (detail) => append(timelineMessage(detail, Date.now())),
    'agent-chronology': () => append(...chronologyMessages(Date.now())),
    'agent-failure': () => append(failureMessage(Date.now())),
    'pending-first-message': (detail) => show(firstMessages(detail, Date.now())),
    'remote-tool-availability': (detail) => append(connectorMessage(detail, Date.now())),
    'thread-reorder': (detail) => set({ threads: threadSamples(detail) }),
    'chat-presentation': ({ messages }) =>
      show(Array.isArray(messages) ? messages : chronologyMessages(Date.now())),
    'production-plan': (detail) => append(planMessage(detail, Date.now())),
    'chat-panel-frame': ({ width, height }) =>
      set({ frame: { ...(isFiniteNumber(width) && { width }), ...(isFiniteNumber(height) && { height }) } }),
  };
  for (const [name, handle] of Object.entries(handlers)) {
    // The DOM types know only a plain Event here, hence the cast. The detail goes through objectOf
    // first, because the handlers destructure it straight away.
    const listener = (event: Event) => handle(objectOf((event as CustomEvent).detail));
    window.addEventListener(PREFIX + name, listener, { signal: stop.signal });
  }
  // Aborting removes every listener at once, and calling it again does nothing. An aborted signal
  // can't be used anew, so listening again takes another call of listenForSimulation.
  return () => stop.abort();
}
