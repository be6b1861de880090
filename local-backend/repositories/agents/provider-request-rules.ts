// One request to a provider: whose it is never changes, what it may cost is settled when it begins, and its end is final.
import { paysForThread } from '../../../config/contracts/agents/provider-threads.ts';
import {
  type AgentRunRecord,
  isTerminal,
  type ProviderRequestRecord,
  REQUEST_TRANSITIONS,
} from '../../../config/contracts/agents/run-records.ts';
import type { ProviderDispatchRoot } from '../../../config/contracts/agents/run-request.ts';
import { RUN_ID } from '../../../config/contracts/identifiers.ts';
import {
  hasOnly,
  isAbsentOr,
  isNonBlank,
  isNonEmptyText,
  isSameText,
  isTextUpTo,
} from '../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { dispatchBudgetPolicy as requirePolicy } from './dispatch-policy.ts';
import { getAgentRun, type JudgedWrite } from './stored-runs.ts';

const ROOT_MEMBERS = ['requestId', 'threadKey', 'policy', 'providerSessionKey'];
/**
 * The model belongs to the identity, so a request that began without one can't get one later.
 */
const IDENTITY = ['requestId', 'projectId', 'provider', 'threadKey', 'model'] as const;

/**
 * At most 160 characters in a single line.
 */
const isModel = (value: unknown): value is string =>
  isNonBlank(value) && isTextUpTo(value, 160) && !/[\r\n]/.test(value);

/**
 * Judges a write without storing it. The answer holds either the record for the caller to store or
 * the reply to an exact repeat, and whatever breaks a rule is thrown.
 */
export function providerRequestRules(
  store: ProjectStore,
  prior: AgentRunRecord | null,
  given: AgentRunRecord,
): JudgedWrite {
  if (given.kind !== 'provider-request' || (prior && prior.kind !== 'provider-request')) {
    throw new Error('provider_request_kind_mismatch');
  }
  const { projectId, provider, threadKey, model } = given;
  if (projectId !== store.projectId || !isNonEmptyText(provider) || !isNonEmptyText(threadKey)) {
    throw new Error('provider_request_identity_invalid');
  }
  if (!isAbsentOr(model, isModel)) throw new Error('provider_request_model_invalid');
  // Compared strictly, so a member that was absent must stay absent.
  if (prior && IDENTITY.some((name) => prior[name] !== given[name])) {
    throw new Error('provider_request_identity_mismatch');
  }
  // Comes before the look at a finished request, so a changed budget is refused as such whatever
  // the status.
  requireBudget(store, prior, given);
  // The stored count is put back before the comparison below. A repeat that carries an older count
  // is therefore no change.
  const record = withOwnCount(prior, given);
  if (prior && isTerminal(prior.status)) {
    // Compared as JSON text, in which the order of the members counts as well.
    if (JSON.stringify(record) !== JSON.stringify(prior))
      throw new Error('provider_request_terminal_immutable');
    // A repeat stores nothing and is told the present revision.
    const { revision } = requireSnapshot(store);
    return { answer: { ok: true, idempotent: true, projectId, revision, ledgerId: 0 } };
  }
  // Only own names of the table are statuses, so an inherited one like "toString" is refused. A
  // first write may have any status listed there.
  if (!Object.hasOwn(REQUEST_TRANSITIONS, given.status)) throw new Error('provider_request_status_invalid');
  // A stored status that the table doesn't know leads nowhere, so every step from it is refused.
  if (prior && !REQUEST_TRANSITIONS[prior.status]?.includes(given.status)) {
    throw new Error('provider_request_transition_invalid');
  }
  return { store: { ...record } };
}

/** The sender can neither set nor lower what was counted. */
function withOwnCount(
  prior: ProviderRequestRecord | null,
  given: ProviderRequestRecord,
): ProviderRequestRecord {
  // Holds for a new request and for one that was never counted: neither can bring a count along. A
  // stored count of 0 is a count and is kept.
  if (prior?.providerHttpDispatches === undefined) {
    if (given.providerHttpDispatches !== undefined) throw new Error('AGENT_DISPATCH_BUDGET_IMMUTABLE');
    return given;
  }
  return { ...given, providerHttpDispatches: prior.providerHttpDispatches };
}

/**
 * Accepts no members beyond the four listed. A session key may stand only where the request is its
 * own root, not where it draws on the budget of another.
 */
const isDispatchRoot = (root: unknown, requestId: string): root is ProviderDispatchRoot =>
  hasOnly(root, ROOT_MEMBERS) &&
  isTextUpTo(root.requestId, 240) &&
  RUN_ID.test(root.requestId) &&
  isNonEmptyText(root.threadKey) &&
  root.threadKey.length <= 240 &&
  (root.providerSessionKey === undefined ||
    (root.requestId === requestId && RUN_ID.test(String(root.providerSessionKey))));

function requireBudget(
  store: ProjectStore,
  prior: ProviderRequestRecord | null,
  { requestId, threadKey, provider, dispatchRoot, dispatchBudgetPolicy, ...rest }: ProviderRequestRecord,
): void {
  const mismatch = () => new Error('AGENT_DISPATCH_ROOT_MISMATCH');
  requirePolicy(dispatchBudgetPolicy);
  // Root and policy are settled by the first write, and each later write has to repeat them.
  const isKept =
    !prior ||
    (isSameText(prior.dispatchRoot, dispatchRoot) &&
      isSameText(prior.dispatchBudgetPolicy, dispatchBudgetPolicy));
  if (!isKept) throw new Error('AGENT_DISPATCH_BUDGET_IMMUTABLE');
  // A policy needs a root. A request with neither has no budget to check and is done here.
  if (dispatchRoot === undefined) {
    if (dispatchBudgetPolicy !== undefined) throw mismatch();
    return;
  }
  if (!isDispatchRoot(dispatchRoot, requestId)) throw mismatch();
  if (!requirePolicy(dispatchRoot.policy)) throw new Error('AGENT_DISPATCH_BUDGET_INVALID');
  // Put together from the write itself, because a request that is its own root may not be stored
  // yet and couldn't be found.
  const own = { ...rest, requestId, threadKey, provider, dispatchBudgetPolicy };
  const root =
    dispatchRoot.requestId === requestId
      ? own
      : (getAgentRun(store, dispatchRoot.requestId) as typeof own | null);
  // A root that isn't stored fails at the first comparison. One that is must share project and
  // provider, pay for this thread, and hold the very policy quoted here: a request can't name a
  // root and claim other terms than that root was given.
  const isBound =
    root?.projectId === store.projectId &&
    root.threadKey === dispatchRoot.threadKey &&
    paysForThread(root.threadKey, threadKey) &&
    root.provider === provider &&
    isSameText(root.dispatchBudgetPolicy, dispatchRoot.policy);
  if (!isBound) throw mismatch();
}
