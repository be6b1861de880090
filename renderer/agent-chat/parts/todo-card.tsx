/*
 * Draws how far work has come: a card for the steps of a plan, a card for work items and a single
 * timeline row. None of them keeps state; icons, percentages and words follow from the props at
 * each render. The two cards share the progress bar but not the way of counting, as one counts its
 * finished items itself and the other is told the number. Their word for success differs as well,
 * 'completed' in the one and 'done' in the other.
 */
import { Check, ChevronRight, Circle, CircleAlert, Diamond, Minus, RotateCw } from 'lucide-react';
import { MESSAGE_STATUS_LABELS } from '../../agent/answers/message-labels.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import './parts.css';

export interface TodoItem {
  id: string;
  text: string;
  /**
   * Any text is accepted: one that MESSAGE_STATUS_LABELS doesn't know is shown as '待处理', with the
   * plain circle as its mark.
   */
  status: string;
}

function TodoMark({ status }: { status: string }) {
  if (status === 'running') return <Spinner />;
  return (
    <Icon icon={status === 'completed' ? Check : status === 'failed' ? CircleAlert : Circle} size="menu" />
  );
}

/**
 * The percentage becomes a width as it stands, so rounding and the case of an empty list are up to
 * the callers.
 */
const Progress = ({ percent, label }: { percent: number; label: string }) => (
  <>
    <span className="agent-progress">
      <span style={{ width: `${percent}%` }} />
    </span>
    <small>{label}</small>
  </>
);

/** The steps of a plan, and how far they are. */
export function TodoCard({ items }: { items: readonly TodoItem[] }) {
  const t = useTranslate();
  // Also keeps the division below from being 0 / 0, which would make the width NaN%.
  if (items.length === 0) return null;
  const total = items.length;
  // With 1 of 3 steps completed the bar is 33% wide and the label reads 1/3.
  const completed = items.filter(({ status }) => status === 'completed').length;
  const isRunning = items.some(({ status }) => status === 'running');
  // A running step decides first. Without one the plan is finished only if every step is
  // completed, so a failed step leaves it at '等待继续执行'.
  const foot = isRunning ? '正在按顺序推进' : completed === total ? '全部完成' : '等待继续执行';
  return (
    <section className="agent-card agent-todo-card" data-todo-count={total}>
      <header>
        <strong>{t('待办')}</strong>
        <Progress percent={Math.round((completed / total) * 100)} label={`${completed}/${total}`} />
      </header>
      <ul>
        {items.map(({ id, text, status }) => (
          <li key={id} className="agent-todo-row" data-status={status}>
            <TodoMark status={status} />
            <span>{text}</span>
            <small>{t(MESSAGE_STATUS_LABELS[status] ?? '待处理')}</small>
          </li>
        ))}
      </ul>
      <footer>
        <span>{t(foot)}</span>
        <span>{t('共 {count} 项', { count: total })}</span>
      </footer>
    </section>
  );
}

export interface WorkItem {
  id: string;
  status: string;
  goal: string;
}

export interface AgentTodoCardProps {
  items: readonly WorkItem[];
  title?: string;
  /** How many are done, as the plan counts them. */
  done?: number;
}

export function AgentTodoCard({ items, title = '工作项', done = 1 }: AgentTodoCardProps) {
  const t = useTranslate();
  const count = items.length;
  return (
    <section className="agent-card agent-todo-card">
      <header>
        <strong>{t(title)}</strong>
        <Progress percent={count > 0 ? Math.round((done / count) * 100) : 0} label={`${done}/${count}`} />
      </header>
      <ul>
        {items.map(({ id, status, goal }) => (
          <li key={id} className="agent-todo-row" data-todo-row={id}>
            <Icon icon={status === 'running' ? Minus : Diamond} size="menu" />
            <Icon icon={status === 'done' ? Check : status === 'failed' ? CircleAlert : Circle} size="menu" />
            <span data-todo-goal={status}>{goal}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Circle, arrow and retry button are there for every status; only the spinner and the alert depend
 * on it.
 */
export function PlanTimelineRow({ status = 'running', onRetry }: { status?: string; onRetry?: () => void }) {
  const t = useTranslate();
  return (
    <div className="agent-row" data-plan-status={status}>
      <span data-plan-timeline-icon="pending">
        <Icon icon={Circle} size="menu" />
      </span>
      {status === 'running' && (
        <span data-plan-timeline-icon="running">
          <Spinner />
        </span>
      )}
      {status === 'failed' && (
        <span data-plan-timeline-icon="failed">
          <Icon icon={CircleAlert} size="menu" />
        </span>
      )}
      <Icon icon={ChevronRight} size="menu" />
      <Button look="quiet" size="s" icon={RotateCw} actionId="production-plan.retry" onClick={onRetry}>
        {t('重试')}
      </Button>
    </div>
  );
}
