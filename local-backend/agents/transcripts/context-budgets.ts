// How much a model can be told at once. Nobody's tokens are counted: a third of the bytes comes close enough.

import {
  DEFAULT_CONTEXT_LENGTH,
  DEFAULT_MAX_OUTPUT_TOKENS,
} from '../../../config/contracts/agents/model-settings.ts';
import type { AgentContextUsage } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isCount,
  isFiniteNumber,
  isObject,
  isPositiveWhole,
  isText,
  type JsonObject,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import type { ChatMessage } from '../drivers/chat-message.ts';

/**
 * Turns a model's window into token budgets and measures text against them. Limits of a stored
 * record and its overrides are merged first, then split into a hard budget, a soft one and room
 * for the answer. The estimator gives sizes in the same unit, so a caller can compare them, refuse
 * a request that is too large, or report how full a transcript is. No state is kept between calls.
 */
export interface ContextLimits {
  contextLength?: number;
  maxOutputTokens?: number;
  /** For the tools that go with each request. */
  toolTokens?: number;
}

export interface ContextBudgets {
  /** The most that a request may carry. */
  hardBudget: number;
  /** Above it older messages are put together. */
  softBudget: number;
  /** What is left for the answer. */
  outputTokens: number;
}

const INPUT_SHARE = 0.9;
const HEADROOM_TOKENS = 4096;
const PRESSURE_SHARE = 0.8;
const LEAST_WINDOW = 8192;
const BYTES_PER_TOKEN = 3;
const PICTURE_TOKENS = 2048;
const MESSAGE_TOKENS = 16;

/**
 * An array is the sum of its members, a string its UTF-8 bytes divided by three and rounded up,
 * and other values are measured by their JSON. So "abcd" gives 2, and a Chinese character of three
 * bytes gives 1.
 */
export function estimateTokens(value: unknown): number {
  if (Array.isArray(value)) return value.reduce((sum: number, member) => sum + estimateTokens(member), 0);
  if (isObject(value) && Array.isArray(value.content)) {
    const parts = value.content.map(objectOf);
    // A picture has one flat price. Measured by its text, an embedded image would seem to fill the
    // window by itself.
    const tokensOf = (part: JsonObject) =>
      part.type === 'image_url' ? PICTURE_TOKENS : estimateTokens(textOf(part.text));
    return parts.reduce((sum, part) => sum + tokensOf(part), MESSAGE_TOKENS);
  }
  // JSON.stringify returns undefined for undefined, which then counts as 0 tokens.
  const text = isText(value) ? value : (JSON.stringify(value) ?? '');
  return Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN);
}

/**
 * With a window of 100000 and 10000 for output, headroom is 4096 and input 90000 - 4096 = 85904.
 * That leaves a hard budget of 75904 and a soft one of 60723.
 */
export function contextBudgets({
  contextLength,
  maxOutputTokens,
  toolTokens = 0,
}: ContextLimits): ContextBudgets {
  const window = contextLength ?? DEFAULT_CONTEXT_LENGTH;
  const share = Math.floor(window * 0.2);
  const wished = maxOutputTokens ?? Math.min(DEFAULT_MAX_OUTPUT_TOKENS, share);
  const isSound = Number.isSafeInteger(window) && window >= LEAST_WINDOW && isPositiveWhole(wished);
  // Below a window of 40960 a tenth of it is less than the fixed headroom, and is taken instead.
  const headroom = Math.min(HEADROOM_TOKENS, Math.floor(window * 0.1));
  const input = Math.floor(window * INPUT_SHARE) - headroom;
  // A limit that was never set may be as large as the whole window of a small model: then nothing could be asked.
  const outputTokens = input - wished >= 1 ? wished : Math.min(wished, share);
  // Tools are subtracted after the output is settled, so a large catalog can't shrink the answer;
  // it can only push the budget below 1, which fails.
  const hardBudget = input - outputTokens - toolTokens;
  if (!isSound || hardBudget < 1) throw failure('AGENT_WORKING_CONTEXT_INVALID');
  return { hardBudget, softBudget: Math.floor(hardBudget * PRESSURE_SHARE), outputTokens };
}

