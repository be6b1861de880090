// Any endpoint that speaks chat completions, on this machine or elsewhere. It keeps no conversation: each request brings all.

import { appendFileSync } from 'node:fs';
import { performance } from 'node:perf_hooks';
import { ownCallId } from '../../../config/contracts/agents/call-ids.ts';
import { PRIVATE_MESSAGE_FIELD } from '../../../config/contracts/agents/controller-context.ts';
import type { DeclaredTool, ToolChoice } from '../../../config/contracts/agents/run-request.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  createChatCompletionsDecoder,
  isCutOff,
  resolvedCall,
  writtenArguments,
} from './chat-completions-stream.ts';
import type { ChatMessage } from './chat-message.ts';
import { withGivenCallIds } from './given-call-ids.ts';
import { buildNativeToolCatalog } from './native-tools.ts';
import type { DriverCapabilities, HttpTurnPlan, ProviderDriver } from './provider-driver.ts';
import { invalidProviderResponse, providerResponseError } from './provider-failures.ts';
import type { RefusedParts, RequestPart } from './refused-parts.ts';
import { spokenInTurn, withoutToolMessages } from './spoken-in-turn.ts';
import { NATIVE_TOOL_PROTOCOL, TOOLS_REFUSED } from './tool-protocol.ts';
import { withoutThoughts } from './written-thoughts.ts';

const CAPABILITIES: DriverCapabilities = Object.freeze({
  nativeToolCalls: true,
  inlineToolResults: false,
  reasoningStream: true,
  persistentConversation: true,
  source: 'openai-chat-completions.v1',
});

export const chatCompletionsDriver = Object.freeze({
  buildPlan(definition, prompt, conversationId): HttpTurnPlan {
    const { id, model, credential, proxyUrl, apiKeyHeader, apiKeyScheme, headers } = definition;
    const { contextLength, maxOutputTokens, reasoningEffort, reasoningEffortsSource } = definition;
    // Slashes at the end of the base URL are cut first, so /v1 and /v1// both lead to
    // /v1/chat/completions. Limits that are no numbers are left out. Thinking and pictures count
    // as enabled unless the definition says exactly false, so a missing setting leaves them on.
    return {
      id,
      provider: id,
      transport: 'http',
      protocol: 'openai-chat-completions.v1',
      endpoint: `${textOf(definition.baseUrl).replace(/\/+$/, '')}/chat/completions`,
      ...(isNonEmptyText(proxyUrl) && { proxyUrl }),
      model,
      prompt,
      conversationId,
      credential,
      apiKeyHeader,
      apiKeyScheme,
      headers,
      ...(typeof contextLength === 'number' && { contextLength }),
      ...(typeof maxOutputTokens === 'number' && { maxOutputTokens }),
      ...(isText(reasoningEffort) && { reasoningEffort }),
      ...(isText(reasoningEffortsSource) && { reasoningEffortsSource }),
      thinkingEnabled: definition.thinkingEnabled !== false,
      imageInputEnabled: definition.imageInputEnabled !== false,
      capabilities: CAPABILITIES,
    };
  },
  createStreamDecoder: (_plan, tools) => createChatCompletionsDecoder(tools),
  parseFinal(_plan, output, conversationId, tools) {
    // Text that is not JSON throws here, straight from JSON.parse. An error the endpoint has put
    // into its body is thrown next, before anyone looks for choices in it.
    const body: unknown = isText(output) ? JSON.parse(output) : output;
    const refused = providerResponseError(body);
    if (refused) throw refused;
    const choice = objectOf(listOf(objectOf(body).choices)[0]);
    const message = objectOf(choice.message);
    const catalog = buildNativeToolCatalog(tools);
    // Each call goes through resolvedCall, as the streamed ones do, so both ways give the same
    // kind of result. A finish reason of length or content_filter marks the arguments as cut off.
    const toolCalls = listOf(message.tool_calls).map((given) => {
      const call = objectOf(given);
      const called = objectOf(call.function);
      const named = { callId: ownCallId(call.id), givenId: textOf(call.id) };
      const open = { ...named, providerName: textOf(called.name), argsDelta: writtenArguments(called) };
      return resolvedCall(open, catalog, isCutOff(choice.finish_reason));
    });
    const text = withoutThoughts(textOf(message.content)).trim();
    // Written thoughts are taken out before this test, so an answer that holds nothing else counts
    // as empty. Tool calls without text are a valid answer.
    if (text === '' && toolCalls.length === 0) throw invalidProviderResponse(body);
    const { usage } = objectOf(body);
    return {
      conversationId,
      text,
      toolCalls,
      ...(isText(message.reasoning_content) && { reasoningContent: message.reasoning_content }),
      ...(isObject(usage) && { usage }),
    };
  },
  capabilities: () => CAPABILITIES,
} satisfies ProviderDriver);

