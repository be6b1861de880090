// How calls ended of which their request never heard, since its window closed or its project couldn't be written. The project's
// own records settle it; what even they don't know stays unknown, and nobody makes the call again by himself.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { isTerminal } from '../../../config/contracts/agents/run-records.ts';
import { listOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { actionIn } from '../journal/provider-request-ledger.ts';
import { createActionRecord } from './action-record.ts';
import { begunCalls } from './begun-calls.ts';
import { type SettlingLedger, settleForsakenActions } from './forsaken-actions.ts';
import type { ToolReceipt } from './tool-receipt.ts';

/** As many as can be asked for at once. */
const MAX_CALLS = 50;

export async function lostOutcomes(
  ledger: SettlingLedger,
  backend: LocalBackend,
  { projectId, threadKey, requestId, events }: AgentControllerRun,
): Promise<ToolReceipt[]> {
  const unheard = begunCalls(events).filter(({ heard }) => heard === undefined);
  const callIds = [...new Set(unheard.map(({ callId }) => callId))];
  if (callIds.length === 0) return [];
  const query = {
    projectId,
    kind: 'agent-action',
    actionThreadKey: threadKey,
    callIds: callIds.slice(-MAX_CALLS),
  };
  const own = listOf(await backend.projectAgentRuns(query))
    .flatMap((record) => actionIn(record) ?? [])
    .filter(
      (action) =>
        action.requestId === requestId &&
        unheard.some(
          ({ callId, method, since }) =>
            action.callId === callId && action.method === method && action.createdAt >= since,
        ),
    );
  const open = own.filter(({ canonicalState }) => !isTerminal(canonicalState));
  return [
    ...own
      .filter((action) => !open.includes(action))
      .map((action) => createActionRecord(ledger, action).receipt()),
    ...(await settleForsakenActions(ledger, backend, open)),
  ];
}
