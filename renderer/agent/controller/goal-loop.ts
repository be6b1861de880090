// A goal is worked on in rounds: each is verified, and what is missing goes into the next one.
import type { AgentControllerRun, GoalLoopState } from '../../../config/contracts/agents/controller-runs.ts';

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
  const isCountable = maxRounds === undefined || (Number.isSafeInteger(maxRounds) && maxRounds > 0);
  if (objective === '' || objective.startsWith('--rounds') || !isCountable)
    return { error: 'AGENT_GOAL_INCOMPLETE' };
  return { objective, ...(maxRounds !== undefined && { maxRounds }) };
}

export const goalRoundInstruction = ({ round, maxRounds }: GoalLoopState): string =>
  `\nGoal loop round ${round}${maxRounds ? ` of ${maxRounds}` : ''}. Judge the whole objective and its completion criteria against current evidence. When specific work is missing and can be done within this request, return outcome "completed" with verified false and only the actionable gap. Set verified true only when the entire objective is supported. Keep successful operations, and do not ask to repeat them.`;

/** The state of the next round, or why there is none. */
export function nextGoalRound(run: AgentControllerRun, loop: GoalLoopState): GoalLoopState | GoalEnd {
  const { round, maxRounds, roundStartSequence, lastClaim } = loop;
  if (maxRounds !== undefined && round >= maxRounds) {
    const message = '已达到目标轮数上限。已完成的操作和核验记录已保留。';
    return { code: 'AGENT_GOAL_ROUND_LIMIT', message };
  }
  const claim = claimFingerprint(run);
  const hasProgress = run.events
    .slice(roundStartSequence)
    .some(({ type, detail }) => type.startsWith('tool.') && detail?.status === 'succeeded');
  if (round > 1 && !hasProgress && claim === lastClaim) {
    return { code: 'AGENT_GOAL_NO_PROGRESS', message: '目标已停止。上一轮没有新增结果或交付内容。' };
  }
  return { ...loop, round: round + 1, roundStartSequence: run.sequence, lastClaim: claim };
}

function claimFingerprint({ events }: AgentControllerRun): string {
  const last = events.findLast(
    ({ type, stage }) => type === 'provider.turn.completed' && stage === 'executor',
  );
  const text = String(last?.detail?.text ?? '').trim();
  return `${text.length}:${text.slice(0, SHOWN)}:${text.slice(-SHOWN)}`;
}
