// What the user can do with a request beside adding to it: a goal pauses, goes on, ends or says how far it is, and one that has
// stopped is taken up again.
import type { StoreApi } from 'zustand/vanilla';
import type { GoalLoopState } from '../../../config/contracts/agents/controller-runs.ts';
import { type Failure, failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import { pageToasts } from '../../ui/notices/toasts.ts';
import { AT_WORK_ALREADY } from '../conversations/conversation-lock.ts';
import type { AgentConversationStore } from '../conversations/conversation-store.ts';
import type { ChosenProvider } from '../turns/agent-transport.ts';
import type { GoalControl } from './goal-loop.ts';
import type { StoppedRequest } from './stopped-requests.ts';

export interface RequestControlsHost {
  readonly conversation: AgentConversationStore;
  readonly answering: {
    readonly state: StoreApi<{ stopped?: StoppedRequest | undefined; goal?: GoalLoopState | undefined }>;
    goOn(chosen: ChosenProvider): Promise<void>;
    giveUp(): Promise<void>;
    end(): Promise<void>;
  };
}

/** With how many there are at most. */
export const roundOf = ({ round, maxRounds }: GoalLoopState): string =>
  maxRounds === undefined ? String(round) : `${round}/${maxRounds}`;

export function createRequestControls({ conversation, answering }: RequestControlsHost) {
  const { state } = answering;

  // Writes a failure into the conversation as an answer to the stopped request. Its text stays
  // empty and only code and values are kept, so the words have to be made from them where it is
  // shown. The time in the id keeps a later failure of the same request from sharing the id of an
  // earlier one.
  function tell({ requestId }: StoppedRequest, { code, values }: Failure): void {
    const id = `${requestId}:kept:${Date.now()}`;
    const data = { failure: { code, values } };
    const answer = { role: 'assistant', kind: 'failure', text: '', status: 'failed', error: true } as const;
    conversation.appendMessage({ ...answer, id, requestId, createdAt: Date.now(), data });
  }

  async function goOn(
    chosen: ChosenProvider,
    nameOf: (provider: string) => string | undefined = (provider) => provider,
  ): Promise<void> {
    const { stopped } = state.getState();
    // Without a stopped request this ends silently, and `answering.goOn` is not reached.
    if (!stopped) return;
    const { provider } = stopped;
    // A request stopped under one provider isn't handed to another: with `a` stored and `b`
    // chosen, the user gets a message and nothing is started. One that stored no provider goes on
    // with whichever is chosen.
    if (provider && provider !== chosen.provider) {
      const own = nameOf(provider) ?? finding('AGENT_FIRST_SERVICE');
      const other = nameOf(chosen.provider) ?? finding('AGENT_CHOSEN_SERVICE');
      return tell(stopped, finding('AGENT_TASK_OF_OTHER_SERVICE', { own, chosen: other }));
    }
    try {
      await answering.goOn(chosen);
    } catch (error) {
      const fault = failureOf(error);
      // What another window says of itself, it shows itself.
      if (!AT_WORK_ALREADY.includes(fault.code)) tell(stopped, fault);
    }
  }

  async function control(wanted: GoalControl, chosen: ChosenProvider): Promise<void> {
    const { stopped, goal: current } = state.getState();
    // Only a request that stopped as a goal counts here. With any other stopped request and no
    // current goal, the call fails with AGENT_GOAL_NONE.
    const paused = stopped?.way === 'goal' ? stopped.goal : undefined;
    const goal = current ?? paused;
    if (!goal) throw failure('AGENT_GOAL_NONE');
    if (wanted === 'pause' || wanted === 'resume') {
      // Leaving pause stores undefined, not false. Pausing has no return of its own: it runs on to
      // the notice below, as does resuming a goal that never stopped.
      conversation.edit({ automaticPaused: wanted === 'pause' || undefined });
      if (wanted === 'resume' && paused) return goOn(chosen);
    }
    // A current goal is ended, while one that only lies stopped is given up.
    if (wanted === 'cancel') return current ? answering.end() : answering.giveUp();
    // Read after the edit above, so a goal paused just now is announced as pausing. In round 2 of
    // 5 the notice carries `2/5`.
    const isPausing = conversation.state.getState().conversation?.automaticPaused === true;
    const code = paused ? 'agent_goal_paused' : isPausing ? 'agent_goal_pausing' : 'agent_goal_running';
    pageToasts.show(finding(code, { round: roundOf(goal) }));
  }

  return Object.freeze({ goOn, control });
}
