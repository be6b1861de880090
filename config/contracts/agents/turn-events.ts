// What the server tells while a turn runs, in the order in which it happens. One closing event ends each turn.
import type { JsonObject } from '../json-values.ts';

export type Emit = <Name extends keyof AgentRunStreamEvents>(
  event: Name,
  data: AgentRunStreamEvents[Name],
) => void;

/** The model's own words for what a call does; it may leave them out. */
export interface ActionDescription {
  readonly actionDescription?: string;
  readonly actionDescriptionSource?: 'model-tool-call';
}

export interface ProviderToolCall extends ActionDescription {
  /** One of ours. */
  readonly callId: string;
  /** By which its service knows it. */
  readonly givenId?: string;
  /** Empty for a tool that was never declared. */
  readonly method: string;
  readonly providerName: string;
  /** The arguments as the model wrote them. */
  readonly argsDelta: string;
  readonly params: JsonObject | null;
  readonly validation: { readonly ok: boolean; readonly error?: string };
}

/** A call that the provider waits for. */
export interface HostToolRequest extends Omit<ProviderToolCall, 'providerName'> {
  readonly invocationId: string;
}

export interface ProviderFailureReceipt {
  readonly error: string;
  readonly code?: string;
  readonly providerCode?: string;
  readonly providerErrorType?: string;
  readonly responseDiagnostic?: object;
  readonly httpStatus?: number;
  readonly requestId?: string;
}

export interface AgentContextUsage {
  readonly source: string;
  readonly used: number;
  readonly total: number;
  readonly percent: number;
  /** False where the provider looks after it itself. */
  readonly canCompact?: boolean;
  readonly [member: string]: unknown;
}

interface Ending {
  requestId: string;
  provider: string;
}

/** Names and payloads of the frames of "POST /agent/run-stream". */
export interface AgentRunStreamEvents {
  compaction: { mode: 'automatic'; beforeTokens: number; afterTokens: number; budget: number };
  conversation: { conversationId: string };
  reasoning: { text: string; itemId?: string; source?: string; completed?: true };
  commentary: {
    text: string;
    itemId: string;
    phase: 'commentary';
    source: string;
    replace?: true;
    completed?: true;
  };
  chunk: { text: string; replace?: true };
  /** For the user, no part of the answer. A log is for those who look for a fault. */
  diagnostic: { text: string; isLog?: true };
  'context-usage': AgentContextUsage & { threadKey?: string; provider: string; model: string };
  toolcall: ProviderToolCall;
  toolrequest: HostToolRequest;
  done: Ending;
  cancelled: Ending;
  error: ProviderFailureReceipt;
}
