// What was written while an answer was under way: it is sent in its order, at once, or goes back into the field.
import type { ComposerSession } from './composer-session.ts';
import type { ConversationStore } from './conversation-store.ts';
import type { WrittenMessage } from './message-preparation.ts';
import {
  claimNextQueued,
  claimQueued,
  type MessageQueue,
  messageOf,
  normalizeQueuedMessages,
  prioritizeQueued,
  restoreQueuedToComposer,
  settleClaimedQueue,
} from './message-queue.ts';

export interface WaitingMessages<Chosen> {
  change(change: (queue: MessageQueue) => MessageQueue): void;
  /** One after the other. */
  send(chosen: Chosen): Promise<void>;
  /** To the request at work, else before all others. */
  sendNow(id: string, revision: number): Promise<void>;
  takeBack(id: string, revision: number): void;
}

export interface WaitingMessagesHost<Chosen> {
  readonly conversation: ConversationStore;
  readonly composer: ComposerSession;
  isAnswering(): boolean;
  /** Whether no page works on the conversation, this one or another. */
  isFree(): Promise<boolean>;
  /** Settles when it is answered. */
  answer(message: WrittenMessage, chosen: Chosen, options: { queueItemId: string }): Promise<void>;
  /** False where no request at work takes it. */
  isHeard(message: WrittenMessage, queueItemId: string): Promise<boolean>;
}

export function createWaitingMessages<Chosen>({
  conversation,
  composer,
  isAnswering,
  isFree,
  answer,
  isHeard,
}: WaitingMessagesHost<Chosen>): WaitingMessages<Chosen> {
  const now = () => conversation.state.getState().conversation;
  const messages = () => now()?.messages ?? [];

  function change(next: (queue: MessageQueue) => MessageQueue): void {
    const queue = normalizeQueuedMessages(now()?.queue);
    const changed = next(queue);
    if (changed !== queue && changed.length + queue.length > 0) conversation.edit({ queue: changed });
  }

  const isNext = () =>
    !isAnswering() &&
    now()?.automaticPaused !== true &&
    claimNextQueued(normalizeQueuedMessages(now()?.queue)) !== undefined;

  return Object.freeze<WaitingMessages<Chosen>>({
    change,
    async send(chosen) {
      // What waits for the answer in another window is sent there.
      while (isNext() && (await isFree()) && isNext()) {
        let next: ReturnType<typeof claimNextQueued>;
        change((queue) => {
          next = claimNextQueued(queue);
          return next?.queue ?? queue;
        });
        if (!next) return;
        const { id } = next.item;
        const outcome = await answer(messageOf(next.item), chosen, { queueItemId: id }).then(
          () => 'accepted' as const,
          (error) => {
            composer.report(error);
            return 'failed' as const;
          },
        );
        change((queue) => settleClaimedQueue(queue, id, outcome, messages()));
        if (outcome === 'failed') return;
      }
    },
    async sendNow(id, revision) {
      try {
        // Nothing else may send it meanwhile.
        if (isAnswering()) change((queue) => claimQueued(queue, id, revision));
        const item = normalizeQueuedMessages(now()?.queue).find((each) => each.id === id);
        if (item?.status !== 'sending') return change((queue) => prioritizeQueued(queue, id, revision));
        const isTaken = await isHeard(messageOf(item), id).catch((error) => {
          composer.report(error);
          return false;
        });
        change((queue) => {
          const settled = settleClaimedQueue(queue, id, isTaken ? 'accepted' : 'cancelled', messages());
          const left = settled.find((each) => each.id === id);
          return left ? prioritizeQueued(settled, id, left.revision) : settled;
        });
      } catch (error) {
        composer.report(error);
      }
    },
    takeBack(id, revision) {
      try {
        change((queue) => {
          const { queue: rest, ...restored } = restoreQueuedToComposer(
            queue,
            id,
            revision,
            composer.content(),
          );
          composer.restore(restored);
          return rest;
        });
      } catch (error) {
        composer.report(error);
      }
    },
  });
}