/**
 * Each limit falls back by itself, and only when the override is null or undefined: an override of
 * 0 still wins.
 */
export function inheritedLimits(record: ContextLimits | undefined, overrides: ContextLimits): ContextLimits {
  return withoutAbsent({
    contextLength: overrides.contextLength ?? record?.contextLength,
    maxOutputTokens: overrides.maxOutputTokens ?? record?.maxOutputTokens,
    toolTokens: overrides.toolTokens ?? record?.toolTokens,
  });
}

/** What must be said now doesn't fit: nothing is sent. */
export function assertContextFits(measured: {
  afterTokens: number;
  budget: number;
  softBudget: number;
}): void {
  const { afterTokens, budget, softBudget } = measured;
  // Exactly at the budget still fits. The soft budget plays no part in the decision and is only
  // handed on with the error.
  if (afterTokens <= budget) return;
  const text =
    '当前用户要求与最新工具回执或图片超过可用上下文预算；本轮未再次发送模型请求。已完成或结果未知的操作仍须保留，不得自动重发。';
  const error = failure('AGENT_ACTIVE_CONTEXT_TOO_LARGE', { text });
  throw Object.assign(error, { estimatedTokens: afterTokens, budget, softBudget });
}

export interface MeasuredTranscript {
  messages?: readonly ChatMessage[];
  usage?: JsonObject;
  compactionCount?: number;
}

export function transcriptUsage(
  { messages = [], usage, compactionCount = 0 }: MeasuredTranscript,
  limits: ContextLimits,
): AgentContextUsage {
  // Tool tokens are set to 0 here because they are counted as used below; subtracting them from
  // the budget too would count them twice.
  const { hardBudget, softBudget } = contextBudgets({ ...limits, toolTokens: 0 });
  const tokens = { system: 0, tools: limits.toolTokens ?? 0, said: 0 };
  for (const message of messages) {
    // An assistant message that carries calls goes to the tools with its whole size, its words
    // included.
    const isToolCall = message.role === 'tool' || Array.isArray(message.tool_calls);
    tokens[message.role === 'system' ? 'system' : isToolCall ? 'tools' : 'said'] += estimateTokens(message);
  }
  const used = tokens.system + tokens.tools + tokens.said;
  return {
    source: 'provider-history-estimate',
    used,
    total: hardBudget,
    hardLimit: hardBudget,
    softLimit: softBudget,
    percent: Math.round((used / hardBudget) * 1000) / 10,
    modelContextLength: limits.contextLength || DEFAULT_CONTEXT_LENGTH,
    compactionCount,
    ...reportedTokens(usage),
    breakdown: [
      { label: '系统提示与摘要', used: tokens.system },
      { label: '工具调用与结果', used: tokens.tools },
      { label: '对话消息', used: tokens.said },
    ],
  } as unknown as AgentContextUsage;
}

/** What the provider itself has counted; nothing stands for what it didn't say. */
function reportedTokens(usage: JsonObject = {}): JsonObject {
  const detail = (name: string) => objectOf(usage[name]);
  const [prompt, input] = [detail('prompt_tokens_details'), detail('input_tokens_details')];
  const total = [usage.prompt_tokens, usage.input_tokens].find(isFiniteNumber);
  // The first field that isn't null wins, even if it is no valid count; it is then left out and no
  // later field is tried.
  const cached = [
    prompt.cached_tokens,
    input.cached_tokens,
    usage.prompt_cache_hit_tokens,
    usage.cache_read_input_tokens,
  ].find((value) => value != null);
  const written = input.cache_write_tokens ?? usage.cache_creation_input_tokens;
  const reasoning =
    detail('completion_tokens_details').reasoning_tokens ?? detail('output_tokens_details').reasoning_tokens;
  const count = (value: unknown) => (isCount(value) ? value : undefined);
  // A cached count above the total is dropped, such as 120 of 100. Without a total there is
  // nothing to compare it with.
  return withoutAbsent({
    providerInputTokens: total,
    providerCachedInputTokens:
      Number(cached) > (total ?? Number.POSITIVE_INFINITY) ? undefined : count(cached),
    providerCacheWriteInputTokens: count(written),
    providerReasoningTokens: count(reasoning),
  });
}
