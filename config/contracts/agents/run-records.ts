// What a project keeps of each turn with a provider and of each action of an agent: the records, and how they may go on.
import type { JsonObject } from '../json-values.ts';
import type { DispatchBudgetPolicy, ProviderDispatchRoot } from './run-request.ts';

export type ProviderRequestStatus = 'running' | 'completed' | 'failed' | 'cancelled' | 'outcome-unknown';

export interface ProviderRequestRecord {
  readonly kind: 'provider-request';
  readonly requestId: string;
  readonly provider: string;
  readonly model?: string;
  readonly prompt?: string;
  readonly conversationId?: string;
  readonly threadKey: string;
  readonly projectId: string;
  readonly status: ProviderRequestStatus;
  readonly startedAt?: number;
  readonly finishedAt?: number;
  readonly outputPreview?: string;
  readonly error?: string;
  readonly failure?: JsonObject;
  /** Its model knew words of others by then: once their card is deleted, nothing else tells of them. */
  readonly ofOthers?: true;
  /** It had seen pictures by then that weren't made here, also such as came with the message. */
  readonly hasSeen?: true;
  readonly dispatchRoot?: ProviderDispatchRoot;
  readonly dispatchBudgetPolicy?: DispatchBudgetPolicy;
  /** Counted by the store alone. */
  readonly providerHttpDispatches?: number;
}

export type ActionState =
  | 'created'
  | 'streaming'
  | 'awaiting-approval'
  | 'approved'
  | 'dispatched'
  | 'completed'
  | 'failed'
  | 'cancelled'
  | 'unknown-after-dispatch';

export type ActionStatus =
  'running' | 'awaiting-approval' | 'succeeded' | 'failed' | 'cancelled' | 'invalidated' | 'outcome-unknown';

/** By which an action is the same one everywhere. */
export const ACTION_IDENTITY = [
  'actionId',
  'requestId',
  'threadKey',
  'callId',
  'projectId',
  'canvasId',
  'provider',
  'pluginId',
  'nodeId',
  'surfaceId',
  'connectionGeneration',
] as const;

export interface AgentAction extends JsonObject {
  readonly actionId: string;
  readonly requestId: string;
  readonly threadKey: string;
  readonly callId: string;
  readonly projectId: string;
  readonly canvasId?: string;
  readonly source: 'provider' | 'local';
  readonly provider?: string;
  readonly method: string;
  readonly pluginId: string;
  readonly nodeId?: string;
  readonly surfaceId?: string;
  readonly params: JsonObject;
  readonly mutates: boolean;
  /** Others may have told it what to write: the cards that it changes say so from then on. */
  readonly ofOthers?: true;
  readonly status: ActionStatus;
  readonly canonicalState: ActionState;
  readonly runtimeGeneration: number;
  readonly connectionGeneration?: number;
  readonly createdAt: number;
  /** When the project heard of it first. Its own clock may tell another time than that of the page, on another machine. */
  readonly recordedAt?: number;
  readonly updatedAt: number;
  readonly result?: unknown;
  readonly error?: { readonly code: string; readonly message: string };
  readonly authorityRevision?: number;
  readonly authorityDocumentHash?: string;
  readonly settlement?: AgentActionSettlement;
  readonly surfaceHistoryRef?: string;
  readonly surfaceCanonicalRevision?: number;
}

export interface AgentActionSettlement {
  readonly canonicalRevision: number;
  readonly ledgerId: number;
  readonly historyRef: string;
  readonly auditHistoryRef: string;
  readonly surfaceCanonicalRevision?: number;
  readonly actionId: string;
  readonly pluginId: string;
  readonly nodeId?: string;
  readonly surfaceId?: string;
  readonly result?: unknown;
}

export interface AgentActionRecord {
  readonly kind: 'agent-action';
  readonly requestId: string;
  readonly projectId: string;
  readonly status: ActionStatus;
  readonly canonicalState: ActionState;
  readonly identity: Pick<AgentAction, (typeof ACTION_IDENTITY)[number]>;
  readonly settlement?: AgentActionSettlement;
  readonly action: AgentAction;
}

export type AgentRunRecord = ProviderRequestRecord | AgentActionRecord;

/** Where a request can go from its status. */
export const REQUEST_TRANSITIONS: Readonly<Record<ProviderRequestStatus, readonly ProviderRequestStatus[]>> =
  {
    running: ['running', 'completed', 'failed', 'cancelled', 'outcome-unknown'],
    'outcome-unknown': ['outcome-unknown', 'completed', 'failed', 'cancelled'],
    completed: [],
    failed: [],
    cancelled: [],
  };

/** Where an action can go from its state. Staying there is always allowed, but for the last three. */
export const ACTION_TRANSITIONS: Readonly<Record<ActionState, readonly ActionState[]>> = {
  created: ['streaming', 'awaiting-approval', 'approved', 'dispatched', 'failed', 'cancelled'],
  streaming: ['awaiting-approval', 'approved', 'dispatched', 'failed', 'cancelled'],
  'awaiting-approval': ['approved', 'failed', 'cancelled'],
  approved: ['dispatched', 'failed', 'cancelled'],
  dispatched: ['completed', 'failed', 'cancelled', 'unknown-after-dispatch'],
  'unknown-after-dispatch': ['completed', 'failed', 'cancelled'],
  completed: [],
  failed: [],
  cancelled: [],
};

/** What callers see of each state; an action whose approval was withdrawn is "cancelled" and "invalidated". */
export const STATUS_OF_STATE: Readonly<Record<ActionState, readonly ActionStatus[]>> = {
  created: ['running'],
  streaming: ['running'],
  'awaiting-approval': ['awaiting-approval'],
  approved: ['awaiting-approval'],
  dispatched: ['running'],
  completed: ['succeeded'],
  failed: ['failed'],
  cancelled: ['cancelled', 'invalidated'],
  'unknown-after-dispatch': ['outcome-unknown'],
};

const TERMINAL: readonly unknown[] = ['completed', 'failed', 'cancelled'];
const SETTLED: readonly unknown[] = [...TERMINAL, 'succeeded', 'invalidated'];

/** Whatever came of it is not older. */
export const begunAt = ({ createdAt, recordedAt = createdAt }: AgentAction): number =>
  Math.min(createdAt, recordedAt);

/** Of a request's status, or an action's state. */
export const isTerminal = (state: unknown): boolean => TERMINAL.includes(state);
/** Of any run's status: a conversation with one that isn't settled is at work. */
export const isSettledRun = (status: unknown): boolean => SETTLED.includes(status);

export interface RunWriteAnswer {
  readonly ok: true;
  readonly projectId: string;
  readonly revision: number;
  readonly ledgerId: number;
  readonly idempotent?: true;
  readonly settlement?: AgentActionSettlement;
}
