// What a request may spend with providers.
import type { DispatchBudgetPolicy } from '../../../config/contracts/agents/run-request.ts';
import { hasOnly, isAbsentOr, isCount } from '../../../config/contracts/json-values.ts';

/**
 * A policy with a member outside this list is refused rather than having it ignored.
 */
const MEMBERS = ['providerHttp', 'automaticRetries', 'auxiliaryProviderRequests'];
const isZero = (value: unknown): value is 0 => value === 0;

/**
 * An absent policy gives undefined, while a malformed one throws, so callers can tell no budget
 * from a broken one. Retries and auxiliary requests may be left out or be 0; a value of 1 is
 * refused.
 */
export function dispatchBudgetPolicy(policy: unknown): DispatchBudgetPolicy | undefined {
  if (policy === undefined || policy === null) return undefined;
  const isSound =
    hasOnly(policy, MEMBERS) &&
    isCount(policy.providerHttp) &&
    isAbsentOr(policy.automaticRetries, isZero) &&
    isAbsentOr(policy.auxiliaryProviderRequests, isZero);
  if (!isSound) throw new Error('AGENT_DISPATCH_BUDGET_INVALID');
  return { ...policy } as unknown as DispatchBudgetPolicy;
}
