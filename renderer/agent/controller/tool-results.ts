// What a request keeps of each call, and why one of them wasn't carried out.
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';

const MAX_RECEIPT = 512 * 1024;
export const DEFERRED = {
  code: 'TOOL_BATCH_DEFERRED',
  message: 'Not executed: an earlier call ended this serial batch before this call was dispatched.',
};
/** Its model asked for it before it heard the user's last word. */
export const STEERED = {
  code: 'AGENT_STEERING_PENDING',
  message:
    'New user steering is pending. This obsolete tool call was not dispatched; apply the latest input at the next boundary.',
};
export const FORBIDDEN = {
  code: 'AGENT_TASK_TOOL_FORBIDDEN',
  message: 'This tool does not belong to this stage of the request.',
};

export const faultOf = (error: unknown) => ({ code: failureOf(error).code, message: messageOf(error) });

const sizeOf = (value: unknown) => JSON.stringify(value ?? null).length;

const IDENTITY = [
  'id',
  'assetId',
  'status',
  'available',
  'projectId',
  'canvasId',
  'revision',
  'schema',
  'ok',
];
const PARTS = ['nodes', 'data', 'asset'];

/** Of what is too long for a record: which cards and media it was about. That they were seen is proved by it. */
function identityOf(value: unknown): JsonObject {
  const named = (part: unknown): unknown =>
    Array.isArray(part)
      ? part.map(named)
      : Object.fromEntries(
          Object.entries(objectOf(part)).flatMap(([name, member]): [string, unknown][] => {
            if (PARTS.includes(name)) return [[name, named(member)]];
            return IDENTITY.includes(name) && typeof member !== 'object' ? [[name, member]] : [];
          }),
        );
  const identity = named(value);
  return isObject(identity) && sizeOf(identity) <= MAX_RECEIPT ? identity : {};
}

export function resultOf({
  actionId,
  callId,
  method,
  status,
  target,
  data,
  error,
}: ToolReceipt): ControllerToolResult {
  const bytes = sizeOf(data);
  const kept = bytes > MAX_RECEIPT ? { ...identityOf(data), truncated: true, bytes } : data;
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

/** For the step in which a receipt is written down. */
export const appended = (receipt: ToolReceipt) => (run: AgentControllerRun) => ({
  toolResults: [...(run.toolResults ?? []), resultOf(receipt)],
});

type Deferred = Pick<ToolReceipt, 'callId' | 'method'>;

/** What comes after a call that went wrong never ran, and is told as such, also to who asks later. */
export async function deferSerialBatchRemainder(
  calls: readonly Deferred[],
  receipts: ToolReceipt[],
  record: (receipt: ToolReceipt) => Promise<unknown>,
): Promise<void> {
  const last = receipts.at(-1);
  if (!last || last.status === 'succeeded' || last.status === 'awaiting-approval') return;
  const data = { outcome: 'not-executed', dispatched: false, priorCallId: last.callId };
  for (const { callId, method } of calls.slice(receipts.length)) {
    const receipt = { actionId: '', callId, method, status: 'not-executed', data, error: DEFERRED } as const;
    receipts.push(receipt);
    await record(receipt);
  }
}
