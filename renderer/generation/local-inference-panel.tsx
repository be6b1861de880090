/*
 * Shows what runs for one project in three groups: generations with a progress record, other media
 * operations, and local inference tasks. A polling loop fetches the tasks and then renews the
 * clock that elapsed times are counted to. A node named by a task is left out of the other two
 * groups, and one with a running record is left out of the operations, so no node turns up in two
 * groups. Tasks can be cancelled from their cards, and nothing is rendered while all three groups
 * are empty.
 */
import { X } from 'lucide-react';
import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import type {
  LocalInferenceTask,
  ShownInferenceTask,
} from '../../config/contracts/models/inference-activity.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import {
  findInferenceTask,
  publishLocalInferenceTasks,
} from '../media-generation/operations/inference-tasks.ts';
import { activeMediaOperations } from '../media-generation/operations/media-operations.ts';
import { mediaOperationStatusText } from '../media-generation/operations/shown-operation.ts';
import {
  generationProgressStore,
  type MediaGenerationProgress,
} from '../media-generation/progress/generation-progress.ts';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { TaskProgressBar } from '../ui/controls/task-progress-bar.tsx';
import './generation-status.css';
import { createInferenceObserver, currentStep, elapsed, shownTask } from './local-inference.ts';
import { TaskName } from './task-name.tsx';

/**
 * Milliseconds between the end of one poll and the start of the next, so a slow answer delays the
 * next poll instead of overlapping with it.
 */
const REST_MS = 650;

interface LocalInferencePanelProps {
  projectId: string;
  titleOfNode: (nodeId: string) => string | undefined;
  onShowNode: (nodeId: string) => void;
}

/** What is at work for the project now, on this machine or elsewhere, and how far each is. */
export function LocalInferencePanel({ projectId, titleOfNode, onShowNode }: LocalInferencePanelProps) {
  const t = useTranslate();
  // Kept in one state, so that the flag is always that of the list it came with.
  const [{ tasks, isLost }, setShown] = useState<{ tasks: readonly ShownInferenceTask[]; isLost: boolean }>({
    tasks: [],
    isLost: false,
  });
  // One clock for all entries, renewed after each poll.
  const [now, setNow] = useState(Date.now);
  // The id of an accepted cancel stays in, which keeps the button disabled until the card goes.
  // Only a refusal takes it out.
  const [cancelling, setCancelling] = useState<ReadonlySet<string>>(new Set());
  const [message, setMessage] = useState('');
  const records = useSyncExternalStore(generationProgressStore.subscribe, generationProgressStore.getState);
  // May hold undefined for a task without a node. The check of record.nodeId below keeps such a
  // task from hiding records that have no node either.
  const atWork = new Set(tasks.map(({ sourceNodeId }) => sourceNodeId));
  // What a model of this machine does for a card is told with the model.
  const running = [...records.values()].filter(
    (record) =>
      record.projectId === projectId &&
      record.endedAt === undefined &&
      !(record.nodeId && atWork.has(record.nodeId)),
  );

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    // Clearing the timer does not stop an observation that is still awaited. This flag keeps its
    // late result off the screen and prevents another timer from being set.
    let isOver = false;
    // Made anew for each project, as the effect runs again when projectId changes.
    const observe = createInferenceObserver(projectId, {
      backend: getLocalBackend,
      publish: publishLocalInferenceTasks,
      show: (shown, lost) => !isOver && setShown({ tasks: shown, isLost: lost }),
      storage: window.sessionStorage,
    });
    const poll = async () => {
      await observe();
      if (isOver) return;
      setNow(Date.now());
      timer = setTimeout(poll, REST_MS);
    };
    void poll();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [projectId]);

  async function cancelTask(taskId: string): Promise<void> {
    if (cancelling.has(taskId)) return;
    // React compares state by identity, so a new set is needed. The updater form keeps ids that
    // other cancels have added meanwhile.
    setCancelling((before) => new Set(before).add(taskId));
    setMessage('');
    // Frees the button again, so that the user can repeat the cancel.
    const refuse = (text: string) => {
      setMessage(text);
      setCancelling((before) => new Set([...before].filter((id) => id !== taskId)));
    };
    try {
      const answer = await getLocalBackend().localInferenceCancel({ taskId });
      // No answer at all counts as a refusal, while an answer without an ok field counts as
      // accepted.
      if (!answer || (answer as { ok?: boolean }).ok === false) refuse('暂时无法取消，请检查任务状态。');
    } catch {
      // The call itself failed, so nothing confirms the cancel, and the card stays until a poll
      // says otherwise.
      refuse('取消请求未确认，任务尚未结束。');
    }
  }

  // What was begun by an earlier window, or is no generation, has no record here.
  const named = new Set<string | undefined>([...atWork, ...running.map(({ nodeId }) => nodeId)]);
  // Read while rendering. The clock that is set after each poll causes the render that brings this
  // list up to date.
  const others = activeMediaOperations(projectId).filter(({ nodeId }) => !named.has(nodeId));
  const nameOf = (nodeId: string | undefined) => {
    // Without a node or a title there is no name, and the entry is shown without one.
    const title = nodeId && titleOfNode(nodeId);
    return title && <TaskName title={title} nodeId={nodeId} onShow={onShowNode} />;
  };

  // Stands below all hooks, because React needs the same hooks to run in every render.
  if (tasks.length + running.length + others.length === 0) return null;
  return (
    <section className="local-inference" aria-label={t('正在执行')}>
      {running.map((record) => (
        <GenerationCurrentStep
          key={record.id}
          name={nameOf(record.nodeId)}
          progress={record}
          task={record.operationId ? findInferenceTask(record.operationId) : undefined}
          now={now}
        />
      ))}
      {others.map((operation) => (
        <p key={operation.nodeId} className="generation-step" role="status">
          {nameOf(operation.nodeId)}
          <span>
            {t(mediaOperationStatusText(operation) ?? '进行中')}
            {!operation.indeterminate && ` · ${operation.progress}%`}
          </span>
        </p>
      ))}
      {tasks.map((task) => (
        <TaskCard
          key={task.taskId}
          name={nameOf(task.sourceNodeId)}
          task={task}
          now={now}
          isLost={isLost}
          isCancelling={cancelling.has(task.taskId)}
          onCancel={() => void cancelTask(task.taskId)}
        />
      ))}
      {message && <p role="alert">{t(message)}</p>}
    </section>
  );
}

