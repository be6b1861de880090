// What a request keeps of each call, and why one of them wasn't carried out.
import type { ControllerToolResult } from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import type { RunLog } from './run-log.ts';

const MAX_RECEIPT = 512 * 1024;
export const DEFERRED = {
  code: 'TOOL_BATCH_DEFERRED',
  message: 'Not executed: an earlier call ended this serial batch before this call was dispatched.',
};
export const FORBIDDEN = {
  code: 'AGENT_TASK_TOOL_FORBIDDEN',
  message: 'This tool does not belong to this stage of the request.',
};

export const faultOf = (error: unknown) => ({ code: failureOf(error).code, message: messageOf(error) });

export function resultOf({
  actionId,
  callId,
  method,
  status,
  target,
  data,
  error,
}: ToolReceipt): ControllerToolResult {
  const size = JSON.stringify(data ?? null).length;
  const kept = size > MAX_RECEIPT ? { truncated: true, bytes: size } : data;
  return {
    callId,
    method,
    status,
    ...(actionId && { actionId }),
    ...(target && { target }),
    ...(kept !== undefined && { data: kept }),
    ...(error && { error }),
  };
}

/** That it never ran is told as such, also to who asks later. */
export function noteDeferred(
  log: RunLog,
  { callId, method }: Pick<ToolReceipt, 'callId' | 'method'>,
  priorCallId: string,
) {
  const data = { outcome: 'not-executed', dispatched: false, priorCallId };
  const result = { callId, method, status: 'not-executed', data, error: DEFERRED };
  return log.event('tool.deferred', { callId, priorCallId }, (run) => ({
    toolResults: [...(run.toolResults ?? []), result],
  }));
}
