// One action from its question to its proof. A step counts when the project has it: without the record nothing is begun, and
// what was begun never becomes "failed" for want of a record.
import {
  ACTION_TRANSITIONS,
  type ActionState,
  type ActionStatus,
  type AgentAction,
} from '../../../config/contracts/agents/run-records.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { ToolReceipt } from './tool-receipt.ts';

export type ActionStep = Partial<AgentAction> & {
  readonly status: ActionStatus;
  readonly canonicalState: ActionState;
};

export interface ActionRecord {
  now(): AgentAction;
  /** Whether the project has taken it. Steps come one after the other, and an impossible one changes nothing. */
  advance(step: ActionStep): Promise<boolean>;
  receipt(): ToolReceipt;
}

/**
 * States in which the work may already have had its effect. Whatever goes wrong with the record
 * after them must not be told as a failure, or the work might be done a second time.
 */
const UNSETTLED: readonly ActionState[] = ['dispatched', 'unknown-after-dispatch'];
const NO_PROJECT = 'authoritative project action ledger unavailable';
const AUDIT_ONLY =
  'The approved operation may already have been applied. Reuse its exact original acknowledgement and retry only this action terminal audit through authoritative reconciliation. Do not generate again, repeat the original tool, or claim completion before the audit acknowledgement.';

export function createActionRecord(
  ledger: Pick<ProviderRequestLedger, 'recordAction'>,
  first: AgentAction,
): ActionRecord {
  let action = first;
  // The end of the queue. `take` catches a ledger that throws, so one lost step doesn't keep the
  // next ones from being tried.
  let last: Promise<unknown> = Promise.resolve();

  async function take(step: ActionStep): Promise<boolean> {
    const { canonicalState: from } = action;
    // A step may stay in its state, to change other fields such as the error or the document hash.
    // The state is read here, when the step's turn has come, not when `advance` was called.
    const isPossible = from === step.canonicalState || ACTION_TRANSITIONS[from].includes(step.canonicalState);
    if (!isPossible) return false;
    const next = { ...action, ...step, updatedAt: Date.now() };
    try {
      const { authoritative } = await ledger.recordAction(next);
      // An answer isn't enough: unless the project itself has the step, it is handled like a
      // failed write.
      if (!authoritative) throw new Error(NO_PROJECT);
      action = next;
      return true;
    } catch (error) {
      // `from` is the state before the step. Lost on the way from "approved" to "dispatched", the
      // action is "failed", for nothing was begun; lost from "dispatched" to "completed", it is
      // "outcome-unknown". This is kept in memory only, and the caller learns of it by false and
      // by `now()`.
      action = { ...next, ...unrecorded(from, step.canonicalState, messageOf(error)) };
      return false;
    }
  }

  return Object.freeze({
    now: () => action,
    advance(step: ActionStep) {
      const taken = last.then(() => take(step));
      last = taken;
      return taken;
    },
    receipt: () => receiptOf(action),
  });
}

/** What is known of an action whose step the project hasn't taken. */
function unrecorded(from: ActionState, to: ActionState, message: string): ActionStep {
  return UNSETTLED.includes(from) || to === 'completed'
    ? {
        status: 'outcome-unknown',
        canonicalState: 'unknown-after-dispatch',
        error: { code: 'TERMINAL_AUDIT_PERSIST_FAILED', message },
      }
    : {
        status: 'failed',
        canonicalState: 'failed',
        error: { code: 'ACTION_AUDIT_PERSIST_FAILED', message },
      };
}

function receiptOf(action: AgentAction): ToolReceipt {
  const { actionId, callId, method, status, projectId, pluginId, nodeId, surfaceId, result, error } = action;
  const target = { projectId, pluginId, ...(nodeId && { nodeId }), ...(surfaceId && { surfaceId }) };
  // The result is still handed over when just its last record is missing. The added members come
  // after it, so that their "outcome-unknown" replaces a `status` of the result's own.
  const isUnaudited = error?.code === 'TERMINAL_AUDIT_PERSIST_FAILED' && isObject(result);
  const data = isUnaudited ? { ...result, ...unauditedMembers(actionId) } : result;
  return {
    actionId,
    callId,
    method,
    status,
    target,
    ...(data !== undefined && { data }),
    ...(error && { error }),
  };
}

const unauditedMembers = (auditActionId: string): JsonObject => ({
  retryGeneration: false,
  status: 'outcome-unknown',
  auditActionId,
  recoveryAction: 'terminal-audit-only',
  recoveryInstruction: AUDIT_ONLY,
});
