// A request that an agent takes to a verified answer: each step that it made is one event, and none is ever changed.
import type { JsonObject } from '../json-values.ts';
import type { DispatchBudgetPolicy } from './run-request.ts';

export interface SteeringInput {
  readonly id: string;
  readonly text: string;
  readonly message?: AuthoredMessage;
}

export interface AuthoredMessage {
  readonly text?: unknown;
  readonly references?: readonly unknown[];
  readonly annotations?: readonly { readonly note?: unknown }[];
}

export interface ControllerSteeringState {
  readonly pending: readonly SteeringInput[];
  readonly appliedIds: readonly string[];
}

export type ControllerRunStatus =
  | 'running'
  | 'waiting-question'
  | 'waiting-approval'
  | 'completed'
  | 'failed'
  | 'cancelled'
  | 'outcome-unknown';

/** Who has the word: whoever finds its way, plans it, works on it, or checks what was done. */
export type ControllerStage = 'router' | 'planner' | 'executor' | 'verifier';

/** What a run waits for: the user's word on an action or his answer, or a goal between two rounds. */
export type ControllerPending = JsonObject & { readonly actionId?: string; readonly kind?: string };

export interface AgentControllerEvent {
  readonly sequence: number;
  readonly at: number;
  readonly type: string;
  readonly stage?: string;
  readonly detail?: JsonObject | null;
}

/** What came of one call of a tool. */
export interface ControllerToolResult {
  readonly callId: string;
  readonly method: string;
  readonly status: string;
  readonly actionId?: string;
  readonly target?: JsonObject;
  readonly data?: unknown;
  readonly error?: { readonly code: string; readonly message: string };
}

/** A goal is worked on in rounds until all of it is verified. */
export interface GoalLoopState {
  readonly round: number;
  readonly maxRounds?: number;
  readonly roundStartSequence: number;
  readonly lastClaim?: string;
  /** Since when it waits: other messages come first, or the user wants it so. */
  readonly pauseReason?: GoalPauseReason;
  /** What its next round begins with. */
  readonly resumePrompt?: string;
}

export type GoalPauseReason = 'queued' | 'requested';

/** Why the project hasn't taken the last event. */
export interface CheckpointFailure {
  readonly code: 'AGENT_CONTROLLER_CHECKPOINT_FAILED';
  readonly sequence: number;
  readonly diagnosticCode: string;
  readonly diagnosticDetails: string;
}

export interface ControllerPlan {
  readonly revision?: number;
  readonly status?: string;
  readonly activeStageId?: string;
  readonly stages?: readonly { readonly id: string; readonly status: string; readonly attempt?: number }[];
}

export interface ContinuedFrom {
  readonly requestId: string;
  readonly provider: string;
  readonly sequence: number;
}

/** Leave to ask a verifier again, as the project granted it. It never changes. */
export interface VerifierSupplementGrant {
  readonly schema: string;
  readonly id: string;
  readonly previousAuthorizationId?: string;
  /** Absent for one that goes by the texts on the canvas. */
  readonly mode?: 'within-original-budget' | 'settled-direct';
  readonly requestId?: string;
  /** The program that judges. */
  readonly sourceBinding?: string;
  readonly model?: string;
  readonly modelSource?: 'trusted-user-selection';
  readonly baseSequence?: number;
  readonly authorizationSequence: number;
  readonly basePhysicalHttp?: number;
  readonly originalProviderHttp?: number;
  readonly additionalHttp: number;
  readonly dispatchLimit?: number;
  readonly nodeIds?: readonly string[];
  readonly nodeHashes?: readonly string[];
  readonly canvasId?: string;
  readonly toolCount: number;
  readonly claimHash?: string;
  readonly toolHash?: string;
  readonly canonicalRevision?: number;
  readonly claimLedgerId?: number;
  readonly claimProviderRequestId?: string;
  readonly documentHash?: string;
}

