// A conversation answers one request at a time, in one window: who comes later waits, or is told so.
import type { StoreApi } from 'zustand/vanilla';
import type { GoalLoopState } from '../../config/contracts/agents/controller-runs.ts';
import type { DispatchBudgetPolicy } from '../../config/contracts/agents/run-request.ts';
import { failure } from '../../config/contracts/failure.ts';
import { pause } from '../persistence/pause.ts';
import type { AgentActivity } from './answers/activities.ts';
import type { SteeringTarget } from './controller/steering.ts';
import type { createStoppedRequests, StoppedRequest } from './controller/stopped-requests.ts';
import type { lockOfConversation } from './conversations/conversation-lock.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import type { createForsakenWork } from './conversations/runs/forsaken-work.ts';
import { toolbox } from './page-tools.ts';

export interface AgentServiceState {
  isAnswering: boolean;
  /** What is sent is being looked up. */
  isPreparing: boolean;
  /** Another window answers here. */
  isElsewhere: boolean;
  /** A request was left when its window closed, and can go on. */
  hasUnfinished: boolean;
  /** The last request has stopped, and can go on if the user wants it. */
  stopped?: StoppedRequest | undefined;
  /** What the request at work is doing. */
  activities: readonly AgentActivity[];
  /** That is worked on. */
  goal?: GoalLoopState | undefined;
}

export interface RunningAnswer {
  stop: AbortController;
  /** As soon as the server knows of it. */
  requestId?: string;
  /** What it may cost at most, and with which of its requests that is counted. */
  budget?: { readonly policy: DispatchBudgetPolicy; rootRequestId?: string };
  /** What hears what is added meanwhile. */
  target?: SteeringTarget;
  /** What comes of the word to stop. */
  told?: Promise<unknown>;
}

interface Host {
  readonly state: StoreApi<AgentServiceState>;
  readonly conversation: Pick<AgentConversationStore, 'flush'>;
  readonly lock: ReturnType<typeof lockOfConversation>;
  readonly forsaken: Pick<ReturnType<typeof createForsakenWork>, 'settle' | 'hasUnfinished' | 'held'>;
  readonly stoppedRequests: Pick<ReturnType<typeof createStoppedRequests>, 'offer'>;
}

const ELSEWHERE_MS = 4000;

export function createOneAtATime({ state, conversation, lock, forsaken, stoppedRequests }: Host) {
  let running: RunningAnswer | undefined;

  /** Whatever was left here by a window that has closed comes to its end, or can go on. */
  async function settle(): Promise<void> {
    const isOurs = await forsaken.settle();
    const held = forsaken.held();
    const offered = held
      ? { requestId: held.requestId, status: held.status, way: 'at-once' as const }
      : await stoppedRequests.offer().catch(() => undefined);
    const stopped = isOurs ? offered : undefined;
    state.setState({ hasUnfinished: forsaken.hasUnfinished(), stopped });
    if (isOurs) state.setState({ isElsewhere: false });
    else leaveToOthers();
  }

  let isLookingAgain = false;
  /** Until they are done, or gone. */
  function leaveToOthers(): void {
    state.setState({ isElsewhere: true });
    if (isLookingAgain) return;
    isLookingAgain = true;
    void pause(ELSEWHERE_MS).then(() => {
      isLookingAgain = false;
      if (state.getState().isElsewhere && !running) settle().catch(leaveToOthers);
    });
  }

  /** Whoever begins to work meanwhile is kept out by nobody but others. */
  let looking: Promise<boolean> = Promise.resolve(false);

  async function isLockFree(): Promise<boolean> {
    const release = await lock.take();
    await release?.();
    return release !== undefined;
  }

  /** One request at a time, in one window. */
  async function atWork(work: (own: RunningAnswer) => Promise<void>): Promise<void> {
    if (running) throw failure('AGENT_PROVIDER_CONVERSATION_BUSY');
    const own: RunningAnswer = { stop: new AbortController() };
    running = own;
    // What is written stays in its field until it is taken: a second press would send it again.
    state.setState({ isPreparing: true });
    await looking;
    const release = await lock.take();
    if (!release) {
      running = undefined;
      state.setState({ isPreparing: false });
      leaveToOthers();
      throw failure('AGENT_CONVERSATION_ELSEWHERE');
    }
    const isOurs = { isElsewhere: false, hasUnfinished: false, stopped: undefined };
    state.setState({ isAnswering: true, isPreparing: true, activities: [], ...isOurs });
    try {
      await work(own);
      await conversation.flush().catch(() => {});
    } finally {
      const stopped = await stoppedRequests.offer().catch(() => undefined);
      // Whoever hears that it is over may take it at once.
      await release();
      running = undefined;
      state.setState({ isAnswering: false, isPreparing: false, stopped, goal: undefined });
      // Another window may have connected others.
      void toolbox.refresh().catch(() => {});
    }
  }

  return Object.freeze({
    settle,
    atWork,
    /** The request at work. */
    now: () => running,
    async isFree(): Promise<boolean> {
      if (running) return false;
      looking = isLockFree();
      const isFree = await looking;
      if (!isFree && !running) leaveToOthers();
      return isFree && !running;
    },
  });
}
