// What is known of one call from the moment it is on record: whoever asks about it, does it and proves it reads this.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { AgentMethod, MethodCall } from '../methods/agent-method.ts';
import type { ActionRecord } from './action-record.ts';
import type { AskedOrder } from './paid-orders.ts';
import type { ToolReceipt } from './tool-receipt.ts';

/** What the user has to decide about, as he sees it. */
export interface AskedAction {
  readonly actionId: string;
  readonly preview: JsonObject;
}

/** One call on its way. */
export interface ActionWork {
  readonly method: AgentMethod;
  readonly record: ActionRecord;
  readonly call: MethodCall;
  /** For a provider that gives up some time. */
  readonly askWithinMs?: number;
  /** What the user has agreed to already, by its digest. */
  readonly agreedTo?: string;
  /** He was asked about this very call. */
  readonly wasAsked?: boolean;
  /** What it would have made for money, where its user is asked about that. */
  readonly order?: AskedOrder;
  /** What it would carry out of the project. */
  readonly sends?: string;
  /** The user is asked. */
  onQuestion?(asked: AskedAction): void;
  /** It has ended after all, and nobody waited any more. */
  onLateReceipt?(receipt: ToolReceipt): void;
}
