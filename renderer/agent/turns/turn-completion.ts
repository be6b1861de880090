// What a message came to that was answered at once: told one time, to whoever learns from it, and only of an answer that was given.
import type { DispatchBudgetPolicy } from '../../../config/contracts/agents/run-request.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';

/** The message that is answered. */
export interface AnsweredTurn {
  readonly projectId: string;
  readonly threadKey: string;
  readonly userText: string;
  readonly dispatchBudgetPolicy?: DispatchBudgetPolicy;
}

export interface TurnCompletion extends AnsweredTurn {
  readonly status: 'completed';
  readonly requestId: string;
  readonly finalText: string;
  readonly toolResults: readonly ToolReceipt[];
}

export interface TurnCompletionPorts {
  /** What was said is in the project first. */
  persist(): Promise<unknown>;
  onComplete?(completion: TurnCompletion): void;
}

const keyOf = ({ callId, method }: ToolReceipt): string => `${callId}:${method}`;

export function createTurnCompletion<Call extends { readonly callId: string }>(
  base: AnsweredTurn,
  current: () => { readonly cancelled: boolean; readonly requestId: string },
  ports: TurnCompletionPorts,
) {
  const receipts = new Map<string, ToolReceipt>();
  /** What has succeeded, with the calls that asked for it. */
  const deliveryReceipts = new Map<string, ToolReceipt>();
  const deliveryCalls: Call[] = [];
  let isTold = false;
  const rememberLearningReceipt = (receipt: ToolReceipt) => void receipts.set(keyOf(receipt), receipt);

  return Object.freeze({
    deliveryReceipts,
    deliveryCalls,
    rememberLearningReceipt,
    remember(receipt: ToolReceipt, call: Call) {
      rememberLearningReceipt(receipt);
      if (receipt.status !== 'succeeded') return;
      deliveryReceipts.set(keyOf(receipt), receipt);
      if (!deliveryCalls.some(({ callId }) => callId === call.callId)) deliveryCalls.push(call);
    },
    async settle(finalText: string, more: readonly ToolReceipt[] = [], skip = false): Promise<void> {
      await ports.persist();
      const { cancelled, requestId } = current();
      if (isTold || skip || cancelled || !isNonBlank(finalText)) return;
      isTold = true;
      const toolResults = [...receipts.values(), ...more.filter((receipt) => !receipts.has(keyOf(receipt)))];
      ports.onComplete?.({ ...base, status: 'completed', requestId, finalText, toolResults });
    },
  });
}
