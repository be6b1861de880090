// The calls of a request, each with what was heard of it. Some models count their calls anew in every reply, so an id alone names
// none of them.
import {
  type AgentControllerEvent,
  CALL_OUTCOMES,
  type ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import { textOf } from '../../../config/contracts/json-values.ts';

export interface BegunCall {
  readonly callId: string;
  readonly method: string;
  readonly params: unknown;
  readonly sequence: number;
  readonly at: number;
  /** The service that gets money for it. */
  readonly paidTo?: string;
  /** Nothing while nobody has told how it ended. */
  readonly heard?: ControllerToolResult;
}

const OPEN: readonly unknown[] = [undefined, 'outcome-unknown'];

export function begunCalls(events: readonly AgentControllerEvent[]): BegunCall[] {
  const calls: BegunCall[] = [];
  for (const { type, sequence, at, detail } of events) {
    const callId = textOf(detail?.callId);
    const method = textOf(detail?.method);
    const paidTo = textOf(detail?.paidTo);
    if (type === 'tool.started')
      calls.push({ callId, method, params: detail?.params, sequence, at, ...(paidTo && { paidTo }) });
    if (!CALL_OUTCOMES.includes(type) || detail?.status === undefined) continue;
    const index = calls.findLastIndex((call) => call.callId === callId);
    const call = calls[index];
    // A later call of this id may have been put off before it began.
    const isOwn = call?.method === method && OPEN.includes(call.heard?.status);
    if (isOwn) calls[index] = { ...call, heard: detail as unknown as ControllerToolResult };
  }
  return calls;
}
