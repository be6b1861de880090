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
  /** When the turn began that called for it: its action isn't older. */
  readonly since: number;
  /** The service that gets money for it. */
  readonly paidTo?: string;
  /** Nothing while nobody has told how it ended. */
  readonly heard?: ControllerToolResult;
}

const OPEN: readonly unknown[] = [undefined, 'outcome-unknown'];

export function begunCalls(events: readonly AgentControllerEvent[]): BegunCall[] {
  const calls: BegunCall[] = [];
  let since = 0;
  for (const { type, sequence, at, detail } of events) {
    const callId = textOf(detail?.callId);
    const method = textOf(detail?.method);
    const paidTo = textOf(detail?.paidTo);
    if (type === 'stage.prompt.selected') since = at;
    if (type === 'tool.started')
      calls.push({ callId, method, params: detail?.params, sequence, since, ...(paidTo && { paidTo }) });
    if (!CALL_OUTCOMES.includes(type) || detail?.status === undefined) continue;
    const index = calls.findLastIndex((call) => call.callId === callId);
    const call = calls[index];
    // A later call of this id may have been put off before it began.
    const isOwn = call?.method === method && OPEN.includes(call.heard?.status);
    if (isOwn) calls[index] = { ...call, heard: detail as unknown as ControllerToolResult };
  }
  return calls;
}