export interface RequestOptions {
  stream: boolean;
  tools?: readonly DeclaredTool[];
  /** They are told in few words. */
  isBrief?: boolean;
  toolChoice?: ToolChoice;
  /** In which the answer has to come. */
  outputSchema?: unknown;
  /** What the endpoint has refused before. */
  refused?: RefusedParts;
}

/**
 * The messages pass through several steps whose order matters: private fields go first, then call
 * ids are settled, tool messages are removed if tools are refused, rules and reasoning are added,
 * and the roles are rewritten last. The body is built in full and stripped of refused parts at the
 * end.
 */
export function requestBody(
  plan: HttpTurnPlan,
  messages: readonly ChatMessage[],
  { stream, tools = [], isBrief, toolChoice, outputSchema, refused = new Set() }: RequestOptions,
): JsonObject {
  // The whole history is searched, not just the newest message, so one old picture is enough to
  // stop the request once pictures are switched off.
  if (!plan.imageInputEnabled && messages.some(holdsPicture)) {
    const text = '当前模型已关闭图片输入，请开启图片输入或切换支持图片的模型。';
    throw failure('AGENT_PROVIDER_IMAGE_INPUT_DISABLED', { text });
  }
  const hasTools = !refused.has('tools');
  const { definitions } = buildNativeToolCatalog(hasTools ? tools : [], isBrief);
  const said = withGivenCallIds(messages.map(withoutPrivateField));
  // The model is told that tools are refused only if the caller had some to offer. A request that
  // never had tools gets no such rule.
  const isMissed = !hasTools && tools.length > 0;
  const spoken = hasTools ? said : withoutToolMessages(said);
  const sent = isMissed ? withRule(spoken, TOOLS_REFUSED) : spoken;
  const isToolTurn = definitions.length > 0;
  const asked = isToolTurn ? withReasoning(withRule(sent, NATIVE_TOOL_PROTOCOL), plan.thinkingEnabled) : sent;
  const isSystemRefused = refused.has('system');
  // This has to come after withRule, which adds a system message where it finds none and would
  // bring back the very role that the endpoint refuses. The flag is true when only roles is
  // refused, and false when system is.
  const prepared = isSystemRefused || refused.has('roles') ? spokenInTurn(asked, !isSystemRefused) : asked;
  noteRequest(prepared, definitions, toolChoice);
  // A default that nobody has asked the endpoint for could switch off its own reasoning.
  const effort =
    plan.thinkingEnabled && plan.reasoningEffortsSource !== 'fallback' ? plan.reasoningEffort : undefined;
  const schema = { name: 'answer', strict: true, schema: outputSchema };
  // A tool choice other than required or none is sent as auto. Values that are undefined, such as
  // a missing output limit, vanish when the body is turned into JSON.
  const body = {
    model: plan.model,
    messages: prepared,
    stream,
    max_completion_tokens: plan.maxOutputTokens,
    ...(effort && { reasoning_effort: effort }),
    ...(stream && { stream_options: { include_usage: true } }),
    ...(isToolTurn && {
      tools: definitions,
      tool_choice: toolChoice === 'required' || toolChoice === 'none' ? toolChoice : 'auto',
    }),
    ...(outputSchema !== undefined && { response_format: { type: 'json_schema', json_schema: schema } }),
    // By its older name.
    ...(refused.has('max_completion_tokens') && { max_tokens: plan.maxOutputTokens }),
  };
  // Names of refused parts are compared with the keys of the body. If max_completion_tokens is
  // refused, it is dropped here and max_tokens carries the same limit. The names system and roles
  // match no key; they have changed the messages above.
  return Object.fromEntries(Object.entries(body).filter(([part]) => !refused.has(part as RequestPart)));
}

