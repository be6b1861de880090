// The conversation as the project knows it, and the history that a provider keeps of it: a request in the background has one
// of its own.
import { failure } from '../failure.ts';
import type { ProviderDispatchRoot } from './run-request.ts';

const background = (requestId: string) => `background-${requestId}`;

export function providerThreadKey(
  threadKey: string,
  requestId: string,
  conversationId: string | undefined,
  isBackground: boolean,
): string {
  return isBackground && !conversationId ? background(requestId) : threadKey;
}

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
