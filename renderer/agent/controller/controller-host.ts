// What a request works with, whoever works on it.
import type { GoalPauseReason } from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import type { ReadConfirmation } from '../methods/media/planned-card.ts';
import type { AgentSkillHost } from '../skills/skill-host.ts';
import type { CreativeSkillDecision } from '../skills/skill-routes.ts';
import type { AgentTransport, ChosenProvider, TurnRequest } from '../turns/agent-transport.ts';
import type { ShownTurn } from '../turns/shown-turn.ts';
import type { ReadNamedMedia } from './named-media.ts';
import type { Call } from './next-step.ts';
import type { MediaPrompts } from './prompt-guide.ts';
import type { FindSource } from './readbacks.ts';
import type { AgentControllerConfig, RoleTexts } from './roles.ts';
import type { RunLog } from './run-log.ts';
import type { ControllerSteeringInput } from './steering.ts';
import type { UserQuestions } from './user-questions.ts';

/** What a film would be made with now. `first` is false where the user was asked before. */
export type ReadFilm = (params: JsonObject, first: boolean) => Promise<ReadConfirmation>;

/** A message that is answered at once: nobody judges its answer. */
export interface AnsweredAtOnce {
  /** As its model reads it. */
  readonly prompt: string;
  /** What its provider does is on record under an id of its own: so is what is called for. */
  asked(request: TurnRequest): TurnRequest;
  /** What belongs to what its user adds. */
  belongingTo(added: readonly ControllerSteeringInput[]): Promise<AddedContext>;
  /** Whether it is work after all that its model has called for: that gets a record in the project first. */
  isWork?(calls: readonly Call[]): boolean;
  /** Of the provider at work: what is done for the message belongs to that. */
  requestId(): string;
}

export interface AddedContext {
  /** For the model to follow. */
  readonly instructions: string;
  /** What there is to see of the media that it names. */
  readonly media: readonly ProviderToolResult[];
}

export interface ControllerHost {
  readonly log: RunLog;
  /** Absent for what is taken to a verified answer. */
  readonly atOnce?: AnsweredAtOnce;
  readonly chosen: ChosenProvider;
  readonly systemPrompt: string;
  readonly texts: RoleTexts;
  readonly transport: Pick<AgentTransport, 'stream'>;
  readonly actions: RequestActions;
  readonly tools: RequestTools;
  readonly shown: ShownTurn;
  readonly questions: Pick<UserQuestions, 'ask'>;
  readonly signal: AbortSignal;
  /** By which it was worked on before this window took it up again. */
  readonly restoredContracts?: AgentControllerConfig;
  /** How actions ended that were under way when its window closed. */
  readonly receipts?: readonly ToolReceipt[];
  /** The skill that the request is a job for, and the one that a new word of the user asks for. */
  readonly creativeSkill?: CreativeSkillDecision;
  readonly skills?: Pick<AgentSkillHost, 'skillFor' | 'instructions' | 'switchOn'>;
  readonly media?: ReadNamedMedia;
  /** What is remembered that bears on the user's last word. */
  recall?(text: string): Promise<string>;
  /** So that it can be stopped at the provider. */
  onRequestId(requestId: string): void;
  /** Why a goal waits after its round. */
  goalPauseReason(): GoalPauseReason | undefined;
  /** Whether the project holds what it held when that entry was written. */
  isUnchangedSince(ledgerId: number): Promise<boolean>;
  /** Nothing for a task that has no user's words. */
  readonly sourceNode?: FindSource;
  readonly mediaPrompts?: MediaPrompts;
  readonly readFilm?: ReadFilm;
  /** With the card that the user's own words mean; fails where they mean another one. */
  bindMediaTarget?(method: string, params: JsonObject): Promise<JsonObject>;
  /** Nothing that was said before, or is remembered, bears on it. */
  readonly standsAlone?: boolean;
  /** The model is told what the user has added. */
  onHeard(inputIds: readonly string[]): void;
}
