// One turn with a provider, as the page asks the server for it.
import type { JsonObject } from '../json-values.ts';

/** A tool as the model gets to know it. */
export interface DeclaredTool {
  readonly method: string;
  readonly description?: string;
  readonly inputSchema?: unknown;
}

/** What came of a call that the model made. */
export interface ProviderToolResult {
  readonly callId: string;
  readonly content: unknown;
  readonly contentItems?: readonly JsonObject[];
  /** For media that answer no call. */
  readonly compatibilityContext?: true;
}

export interface DispatchBudgetPolicy {
  readonly providerHttp: number;
  readonly automaticRetries?: 0;
  readonly auxiliaryProviderRequests?: 0;
}

/** The request whose budget this one spends. */
export interface ProviderDispatchRoot {
  readonly requestId: string;
  readonly threadKey: string;
  readonly policy: DispatchBudgetPolicy;
  readonly providerSessionKey?: string;
}

export type ToolChoice = 'auto' | 'required' | 'none';

export interface AgentRunRequest {
  readonly requestId?: string;
  readonly provider: string;
  readonly model?: string;
  readonly prompt: string;
  readonly systemPrompt?: string;
  readonly profileId?: string;
  readonly projectId?: string;
  readonly threadKey?: string;
  readonly conversationId?: string;
  readonly controllerContext?: JsonObject;
  readonly seedBeforeMessageId?: string;
  readonly tools?: readonly DeclaredTool[];
  readonly toolResults?: readonly ProviderToolResult[];
  readonly outputSchema?: unknown;
  readonly toolChoice?: ToolChoice;
  readonly dispatchRoot?: ProviderDispatchRoot;
  readonly timeoutMs?: number;
  /** Known to the server alone. */
  readonly fromPhone?: true;
}
