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
    ({ requestId, callId }) => call && requestId === message.requestId && callId === call.callId,
  );
  const status = outcome ? messageStatus(outcome.status) : message.status;
  return status === message.status ? message : withCallOutcome(message, status);
}

/** The same message where there is nothing to settle. */
export function settledMessage(
  message: AgentChatMessage,
  outcomes: readonly ForsakenOutcome[],
): AgentChatMessage {
  if (message.kind === 'tool') {
    const settled = settledCall(message, outcomes);
    return isUnderWay(settled) ? withCallOutcome(settled, 'outcome-unknown') : settled;
  }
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
        data: { failure: { code: 'AGENT_QUESTION_FORSAKEN' } },
      }
    : { ...message, status: 'outcome-unknown', kind: 'unknown-outcome' };
}

const NEVER_BEGUN: readonly string[] = ['awaiting-approval', 'invalidated', 'not-executed'];

/** An action whose approval was withdrawn was never begun. */
export const messageStatus = (status: ToolReceipt['status']): ChatMessageStatus =>
  NEVER_BEGUN.includes(status) ? 'cancelled' : (status as ChatMessageStatus);
