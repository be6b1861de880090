// What a window had under way when it closed. What the project has of it counts, what had not begun is withdrawn, and the rest
// stays unknown. Nothing is done again.
import { type AgentAction, isTerminal } from '../../../config/contracts/agents/run-records.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import { type ActionStep, createActionRecord } from './action-record.ts';
import { isMediaOrder, outcomeOfOrder } from './ordered-media.ts';
import { evidenceOf, newestEntries } from './project-evidence.ts';
import type { ToolReceipt } from './tool-receipt.ts';

const NEVER_BEGUN: ActionStep = {
  status: 'invalidated',
  canonicalState: 'cancelled',
  error: {
    code: 'STALE_APPROVAL',
    message: 'renderer recovered; batch approval must be requested again',
  },
};
const UNCONFIRMED: ActionStep = {
  status: 'outcome-unknown',
  canonicalState: 'unknown-after-dispatch',
  error: {
    code: 'RECOVERY_RECONCILIATION_REQUIRED',
    message: 'renderer recovered without authoritative tool settlement',
  },
};

export interface ForsakenOutcome extends ToolReceipt {
  readonly requestId: string;
  /** Ordered, and still to come. */
  readonly isUnderWay?: true;
}

export type SettlingLedger = Pick<
  ProviderRequestLedger,
  'recordAction' | 'readAction' | 'reconcileCommittedModelAction'
>;

/** Earlier versions couldn't tell whether such a model was made: only the project itself can say so. */
async function foundOnCanvas(ledger: SettlingLedger, action: AgentAction): Promise<AgentAction | undefined> {
  const { actionId, projectId, method, error } = action;
  if (method !== 'model.generate' || error?.code !== 'SURFACE_SETTLEMENT_UNVERIFIED') return undefined;
  const isFound = await ledger.reconcileCommittedModelAction(actionId, projectId).catch(() => false);
  return isFound ? ledger.readAction(actionId, projectId) : undefined;
}

export async function settleForsakenActions(
  ledger: SettlingLedger,
  backend: LocalBackend,
  actions: readonly AgentAction[],
): Promise<ForsakenOutcome[]> {
  const outcomes: ForsakenOutcome[] = [];
  const [first] = actions;
  if (!first) return outcomes;
  const entries = await newestEntries(backend, first.projectId);
  for (const action of actions) {
    const { requestId, canonicalState, mutates, method } = action;
    const record = createActionRecord(ledger, (await foundOnCanvas(ledger, action)) ?? action);
    if (isTerminal(record.now().canonicalState)) {
      outcomes.push({ requestId, ...record.receipt() });
      continue;
    }
    const wasSent = canonicalState === 'dispatched' || canonicalState === 'unknown-after-dispatch';
    const found =
      wasSent && mutates
        ? isMediaOrder(method)
          ? await outcomeOfOrder(backend, action, entries).catch(() => undefined)
          : evidenceOf(action, entries)
        : undefined;
    const isUnderWay = found === 'under-way';
    const step = wasSent ? (!isUnderWay && found) || UNCONFIRMED : NEVER_BEGUN;
    const isTaken = step.canonicalState === canonicalState || (await record.advance(step));
    const { status, error } = UNCONFIRMED;
    // It has been begun meanwhile, by a window that is there after all.
    const isBegun = !isTaken && step === NEVER_BEGUN && { status, ...(error && { error }) };
    outcomes.push({ requestId, ...record.receipt(), ...isBegun, ...(isUnderWay && { isUnderWay }) });
  }
  return outcomes;
}
