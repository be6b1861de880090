// A goal is worked on in rounds: each is verified, and what is missing goes into the next one.
import type {
  AgentControllerRun,
  GoalLoopState,
  GoalPauseReason,
} from '../../../config/contracts/agents/controller-runs.ts';
import { isPositiveWhole } from '../../../config/contracts/json-values.ts';
import { lastClaim } from './evidence/evidence-summary.ts';
import type { RunLog } from './run-log.ts';

export type GoalControl = 'pause' | 'resume' | 'cancel' | 'status';
export type GoalCommand =
  | { readonly control: GoalControl }
  | { readonly objective: string; readonly maxRounds?: number }
  | { readonly error: 'AGENT_GOAL_INCOMPLETE' };

export interface GoalEnd {
  readonly code: 'AGENT_GOAL_ROUND_LIMIT' | 'AGENT_GOAL_NO_PROGRESS';
  readonly message: string;
}

const COMMAND = /^\s*\/(?:goal|loop)(?![\w-])([\s\S]*)$/i;
const ROUNDS = /^--rounds\s+(\d+)\s+([\s\S]+)$/;
const CONTROLS: readonly string[] = ['pause', 'resume', 'cancel', 'status'];
const SHOWN = 512;

/** Nothing for a text that is no such command. */
export function parseGoalCommand(text: string): GoalCommand | undefined {
  const argument = COMMAND.exec(text)?.[1]?.trim();
  if (argument === undefined) return undefined;
  const control = argument.toLowerCase();
  if (CONTROLS.includes(control)) return { control: control as GoalControl };
  const [, digits, rest] = ROUNDS.exec(argument) ?? [];
  const objective = (rest ?? argument).trim();
  const maxRounds = digits === undefined ? undefined : Number(digits);
  const isCountable = maxRounds === undefined || isPositiveWhole(maxRounds);
  if (objective === '' || objective.startsWith('--rounds') || !isCountable)
    return { error: 'AGENT_GOAL_INCOMPLETE' };
  return { objective, ...(maxRounds !== undefined && { maxRounds }) };
}

export const goalRoundInstruction = ({ round, maxRounds }: GoalLoopState): string =>
  `\nGoal loop round ${round}${maxRounds ? ` of ${maxRounds}` : ''}. Judge the whole objective and its completion criteria against current evidence. When specific work is missing and can be done within this request, return outcome "completed" with verified false and only the actionable gap. Set verified true only when the entire objective is supported. Keep successful operations, and do not ask to repeat them.`;

/** The goal with its next round, as it stands now. */
export function nextRound(
  { sequence }: AgentControllerRun,
  { pauseReason: _, resumePrompt: _prompt, ...loop }: GoalLoopState,
): GoalLoopState {
  return { ...loop, round: loop.round + 1, roundStartSequence: sequence };
}

/** What is known of a goal after its round; or why there is no other one. */
export function afterRound(run: AgentControllerRun, loop: GoalLoopState): GoalLoopState | GoalEnd {
  const { round, maxRounds, roundStartSequence, lastClaim: claimedBefore } = loop;
  if (maxRounds !== undefined && round >= maxRounds) {
    const message = '已达到目标轮数上限。已完成的操作和核验记录已保留。';
    return { code: 'AGENT_GOAL_ROUND_LIMIT', message };
  }
  const claim = claimFingerprint(run);
  const hasProgress = run.events
    .slice(roundStartSequence)
    .some(({ type, detail }) => type.startsWith('tool.') && detail?.status === 'succeeded');
  if (round > 1 && !hasProgress && claim === claimedBefore) {
    return { code: 'AGENT_GOAL_NO_PROGRESS', message: '目标已停止。上一轮没有新增结果或交付内容。' };
  }
  return { ...loop, lastClaim: claim };
}

/** Nothing when the goal waits until its user goes on with it. */
export async function beginRound(
  log: RunLog,
  loop: GoalLoopState,
  feedback: string,
  instruction: string,
  pauseReason: () => GoalPauseReason | undefined,
): Promise<{ readonly instruction: string } | GoalEnd | undefined> {
  const run = log.run();
  const goal = afterRound(run, loop);
  if ('code' in goal) return goal;
  const reason = pauseReason();
  if (reason) {
    const detail = { round: goal.round, reason, feedback };
    await log.event('goal.paused', detail, {
      status: 'waiting-question',
      pending: { kind: 'goal-paused' },
      goalLoop: { ...goal, pauseReason: reason, resumePrompt: instruction },
    });
    return undefined;
  }
  const next = nextRound(run, goal);
  await log.event('goal.round.started', { round: next.round }, { stage: 'executor', goalLoop: next });
  return { instruction };
}

function claimFingerprint(run: AgentControllerRun): string {
  const text = lastClaim(run).trim();
  return `${text.length}:${text.slice(0, SHOWN)}:${text.slice(-SHOWN)}`;
}
