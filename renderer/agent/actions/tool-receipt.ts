// What came of one call of a tool: for the model, for the conversation, and for whoever checks the work.
import type { AgentMediaContentItem } from '../../../config/contracts/agents/media-content.ts';
import type { ActionStatus } from '../../../config/contracts/agents/run-records.ts';

export interface ReceiptError {
  readonly code: string;
  readonly message: string;
}

export interface ToolReceipt {
  readonly actionId: string;
  readonly callId: string;
  readonly method: string;
  /** Refused before it was an action, or never come to. */
  readonly status: ActionStatus | 'rejected' | 'not-executed';
  readonly target?: { projectId: string; pluginId?: string; nodeId?: string; surfaceId?: string };
  readonly data?: unknown;
  /** What there is to see of it. */
  readonly contentItems?: readonly AgentMediaContentItem[];
  readonly error?: ReceiptError;
}

/** Of a call that was never made. */
export const refusalOf = (
  { callId, method }: Pick<ToolReceipt, 'callId' | 'method'>,
  error: ReceiptError | undefined,
  status: ToolReceipt['status'] = 'rejected',
): ToolReceipt => ({ actionId: '', callId, method, status, ...(error && { error }) });
