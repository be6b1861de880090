// What a language model takes and how it thinks: the settings of one model, with those of its provider behind them.
import { failure } from '../failure.ts';
import { type JsonObject, listOf, objectOf } from '../json-values.ts';

export interface AgentModelSettings {
  contextLength: number;
  maxOutputTokens: number;
  reasoningEfforts: string[];
  reasoningEffort: string;
  /** Whether the endpoint named its efforts, the user did, or nobody. */
  reasoningEffortsSource: 'server' | 'custom' | 'fallback';
  thinkingEnabled: boolean;
  imageInputEnabled: boolean;
}

export const DEFAULT_CONTEXT_LENGTH = 262_144;
export const DEFAULT_MAX_OUTPUT_TOKENS = 32_768;
export const DEFAULT_REASONING_EFFORTS: readonly string[] = ['low', 'medium', 'high'];

const EFFORT = /^[a-z0-9][a-z0-9._-]{0,31}$/i;
const MAX_EFFORTS = 20;

export const isReasoningEffort = (value: unknown): value is string =>
  typeof value === 'string' && EFFORT.test(value);

export const isReasoningEffortList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length > 0 && value.length <= MAX_EFFORTS && value.every(isReasoningEffort);

/** Trimmed, without empty ones and repeats. */
export const uniqueTexts = (list: unknown): string[] => [
  ...new Set(
    listOf(list)
      .map((member) => String(member ?? '').trim())
      .filter(Boolean),
  ),
];

/** A provider's list of efforts, or the one that stands in for it. */
export function requireReasoningEfforts(given: unknown, fallback: readonly string[]): string[] {
  const own = uniqueTexts(given);
  const efforts = own.length > 0 ? own : [...fallback];
  if (!isReasoningEffortList(efforts)) throw failure('AGENT_PROVIDER_REASONING_INVALID');
  return efforts;
}

export function normalizeModelSettings(given: unknown, provider: JsonObject = {}): AgentModelSettings {
  const own = objectOf(given);
  const choose = (name: string, usual: unknown) => own[name] ?? provider[name] ?? usual;
  const limit = (name: string, usual: number, least: number, most: number) => {
    const value = Math.trunc(Number(choose(name, usual)));
    if (!(value >= least && value <= most)) throw failure('AGENT_PROVIDER_TOKEN_LIMIT_INVALID');
    return value;
  };
  const contextLength = limit('contextLength', DEFAULT_CONTEXT_LENGTH, 1024, 4_000_000);
  const usualOutput = Math.min(DEFAULT_MAX_OUTPUT_TOKENS, contextLength);
  const maxOutputTokens = limit('maxOutputTokens', usualOutput, 256, contextLength);
  const listed = choose('reasoningEfforts', DEFAULT_REASONING_EFFORTS);
  const efforts = Array.isArray(listed) ? [...new Set(listed)] : [];
  const reasoningEffort = choose('reasoningEffort', efforts[0]);
  if (!isReasoningEffortList(efforts) || !isReasoningEffort(reasoningEffort)) {
    throw failure('AGENT_PROVIDER_REASONING_INVALID');
  }
  return {
    contextLength,
    maxOutputTokens,
    reasoningEfforts: efforts.includes(reasoningEffort) ? efforts : [...efforts, reasoningEffort],
    reasoningEffort,
    reasoningEffortsSource: effortsSource(choose('reasoningEffortsSource', 'fallback')),
    thinkingEnabled: choose('thinkingEnabled', true) !== false,
    imageInputEnabled: choose('imageInputEnabled', true) !== false,
  };
}

export const effortsSource = (value: unknown): AgentModelSettings['reasoningEffortsSource'] =>
  value === 'server' || value === 'custom' ? value : 'fallback';

export function modelSettingsFor(provider: JsonObject, model: string): AgentModelSettings {
  const settings = objectOf(provider.modelSettings);
  return normalizeModelSettings(Object.hasOwn(settings, model) ? settings[model] : {}, provider);
}
