// A goal is worked on in rounds: each is verified, and what is missing goes into the next one.
import type {
  AgentControllerRun,
  GoalLoopState,
  GoalPauseReason,
} from '../../../config/contracts/agents/controller-runs.ts';
import { isPositiveWhole } from '../../../config/contracts/json-values.ts';
import { lastClaim } from './evidence/verifier-prompts.ts';
import type { RunChanges, RunLog } from './run-log.ts';

export type GoalControl = 'pause' | 'resume' | 'cancel' | 'status';
export type GoalCommand =
  | { readonly control: GoalControl }
  | { readonly objective: string; readonly maxRounds?: number }
  | { readonly error: 'AGENT_GOAL_INCOMPLETE' };

export interface GoalEnd {
  readonly code: 'AGENT_GOAL_ROUND_LIMIT' | 'AGENT_GOAL_NO_PROGRESS';
  readonly message: string;
}

/**
 * The lookahead wants the word to end here: "/goalkeeper" and "/goal-x" are ordinary text. Case
 * and leading blanks don't matter.
 */
const COMMAND = /^\s*\/(?:goal|loop)(?![\w-])([\s\S]*)$/i;
const ROUNDS = /^--rounds\s+(\d+)\s+([\s\S]+)$/;
const CONTROLS: readonly string[] = ['pause', 'resume', 'cancel', 'status'];
const SHOWN = 512;

/** Nothing for a text that is no such command. */
export function parseGoalCommand(text: string): GoalCommand | undefined {
  const argument = COMMAND.exec(text)?.[1]?.trim();
  // Nothing means no command. An empty argument goes on instead and ends as an incomplete goal.
  if (argument === undefined) return undefined;
  const control = argument.toLowerCase();
  // A control word counts only when it stands alone: "/goal pause" pauses, but "/goal pause the
  // music" is an objective.
  if (CONTROLS.includes(control)) return { control: control as GoalControl };
  const [, digits, rest] = ROUNDS.exec(argument) ?? [];
  // Of "--rounds 3 A film" the digits are "3" and the rest is "A film". Where the pattern doesn't
  // fit, the whole argument is taken as the objective.
  const objective = (rest ?? argument).trim();
  const maxRounds = digits === undefined ? undefined : Number(digits);
  const isCountable = maxRounds === undefined || isPositiveWhole(maxRounds);
  // The second test catches a count that ROUNDS couldn't read, such as "--rounds 3" with nothing
  // after it, which would otherwise be worked on as an objective.
  if (objective === '' || objective.startsWith('--rounds') || !isCountable)
    return { error: 'AGENT_GOAL_INCOMPLETE' };
  return { objective, ...(maxRounds !== undefined && { maxRounds }) };
}

/** For whoever checks the work of a round. */
export const goalRoundInstruction = ({ round, maxRounds }: GoalLoopState): string =>
  [
    `\nGoal loop round ${round}${maxRounds === undefined ? '' : ` of ${maxRounds}`}.`,
    'Judge the whole objective and its completion criteria against current evidence.',
    'When specific work is missing and can be done within this request, return a final verdict with outcome "completed", verified false and only the actionable gap.',
    'Use the blocked-outcome contract for an evidenced blocker, or for a current media result that is not accepted.',
    'Set verified true for "completed" only when the entire objective is supported.',
    'Keep successful operations, and do not ask to repeat them.',
  ].join(' ');

/** The goal with its next round, as it stands now. */
export function nextRound(
  { sequence }: AgentControllerRun,
  { pauseReason: _, resumePrompt: _prompt, ...loop }: GoalLoopState,
): GoalLoopState {
  // What belongs to a pause is dropped, so that a goal that goes on doesn't look paused. The
  // sequence marks where the events of the new round begin.
  return { ...loop, round: loop.round + 1, roundStartSequence: sequence };
}

/** What is known of a goal after its round; or why there is no other one. */
export function afterRound(run: AgentControllerRun, loop: GoalLoopState): GoalLoopState | GoalEnd {
  const { round, maxRounds, roundStartSequence, lastClaim: claimedBefore } = loop;
  // Comes before the look at progress, so a last round ends with the limit whatever it has
  // brought. Without maxRounds there is no limit.
  if (maxRounds !== undefined && round >= maxRounds) {
    const message = '已达到目标轮数上限。已完成的操作和核验记录已保留。';
    return { code: 'AGENT_GOAL_ROUND_LIMIT', message };
  }
  const claim = claimFingerprint(run);
  // The sequence serves as an index here, which holds as long as the run keeps one event for each
  // sequence, counted from 1: a start at 1 skips just the first event.
  const hasProgress = run.events
    .slice(roundStartSequence)
    .some(({ type, detail }) => type.startsWith('tool.') && detail?.status === 'succeeded');
  // All three have to hold. The first round has no earlier claim to be compared with, and either a
  // tool that succeeded or a changed claim is enough to go on.
  if (round > 1 && !hasProgress && claim === claimedBefore) {
    return { code: 'AGENT_GOAL_NO_PROGRESS', message: '目标已停止。上一轮没有新增结果或交付内容。' };
  }
  return { ...loop, lastClaim: claim };
}

export interface GoalHost {
  readonly log: RunLog;
  /** Why it waits after its round. */
  goalPauseReason(): GoalPauseReason | undefined;
  /** With what was made for it. */
  deliverArtifacts(text: string): string;
  /**
   * Resolves to nothing, so continueGoalLoop can return it directly as the sign that no round
   * follows.
   */
  fail(code: string, message: string, finalText: string): Promise<undefined>;
}

/** Answers with what the next round begins; nothing when the goal has stopped, or waits until its user goes on with it. */
export async function continueGoalLoop(
  { log, goalPauseReason, deliverArtifacts, fail }: GoalHost,
  loop: GoalLoopState,
  resumePrompt: string,
  feedback: string,
): Promise<string | undefined> {
  const goal = afterRound(log.run(), loop);
  // Asked before the pause, so that a goal that is over isn't left waiting for its user.
  if ('code' in goal) return fail(goal.code, goal.message, deliverArtifacts(goal.message));
  const reason = goalPauseReason();
  if (reason) {
    // The round isn't raised here: the goal is stored with its prompt and the new claim, and
    // nextRound counts on only when work begins again.
    await log.event(
      'goal.paused',
      { round: goal.round, reason, feedback },
      {
        status: 'waiting-question',
        pending: { kind: 'goal-paused' },
        goalLoop: { ...goal, pauseReason: reason, resumePrompt },
      },
    );
    return undefined;
  }
  // Has to be logged before the prompt is handed back, so that what the next round does falls
  // after its start.
  await beginGoalRound(log, goal, { missing: feedback });
  return resumePrompt;
}

export async function beginGoalRound(
  log: RunLog,
  goal: GoalLoopState,
  found: { readonly missing?: string } = {},
  changes: RunChanges = {},
) {
  const goalLoop = nextRound(log.run(), goal);
  const detail = { round: goalLoop.round, ...found };
  // The stage and the goal stand after the caller's changes, which therefore can't replace them.
  await log.event('goal.round.started', detail, { ...changes, stage: 'executor', goalLoop });
}

function claimFingerprint(run: AgentControllerRun): string {
  // The length with both ends keeps the stored state small. Texts of up to 1024 characters are
  // covered whole by the two pieces.
  const text = lastClaim(run).trim();
  return `${text.length}:${text.slice(0, SHOWN)}:${text.slice(-SHOWN)}`;
}
