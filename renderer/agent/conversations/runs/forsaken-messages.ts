// What a conversation shows of an answer whose window has closed.
import type {
  AgentChatMessage,
  ChatMessageStatus,
} from '../../../../config/contracts/agents/chat-message.ts';
import type { ForsakenOutcome } from '../../actions/forsaken-actions.ts';
import type { ToolReceipt } from '../../actions/tool-receipt.ts';
import { messageCall, withCallOutcome } from './message-call.ts';

export const isUnderWay = ({ status }: AgentChatMessage): boolean =>
  status === 'running' || status === 'waiting-approval' || status === 'waiting-question';

/** The message of a call, with how that ended. */
export function settledCall(
  message: AgentChatMessage,
  outcomes: readonly (ToolReceipt & { readonly requestId?: string })[],
): AgentChatMessage {
  const call = messageCall(message);
  const outcome = outcomes.find(
    ({ requestId, callId, method }) =>
      call &&
      requestId === message.requestId &&
      callId === call.callId &&
      // Some models count their calls anew in every reply.
      (call.method === undefined || call.method === method),
  );
  const status = outcome ? messageStatus(outcome.status) : message.status;
  return status === message.status ? message : withCallOutcome(message, status);
}

/** Added to a request that hasn't heard it yet. */
const isWaitingAddition = ({ data, status }: AgentChatMessage): boolean =>
  data?.steering === true && (status === 'accepting' || status === 'accepted');

/**
 * What was added to a request, and nobody hears any more. The record of a request that goes on, or may, says itself what it has
 * taken; an answer that was given at once has none.
 */
const isUnheard = (message: AgentChatMessage): boolean =>
  isWaitingAddition(message) && (message.status === 'accepting' || message.requestId === message.parentId);

/** The same message where there is nothing to settle. */
export function settledMessage(
  message: AgentChatMessage,
  outcomes: readonly ForsakenOutcome[],
): AgentChatMessage {
  if (message.kind === 'tool') {
    const settled = settledCall(message, outcomes);
    return isUnderWay(settled) ? withCallOutcome(settled, 'outcome-unknown') : settled;
  }
  if (isUnheard(message)) return { ...message, status: 'failed' };
  if (!isUnderWay(message)) return message;
  // Its answer tells what became of it.
  if (message.parentId && message.kind !== 'question') return { ...message, status: 'outcome-unknown' };
  const wasAsking = outcomes.some(
    ({ requestId, status }) => requestId === message.requestId && status === 'invalidated',
  );
  return wasAsking
    ? {
        ...message,
        status: 'failed',
        kind: 'failure',
        error: true,
        data: { failure: { code: 'AGENT_QUESTION_FORSAKEN' } },
      }
    : { ...message, status: 'outcome-unknown', kind: 'unknown-outcome', error: true };
}

/** Of a request that its user doesn't want any more: what he had added to it can be sent again. */
export function givenUp(message: AgentChatMessage): AgentChatMessage {
  if (isWaitingAddition(message)) return { ...message, status: 'failed' };
  const isOpen = isUnderWay(message) || message.status === 'pending';
  return isOpen ? { ...message, status: 'cancelled' } : message;
}

const NEVER_BEGUN: readonly string[] = ['awaiting-approval', 'invalidated', 'not-executed'];

/** An action whose approval was withdrawn was never begun. */
export const messageStatus = (status: ToolReceipt['status']): ChatMessageStatus =>
  NEVER_BEGUN.includes(status) ? 'cancelled' : (status as ChatMessageStatus);