function withoutPrivateField(message: ChatMessage): ChatMessage {
  // A message without the field is handed on as the same object; otherwise a copy is made, so the
  // caller keeps his private field.
  if (!Object.hasOwn(message, PRIVATE_MESSAGE_FIELD)) return message;
  const { [PRIVATE_MESSAGE_FIELD]: _, ...rest } = message;
  return rest as ChatMessage;
}

const picturesOf = ({ content }: ChatMessage) =>
  listOf(content).filter((part) => objectOf(part).type === 'image_url');
const holdsPicture = (message: ChatMessage) => picturesOf(message).length > 0;

/** In the first system message, or in a new one. */
function withRule(messages: readonly ChatMessage[], rule: string): ChatMessage[] {
  const at = messages.findIndex(({ role }) => role === 'system');
  if (at < 0) return [{ role: 'system', content: rule }, ...messages];
  // Text content A with rule B becomes A, an empty line, then B. Content made of parts gets one
  // text part more, and its other parts stay as they are.
  const { content, ...rest } = messages[at]!;
  const extended = Array.isArray(content)
    ? [...content, { type: 'text', text: rule }]
    : `${textOf(content)}\n\n${rule}`;
  // Array.with returns a new array, so the caller's history does not gather the rule again with
  // each request.
  return messages.with(at, { ...rest, content: extended } as ChatMessage);
}

/** Who has answered with reasoning once wants it with every answer of his. */
function withReasoning(messages: ChatMessage[], isThinking: boolean): ChatMessage[] {
  const isAnswer = ({ role }: ChatMessage) => role === 'assistant';
  const hasIt = (message: ChatMessage) => isText(message.reasoning_content);
  // If no answer carries reasoning, the field is not introduced at all. If one of three does, the
  // other two get an empty text.
  if (!isThinking || !messages.some((message) => isAnswer(message) && hasIt(message))) return messages;
  return messages.map((message) =>
    isAnswer(message) && !hasIt(message) ? { ...message, reasoning_content: '' } : message,
  );
}

/** For whoever looks into a gateway of his own. Pictures are left out. */
function noteRequest(
  messages: readonly ChatMessage[],
  tools: readonly JsonObject[],
  toolChoice?: ToolChoice,
): void {
  const file = process.env.QUILLION_DEBUG_REQUEST_FILE;
  if (!file) return;
  const header = {
    t: Math.round(performance.now()),
    imageBlocks: messages.flatMap(picturesOf).length,
    messageCount: messages.length,
    messageRoles: messages.map(({ role }) => role),
    nativeToolNames: tools.map((tool) => objectOf(tool.function).name),
    requestedToolChoice: toolChoice,
  };
  const withoutPixels = (_name: string, value: unknown) =>
    isObject(value) && value.type === 'image_url'
      ? { ...value, image_url: { ...objectOf(value.image_url), url: '[media pixels omitted]' } }
      : value;
  // Pictures are replaced while the JSON is written and the cut comes after, so they don't use up
  // the 24,000 characters. A long entry ends in the middle and is then no valid JSON.
  const said = JSON.stringify({ messages }, withoutPixels).slice(0, 24_000);
  try {
    appendFileSync(file, `${JSON.stringify(header)}\n${said}\n---request---\n`);
  } catch {
    // Looking on must not disturb the turn.
  }
}
