// Reads the streamed answer of a chat completions endpoint: what it says as it comes, its tool calls when all is there.
import { appendFileSync } from 'node:fs';
import { performance } from 'node:perf_hooks';
import { ownCallId } from '../../../config/contracts/agents/call-ids.ts';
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
import { createWrittenThoughts } from './written-thoughts.ts';

/**
 * One call while its fragments come in. callId is the id used on this side, givenId the endpoint's
 * own, empty if it sent none. Despite its name, argsDelta holds all arguments gathered so far.
 */
interface OpenCall {
  callId: string;
  givenId: string;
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

/**
 * A missing reason becomes the text undefined, which is not in the list, so it does not count as
 * cut off here; finish looks at that case itself.
 */
export const isCutOff = (finishReason: unknown): boolean => CUT_OFF.includes(String(finishReason));

/**
 * The dialect is read from the environment each time a decoder is made. All state belongs to one
 * answer, so each answer needs a decoder of its own. The expected order is push for each chunk,
 * close when the stream ends, then finish.
 */
export function createChatCompletionsDecoder(
  tools: readonly DeclaredTool[] = [],
  dialect: ArgumentsDialect = dialectOf(process.env.QUILLION_OPENAI_ARGUMENTS_DIALECT),
): ProviderStreamDecoder {
  const catalog = buildNativeToolCatalog(tools);
  const calls: (OpenCall & { index: number })[] = [];
  const splitter = createFrameSplitter();
  const thoughts = createWrittenThoughts();
  let received = 0;
  let isTerminated = false;
  let isRestRead = false;
  let lastReasoning = '';
  let reasoningContent: string | undefined;
  let lastWords = '';
  let usage: JsonObject | undefined;
  let finishReason: unknown;

  function eventsOfDelta(delta: JsonObject): ProviderStreamEvent[] {
    const events: ProviderStreamEvent[] = [];
    const { reasoning_content: exact, reasoning, content } = delta;
    // Kept apart from the events because finish hands it back whole. It stays undefined if the
    // field never came, which differs from an empty text; the plain reasoning field is shown but
    // not kept.
    if (isText(exact)) reasoningContent = (reasoningContent ?? '') + exact;
    const thought = exact ?? reasoning;
    if (isNonEmptyText(thought)) {
      // Some resend the whole chain of thought with every frame.
      const text = thought.startsWith(lastReasoning) ? thought.slice(lastReasoning.length) : thought;
      lastReasoning = thought;
      if (text !== '') events.push({ type: 'assistant.reasoning.delta', text });
    }
    if (isNonEmptyText(content)) {
      // A piece of mere white space must not replace the last words, since finish judges by them
      // whether a sentence was broken off.
      if (content.trim() !== '') lastWords = content;
      events.push(...thoughts.read(content));
    }
    for (const fragment of listOf(delta.tool_calls)) events.push(withFragment(objectOf(fragment)));
    return events;
  }

  function withFragment(fragment: JsonObject): ProviderStreamEvent {
    const called = objectOf(fragment.function);
    const [id, name, args] = [textOf(fragment.id), textOf(called.name), writtenArguments(called)];
    // Several calls may share one index, so the latest with that index is taken. Without an index
    // the fragment goes to the call opened last.
    const open = isWholeNumber(fragment.index)
      ? calls.findLast(({ index }) => index === fragment.index)
      : calls.at(-1);
    let call = open && !isNextCall(open, { id, name, args }, fragment.index) ? open : undefined;
    if (!call) {
      // A call without an index takes that of the call before it, or 0. Sorting in finish is
      // stable, so such calls keep the order in which they came.
      const index = isWholeNumber(fragment.index) ? fragment.index : (calls.at(-1)?.index ?? 0);
      // The first fragment settles the id: the host has bound the call by then.
      call = { index, callId: ownCallId(id), givenId: id, providerName: '', argsDelta: '' };
      calls.push(call);
    }
    const merged = appendArguments(call.argsDelta, args, dialect);
    call.providerName = mergeStreamField(call.providerName, name).value;
    call.argsDelta = merged.value;
    const { callId, providerName } = call;
    // Only what this fragment has added goes out, while the call keeps the merged whole. In the
    // cumulative dialect the two differ from the second fragment on.
    return { type: 'assistant.tool_call.delta', callId, providerName, argsDelta: merged.delta };
  }

  function eventsOfFrame(frame: string): ProviderStreamEvent[] {
    const isOneLine = frame.startsWith('data:') && !frame.includes('\n');
    const data = isOneLine ? frame.slice('data:'.length).trim() : readEventFrame(frame).data.trim();
    // Some put no empty line between them.
    const isOne = isOneLine || !data.includes('\n') || parsedJson(data) !== undefined;
    return isOne ? eventsOfData(data) : data.split('\n').flatMap((line) => eventsOfData(line.trim()));
  }

  function eventsOfData(data: string): ProviderStreamEvent[] {
    if (data === '' || isTerminated) return [];
    if (data === END) {
      isTerminated = true;
      return thoughts.end();
    }
    const value = parsedJson(data);
    if (value === undefined) throw failure('AGENT_PROVIDER_STREAM_INVALID');
    const refused = providerResponseError(value);
    if (refused) throw refused;
    const body = objectOf(value);
    // Usage is taken before the choices are looked at, because with include_usage it comes in a
    // last frame whose list of choices is empty.
    if (isObject(body.usage)) usage = body.usage;
    const choice = objectOf(listOf(body.choices)[0]);
    // A later frame without a reason must not erase the one already given.
    finishReason = choice.finish_reason ?? finishReason;
    const events = eventsOfDelta(objectOf(choice.delta));
    // Thoughts are closed at the finish reason and once more at [DONE], as either of them may be
    // missing.
    return choice.finish_reason ? [...events, ...thoughts.end()] : events;
  }

  return {
    push(chunk) {
      if (isTerminated) return [];
      note(`t=${Math.round(performance.now())} ${chunk.slice(0, 4000)}\n---frame---\n`);
      // Counts UTF-16 units over all chunks, framing included, so a stream that never ends cannot
      // grow without limit.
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
    close() {
      const rest = splitter.rest().trim();
      // A rest that is broken off is left in the splitter, where finish finds it and reports the
      // answer as truncated.
      if (isTerminated || !isWholeFrame(rest)) return [];
      isRestRead = true;
      return eventsOfFrame(rest);
    },
    finish(conversationId) {
      const rest = isRestRead ? '' : splitter.rest().trim();
      const saidEnd = isTerminated || readEventFrame(rest).data.trim() === END;
      // Either [DONE] or a finish reason counts as an end. Without both, and without calls, last
      // words such as and the are taken as broken off, while Done. passes.
      const isEnded = saidEnd || finishReason !== undefined;
      // Some endpoints never say that they have ended.
      const isBroken = !isEnded && calls.length === 0 && IN_MID_SENTENCE.test(lastWords);
      if ((!saidEnd && rest !== '') || isBroken) throw failure('AGENT_PROVIDER_STREAM_TRUNCATED');
      // An answer without any end may still hold calls. Their arguments are then resolved as if
      // cut off, since nothing shows that they are complete.
      const isUnfinished = isCutOff(finishReason) || !isEnded;
      const inOrder = calls.toSorted((one, other) => one.index - other.index);
      return {
        conversationId,
        toolCalls: inOrder.map((call) => resolvedCall(call, catalog, isUnfinished)),
        ...(reasoningContent !== undefined && { reasoningContent }),
        ...(usage && { usage }),
        ...(isText(finishReason) && { finishReason }),
      };
    },
  };
}

/** The last one may lack the line breaks behind it. */
function isWholeFrame(frame: string): boolean {
  const lines = readEventFrame(frame).data.split('\n');
  // Each line has to be whole by itself, so one broken line among several keeps the frame from
  // being read.
  return lines.every((line) => line.trim() === END || parsedJson(line) !== undefined);
}

/** Some bring them as they are, not as text. */
export const writtenArguments = ({ arguments: given }: JsonObject): string =>
  isObject(given) ? JSON.stringify(given) : textOf(given);

/** Parallel calls may come without a place, or all in the first. A piece may come with an id of its own, or with all so far. */
function isNextCall(
  open: OpenCall,
  { id, name, args }: { id: string; name: string; args: string },
  place: unknown,
): boolean {
  const hasPlace = isWholeNumber(place);
  const isOther = id !== '' && id !== open.givenId;
  // A fragment belongs to the open call if it has no name, if its index comes without a different
  // id, or if the arguments so far are not yet a complete object.
  if (name === '' || (hasPlace && !isOther) || !isObject(parsedJson(open.argsDelta))) return false;
  const isRepeated = name === open.providerName && args.startsWith(open.argsDelta);
  // Take an open call of read with {"a":1}. The same name and arguments under another id are a
  // second call if no index is given, but a repetition if one is. Without another id they are a
  // repetition too; other arguments begin a new call.
  return !isRepeated || (isOther && !hasPlace);
}

/** The call of a declared tool, or one that says why it is none. */
export function resolvedCall(
  call: OpenCall,
  catalog: NativeToolCatalog,
  isUnfinished: boolean,
): ProviderToolCall {
  const { callId, givenId, argsDelta } = call;
  const providerName = declaredProviderToolName(call.providerName, catalog);
  if (providerName !== call.providerName) {
    const declared = [...catalog.byProviderName.keys()];
    const protocolNormalization = { rawProviderName: call.providerName, providerName, declared };
    note(`${JSON.stringify({ protocolNormalization })}\n---normalized-tool---\n`);
  }
  const method = catalog.byProviderName.get(providerName) ?? '';
  const schema = catalog.schemaByProviderName.get(providerName);
  const parsed = parseArguments(argsDelta, schema, { isCutOff: isUnfinished });
  // A name that is not declared leaves the method empty and gets an error for the model in place
  // of the parsed validation. It is not thrown, so the other calls of the answer survive.
  const validation = method
    ? parsed.validation
    : { ok: false, error: `unknown provider tool: ${providerName}. ${FIND_IT}` };
  const named = givenId !== '' && { givenId };
  // validation has to follow the spread of parsed, which brings a validation of its own and would
  // otherwise hide the unknown tool.
  return { callId, ...named, providerName, argsDelta, method, ...parsed, validation };
}

const FIND_IT =
  'Nothing was run. Look for the right one with tool.search, and call it by the name that is declared.';

/**
 * Any other value, or none, means delta; upper and lower case make no difference.
 */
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
