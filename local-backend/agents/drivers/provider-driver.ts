// What a driver does for one turn with a provider: it plans the turn and reads what comes back. It starts nothing and
// connects to nothing.
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { AgentProviderDefinition, ProviderCredential } from '../providers/provider-definition.ts';

export interface DriverCapabilities {
  /** Tools are declared to the provider, and its calls come back as such. */
  readonly nativeToolCalls: boolean;
  /** Results are answered within the running turn, not with the next request. */
  readonly inlineToolResults: boolean;
  readonly reasoningStream: boolean;
  /** The provider keeps the conversation between turns. */
  readonly persistentConversation: boolean;
  readonly source: string;
}

interface PlannedTurn {
  readonly provider: string;
  readonly model: string;
  readonly conversationId?: string;
  readonly reasoningEffort?: string;
  readonly capabilities: DriverCapabilities;
}

/** A program that is started for the turn, or goes on with it. */
export interface ProcessTurnPlan extends PlannedTurn {
  readonly transport: 'process';
  readonly protocol: 'codex-app-server.v2' | 'codex-jsonl.v1' | 'antigravity-stream-json.v1';
  readonly command: string;
  readonly args?: readonly string[];
  readonly stdin?: string;
  readonly mode?: 'jsonl';
  readonly timeoutMs?: number;
  readonly persistent?: true;
  /** It looks around in the folder that it works in, and gets one where there is nothing but its own. */
  readonly worksApart?: true;
  readonly reasoningSummary?: unknown;
  readonly env?: Readonly<Record<string, string>>;
  readonly credential?: ProviderCredential;
}

export interface HttpTurnPlan extends PlannedTurn {
  readonly id: string;
  readonly transport: 'http';
  readonly protocol: 'openai-chat-completions.v1';
  readonly endpoint: string;
  readonly proxyUrl?: string;
  readonly prompt: string;
  readonly credential: ProviderCredential;
  readonly apiKeyHeader?: unknown;
  readonly apiKeyScheme?: unknown;
  readonly headers?: unknown;
  readonly contextLength?: number;
  readonly maxOutputTokens?: number;
  readonly reasoningEffortsSource?: string;
  readonly thinkingEnabled: boolean;
  readonly imageInputEnabled: boolean;
}

export type ProviderTurnPlan = ProcessTurnPlan | HttpTurnPlan;

/** What a provider tells while it works. */
export type ProviderStreamEvent =
  | { type: 'conversation.bound'; conversationId: string }
  | { type: 'assistant.delta' | 'assistant.replaced'; text: string }
  | { type: 'assistant.reasoning.delta'; text: string; itemId?: string; source?: string }
  | { type: 'assistant.reasoning.completed'; text: string; itemId: string; source: string }
  | {
      type: 'assistant.commentary.delta' | 'assistant.commentary.replaced' | 'assistant.commentary.completed';
      text: string;
      itemId: string;
      phase: 'commentary';
      source: string;
    }
  | { type: 'assistant.tool_call.delta'; callId: string; providerName: string; argsDelta: string }
  | { type: 'host.tool.started' | 'host.tool.finished' }
  | { type: 'context.usage'; usage: JsonObject; modelContextWindow?: number }
  | { type: 'turn.completed'; conversationId?: string; text: string; status?: unknown };

export interface ProviderTurnResult {
  readonly conversationId?: string;
  /** Absent where the events have carried it. */
  readonly text?: string;
  readonly toolCalls?: readonly ProviderToolCall[];
  /** The provider's own reasoning, to the letter: it wants it back with the next request. */
  readonly reasoningContent?: string;
  readonly usage?: JsonObject;
  /** Why it said no more, in its own word. */
  readonly finishReason?: string;
}

/** For the output of one turn. */
export interface ProviderStreamDecoder {
  push(chunk: string): ProviderStreamEvent[];
  /** Its line has ended: what the last piece still held. */
  close?(): ProviderStreamEvent[];
  finish(fallbackConversationId?: string): ProviderTurnResult;
  /** Whether the provider has said that nothing more comes. */
  isComplete?(): boolean;
}

export interface PlanOptions {
  persistent?: boolean;
}

export interface ProviderDriver {
  buildPlan(
    definition: AgentProviderDefinition,
    prompt: string,
    conversationId?: string,
    options?: PlanOptions,
  ): ProviderTurnPlan;
  createStreamDecoder(plan: ProviderTurnPlan, tools?: readonly DeclaredTool[]): ProviderStreamDecoder;
  /** Of a turn that isn't streamed: all that the provider has answered. */
  parseFinal(
    plan: ProviderTurnPlan,
    output: unknown,
    fallbackConversationId?: string,
    tools?: readonly DeclaredTool[],
  ): ProviderTurnResult;
  capabilities(definition?: AgentProviderDefinition, options?: PlanOptions): DriverCapabilities;
}

/** The lines of a stream as they become whole. */
export function createLineBuffer(): (chunk: string) => string[] {
  let rest = '';
  return (chunk) => {
    const lines = (rest + chunk).split('\n');
    rest = lines.pop()!;
    return lines;
  };
}
