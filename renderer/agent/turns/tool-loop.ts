// A model asks for actions, hears what came of them, and goes on until it answers in words.
import type { AgentMediaContentItem } from '../../../config/contracts/agents/media-content.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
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
 * What execute() receives. A call with a fault is handed over as well, so execute() has to look at
 * validation.
 */
export interface NormalizedToolCall {
  readonly callId: string;
  readonly method: string;
  readonly argsDelta: string;
  readonly params: JsonObject | null;
  readonly validation: { readonly ok: boolean; readonly error?: string };
}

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

/**
 * What one request to the model gets. turn starts at 0 and counts requests, not actions.
 */
export interface ToolLoopTurn {
  /**
   * The results of all turns so far, oldest first. It is the loop's own array and grows later, so
   * whoever needs this state must copy it.
   */
  modelMessages: readonly ToolResultEntry[];
  turn: number;
  signal?: AbortSignal;
}

/**
 * Neither providerTurn nor execute is guarded: if one rejects, the loop rejects too and returns no
 * outcomes. An action that merely failed should come back as a receipt.
 */
export interface ToolLoopOptions {
  providerTurn(turn: ToolLoopTurn): Promise<ProviderReply>;
  execute(call: NormalizedToolCall): Promise<ToolReceipt>;
  /** Nothing more is to be done: the model isn't asked again. */
  isOver?(): boolean;
  allowEmptyFinalRetry?: boolean;
  /** What the user has added meanwhile has to reach the model before the end. */
  userInputBoundary?: { pending(): boolean; complete(): boolean };
  /**
   * Without it the loop has no limit of its own.
   */
  maxToolTurns?: number;
  signal?: AbortSignal;
}

/**
 * outcomes holds a receipt for each action that was carried out, also when the run was cancelled
 * halfway.
 */
export interface ToolLoopResult {
  outcomes: { receipt: ToolReceipt }[];
  text: string;
  cancelled: boolean;
}

export const UNKNOWN_TOOL = 'unknown-provider-tool';

/**
 * Keeps the number and order of the calls, so that each one is executed and answered, even with an
 * unknown name or bad parameters.
 */
export function normalizeProviderToolCalls({ toolCalls = [] }: ProviderReply): NormalizedToolCall[] {
  return toolCalls.map((call) => {
    const method = isNonBlank(call.method) ? call.method : UNKNOWN_TOOL;
    const params = isObject(call.params) ? call.params : null;
    const name = isNonEmptyText(call.providerName) ? `: ${call.providerName}` : '';
    const fault =
      method === UNKNOWN_TOOL
        ? `provider tool name could not be resolved${name}`
        : params === null && 'params must be an object';
    // The random id stands in for a missing or empty one, so the result can be matched to its
    // call.
    return {
      callId: call.callId || `provider_call_${Math.random().toString(36).slice(2, 10)}`,
      method,
      argsDelta: call.argsDelta ?? '',
      params,
      validation: call.validation ?? (fault ? { ok: false, error: fault } : { ok: true }),
    };
  });
}

/**
 * Ends in one of four ways: with words, cancelled, over, or by an exception when the turns are
 * used up. Actions run one after another, since a later one may build on an earlier one.
 */
export async function runToolLoop(options: ToolLoopOptions): Promise<ToolLoopResult> {
  const { providerTurn, execute, userInputBoundary, signal } = options;
  const { maxToolTurns = Number.POSITIVE_INFINITY } = options;
  const modelMessages: ToolResultEntry[] = [];
  const outcomes: { receipt: ToolReceipt }[] = [];
  let mayRetryEmpty = options.allowEmptyFinalRetry === true;
  const ended = (text: string, cancelled = false) => ({ outcomes, text, cancelled });

  // Requests that are repeated for an empty answer or for new input count as well. With
  // maxToolTurns 2 the model is asked at turns 0 and 1, then the loop throws.
  for (let turn = 0; turn < maxToolTurns; turn += 1) {
    if (signal?.aborted) return ended('', true);
    const reply = await providerTurn({ modelMessages, turn, ...(signal && { signal }) });
    const calls = normalizeProviderToolCalls(reply);
    if (calls.length === 0) {
      // complete() is asked only when nothing is pending. If it says false, something has come in
      // between and the model is asked again; this reply's text is not returned.
      if (userInputBoundary && (userInputBoundary.pending() || !userInputBoundary.complete())) continue;
      // An empty answer is forgiven once: the first sets mayRetryEmpty to false and asks again,
      // the second is returned as it is.
      if (reply.text.trim() !== '' || !mayRetryEmpty) return ended(reply.text);
      mayRetryEmpty = false;
      continue;
    }
    for (const call of calls) {
      // Is checked before each action: if the signal comes during the first of three, the other
      // two are not begun, and the first keeps its receipt in outcomes.
      if (signal?.aborted) return ended('', true);
      const receipt = await execute(call);
      outcomes.push({ receipt });
      modelMessages.push(toolRoleMessage(receipt));
    }
    // Is asked after all the calls of a reply. An undefined aborted falls back to the default of
    // ended(), which is false.
    if (options.isOver?.()) return ended('', signal?.aborted);
  }
  throw failure('AGENT_TOOL_TURNS_EXHAUSTED');
}

/** A model can do more with a sentence than with a code. */
function spokenReason({ code = '', message = '' }: Partial<ReceiptError> = {}): string {
  if (message !== '' && message !== code) return message;
  // What a sentence names was told only where it failed.
  return plainMessage(code, 'en') ?? message;
}

/**
 * Turns a receipt into what the next request carries. Status alone decides the form: anything but
 * 'succeeded' is told as a failure.
 */
export function toolRoleMessage(receipt: ToolReceipt): ToolResultEntry {
  const { callId, method: tool, status, data, error } = receipt;
  const pictures = receipt.contentItems?.length
    ? { contentItems: receipt.contentItems }
    : mediaInspectionContentItems(receipt);
  if (status === 'succeeded') {
    return { callId, tool, ok: true, result: receiptResultText(receipt), ...pictures };
  }
  const { code = status } = error ?? {};
  const message = spokenReason(error);
  // With retryGeneration false the failed result's text goes along as recovery, so the model
  // learns what there is already.
  const isKept = objectOf(data).retryGeneration === false;
  const recovery = isKept && { recovery: receiptResultText(receipt) };
  return { callId, tool, ok: false, error: code, errorCode: code, errorMessage: message, ...recovery };
}
