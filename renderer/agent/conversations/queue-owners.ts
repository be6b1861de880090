// Who sends what waits in a conversation. The page has one owner for each of them: it sends one message after the other, also
// while another conversation is in sight, or none.
import { failure } from '../../../config/contracts/failure.ts';
import { isSameText } from '../../../config/contracts/json-values.ts';
import { pause } from '../../persistence/pause.ts';
import type { AgentConversationStore } from './conversation-store.ts';
import {
  type AgentQueuedMessage,
  allQueue,
  claimNextQueued,
  claimQueued,
  holdPendingQueue,
  recoverClaimedQueue,
  settleClaimedQueue,
  waitingIn,
} from './message-queue.ts';

export interface QueueOwner {
  readonly projectId: string;
  readonly canvasId: string;
  readonly conversation: AgentConversationStore;
}

export interface QueueOwnerPorts {
  /** Settles when the message is answered. Fails when it was not taken. */
  sendQueuedOwned(claim: AgentQueuedMessage): Promise<void>;
  /** Something is being answered in the conversation. */
  isBusy(): boolean;
  /** No other window works on it. */
  isFree(): Promise<boolean>;
  /** Whether its user has written it here. What came along with a project, or from a phone, waits until he sends it. */
  isOwn(message: AgentQueuedMessage): Promise<boolean>;
  /** Nothing is sent while it says no. One that is wanted was sent by its user's own hand. */
  canDispatch?(isWanted: boolean): boolean;
  onSettle?(claim: AgentQueuedMessage, error?: unknown): void;
}

export type QueueOutcome = 'accepted' | 'failed' | 'cancelled' | 'returned';

/** Says what becomes of a message that could not be sent. One that is returned waits as before. */
export class QueueOutcomeError extends Error {
  readonly outcome: Exclude<QueueOutcome, 'accepted'>;

  constructor(outcome: Exclude<QueueOutcome, 'accepted'>, cause: unknown) {
    super(outcome, { cause });
    this.outcome = outcome;
  }
}

export interface QueueOwners {
  /** Answers how to leave. What waits is still sent afterwards, as long as the conversation is there. */
  registerQueueOwner(owner: QueueOwner, ports: QueueOwnerPorts): () => void;
  /** Looks at every conversation: something has changed. */
  pump(): void;
  /** In its turn, also while nothing goes by itself, or another window has put it aside: its user has sent it here. */
  sendWanted(conversation: AgentConversationStore, id: string): void;
  /** Whoever stops an answer means the message that is on its way, too. False where there is none. */
  cancelQueueClaim(conversation: AgentConversationStore): boolean;
}

interface Entry {
  owner: QueueOwner;
  ports: QueueOwnerPorts;
  /** Of the latest registration, until it leaves. */
  token: object | undefined;
  /** One message at a time. */
  isHeld: boolean;
  claim: AgentQueuedMessage | undefined;
  /** Ids. */
  readonly wanted: Set<string>;
}

const keyOf = ({ projectId, conversation }: QueueOwner): string =>
  JSON.stringify([projectId, conversation.id]);

const isOfOwner = ({ conversation, canvasId, projectId }: QueueOwner): boolean => {
  const known = conversation.state.getState().conversation;
  return known !== undefined && (known.canvasId ?? projectId) === canvasId;
};

const saidIn = ({ text, references, snapshot, annotations }: AgentQueuedMessage) => [
  text,
  references,
  snapshot,
  annotations,
];

/** As it is stored. What was changed, taken out or put elsewhere since it was claimed is not sent. */
export function assertQueueItemOwner(owner: QueueOwner, claim: AgentQueuedMessage): AgentQueuedMessage {
  const stored = allQueue(owner.conversation).find(({ id }) => id === claim.id);
  const isSame =
    isOfOwner(owner) &&
    stored?.status === 'sending' &&
    stored.revision === claim.revision &&
    isSameText(saidIn(stored), saidIn(claim));
  if (!isSame) throw new QueueOutcomeError('failed', failure('AGENT_QUEUE_OWNER_MISMATCH'));
  return stored;
}

const AGAIN_MS = 1000;

