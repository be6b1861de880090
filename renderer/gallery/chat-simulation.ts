// Events from outside the page that put sample content into a conversation. Only this page listens for them: a start of the
// application never does.
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import {
  chronologyMessages,
  composerFilesMessages,
  failureMessage,
  mediaResultMessage,
  SAMPLE_FILES,
  SAMPLE_QUESTION,
  timelineMessage,
} from './chat-samples.ts';

/** What is shown beside the messages. */
export interface SimulatedStates {
  files?: { files: readonly { filename: string; fileType?: string }[]; loading: boolean };
  questionChain?: Readonly<Record<string, unknown>>;
  question?: typeof SAMPLE_QUESTION;
  /** Of all other events, under their own names. */
  [name: string]: unknown;
}

export interface SimulationHost {
  append(...messages: readonly AgentChatMessage[]): void;
  set(states: SimulatedStates): void;
}

const PREFIX = 'quillion:simulate-';
/** Their detail is shown as it comes. */
const PLAIN = [
  'comfyui-confirm',
  'queued-messages',
  'composer-mentions',
  'pending-first-message',
  'remote-tool-availability',
  'thread-reorder',
  'chat-presentation',
  'production-plan',
  'chat-panel-frame',
];

/** Answers what takes all listeners away. */
export function listenForSimulation({ append, set }: SimulationHost): () => void {
  const stop = new AbortController();
  const handlers: Record<string, (detail: Readonly<Record<string, unknown>>) => void> = {
    'media-result': (detail) => append(mediaResultMessage(detail, Date.now())),
    'question-chain'({ phase = 'awaiting', detail, interact, history, withRequest }) {
      const questionChain = { phase, detail, interact, history };
      set({ questionChain, ...(withRequest !== false && { question: SAMPLE_QUESTION }) });
    },
    'composer-files'({ files, loading }) {
      const shown = Array.isArray(files) && files.length > 0 ? files : SAMPLE_FILES;
      set({ files: { files: shown, loading: loading !== false } });
      append(...composerFilesMessages(Date.now()));
    },
    'timeline-entry': (detail) => append(timelineMessage(detail, Date.now())),
    'agent-chronology': () => append(...chronologyMessages(Date.now())),
    'agent-failure': () => append(failureMessage(Date.now())),
    ...Object.fromEntries(PLAIN.map((name) => [name, (detail) => set({ [name]: detail })])),
  };
  for (const [name, handle] of Object.entries(handlers)) {
    const listener = (event: Event) => handle(objectOf((event as CustomEvent).detail));
    window.addEventListener(PREFIX + name, listener, { signal: stop.signal });
  }
  return () => stop.abort();
}
