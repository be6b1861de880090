// What a closed window had under way for a request is settled in its record first: then that alone tells what comes next.
import {
  type AgentControllerEvent,
  LIVE_STATUSES,
} from '../../../config/contracts/agents/controller-runs.ts';
import { DECLINED } from '../actions/action-approval.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import { type Call, lastReply, REISSUED } from './next-step.ts';
import type { RunLog } from './run-log.ts';
import { appended, resultOf } from './tool-results.ts';

const RUNNING = { status: 'running', pending: undefined } as const;
const LOST = 'question.answer.context-unavailable';
const UNHEARD = {
  code: 'HOST_TOOL_OUTCOME_UNCONFIRMED',
  message:
    'The window closed during this call. Look at the current state before anything like it is done again.',
};

/**
 * `receipts`: how its actions ended, as the project tells it. What never ran, or has only looked, is made anew. Answers whether the
 * request goes on: a no ends it, also when its window closed before that was written down.
 */
export async function settleLeft(
  log: RunLog,
  receipts: readonly ToolReceipt[],
  isRead: (method: string) => boolean,
): Promise<boolean> {
  const note = async (receipt: ToolReceipt) => {
    const { status, pending } = log.run();
    const wasAsked = status === 'waiting-approval' && pending?.callId === receipt.callId;
    const type = wasAsked ? 'tool.approval.reconciled' : 'tool.result';
    await log.event(type, { ...resultOf(receipt) }, (run) => ({
      ...appended(receipt)(run),
      ...(wasAsked && RUNNING),
    }));
    return wasAsked;
  };
  for (const receipt of receipts.filter(({ status }) => status !== 'invalidated')) {
    const wasAsked = await note(receipt);
    if (wasAsked && receipt.error?.code === DECLINED.code) {
      await log.event('run.cancelled', { ...resultOf(receipt) }, { status: 'cancelled', pending: undefined });
      return false;
    }
  }
  const { status, pending } = log.run();
  if (!LIVE_STATUSES.includes(status)) return true;
  const neverRan = new Set(receipts.map(({ callId }) => callId));
  // Whoever makes the same call later has to know of it.
  const noteUnheard = (call: Pick<Call, 'callId' | 'method'>) =>
    note({ ...refusalOf(call, UNHEARD), status: 'outcome-unknown' });
  const { calls = [], settled = [], since = [] } = lastReply(log.run()) ?? {};
  for (const call of calls) {
    const { callId, method } = call;
    const wasBegun = since.some(({ type, detail }) => type === 'tool.started' && detail?.callId === callId);
    const isOpen = wasBegun && !settled.some((receipt) => receipt.callId === callId);
    if (isOpen && !isRead(method) && !neverRan.has(callId)) await noteUnheard(call);
  }
  if (log.run().status !== 'waiting-approval') return true;
  const { callId = '', method = '' } = (pending ?? {}) as Partial<Call>;
  // Its user may have agreed, and only the project can tell whether it was done.
  if (neverRan.has(callId) || isRead(method)) await log.event(REISSUED, pending, RUNNING);
  else await noteUnheard({ callId, method });
  return true;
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
