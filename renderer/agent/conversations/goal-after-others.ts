// Other messages go before the next round of a goal. Once they are answered it goes on, whoever looks on.
import type { StoreApi } from 'zustand/vanilla';
import type { AgentPlace } from '../agent-place.ts';
import type { AgentServiceState } from '../one-at-a-time.ts';
import type { ChosenProvider } from '../turns/agent-transport.ts';
import type { AgentConversationStore } from './conversation-store.ts';
import { allQueue, headOfQueue } from './message-queue.ts';

export interface GoalsHost {
  readonly place: Pick<AgentPlace, 'chosenProvider'>;
  readonly conversation: AgentConversationStore;
  readonly state: Pick<StoreApi<AgentServiceState>, 'getState' | 'subscribe'>;
  isRunning(): boolean;
  /** Whether it was begun here. Any other goal goes on only when the user says so. */
  isOwn(requestId: string): Promise<boolean>;
  goOn(chosen: ChosenProvider): Promise<void>;
}

export function goOnAfterOthers({ place, conversation, state, isRunning, isOwn, goOn }: GoalsHost): void {
  const pausedGoal = () => {
    const { stopped } = state.getState();
    const isPaused = conversation.state.getState().conversation?.automaticPaused === true;
    if (stopped?.way !== 'goal' || isPaused || isRunning()) return undefined;
    const queue = allQueue(conversation);
    const isFree = !headOfQueue(queue) && queue.every(({ status }) => status !== 'sending');
    return isFree ? stopped : undefined;
  };

  async function look(): Promise<void> {
    const goal = pausedGoal();
    const chosen = goal && (await place.chosenProvider());
    // Another service would have to begin anew.
    const canGoOn = !goal?.provider || goal.provider === chosen?.provider;
    if (chosen && canGoOn && (await isOwn(goal.requestId)) && pausedGoal() === goal) await goOn(chosen);
  }

  const lookAgain = () => void look().catch(() => {});
  state.subscribe(lookAgain);
  conversation.state.subscribe(({ conversation: now }, { conversation: before }) => {
    if (now?.queue !== before?.queue || now?.automaticPaused !== before?.automaticPaused) lookAgain();
  });
}
