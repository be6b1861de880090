// What a model asks for, in one form; and what came of it, as it hears it.
import { ownCallId } from '../../../config/contracts/agents/call-ids.ts';
import type { AgentMediaContentItem } from '../../../config/contracts/agents/media-content.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import {
  isNonBlank,
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { plainMessage } from '../../../config/contracts/messages/message-for.ts';
import type { ReceiptError, ToolReceipt } from '../actions/tool-receipt.ts';
import { mediaInspectionContentItems } from '../answers/inspection-memory.ts';
import { receiptResultText } from './receipt-text.ts';

/**
 * A call that isn't valid is still in the list, with the reason in validation.error; whoever
 * executes it has to look there first.
 */
export interface NormalizedToolCall {
  readonly callId: string;
  readonly method: string;
  readonly argsDelta: string;
  readonly params: JsonObject | null;
  readonly validation: { readonly ok: boolean; readonly error?: string };
}

/**
 * On success result is filled, and on failure the error members; toolRoleMessage sets no result
 * for a failure.
 */
export interface ToolResultEntry {
  readonly callId: string;
  readonly tool: string;
  readonly ok: boolean;
  readonly result?: string;
  readonly error?: string;
  readonly errorCode?: string;
  readonly errorMessage?: string;
  /** What is left to do about it, where nothing may be made again. */
  readonly recovery?: string;
  readonly contentItems?: readonly AgentMediaContentItem[];
}

export interface ProviderReply {
  text: string;
  toolCalls?: readonly Partial<ProviderToolCall>[];
}

export const UNKNOWN_TOOL = 'unknown-provider-tool';

/**
 * Gives one entry for each call, in the same order, and drops none: a broken call needs an answer
 * too.
 */
export function normalizeProviderToolCalls({ toolCalls = [] }: ProviderReply): NormalizedToolCall[] {
  return toolCalls.map((call) => {
    const method = isNonBlank(call.method) ? call.method : UNKNOWN_TOOL;
    const params = isObject(call.params) ? call.params : null;
    const name = isNonEmptyText(call.providerName) ? `: ${call.providerName}` : '';
    // An unknown name is told before bad parameters, so only one fault is named. It is false when
    // both are in order.
    const fault =
      method === UNKNOWN_TOOL
        ? `provider tool name could not be resolved${name}`
        : params === null && 'params must be an object';
    // A validation that came with the call wins over the fault found here. An empty callId is
    // replaced like a missing one.
    return {
      callId: call.callId || ownCallId(),
      method,
      argsDelta: call.argsDelta ?? '',
      params,
      validation: call.validation ?? (fault ? { ok: false, error: fault } : { ok: true }),
    };
  });
}

/** A model can do more with a sentence than with a code. */
function spokenReason({ code = '', message = '' }: Partial<ReceiptError> = {}): string {
  if (message !== '' && message !== code) return message;
  // What a sentence names was told only where it failed.
  return plainMessage(code, 'en') ?? message;
}

/**
 * Pictures go along only with success. Those of the receipt itself come first;
 * mediaInspectionContentItems is asked only if it has none.
 */
export function toolRoleMessage(receipt: ToolReceipt): ToolResultEntry {
  const { callId, method: tool, status, data, error } = receipt;
  const pictures = receipt.contentItems?.length
    ? { contentItems: receipt.contentItems }
    : mediaInspectionContentItems(receipt);
  if (status === 'succeeded') {
    return { callId, tool, ok: true, result: receiptResultText(receipt), ...pictures };
  }
  // A failure without an error object uses its status as the code, so error and errorCode are
  // filled either way.
  const { code = status } = error ?? {};
  const message = spokenReason(error);
  // Only an explicit false counts. A missing retryGeneration adds no recovery, and spreading false
  // adds no member.
  const isKept = objectOf(data).retryGeneration === false;
  const recovery = isKept && { recovery: receiptResultText(receipt) };
  return { callId, tool, ok: false, error: code, errorCode: code, errorMessage: message, ...recovery };
}
