// What a model hears of the calls of its reply: each in its own place where it waits for it, else in the words that it reads next.
// A call that never ran is told as such, never as one that went wrong.
import { boundedProviderToolContent } from '../../../config/contracts/agents/provider-feedback.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { type JsonObject, parsedJson } from '../../../config/contracts/json-values.ts';
import { REPEATED } from '../actions/gates.ts';
import { type ReceiptError, refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import { imageEvidenceOf, picturesOf } from '../turns/result-pictures.ts';
import { toolRoleMessage } from '../turns/tool-calls.ts';
import type { CallSettlement } from './native-question-slots.ts';

export interface AskedCall {
  readonly callId: string;
  readonly method: string;
  readonly params?: JsonObject | null;
}

type Receipts = readonly (ToolReceipt | undefined)[];

const MAX_MESSAGE = 1200;
const UNHEARD =
  'deferred after an earlier tool required approval or failed; issue a new call if still needed';

export function toolResultEntry(receipt: ToolReceipt | undefined, call: AskedCall): ProviderToolResult {
  const callId = receipt?.callId || call.callId;
  if (!receipt) return { callId, content: JSON.stringify({ ok: false, error: UNHEARD }) };
  const entry = toolRoleMessage({ ...receipt, method: receipt.method || call.method });
  const { ok, result, contentItems, recovery } = entry;
  if (ok) {
    return {
      callId,
      // Within a text each quotation mark would cost one letter more.
      content: JSON.stringify({ ok, result: parsedJson(result ?? '') ?? result, ...imageEvidenceOf(entry) }),
      ...(contentItems && { contentItems: contentItems.map((item) => ({ ...item })) }),
    };
  }
  const code = entry.errorCode || 'TOOL_FAILED';
  const error = { code, message: (entry.errorMessage || code).slice(0, MAX_MESSAGE) };
  // It may have been done all the same: who takes it for a failure does it twice.
  const isOpen = receipt.status === 'outcome-unknown' && { status: receipt.status };
  // What may have been paid for isn't made again: its record says what can be done instead.
  return { callId, content: JSON.stringify({ ok, ...isOpen, error, ...(recovery && { recovery }) }) };
}

/** For a provider that waits for it. */
export function settlementOf(receipt: ToolReceipt, call: AskedCall): CallSettlement {
  const { content, contentItems } = toolResultEntry(receipt, call);
  const success = receipt.status === 'succeeded';
  return { success, content: String(content), ...(contentItems && { contentItems }) };
}

/** Where results are told in words, only what there is to see goes beside them. */
export const batchToolResultEntries = (
  calls: readonly AskedCall[],
  receipts: Receipts,
  compatibility = false,
): ProviderToolResult[] =>
  compatibility
    ? picturesOf(receipts.flatMap((receipt) => (receipt ? [toolRoleMessage(receipt)] : [])))
    : calls.map((call, at) => toolResultEntry(receipts[at], call));

/** For the words: where the results stand, or the results themselves. */
export const providerToolResults = (
  calls: readonly AskedCall[],
  receipts: Receipts,
  nativeSlots = false,
): JsonObject[] =>
  calls.map((call, at) => {
    const receipt = receipts[at];
    const { callId } = call;
    const method = call.method || receipt?.method || 'unknown';
    if (nativeSlots) {
      const errorCode = receipt?.error && { errorCode: receipt.error.code };
      const status = receipt?.status ?? 'deferred';
      return { callId, method, status, ...errorCode, receiptLocation: 'native-tool-slot' };
    }
    const answered = { method, ...(call.params && { params: call.params }) };
    const { content } = toolResultEntry(receipt, call);
    return { callId, method, content: boundedProviderToolContent(content, answered) };
  });

/** Of a batch that ended with a call that was made too often: the results, and what the model is told of it. */
export function repetitionLimitResults(
  calls: readonly AskedCall[],
  receipts: readonly ToolReceipt[],
  rejected: AskedCall,
  error: ReceiptError = REPEATED,
  compatibility = false,
): [ProviderToolResult[], string] {
  const all = [...receipts, refusalOf(rejected, error)];
  const results = JSON.stringify(providerToolResults(calls, all, !compatibility));
  return [
    batchToolResultEntries(calls, all, compatibility),
    `The tool request ${rejected.method} with the same parameters reached the repetition limit and was not executed again. Preserve earlier settled results; do not infer that an earlier write succeeded or failed from this rejected call. Do not call this fingerprint again; proceed to the next authorized unfinished action or report the remaining blocker. Results: ${results}`,
  ];
}
