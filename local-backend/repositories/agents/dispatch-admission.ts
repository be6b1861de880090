// Counts each request to a provider before it leaves, against what the task may spend.
import type { ProviderRequestRecord } from '../../../config/contracts/agents/run-records.ts';
import type { ProviderDispatchRoot } from '../../../config/contracts/agents/run-request.ts';
import { isCount, isSameText, type JsonObject } from '../../../config/contracts/json-values.ts';
import { savedWrite } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { requireDispatchPolicy } from './provider-request-rules.ts';
import { getAgentRun } from './stored-runs.ts';

export interface DispatchRequest {
  requestId: string;
  dispatchRoot?: ProviderDispatchRoot;
  provider?: string;
  threadKey?: string;
  model?: string;
}

export type ProviderDispatchAdmission =
  { bounded: false } | { bounded: true; rootRequestId: string; consumed: number; limit: number };

export function admitAgentProviderDispatch(
  store: ProjectStore,
  { requestId, dispatchRoot, provider, threadKey }: DispatchRequest,
): ProviderDispatchAdmission {
  const mismatch = () => new Error('AGENT_DISPATCH_ROOT_MISMATCH');
  const record = getAgentRun(store, requestId) as ProviderRequestRecord | null;
  const binding = record?.dispatchRoot;
  if (!record || !binding) {
    if (dispatchRoot || record?.dispatchBudgetPolicy) throw mismatch();
    return { bounded: false };
  }
  const isMeant =
    (provider === undefined || provider === record.provider) &&
    (threadKey === undefined || threadKey === record.threadKey) &&
    (dispatchRoot === undefined || isSameText(dispatchRoot, binding));
  if (!isMeant) throw mismatch();
  const isOwn = binding.requestId === requestId;
  const root = isOwn ? record : (getAgentRun(store, binding.requestId) as ProviderRequestRecord | null);
  requireDispatchPolicy(root?.dispatchBudgetPolicy);
  const isBound =
    record.kind === 'provider-request' &&
    root?.projectId === store.projectId &&
    root.threadKey === binding.threadKey &&
    root.threadKey === record.threadKey &&
    root.provider === record.provider &&
    isSameText(root.dispatchBudgetPolicy, binding.policy);
  if (!isBound) throw mismatch();
  // A first turn that has ended still pays for the next ones of its task.
  const isPaying = root.status === 'running' || (!isOwn && root.status === 'completed');
  if (record.status !== 'running' || !isPaying) throw new Error('AGENT_DISPATCH_ROOT_INACTIVE');
  const before = root.providerHttpDispatches ?? 0;
  if (!isCount(before)) throw new Error('AGENT_DISPATCH_BUDGET_INVALID');
  const limit = binding.policy.providerHttp;
  if (before >= limit) throw new Error('AGENT_DISPATCH_BUDGET_EXHAUSTED');
  const consumed = before + 1;
  savedWrite(store, () => {
    const counted = { ...root, providerHttpDispatches: consumed } as unknown as JsonObject;
    store.image.db.run(
      'UPDATE agent_runs SET run_json = ?, updated_at = ? WHERE request_id = ?',
      store.payloadFiles.putRun(counted),
      Date.now(),
      root.requestId,
    );
  });
  return { bounded: true, rootRequestId: root.requestId, consumed, limit };
}