interface TaskCardProps {
  name: ReactNode;
  task: ShownInferenceTask;
  now: number;
  isLost: boolean;
  isCancelling: boolean;
  onCancel: () => void;
}

function TaskCard({ name, task, now, isLost, isCancelling, onCancel }: TaskCardProps) {
  const t = useTranslate();
  // The cancelling and lost states are already worked into these values, so what follows only
  // translates and lays them out.
  const { title, stage, steps, percent, runtime, fields } = shownTask(task, isCancelling, isLost);
  // What a model is at may name the model behind a dot.
  const shownStage = stage
    .split(' · ')
    .map((part) => t(part))
    .join(' · ');
  // The percentage joins the stage only when there are steps. The bar at the end needs just a
  // percentage and is shown for 0 too.
  const rows = [
    { label: '已用时间', value: t('{minutes} 分 {seconds} 秒', elapsed(task.startedAt, now)) },
    { label: '当前阶段', value: shownStage + (steps && ` · ${steps} ${t('步')} · ${percent}%`) },
    { label: '运行后端', value: t(runtime) },
  ];
  return (
    <article className="local-inference-task">
      <header>
        {name}
        <strong title={t(title)}>{t(title)}</strong>
        <IconButton
          icon={X}
          label="取消任务"
          disabled={!task.canCancel || isCancelling}
          actionId="shell.local-inference.cancel"
          onClick={onCancel}
        />
      </header>
      <Rows rows={rows} />
      {fields.length > 0 && (
        <details>
          <summary>{t('运行参数')}</summary>
          <Rows rows={fields.map(({ label, value }) => ({ label, value: t(value) }))} />
        </details>
      )}
      {percent !== undefined && <TaskProgressBar label="当前阶段进度" value={percent} />}
    </article>
  );
}

/**
 * Labels are translated here, values must arrive translated. A label such as "模型 2" is split at
 * the space: "模型" is translated and "2" is put behind it as it is.
 */
function Rows({ rows }: { rows: readonly { label: string; value: string }[] }) {
  const t = useTranslate();
  return (
    <dl>
      {rows.map(({ label, value }) => {
        // One of several parts has its number behind it.
        const [name = '', id] = label.split(' ');
        // The label serves as the key, so labels must differ within one list.
        return (
          <div key={label}>
            <dt>{id ? `${t(name)} ${id}` : t(label)}</dt>
            <dd>{value}</dd>
          </div>
        );
      })}
    </dl>
  );
}

/** Where one generation is, and for how long. */
export function GenerationCurrentStep({
  name,
  progress,
  task,
  now,
}: {
  name?: ReactNode;
  progress: MediaGenerationProgress;
  /**
   * Undefined when the record has no operation id or no task is found for it.
   */
  task: LocalInferenceTask | undefined;
  /**
   * Handed in instead of read here, so that all steps of a list are counted to the same moment.
   */
  now: number;
}) {
  const t = useTranslate();
  const step = currentStep(progress, task, now);
  if (!step) return null;
  // The label is translated, while the phase is shown as it comes. isTotal puts the word for a
  // total before the time.
  const { label, phase, isTotal, time } = step;
  return (
    <p className="generation-step" role="status" aria-label={t('当前生成步骤')}>
      {name}
      <span>{t(label) + (phase ? ` · ${phase}` : '')}</span>
      <time>{(isTotal ? t('共 ') : '') + t('{minutes} 分 {seconds} 秒', time)}</time>
    </p>
  );
}
