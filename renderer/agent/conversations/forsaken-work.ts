// What a window had under way in a conversation when it closed: nobody sends or does it again. Unless another window is at work
// there: then it is neither forsaken nor ours.

import type { LocalBackend } from '../../backend/local-backend.ts';
import { settleForsakenActions } from '../actions/forsaken-actions.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { ConversationLock } from './conversation-lock.ts';
import type { ConversationStore } from './conversation-store.ts';
import { isUnderWay, settledMessage } from './forsaken-messages.ts';

export interface ForsakenWorkHost {
  projectId: string;
  conversation: ConversationStore;
  lock: ConversationLock;
  ledger: ProviderRequestLedger;
  backend(): LocalBackend | undefined;
}

export interface ForsakenWork {
  /** Whether the conversation is ours to work on. */
  settle(): Promise<boolean>;
  /** For who holds the conversation already. What couldn't be read before is tried again. */
  settleRest(): Promise<void>;
}

const INTERRUPTED = 'AGENT_ANSWER_INTERRUPTED';

export function createForsakenWork(host: ForsakenWorkHost): ForsakenWork {
  const { projectId, conversation, lock, ledger, backend } = host;
  let isSettled = false;

  const messagesNow = () => conversation.state.getState().conversation?.messages ?? [];
  const readRecords = () => ledger.underWay(projectId, conversation.id).catch(() => undefined);

  async function settleNow(): Promise<void> {
    const records = await readRecords();
    const said = messagesNow().flatMap((message) => (isUnderWay(message) && message.requestId) || []);
    for (const requestId of new Set([...said, ...(records?.requestIds ?? [])])) {
      await ledger.markUnknownIfUnsettled(requestId, INTERRUPTED, projectId).catch(() => {});
    }
    const outcomes =
      records && (await settleForsakenActions(ledger, backend(), records.actions).catch(() => undefined));
    for (const message of messagesNow()) {
      const settled = settledMessage(message, outcomes ?? []);
      if (settled !== message) conversation.change(message.id, () => settled);
    }
    isSettled = outcomes !== undefined;
  }

  return Object.freeze({
    async settle() {
      const records = await readRecords();
      isSettled = records?.requestIds.length === 0 && records.actions.length === 0;
      if (isSettled && !messagesNow().some(isUnderWay)) return true;
      const release = await lock.take();
      await (release && settleNow().finally(release));
      return release !== undefined;
    },
    async settleRest() {
      if (!isSettled) await settleNow();
    },
  });
}
