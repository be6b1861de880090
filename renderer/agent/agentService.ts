// Puts the agent's rooms together for one canvas: its conversation, the way to the providers, and what tools may do.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { failure } from '../../config/contracts/failure.ts';
import { bridgeFetch } from '../backend/bridge-session.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { recall, remember } from '../backend/stored-text.ts';
import { registerExitGuard } from '../persistence/persistence-registry.ts';
import { createActionRuntime } from './actions/action-runtime.ts';
import { createConversationLock } from './conversations/conversation-lock.ts';
import { type ConversationStore, createConversationStore } from './conversations/conversation-store.ts';
import { followConversation } from './conversations/open-conversations.ts';
import { createProviderRequestLedger } from './journal/provider-request-ledger.ts';
import type { AgentMethod } from './methods/agent-method.ts';
import { CANVAS_METHODS } from './methods/canvas-methods.ts';
import { type ChosenProvider, createAgentTransport } from './turns/agent-transport.ts';
import { runPlainTurn } from './turns/plain-turn.ts';

export interface AgentService {
  readonly conversation: ConversationStore;
  readonly state: StoreApi<AgentServiceState>;
  /** Settles when the answer has ended, however it did. */
  send(prompt: string, chosen: ChosenProvider): Promise<void>;
  stop(): Promise<void>;
  open(): Promise<void>;
}

export interface AgentServiceState {
  isAnswering: boolean;
  /** Another window answers here. */
  isElsewhere: boolean;
}

export interface AgentPlace {
  projectId: string;
  canvasId: string;
  /** What the page hasn't saved yet. */
  savePage(): Promise<void>;
  /** What keeps the chosen model from being used. */
  catalogProblem(chosen: ChosenProvider): Promise<string | undefined>;
}

interface RunningAnswer {
  stop: AbortController;
  /** As soon as the server knows of it. */
  requestId?: string;
}

/** One for each canvas that was open in this window: an answer goes on while one looks elsewhere. */
export function createAgentServices(placeOf: (projectId: string, canvasId: string) => AgentPlace) {
  const services = new Map<string, AgentService>();
  return (projectId: string, canvasId: string): AgentService => {
    const key = JSON.stringify([projectId, canvasId]);
    const service = services.get(key) ?? createAgentService(placeOf(projectId, canvasId));
    services.set(key, service);
    return service;
  };
}

const SYSTEM_PROMPT = [
  'You are the agent of Fabrio, a workspace where people make pictures, films, sounds and texts as cards on a canvas. You work beside the open canvas.',
  'Answer in the language of the user, briefly and in plain words, without naming tools, ids or other internals.',
  'Change the canvas only when the user asks for it. Read it first when you need to know what is there, and say what you have done only after the result has confirmed it.',
].join('\n');

const METHODS = new Map<string, AgentMethod>(
  CANVAS_METHODS.map((method) => [method.declaration.method, method]),
);
const TOOLS = CANVAS_METHODS.map(({ declaration }) => declaration);
const INTERRUPTED = 'AGENT_ANSWER_INTERRUPTED';
const UNKNOWN = { status: 'outcome-unknown', canonicalState: 'unknown-after-dispatch' } as const;

const ledger = createProviderRequestLedger({ backend: () => getLocalBackend(), recall, remember });

async function holdServer(): Promise<() => void> {
  const { runtimeEnsure, runtimeRelease } = getLocalBackend() ?? {};
  await runtimeEnsure?.({ kind: 'agent-bridge' });
  return () => void runtimeRelease?.({ kind: 'agent-bridge' })?.catch(() => {});
}

export function createAgentService(place: AgentPlace): AgentService {
  const { projectId, canvasId } = place;
  const conversation = createConversationStore({ backend: () => getLocalBackend(), projectId, canvasId });
  followConversation(projectId, conversation);
  const state = createStore<AgentServiceState>(() => ({ isAnswering: false, isElsewhere: false }));
  const lock = createConversationLock(globalThis.navigator?.locks, `fabrio-agent:${projectId}:${canvasId}`);
  const transport = createAgentTransport({
    fetch: bridgeFetch,
    holdServer,
    guardExit: registerExitGuard,
    ledger,
    catalogProblem: place.catalogProblem,
  });
  const actions = createActionRuntime({
    ledger,
    methods: METHODS,
    backend: ({ canvasId: scope }) => getLocalBackend({ projectId, canvasId: scope })!,
    savePage: place.savePage,
  });
  let running: RunningAnswer | undefined;

  /** What was under way when its window closed: nobody knows how it ended, and nobody sends it again. */
  async function settleForsaken(): Promise<void> {
    const { conversation: known } = conversation.state.getState();
    if (!known) return;
    const forsaken = known.messages.filter(({ status }) => status === 'running');
    const underWay = await ledger.underWay(projectId, known.id).catch(() => undefined);
    if (forsaken.length === 0 && !underWay?.requestIds.length && !underWay?.actions.length) return;
    const release = await lock.take();
    if (!release) {
      state.setState({ isElsewhere: true });
      return;
    }
    for (const message of forsaken) conversation.change(message.id, interrupted);
    const said = forsaken.flatMap(({ requestId }) => requestId ?? []);
    for (const requestId of new Set([...said, ...(underWay?.requestIds ?? [])])) {
      await ledger.markUnknownIfUnsettled(requestId, INTERRUPTED, projectId).catch(() => {});
    }
    for (const action of underWay?.actions ?? []) {
      await ledger.recordAction({ ...action, ...UNKNOWN, updatedAt: Date.now() }).catch(() => {});
    }
    release();
  }

  return Object.freeze({
    conversation,
    state,
    async open() {
      await conversation.load();
      await settleForsaken();
    },
    async send(prompt: string, chosen: ChosenProvider) {
      const threadKey = conversation.state.getState().conversation?.id;
      if (running || !threadKey) throw failure('AGENT_PROVIDER_CONVERSATION_BUSY');
      const own: RunningAnswer = { stop: new AbortController() };
      running = own;
      const release = await lock.take();
      if (!release) {
        running = undefined;
        state.setState({ isElsewhere: true });
        throw failure('AGENT_CONVERSATION_ELSEWHERE');
      }
      state.setState({ isAnswering: true, isElsewhere: false });
      try {
        await runPlainTurn(
          {
            ...chosen,
            prompt,
            place: { projectId, canvasId, threadKey },
            conversation,
            signal: own.stop.signal,
            onRequestId(requestId) {
              own.requestId = requestId;
            },
          },
          { transport, actions, ledger, tools: TOOLS, systemPrompt: SYSTEM_PROMPT },
        );
        await conversation.flush().catch(() => {});
      } finally {
        release();
        running = undefined;
        state.setState({ isAnswering: false });
      }
    },
    async stop() {
      const stopped = running;
      if (!stopped) return;
      stopped.stop.abort();
      if (stopped.requestId) await transport.cancel(stopped.requestId, projectId);
    },
  });
}

const interrupted = (message: AgentChatMessage): AgentChatMessage =>
  message.kind === 'tool'
    ? { ...message, status: 'outcome-unknown' }
    : { ...message, status: 'outcome-unknown', kind: 'unknown-outcome' };
