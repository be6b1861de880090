/*
 * Shows a project's tasks beside its media and keeps the task list fresh by polling. Tasks come
 * from the workspace's store, which the refresh call fills, while assets come from the project's
 * catalog and are filtered and sorted here. A row that cancels its task calls the same refresh
 * afterwards, so the list changes through the store and not through local state.
 */
import { RefreshCw } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { isPresentAsset } from '../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useProjectAssetCatalog } from '../canvas-view/assets/use-project-read-models.ts';
import { useTranslate } from '../i18n/language.tsx';
import { cancelComfyRun } from '../media-generation/operations/cancel-operation.ts';
import { Button } from '../ui/controls/button.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { useAttempt } from '../ui/controls/use-attempt.ts';
import { type MobileAsset, MobileAssetCard, MobileAssetPreviewSheet, mobileAsset } from './mobile-assets.tsx';
import { isCancellable, type MobileTask } from './mobile-tasks.ts';
import type { MobileWorkspace } from './mobile-workspace.ts';

/**
 * Limits the cards drawn, not the count in the heading: with 55 assets the heading says 55 and the
 * newest 40 are shown.
 */
const MOST_CARDS = 40;
/**
 * Milliseconds from the start of one look to the start of the next. A slow answer does not hold
 * back the following request, so two can overlap.
 */
const LOOK_MS = 4000;

/** What works for the project, and what came of it. */
export function MobileTaskMonitor({
  workspace,
  projectId,
}: {
  workspace: MobileWorkspace;
  projectId: string;
}) {
  const t = useTranslate();
  const tasks = useStore(workspace.state, (state) => state.tasks);
  const { entries, assetCatalogState } = useProjectAssetCatalog(projectId);
  const [shown, setShown] = useState<MobileAsset | null>(null);
  // Newest first. An asset without a creation time counts as 0 and lands at the end, where the
  // card limit cuts first.
  const assets = useMemo(
    () =>
      entries
        .filter((asset) => isPresentAsset(asset) && !asset.hidden)
        .map(mobileAsset)
        .toSorted((one, other) => (other.createdAt ?? 0) - (one.createdAt ?? 0)),
    [entries],
  );
  const refresh = workspace.refreshMobileTaskMonitor;
  // Reads once at mount, then on a tick only while the page is visible. `refresh` has to keep its
  // identity between renders, since a new function would restart the timer and read again at once.
  useEffect(() => {
    void refresh();
    const timer = setInterval(() => document.visibilityState === 'visible' && void refresh(), LOOK_MS);
    return () => clearInterval(timer);
  }, [refresh]);
  return (
    <div className="mobile-page">
      <section className="mobile-panel">
        <header>
          <h2>{t('任务与算力监控 ({count})', { count: tasks.length })}</h2>
          <IconButton icon={RefreshCw} label="刷新任务" size="m" onClick={() => void refresh()} />
        </header>
        {tasks.length === 0 && <p>{t('当前无运行中或近期的推理 / ComfyUI 队列任务')}</p>}
        <ul className="mobile-tasks">
          {tasks.map((task) => (
            <TaskRow key={task.taskId} task={task} projectId={projectId} onCancelled={refresh} />
          ))}
        </ul>
      </section>
      <section className="mobile-panel">
        <header>
          <h2>{t('项目成果审片 ({count})', { count: assets.length })}</h2>
        </header>
        {assetCatalogState === 'ready' && assets.length === 0 && <p>{t('当前项目暂无可预览的媒体资产')}</p>}
        <div className="mobile-assets">
          {assets.slice(0, MOST_CARDS).map((asset) => (
            <MobileAssetCard
              key={asset.id}
              asset={asset}
              projectId={projectId}
              onOpen={() => setShown(asset)}
            />
          ))}
        </div>
      </section>
      {shown && (
        <MobileAssetPreviewSheet asset={shown} projectId={projectId} onClose={() => setShown(null)} />
      )}
    </div>
  );
}

function TaskRow({
  task,
  projectId,
  onCancelled,
}: {
  task: MobileTask;
  projectId: string;
  onCancelled: () => Promise<void>;
}) {
  const t = useTranslate();
  const { isBusy, problem, attempt } = useAttempt();
  const { label, status, progress, kind, runId, taskId } = task;
  // A progress of 0.426 gives 43%. Zero is a real value and shows as 0%; only `undefined` leaves
  // the figure out.
  const percent = progress === undefined ? '' : ` · ${Math.round(progress * 100)}%`;
  const cancel = () =>
    attempt(async () => {
      // A Comfy task whose run id is empty takes the second way too, by its task id.
      if (kind === 'comfy' && runId) await cancelComfyRun({ projectId }, runId);
      else await getLocalBackend().localInferenceCancel({ taskId });
      // Awaited inside the attempt, which therefore ends only after the list was read again. A
      // cancel that fails throws before this and skips the refresh.
      await onCancelled();
    });
  return (
    <li>
      <div>
        <strong>{t(label)}</strong>
        <small>
          {t('状态：{status}', { status: t(STATUS_WORDS[status.toLowerCase()] ?? status) })}
          {percent}
        </small>
        {problem && <p role="alert">{t(problem)}</p>}
      </div>
      {isCancellable(task) && (
        <Button busy={isBusy} onClick={() => void cancel()}>
          {t('中止')}
        </Button>
      )}
      {progress !== undefined && <progress value={progress} max={1} />}
    </li>
  );
}

/**
 * Keys are in lower case because the row lowers the status before it looks here. A status without
 * an entry is shown as it came.
 */
const STATUS_WORDS: Readonly<Record<string, string>> = {
  running: '进行中',
  queued: '排队中',
  pending: '排队中',
  starting: '正在启动',
  cancelling: '正在中止',
  cancelled: '已中止',
  completed: '已完成',
  succeeded: '已完成',
  failed: '失败',
};