/** Whether leave that was never used still holds; read with the run, and never stored. */
export interface VerifierSupplementAdmission {
  readonly eligible: boolean;
  readonly grantId: string;
  readonly currentSourceBinding: string;
  readonly activeSourceBinding?: string;
  readonly expectedRevision?: number;
  readonly basePhysicalHttp?: number;
  readonly consumedPhysicalHttp?: number;
  readonly grantDispatchCount?: 0;
  readonly providerRecordsAfterAuthorization?: 0;
  readonly remainingDispatches?: number;
  /** Why it doesn't. */
  readonly code?: string;
}

export interface AgentControllerRun {
  readonly kind: 'agent-controller';
  readonly requestId: string;
  readonly projectId: string;
  readonly canvasId?: string;
  readonly threadKey: string;
  readonly provider: string;
  readonly userText: string;
  /** Of the last event. */
  readonly sequence: number;
  readonly status: ControllerRunStatus;
  readonly stage: ControllerStage;
  readonly route?: JsonObject & { readonly routeOwner?: string; readonly artifact?: string };
  readonly plan?: ControllerPlan;
  /** Whose stages it has; null where it was looked for, and none fits. */
  readonly workflow?: JsonObject | null;
  /** The skill that it is a job for. */
  readonly creativeSkill?: JsonObject & { readonly status?: string; readonly skillId?: string };
  /** A router says which way it goes, whatever its words are. */
  readonly routingMode?: 'semantic';
  /** What was read for the stage at work. */
  readonly loadedReferences?: readonly { readonly path: string; readonly sha256: string }[];
  readonly pending?: ControllerPending;
  readonly steering?: ControllerSteeringState;
  readonly events: readonly AgentControllerEvent[];
  readonly toolResults?: readonly ControllerToolResult[];
  readonly configuration?: {
    readonly rolePolicies?: Readonly<Record<string, { readonly maxSteps?: number } | undefined>>;
  };
  readonly roleStepCounts?: Readonly<Record<string, number>>;
  readonly providerTurnCount?: number;
  readonly dispatchBudgetPolicy?: DispatchBudgetPolicy;
  readonly continuedFrom?: ContinuedFrom;
  readonly executionContext?: string;
  /** The skill that the user has named. */
  readonly requestedSkillId?: string;
  readonly loadedSkills?: readonly unknown[];
  readonly verifierSupplement?: VerifierSupplementGrant;
  readonly workingLanguage?: 'zh-CN' | 'en';
  readonly loopFingerprints?: readonly string[];
  /** That its work was offered last; what was chosen before that event counts no more. */
  readonly providerToolNames?: readonly string[];
  readonly toolSelectionResetAt?: number;
  readonly goalLoop?: GoalLoopState;
  /** With which it ended. */
  readonly finalText?: string;
  readonly checkpointFailure?: CheckpointFailure;
  /** The first step that the project hasn't taken yet; never stored. */
  readonly checkpointPendingSequence?: number;
  /** Added for whoever reads a failed run; never stored. */
  readonly verifierRecoverySourceBinding?: string;
  /** Added likewise where leave to check again was never used. */
  readonly verifierSupplementAdmission?: VerifierSupplementAdmission;
}

/** The forms of a step that says only what is new, and of one that goes on with another run. */
export const DELTA = 'agent-controller-delta.v1';
export const CONTINUATION = 'agent-controller-continuation.v1';

/** Of a run that is at work, or waits for its user. */
export const LIVE_STATUSES: readonly string[] = ['running', 'waiting-question', 'waiting-approval'];

/** The events that tell how a call ended: by itself, after its user's word, or as the project proved it later. */
export const CALL_OUTCOMES: readonly string[] = [
  'tool.result',
  'tool.approval.resolved',
  'tool.approval.reconciled',
];

export const lastEvent = (events: readonly AgentControllerEvent[]): AgentControllerEvent | undefined =>
  events.at(-1);

/** With which code a run failed, when failing was the last that it did. */
export function failureCodeOf(run: AgentControllerRun): unknown {
  const last = lastEvent(run.events);
  return last?.type === 'run.failed' ? last.detail?.code : undefined;
}
