// Media that were ordered before a window closed: who takes the request up again waits for them, and orders nothing anew.
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { pause } from '../../../persistence/pause.ts';
import {
  type ForsakenOutcome,
  type SettlingLedger,
  settleForsakenActions,
} from '../../actions/forsaken-actions.ts';
import type { ToolReceipt } from '../../actions/tool-receipt.ts';
import type { ShownTurn } from '../../turns/shown-turn.ts';
import type { AgentConversationStore } from '../conversation-store.ts';
import { settledCall } from './forsaken-messages.ts';

export interface AwaitedOrdersHost {
  readonly projectId: string;
  readonly conversation: AgentConversationStore;
  readonly ledger: SettlingLedger;
  backend(): LocalBackend;
}

const WAITING = '正在等待生成结果…';
/**
 * The pause before each look at the ledger, the first one included.
 */
const LOOK_MS = 1500;

/**
 * The presence of the key decides, not its value.
 */
const isUnderWay = (outcome: ToolReceipt | ForsakenOutcome): boolean => 'isUnderWay' in outcome;

export async function awaitOrders(
  { projectId, conversation, ledger, backend }: AwaitedOrdersHost,
  receipts: readonly ToolReceipt[],
  shown: Pick<ShownTurn, 'change'>,
  signal: AbortSignal,
): Promise<readonly ToolReceipt[]> {
  if (!receipts.some(isUnderWay)) return receipts;
  // What the user has allowed waits for no word of his any more.
  shown.change({ status: 'running', kind: 'message', data: { notice: WAITING } });
  let now = receipts;
  // There is no limit on the number of looks: the wait ends when nothing is under way or the
  // signal is aborted. An abort is noticed only after the current pause and look.
  while (now.some(isUnderWay) && !signal.aborted) {
    await pause(LOOK_MS);
    now = await Promise.all(
      now.map(async (outcome) => {
        const action = isUnderWay(outcome) && (await ledger.readAction(outcome.actionId, projectId));
        const [settled] = action ? await settleForsakenActions(ledger, backend(), [action]) : [];
        // Receipts that have ended pass through untouched, and an order without a record or a new
        // outcome stays as it was and is looked at again. Order and length of the list are kept.
        return settled ?? outcome;
      }),
    );
  }
  // Messages are brought up to date once, after the wait, and also after an abort, when some
  // receipts returned below may still be under way.
  for (const message of conversation.state.getState().conversation?.messages ?? []) {
    const settled = settledCall(message, now);
    if (settled !== message) conversation.change(message.id, () => settled);
  }
  return now;
}
