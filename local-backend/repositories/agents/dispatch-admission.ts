// Counts each request to a provider before it leaves, against what the task may spend.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { paysForThread } from '../../../config/contracts/agents/provider-threads.ts';
import type { ProviderRequestRecord } from '../../../config/contracts/agents/run-records.ts';
import type { ProviderDispatchRoot } from '../../../config/contracts/agents/run-request.ts';
import { isCount, isSameText } from '../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { savedWrite } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { appendLedger } from '../writes/ledger.ts';
import { type SupplementRecord, storedRecord } from './controllers/controller-objects.ts';
import {
  budgetRoot,
  countedDispatches,
  storeController,
  writeRecord,
} from './controllers/controller-storage.ts';
import { dispatchBudgetPolicy } from './dispatch-policy.ts';
import { getAgentRun } from './stored-runs.ts';
import { supplementAdmission } from './supplements/spend-supplement.ts';

/**
 * Only the request id is required. The root, provider and thread key are compared with the stored
 * record when given, and left unchecked when absent; the model matters only to a supplement.
 */
export interface DispatchRequest {
  requestId: string;
  dispatchRoot?: ProviderDispatchRoot;
  provider?: string;
  threadKey?: string;
  model?: string;
}

/**
 * Unbounded means that the request is tied to no budget, and nothing was counted for it.
 */
export type ProviderDispatchAdmission =
  | { bounded: false }
  | {
      bounded: true;
      /**
       * The run whose count went up, which may be an earlier one than the root that the request
       * names.
       */
      rootRequestId: string;
      /**
       * Includes the request just admitted. Under a supplement it can exceed the limit, which
       * stays that of the ordinary policy.
       */
      consumed: number;
      limit: number;
      /** Where the user has given leave for more. */
      supplementalLimit?: number;
      supplementalConsumed?: number;
    };

/**
 * Checks the request against its stored record, that record against the root that pays, and the
 * root against its budget's owner. Only then is the count raised and saved, so a request that is
 * refused here costs nothing, and one that is admitted is counted before the caller gets its
 * answer.
 */
export function admitAgentProviderDispatch(
  store: ProjectStore,
  { requestId, dispatchRoot, provider, threadKey, model }: DispatchRequest,
): ProviderDispatchAdmission {
  const record = getAgentRun(store, requestId) as ProviderRequestRecord | null;
  const binding = record?.dispatchRoot;
  if (!record || !binding) {
    // Going on without a budget is allowed only if neither the caller nor the record speaks of
    // one. Otherwise a lost binding would turn a limited request into an unlimited one.
    if (dispatchRoot || record?.dispatchBudgetPolicy) throw mismatch();
    return { bounded: false };
  }
  const isMeant =
    (provider === undefined || provider === record.provider) &&
    (threadKey === undefined || threadKey === record.threadKey) &&
    (dispatchRoot === undefined || isSameText(dispatchRoot, binding));
  if (!isMeant) throw mismatch();
  // A first request can be its own root; then its own record pays and no second one is read.
  const isOwn = binding.requestId === requestId;
  const root = isOwn ? record : (getAgentRun(store, binding.requestId) as PayingRun | null);
  const policy = dispatchBudgetPolicy(root?.dispatchBudgetPolicy);
  // The binding holds a copy of the policy, which must still equal the root's. A root that is gone
  // yields no policy and fails here too.
  const isBound =
    record.kind === 'provider-request' &&
    root?.projectId === store.projectId &&
    root.threadKey === binding.threadKey &&
    paysForThread(root.threadKey, record.threadKey) &&
    root.provider === record.provider &&
    policy !== undefined &&
    isSameText(policy, binding.policy);
  if (!isBound) throw mismatch();
  // A first turn that has ended still pays for the next ones of its task.
  const isPaying =
    root.status === 'running' || (!isOwn && root.kind === 'provider-request' && root.status === 'completed');
  // The request itself must still be running, even where a completed root may go on paying.
  if (record.status !== 'running' || !isPaying) throw new Error('AGENT_DISPATCH_ROOT_INACTIVE');
  const owner = ownerOf(store, root);
  const stored = storedRecord(store.image.db, owner.requestId);
  // A provider request carries the count in its own record, a controller in its stored controller
  // data. No count yet means zero.
  const before =
    (owner.kind === 'provider-request' ? owner.providerHttpDispatches : countedDispatches(stored)) ?? 0;
  if (!isCount(before)) throw new Error('AGENT_DISPATCH_BUDGET_INVALID');
  const supplement =
    stored && owner.kind === 'agent-controller'
      ? supplementAdmission(store, { run: owner, index: stored, request: record, consumed: before, model })
      : undefined;
  // With a limit of 3, a count of 2 admits the request as the third; a count of 3 refuses it
  // unless a supplement applies.
  if (!supplement && before >= policy.providerHttp) throw new Error('AGENT_DISPATCH_BUDGET_EXHAUSTED');
  const consumed = before + 1;
  // The new count and the ledger entry belong to the same saved write, so that the ledger tells of
  // the dispatch that was counted.
  savedWrite(store, () => {
    count(store, owner, consumed, supplement);
    if (supplement) noteSupplement(store, owner.requestId, requestId, consumed, supplement);
  });
  const supplemental = supplement && {
    supplementalLimit: supplement.authorization.additionalHttp,
    supplementalConsumed: supplement.dispatches.length,
  };
  return {
    bounded: true,
    rootRequestId: owner.requestId,
    consumed,
    limit: policy.providerHttp,
    ...supplemental,
  };
}

