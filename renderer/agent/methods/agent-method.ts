// What a tool is: how the model gets to know it, what it would do, and what it does. One list serves the catalogue, the search
// for tools and their labels.
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';

/** Where a call belongs. It travels with the call: several conversations work at once. */
export interface Place {
  readonly projectId: string;
  readonly canvasId: string;
  readonly threadKey: string;
  readonly requestId: string;
  readonly provider: string;
}

export interface MethodCall {
  readonly place: Place;
  readonly actionId: string;
  readonly signal: AbortSignal;
  readonly backend: LocalBackend;
}

export interface MethodResult {
  readonly data: unknown;
  /** Where the project has the change. */
  readonly historyRef?: string;
  readonly canonicalRevision?: number;
}

export interface AgentMethod {
  readonly declaration: DeclaredTool;
  /** Whether it changes anything. */
  readonly mutates: boolean;
  readonly pluginId: string;
  execute(params: Readonly<Record<string, unknown>>, call: MethodCall): Promise<MethodResult>;
}
