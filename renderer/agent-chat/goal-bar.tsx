/*
 * Shows a goal's state and round in the chat, with one button that pauses or resumes it and one
 * that ends it. It holds no state: the flags come from the caller, and clicks go back through
 * `onControl`.
 */
import { Pause, Play, Target, X } from 'lucide-react';
import type { GoalLoopState } from '../../config/contracts/agents/controller-runs.ts';
import { finding } from '../../config/contracts/failure.ts';
import type { GoalControl } from '../agent/controller/goal-loop.ts';
import { roundOf } from '../agent/controller/request-controls.ts';
import { useTranslate } from '../i18n/language.tsx';
import { Icon } from '../ui/controls/icon.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';

export interface GoalBarProps {
  goal: GoalLoopState | undefined;
  /** After this round, or already. */
  isPaused: boolean;
  isWorking: boolean;
  onControl(control: GoalControl): void;
}

/** How far a goal is. */
export function GoalBar({ goal, isPaused, isWorking, onControl }: GoalBarProps) {
  const t = useTranslate();
  if (!goal) return null;
  // `isWorking` is asked first, so an idle goal counts as paused whatever `isPaused` says. Paused
  // while still working means the current round is finishing, hence "pausing". In both cases the
  // button below offers to resume; only a running goal can be paused.
  const state = !isWorking ? 'agent_goal_paused' : isPaused ? 'agent_goal_pausing' : 'agent_goal_running';
  return (
    <p className="chat-note" role="status" data-action-ui-id="chat.goal">
      <Icon icon={Target} size="menu" />
      <span>{t(finding(state, { round: roundOf(goal) }))}</span>
      <IconButton
        icon={isPaused || !isWorking ? Play : Pause}
        label={isPaused || !isWorking ? '继续目标' : '暂停目标'}
        size="s"
        actionId={isPaused || !isWorking ? 'chat.goal-resume' : 'chat.goal-pause'}
        onClick={() => onControl(isPaused || !isWorking ? 'resume' : 'pause')}
      />
      <IconButton
        icon={X}
        label="结束目标"
        size="s"
        actionId="chat.goal-cancel"
        onClick={() => onControl('cancel')}
      />
    </p>
  );
}
