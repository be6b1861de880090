// What was written while an answer was under way: it is sent in its order and as it was meant, at once, or goes back into the field.
import type { StoreApi } from 'zustand/vanilla';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { AgentPlace } from '../agent-place.ts';
import type { AgentServiceState } from '../one-at-a-time.ts';
import type { ChosenProvider } from '../turns/agent-transport.ts';
import type { ComposerSession } from './composer-session.ts';
import { AT_WORK_ALREADY } from './conversation-lock.ts';
import type { AgentConversationStore } from './conversation-store.ts';
import type { WrittenMessage } from './message-preparation.ts';
import {
  type AgentQueuedMessage,
  allQueue,
  claimQueued,
  type MessageQueue,
  messageOf,
  prioritizeQueued,
  recoverClaimedQueue,
  restoreQueuedToComposer,
  retryTerminalQueue,
  settleClaimedQueue,
  settleQueuedSteering,
} from './message-queue.ts';
import {
  assertQueueItemOwner,
  QueueOutcomeError,
  type QueueOwnerPorts,
  type QueueOwners,
} from './queue-owners.ts';
import { providerOfSnapshot } from './queued-request.ts';

export interface WaitingMessages {
  saveQueue(change: (queue: MessageQueue) => MessageQueue): void;
  /** Nothing is sent until the conversation is taken up. */
  hold(): void;
  /** From here on what waits is sent, whoever looks on; also what a window was sending when it closed. */
  takeUp(): Promise<void>;
  /** To the request at work, else before all others. */
  sendNow(id: string, revision: number): Promise<void>;
  /** Once more, behind those that wait. */
  retry(id: string, revision: number): void;
  takeBack(id: string, revision: number): void;
}

export interface WaitingMessagesHost {
  readonly place: Pick<AgentPlace, 'projectId' | 'canvasId' | 'chosenProvider' | 'catalogProblem'>;
  readonly conversation: AgentConversationStore;
  readonly composer: ComposerSession;
  readonly owners: QueueOwners;
  readonly isOwn: QueueOwnerPorts['isOwn'];
  readonly answering: {
    readonly state: Pick<StoreApi<AgentServiceState>, 'getState' | 'subscribe'>;
    isRunning(): boolean;
    /** Whether no page works on the conversation, this one or another. */
    isFree(): Promise<boolean>;
    /** Settles when it is answered. */
    answer(message: WrittenMessage, chosen: ChosenProvider, options: { queueItemId: string }): Promise<void>;
    /** False where no request at work takes it. */
    isHeard(message: WrittenMessage, queueItemId: string): Promise<boolean>;
  };
}

const CANCELLED = 'AGENT_REQUEST_CANCELLED';

export function createWaitingMessages(host: WaitingMessagesHost): WaitingMessages {
  const { place, conversation, composer, owners, answering } = host;
  const { state, isRunning, isFree, answer, isHeard } = answering;
  const owner = { projectId: place.projectId, canvasId: place.canvasId, conversation };
  const messages = () => conversation.state.getState().conversation?.messages ?? [];

  function saveQueue(next: (queue: MessageQueue) => MessageQueue): void {
    if (!conversation.state.getState().conversation) throw failure('AGENT_QUEUE_CONVERSATION_NOT_FOUND');
    const queue = allQueue(conversation);
    const changed = next(queue);
    if (changed !== queue && changed.length + queue.length > 0) conversation.edit({ queue: changed });
  }

  /** Changes that were made on what was in sight a moment ago may be refused. */
  function attempt(work: () => void): void {
    try {
      work();
    } catch (error) {
      composer.report(error);
    }
  }

  /** Nobody else answers in the place of who was chosen for it. */
  async function providerOf({ snapshot }: AgentQueuedMessage): Promise<ChosenProvider> {
    const meant = providerOfSnapshot(snapshot);
    const chosen = meant ?? (await place.chosenProvider());
    if (!chosen) throw failure('AGENT_MODEL_MISSING');
    if (meant && (await place.catalogProblem(meant))) {
      throw failure('AGENT_QUEUE_MODEL_GONE', { name: meant.model ?? meant.provider });
    }
    return chosen;
  }

  async function sendQueuedOwned(claim: AgentQueuedMessage): Promise<void> {
    const chosen = await providerOf(claim);
    const item = assertQueueItemOwner(owner, claim);
    await answer(messageOf(item), chosen, { queueItemId: claim.id }).catch((error) => {
      const { code } = failureOf(error);
      // The message keeps its place.
      if (AT_WORK_ALREADY.includes(code)) throw new QueueOutcomeError('returned', error);
      throw code === CANCELLED ? new QueueOutcomeError('cancelled', error) : error;
    });
  }

  async function recover(): Promise<void> {
    const isLeft = allQueue(conversation).some(({ status }) => status === 'sending');
    // Another window may be sending it right now.
    if (!isLeft || !(await isFree())) return;
    saveQueue((queue) => recoverClaimedQueue(queue, messages(), state.getState().hasUnfinished));
  }

  // One that has just begun has nothing to be looked through.
  let isTakenUp = conversation.state.getState().status === 'ready';
  const leave = owners.registerQueueOwner(owner, {
    sendQueuedOwned,
    isBusy: isRunning,
    isFree,
    // What was left unfinished goes on first.
    canDispatch(isWanted) {
      const { isElsewhere, hasUnfinished, stopped } = state.getState();
      return isTakenUp && !isElsewhere && !hasUnfinished && (isWanted || stopped?.way !== 'at-once');
    },
    isOwn: host.isOwn,
    onSettle(_, error) {
      const isTold = error !== undefined && ![...AT_WORK_ALREADY, CANCELLED].includes(failureOf(error).code);
      if (isTold) composer.report(error);
    },
  });
  state.subscribe(({ isElsewhere }, before) => {
    if (before.isElsewhere && !isElsewhere) void recover();
    owners.pump();
  });
  conversation.state.subscribe(({ status }) => status === 'gone' && leave());

  return Object.freeze<WaitingMessages>({
    saveQueue,
    hold() {
      isTakenUp = false;
    },
    async takeUp() {
      if (conversation.state.getState().status !== 'ready') return;
      await recover();
      isTakenUp = true;
      owners.pump();
    },
    async sendNow(id, revision) {
      try {
        if (!isRunning()) {
          saveQueue((queue) => prioritizeQueued(queue, id, revision));
          return owners.sendWanted(conversation, id);
        }
        // Nothing else may send it meanwhile.
        saveQueue((queue) => claimQueued(queue, id, revision));
        const item = allQueue(conversation).find((each) => each.id === id)!;
        const isTaken = await isHeard(messageOf(item), id).catch((error) => {
          composer.report(error);
          return false;
        });
        saveQueue((queue) => {
          if (isTaken) return settleQueuedSteering(queue, id);
          const settled = settleClaimedQueue(queue, id, 'cancelled', messages());
          const left = settled.find((each) => each.id === id);
          return left ? prioritizeQueued(settled, id, left.revision) : settled;
        });
      } catch (error) {
        composer.report(error);
      }
    },
    retry: (id, revision) =>
      attempt(() => saveQueue((queue) => retryTerminalQueue(queue, id, revision, messages()))),
    takeBack: (id, revision) =>
      attempt(() =>
        saveQueue((queue) => {
          const { queue: rest, ...restored } = restoreQueuedToComposer(
            queue,
            id,
            revision,
            composer.content(),
          );
          composer.restore(restored);
          return rest;
        }),
      ),
  });
}
