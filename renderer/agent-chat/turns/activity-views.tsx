/*
 * Draws what an agent does in two forms: a single status line, and a group that folds many
 * activities under one summary. The group boils the statuses of its activities, and the failures
 * handed over beside them, down to one icon, one phrase and at times one word of state. Opened, it
 * gives each activity a line with its description, its reason and the place where former content
 * was kept. Model downloads stand outside the fold, so they are seen while it is closed.
 */
import {
  Check,
  ChevronRight,
  CircleHelp,
  CircleSlash,
  type LucideIcon,
  ShieldCheck,
  TriangleAlert,
} from 'lucide-react';
import {
  type AgentActivity,
  activityLabel,
  activityPhrase,
  activityState,
  summarizeActivityGroup,
} from '../../agent/answers/activities.ts';
import { toldReason } from '../../agent/answers/provider-refusal.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { Translate } from '../../i18n/translate.ts';
import { workspaceResourceHref } from '../../media/resources/resource-address.ts';
import { isPreviewableResource } from '../../media/resources/resource-preview-tab.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { SaidText } from '../../ui/text/said-text.tsx';
import { AgentDisclosure } from '../parts/agent-disclosure.tsx';
import { ChatLink } from '../text/chat-elements.tsx';
import { ModelDownloadState } from '../timeline/model-download-state.tsx';

const ICONS: Readonly<Record<string, LucideIcon>> = {
  error: TriangleAlert,
  waiting: ShieldCheck,
  cancelled: CircleSlash,
  'outcome-unknown': CircleHelp,
};

/**
 * Running is handled before the table is asked. Whatever the table lacks, an empty status
 * included, gets the tick.
 */
function StateIcon({ status }: { status: string }) {
  return status === 'running' ? <Spinner /> : <Icon icon={ICONS[status] ?? Check} size="menu" />;
}

export function AgentActivityRow({ activity }: { activity: AgentActivity }) {
  const t = useTranslate();
  const { kind, requestId, status } = activity;
  // Gives the wording only; activityState picks from it, and an empty result leaves the small text
  // out.
  const state = activityState(status, { running: '正在运行', error: '运行失败', done: '已完成' });
  return (
    <div
      className="assistant-message agent-activity-message"
      data-agent-activity-kind={kind}
      data-agent-request-id={requestId}
    >
      <p className="agent-activity-line" role="status" data-agent-activity-status={status}>
        <StateIcon status={status} />
        <span>{t(activityLabel(activity))}</span>
        {state && <small>{t(state)}</small>}
      </p>
    </div>
  );
}

export interface AgentActivityGroupProps {
  activities: readonly AgentActivity[];
  /** Those that its request has left unfinished. */
  failures: readonly AgentActivity[];
  /**
   * Only marks the group's element; nothing here looks anything up by it.
   */
  requestId: string;
  projectId: string;
}

/** What was done in one go, as one line that opens. */
export function AgentActivityGroup({ activities, failures, requestId, projectId }: AgentActivityGroupProps) {
  const t = useTranslate();
  const has = (status: string) => activities.some((activity) => activity.status === status);
  const [isRunning, isWaiting] = [has('running'), has('waiting')];
  // Judged by the list of failures, not by statuses: an activity in 'error' that isn't among them
  // doesn't make the group a failed one.
  const hasFailed = failures.length > 0;
  // Made good later, or the agent is still at it.
  const isDetour = !hasFailed && activities.every(({ status }) => status === 'error');
  const { text, values } = summarizeActivityGroup(activities, failures);
  // Running outranks failure, so a group with a failed step says that it runs until the last
  // running activity is over.
  const state = isRunning ? '正在运行' : hasFailed ? '部分未完成' : '已完成';
  const phrases: readonly unknown[] = [text, ...Object.values(values)];
  // The summary may already name the failed step, as its text or as one of its values. The word
  // for a partial failure would then say it twice.
  const namesFailure = failures.some((failure) => phrases.includes(activityPhrase(failure)));
  // Nothing is done while a word is waited for; the summary says so itself.
  const isTold = !isRunning && (isWaiting || isDetour || namesFailure || activities.length === 1);
  // The sign for a group that isn't running. Two activities in 'error' with no failures are a
  // detour: they get the slashed circle and no word of state. Several activities with mixed
  // results give an empty status, hence the tick. If there are failures and nothing waits, the
  // summary shows 'error' instead of this.
  const only = isWaiting
    ? 'waiting'
    : isDetour
      ? 'cancelled'
      : activities.length === 1
        ? activities[0]!.status
        : '';
  return (
    <div className="assistant-message agent-activity-message" data-agent-activity-group={requestId}>
      <AgentDisclosure
        lazy
        className="agent-activity-group"
        data-agent-activity-status={hasFailed ? 'error' : isRunning ? 'running' : 'done'}
        summary={
          <>
            <StateIcon status={isRunning ? 'running' : hasFailed && !isWaiting ? 'error' : only} />
            <span>{t(text, translated(values, t))}</span>
            {!isTold && <small>{t(state)}</small>}
            <span className="agent-details-toggle">
              <Icon icon={ChevronRight} size="menu" />
            </span>
          </>
        }
      >
        <ul>
          {activities.map((activity) => (
            <ActivityLine key={activity.id} activity={activity} projectId={projectId} />
          ))}
        </ul>
      </AgentDisclosure>
      {activities.map(
        ({ id, download }) => download !== undefined && <ModelDownloadState key={id} params={download} />,
      )}
    </div>
  );
}

interface ActivityLineProps extends Pick<AgentActivityGroupProps, 'projectId'> {
  activity: AgentActivity;
}

/**
 * The shorter phrase is used here, and each further paragraph appears only if the activity has
 * something for it.
 */
function ActivityLine({ activity, projectId }: ActivityLineProps) {
  const t = useTranslate();
  const { kind, status, description, reason, keptAt } = activity;
  const state = activityState(status, { running: '运行中', error: '未完成', done: '完成' });
  return (
    <li data-agent-activity-kind={kind} data-agent-activity-status={status}>
      <span>{t(activityPhrase(activity))}</span>
      {state && <small>{t(state)}</small>}
      {description && <p>{description}</p>}
      {keptAt && (
        <p>
          {t('原内容保留在项目文件夹中：')}
          <KeptPlace path={keptAt} projectId={projectId} />
        </p>
      )}
      {reason && (
        <p>
          <SaidText said={toldReason(reason, t)} />
        </p>
      )}
    </li>
  );
}

/** A text can be read at once; what was deleted stands in a folder of its own. */
function KeptPlace({ path, projectId }: { path: string; projectId: string }) {
  // Splitting gives at least one part, so the assertion holds: 'a/b/old.md' becomes 'old.md', and
  // a path without a slash stays whole.
  const name = path.split('/').at(-1)!;
  if (!isPreviewableResource(path)) return path;
  return (
    <ChatLink href={workspaceResourceHref(path, name, projectId)} label={name} projectId={projectId}>
      {path}
    </ChatLink>
  );
}

/**
 * Values are put into a translated sentence, so those that are strings are translated first;
 * numbers, such as counts, pass through as they are.
 */
const translated = (values: Readonly<Record<string, string | number>>, t: Translate) =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => [name, typeof value === 'string' ? t(value) : value]),
  );
