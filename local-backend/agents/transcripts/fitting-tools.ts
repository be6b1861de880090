// The tools that a request declares take a part of what its model can read. A small model is told of them in fewer words, and of fewer.
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import { isObject, isText } from '../../../config/contracts/json-values.ts';
import { buildNativeToolCatalog } from '../drivers/native-tools.ts';
import { type ContextLimits, contextBudgets, estimateTokens } from './context-budgets.ts';

export interface FittedTools {
  /** In an order that stays, whatever is asked for: endpoints remember how a request begins. */
  readonly tools: readonly DeclaredTool[];
  /** Without the words that a call may have for its user. */
  readonly isBrief: boolean;
  readonly toolTokens: number;
}

const SHARE = 0.45;

/** Those come first that the request can least do without. */
export function fittedTools(tools: readonly DeclaredTool[] = [], limits: ContextLimits): FittedTools {
  const room = Math.floor(contextBudgets({ ...limits, toolTokens: 0 }).hardBudget * SHARE);
  const whole = fitted(tools, false);
  if (whole.toolTokens <= room) return whole;
  const brief = tools.map((tool) => ({ ...tool, inputSchema: withoutWords(tool.inputSchema) }));
  let left = room;
  const kept = brief.filter((tool) => {
    left -= tokensOf([tool], true);
    return left >= 0;
  });
  return fitted(kept, true);
}

const tokensOf = (tools: readonly DeclaredTool[], isBrief: boolean): number =>
  estimateTokens(buildNativeToolCatalog(tools, isBrief).definitions);

const fitted = (tools: readonly DeclaredTool[], isBrief: boolean): FittedTools => ({
  tools: tools.toSorted((one, other) => (one.method < other.method ? -1 : 1)),
  isBrief,
  toolTokens: tokensOf(tools, isBrief),
});

/** Names and types say most of it. An argument may be called "description", too. */
function withoutWords(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(withoutWords);
  if (!isObject(schema)) return schema;
  const members = Object.entries(schema).filter(([name, value]) => name !== 'description' || !isText(value));
  return Object.fromEntries(members.map(([name, value]) => [name, withoutWords(value)]));
}
