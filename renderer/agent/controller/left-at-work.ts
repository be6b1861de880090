// What a closed window had under way for a request is settled in its record first: then that alone tells what comes next.
import {
  type AgentControllerEvent,
  LIVE_STATUSES,
} from '../../../config/contracts/agents/controller-runs.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import { lastReply, REISSUED } from './next-step.ts';
import type { RunLog } from './run-log.ts';
import { appended, resultOf } from './tool-results.ts';

const RUNNING = { status: 'running', pending: undefined } as const;
const LOST = 'question.answer.context-unavailable';
const UNHEARD = {
  code: 'HOST_TOOL_OUTCOME_UNCONFIRMED',
  message:
    'The window closed during this call. Look at the current state before anything like it is done again.',
};

/** `receipts`: how its actions ended, as the project tells it. What never ran, or has only looked, is made anew. */
export async function settleLeft(
  log: RunLog,
  receipts: readonly ToolReceipt[],
  isRead: (method: string) => boolean,
): Promise<void> {
  for (const receipt of receipts.filter(({ status }) => status !== 'invalidated')) {
    const { status, pending } = log.run();
    const wasAsked = status === 'waiting-approval' && pending?.callId === receipt.callId;
    const type = wasAsked ? 'tool.approval.reconciled' : 'tool.result';
    await log.event(type, { ...resultOf(receipt) }, (run) => ({
      ...appended(receipt)(run),
      ...(wasAsked && RUNNING),
    }));
  }
  const { status, pending } = log.run();
  if (!LIVE_STATUSES.includes(status)) return;
  const neverRan = [pending?.callId, ...receipts.map(({ callId }) => callId)];
  const { calls = [], settled = [], since = [] } = lastReply(log.run()) ?? {};
  for (const call of calls) {
    const { callId, method } = call;
    const wasBegun = since.some(({ type, detail }) => type === 'tool.started' && detail?.callId === callId);
    const isOpen = wasBegun && !settled.some((receipt) => receipt.callId === callId);
    if (!isOpen || isRead(method) || neverRan.includes(callId)) continue;
    // Whoever makes the same call later has to know of it.
    const receipt = { ...refusalOf(call, UNHEARD), status: 'outcome-unknown' } as const;
    await log.event('tool.result', { ...resultOf(receipt) }, appended(receipt));
  }
  if (status === 'waiting-approval') await log.event(REISSUED, pending, RUNNING);
}

/** Its call went with the turn that asked it: the answer is told in words, and stays. */
export function lostQuestionSlotNote(events: readonly AgentControllerEvent[]): string {
  const at = events.findLastIndex(({ type }) => type === 'provider.turn.completed');
  // Its window may have closed between the answer and its way to the model.
  const unheard = events.slice(at + 1).findLast(({ type }) => type === 'question.answered');
  const lost = events.findLast(({ type }) => type === LOST) ?? unheard;
  return lost
    ? `A prior dynamic question slot was lost and has no live host RPC. The human answered the same saved question: ${JSON.stringify(lost.detail)} Keep this answer and the existing receipts, and ask it no more. Do not claim that a native tool result reached the lost slot, and do not repeat settled host operations.`
    : '';
}