export function createQueueOwners(isQuitting: () => boolean): QueueOwners {
  const entries = new Map<string, Entry>();

  function isGone({ owner }: Entry): boolean {
    const { status, conversation } = owner.conversation.state.getState();
    return status === 'gone' || (conversation !== undefined && !isOfOwner(owner));
  }

  /** What is to be sent now. */
  function nextOf({ owner, ports, token, wanted }: Entry): AgentQueuedMessage | undefined {
    const { conversation } = owner;
    const known = conversation.state.getState().conversation;
    if (!known?.queue || known.status === 'closed' || ports.isBusy() || isQuitting()) return undefined;
    const isPaused = known.automaticPaused === true;
    const head = waitingIn(allQueue(conversation)).find(
      ({ id, manualOnly }) => wanted.has(id) || !(manualOnly || isPaused),
    );
    const isWanted = head !== undefined && wanted.has(head.id);
    return token && ports.canDispatch?.(isWanted) === false ? undefined : head;
  }

  const entryOf = (conversation: AgentConversationStore): Entry | undefined =>
    [...entries.values()].find(({ owner }) => owner.conversation === conversation);

  function pumpQueueOwner(key: string, entry: Entry): void {
    if (isGone(entry)) {
      if (!entry.token && !entry.isHeld) entries.delete(key);
    } else if (!entry.isHeld && nextOf(entry)) {
      entry.isHeld = true;
      void sendNext(entry);
    }
  }

  function pump(): void {
    for (const [key, entry] of [...entries]) pumpQueueOwner(key, entry);
  }

  async function sendNext(entry: Entry): Promise<void> {
    const { owner, ports } = entry;
    const { conversation } = owner;
    const isOurs = await ports.isFree().catch(() => false);
    // Another window may just have sent it, or wants it to wait.
    if (isOurs) await conversation.refresh();
    const next = isOurs ? nextOf(entry) : undefined;
    const isWanted = next && entry.wanted.has(next.id);
    const isOwn = isWanted || (next && (await ports.isOwn(next).catch(() => undefined)));
    // Two windows that write at once may leave it unsaid whose it is. That is no reason to hold it.
    if (next && isOwn === undefined) await pause(AGAIN_MS);
    const head = isOwn === undefined ? undefined : nextOf(entry);
    if (!next || head?.id !== next.id || isGone(entry)) {
      entry.isHeld = false;
      if (next) pump();
      return;
    }
    if (!isOwn) {
      conversation.edit({ queue: holdPendingQueue(allQueue(conversation), next.id) });
      entry.isHeld = false;
      return pump();
    }
    const claimed = isWanted ? claimQueued : claimNextQueued;
    conversation.edit({ queue: claimed(allQueue(conversation), head.id, head.revision) });
    const claim = allQueue(conversation).find(({ id }) => id === head.id)!;
    entry.claim = claim;
    const problem = await ports.sendQueuedOwned(claim).then(
      () => undefined,
      (error: unknown) => error ?? failure('AGENT_SEND_FAILED'),
    );
    const outcome =
      problem === undefined ? 'accepted' : problem instanceof QueueOutcomeError ? problem.outcome : 'failed';
    if (outcome !== 'returned') entry.wanted.delete(claim.id);
    settle(conversation, claim, outcome);
    entry.claim = undefined;
    entry.isHeld = false;
    const told = problem instanceof QueueOutcomeError ? problem.cause : problem;
    tell(() => entry.token && ports.onSettle?.(claim, told));
    pump();
  }

  return Object.freeze<QueueOwners>({
    registerQueueOwner(owner, ports) {
      const key = keyOf(owner);
      const known = entries.get(key);
      if (known && known.owner.canvasId !== owner.canvasId) throw failure('AGENT_QUEUE_OWNER_MISMATCH');
      const nothing = { token: undefined, isHeld: false, claim: undefined, wanted: new Set<string>() };
      const entry = known ?? { owner, ports, ...nothing };
      const token = {};
      Object.assign(entry, { owner, ports, token });
      entries.set(key, entry);
      const unfollow = owner.conversation.state.subscribe(({ conversation: now, status }, before) => {
        const isSame =
          status === before.status &&
          now?.queue === before.conversation?.queue &&
          now?.automaticPaused === before.conversation?.automaticPaused;
        if (!isSame) pumpQueueOwner(key, entry);
      });
      pump();
      return () => {
        unfollow();
        if (entry.token === token) entry.token = undefined;
        pump();
      };
    },
    pump,
    sendWanted(conversation, id) {
      const entry = entryOf(conversation);
      entry?.wanted.add(id);
      pump();
    },
    cancelQueueClaim(conversation) {
      const entry = entryOf(conversation);
      entry?.wanted.clear();
      if (!entry?.claim) return false;
      settle(conversation, entry.claim, 'cancelled');
      return true;
    },
  });
}

/** It may have been settled already, or be gone. */
function settle(
  conversation: AgentConversationStore,
  { id }: AgentQueuedMessage,
  outcome: QueueOutcome,
): void {
  const queue = allQueue(conversation);
  const messages = conversation.state.getState().conversation?.messages ?? [];
  if (!queue.some((item) => item.id === id && item.status === 'sending')) return;
  const settled =
    outcome === 'returned'
      ? queue.flatMap((item) => (item.id === id ? recoverClaimedQueue([item], messages) : item))
      : settleClaimedQueue(queue, id, outcome, messages);
  conversation.edit({ queue: settled });
}

/** Whoever looks on keeps nothing from being sent. */
function tell(say: () => void): void {
  try {
    say();
  } catch (error) {
    console.error('[agent] a view of the waiting messages failed', error);
  }
}
