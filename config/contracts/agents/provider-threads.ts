// The conversation as the project knows it, and the history that a provider keeps of it: a request in the background has one
// of its own.
import { failure } from '../failure.ts';
import type { AgentControllerRun } from './controller-runs.ts';
import { canRetrySettledDirectVerifier } from './drawing-readback.ts';
import type { ProviderDispatchRoot } from './run-request.ts';
import { verificationRecoveryCandidate } from './verifier-supplement.ts';

const background = (requestId: string) => `background-${requestId}`;

/** Nobody comes back to such a history. */
export const isBackgroundThread = (threadKey: string, requestId: string): boolean =>
  threadKey === background(requestId);

export function providerThreadKey(
  threadKey: string,
  requestId: string,
  conversationId: string | undefined,
  isBackground: boolean,
): string {
  return isBackground && !conversationId ? background(requestId) : threadKey;
}

/** A helper talks in a conversation of its own, and spends what the request may that has begun it. */
export const newHelperThread = (): string => `child_${Date.now()}_${Math.random().toString(36).slice(2, 8)}`;
export const paysForThread = (rootThreadKey: string, threadKey: unknown): boolean =>
  threadKey === rootThreadKey || /^child_\d+_[a-z\d]+$/.test(String(threadKey));

/** Under which conversation a dispatch is counted. Only the root itself may speak for its own. */
export function providerDispatchThreadKey(
  providerKey: string,
  requestId: string,
  root?: ProviderDispatchRoot,
): string {
  const isRoot = root?.requestId === requestId;
  if (root?.providerSessionKey !== undefined) {
    if (!isRoot || providerKey !== root.providerSessionKey) throw failure('AGENT_DISPATCH_ROOT_MISMATCH');
    return root.threadKey;
  }
  return root && isRoot && providerKey === background(requestId) ? root.threadKey : providerKey;
}

const OWN_QUESTIONS: readonly unknown[] = ['short-video-plan', 'bare-video-route', 'stage-confirmation'];

/** Whether a request that stopped may go on with another provider: not while it hangs on something of the first one. */
export function canContinueWithProvider(run: AgentControllerRun | undefined): boolean {
  if (!run) return false;
  const { actionId, questionTransport: transport, kind } = run.pending ?? {};
  const hasOwnWay =
    run.verifierSupplement || canRetrySettledDirectVerifier(run) || verificationRecoveryCandidate(run);
  if (hasOwnWay || actionId || transport === 'native-live-slot' || transport === 'native-returned-call') {
    return false;
  }
  if (run.status === 'failed' || run.status === 'outcome-unknown') return true;
  if (run.status !== 'waiting-question') return false;
  return transport ? transport === 'compatibility' : OWN_QUESTIONS.includes(kind);
}