/**
 * Records both totals: everything the owner has sent, and the part of it that went against the
 * grant.
 */
function noteSupplement(
  store: ProjectStore,
  requestId: string,
  providerRequestId: string,
  physicalConsumed: number,
  { authorization, dispatches }: SupplementRecord,
): void {
  appendLedger(
    store,
    requireSnapshot(store).revision,
    'agent.verifier.supplement.dispatch',
    '追加核验请求消耗',
    {
      requestId,
      grantId: authorization.id,
      providerRequestId,
      physicalConsumed,
      supplementalConsumed: dispatches.length,
    },
  );
}

type PayingRun = ProviderRequestRecord | AgentControllerRun;

const mismatch = () => new Error('AGENT_DISPATCH_ROOT_MISMATCH');

/** A run that goes on for another spends what that one had. */
function ownerOf(store: ProjectStore, root: PayingRun): PayingRun {
  // Without a recorded budget root the run pays for itself. Otherwise the earlier run must be a
  // controller of the same project and thread with an equal policy, or continuing a run could move
  // its spending to a foreign budget.
  const first = budgetRoot(storedRecord(store.image.db, root.requestId));
  if (first === undefined) return root;
  const owner = getAgentRun(store, first) as PayingRun | null;
  const isOwner =
    owner?.kind === 'agent-controller' &&
    owner.projectId === root.projectId &&
    owner.threadKey === root.threadKey &&
    isSameText(owner.dispatchBudgetPolicy, root.dispatchBudgetPolicy);
  if (!isOwner) throw mismatch();
  return owner;
}

function count(
  { image, payloadFiles }: ProjectStore,
  owner: PayingRun,
  consumed: number,
  verifierSupplement: SupplementRecord | undefined,
): void {
  const now = Date.now();
  const { requestId } = owner;
  if (owner.kind === 'provider-request') {
    const counted = { ...owner, providerHttpDispatches: consumed };
    image.db.run(
      'UPDATE agent_runs SET run_json = ?, updated_at = ? WHERE request_id = ?',
      payloadFiles.putRun(counted),
      now,
      requestId,
    );
    return;
  }
  // Of an older project: it has its steps in itself.
  if (!storedRecord(image.db, requestId)?.controllerStorage) storeController(image.db, owner, owner, now);
  // Read again, since the line above may only just have stored it in this form.
  const record = storedRecord(image.db, requestId)!;
  // The other stored members are carried over. Without a supplement in this call, one that was
  // recorded earlier stays as it is.
  const controllerStorage = {
    ...record.controllerStorage,
    providerHttpDispatches: consumed,
    ...(verifierSupplement && { verifierSupplement }),
  };
  writeRecord(image.db, requestId, { ...record, controllerStorage }, now);
}
