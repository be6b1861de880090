// Reads the streamed answer of a chat completions endpoint: what it says as it comes, its tool calls when all is there.
import { appendFileSync } from 'node:fs';
import { performance } from 'node:perf_hooks';
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  isText,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { createFrameSplitter, readEventFrame } from '../../../config/contracts/values/event-frames.ts';
import { buildNativeToolCatalog, declaredProviderToolName, type NativeToolCatalog } from './native-tools.ts';
import type { ProviderStreamDecoder, ProviderStreamEvent } from './provider-driver.ts';
import { providerResponseError } from './provider-failures.ts';
import { type ArgumentsDialect, appendArguments, mergeStreamField } from './stream-fields.ts';
import { parseArguments } from './tool-call-arguments.ts';

interface OpenCall {
  callId: string;
  providerName: string;
  argsDelta: string;
}

const END = '[DONE]';
/** With all that stands around the words: several times the longest that any model says. */
export const MAX_ANSWER = 128 * 1024 ** 2;
/** The endings of an answer that was not finished. */
const CUT_OFF = ['length', 'content_filter'];

/** More was to come: a letter, a number, or a mark that nothing ends with. */
const IN_MID_SENTENCE = /[\p{L}\p{N},，、;；(（]\s*$/u;

export const isCutOff = (finishReason: unknown): boolean => CUT_OFF.includes(String(finishReason));

export function createChatCompletionsDecoder(
  tools: readonly DeclaredTool[] = [],
  dialect: ArgumentsDialect = dialectOf(process.env.QUILLION_OPENAI_ARGUMENTS_DIALECT),
): ProviderStreamDecoder {
  const catalog = buildNativeToolCatalog(tools);
  const calls = new Map<number, OpenCall>();
  const splitter = createFrameSplitter();
  let received = 0;
  let isTerminated = false;
  let lastIndex = 0;
  let lastReasoning = '';
  let reasoningContent: string | undefined;
  let lastWords = '';
  let usage: JsonObject | undefined;
  let finishReason: unknown;

  function eventsOfDelta(delta: JsonObject): ProviderStreamEvent[] {
    const events: ProviderStreamEvent[] = [];
    const { reasoning_content: exact, reasoning, content } = delta;
    if (isText(exact)) reasoningContent = (reasoningContent ?? '') + exact;
    const thought = exact ?? reasoning;
    if (isNonEmptyText(thought)) {
      // Some resend the whole chain of thought with every frame.
      const text = thought.startsWith(lastReasoning) ? thought.slice(lastReasoning.length) : thought;
      lastReasoning = thought;
      if (text !== '') events.push({ type: 'assistant.reasoning.delta', text });
    }
    if (isNonEmptyText(content)) {
      if (content.trim() !== '') lastWords = content;
      events.push({ type: 'assistant.delta', text: content });
    }
    for (const fragment of listOf(delta.tool_calls)) events.push(withFragment(objectOf(fragment)));
    return events;
  }

  function withFragment(fragment: JsonObject): ProviderStreamEvent {
    const index = isWholeNumber(fragment.index) ? fragment.index : lastIndex;
    lastIndex = index;
    const called = objectOf(fragment.function);
    const known = calls.get(index) ?? { callId: '', providerName: '', argsDelta: '' };
    const name = mergeStreamField(known.providerName, textOf(called.name));
    const args = appendArguments(known.argsDelta, textOf(called.arguments), dialect);
    // The first fragment settles the id: the host has bound the call by then.
    const callId = known.callId || textOf(fragment.id) || `provider_call_${index}`;
    calls.set(index, { callId, providerName: name.value, argsDelta: args.value });
    return {
      type: 'assistant.tool_call.delta',
      callId,
      providerName: name.value,
      argsDelta: args.delta,
    };
  }

  function eventsOfFrame(frame: string): ProviderStreamEvent[] {
    const isOneLine = frame.startsWith('data:') && !frame.includes('\n');
    const data = isOneLine ? frame.slice('data:'.length).trim() : readEventFrame(frame).data.trim();
    if (data === '') return [];
    if (data === END) {
      isTerminated = true;
      return [];
    }
    const value = parsedJson(data);
    if (value === undefined) throw failure('AGENT_PROVIDER_STREAM_INVALID');
    const refused = providerResponseError(value);
    if (refused) throw refused;
    const body = objectOf(value);
    if (isObject(body.usage)) usage = body.usage;
    const choice = objectOf(listOf(body.choices)[0]);
    finishReason = choice.finish_reason ?? finishReason;
    return eventsOfDelta(objectOf(choice.delta));
  }

  return {
    push(chunk) {
      if (isTerminated) return [];
      note(`t=${Math.round(performance.now())} ${chunk.slice(0, 4000)}\n---frame---\n`);
      received += chunk.length;
      if (received > MAX_ANSWER) throw failure('AGENT_PROVIDER_STREAM_INVALID');
      const events: ProviderStreamEvent[] = [];
      for (const frame of splitter.push(chunk)) {
        events.push(...eventsOfFrame(frame));
        if (isTerminated) break;
      }
      return events;
    },
    isComplete: () => isTerminated,
    finish(conversationId) {
      const rest = splitter.rest().trim();
      const saidEnd = isTerminated || readEventFrame(rest).data.trim() === END;
      const isEnded = saidEnd || finishReason !== undefined;
      // Some endpoints never say that they have ended.
      const isBroken = !isEnded && calls.size === 0 && IN_MID_SENTENCE.test(lastWords);
      if ((!saidEnd && rest !== '') || isBroken) throw failure('AGENT_PROVIDER_STREAM_TRUNCATED');
      const isUnfinished = isCutOff(finishReason) || !isEnded;
      const inOrder = [...calls].sort(([one], [other]) => one - other).map(([, call]) => call);
      return {
        conversationId,
        toolCalls: inOrder.map((call) => resolvedCall(call, catalog, isUnfinished)),
        ...(reasoningContent !== undefined && { reasoningContent }),
        ...(usage && { usage }),
      };
    },
  };
}

/** The call of a declared tool, or one that says why it is none. */
export function resolvedCall(
  call: OpenCall,
  catalog: NativeToolCatalog,
  isUnfinished: boolean,
): ProviderToolCall {
  const { callId, argsDelta } = call;
  const providerName = declaredProviderToolName(call.providerName, catalog);
  if (providerName !== call.providerName) {
    const declared = [...catalog.byProviderName.keys()];
    const protocolNormalization = { rawProviderName: call.providerName, providerName, declared };
    note(`${JSON.stringify({ protocolNormalization })}\n---normalized-tool---\n`);
  }
  const method = catalog.byProviderName.get(providerName) ?? '';
  const schema = catalog.schemaByProviderName.get(providerName);
  const parsed = parseArguments(argsDelta, schema, { isCutOff: isUnfinished });
  const validation = method
    ? parsed.validation
    : { ok: false, error: `unknown provider tool: ${providerName}` };
  return { callId, providerName, argsDelta, method, ...parsed, validation };
}

const dialectOf = (name: string | undefined): ArgumentsDialect =>
  name?.toLowerCase() === 'cumulative' ? 'cumulative' : 'delta';

/** For whoever looks into a gateway of his own. */
function note(text: string): void {
  const file = process.env.QUILLION_DEBUG_STREAM_FILE;
  if (!file) return;
  try {
    appendFileSync(file, text);
  } catch {
    // Looking on must not disturb the turn.
  }
}
