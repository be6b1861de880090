import { Activity, Boxes, FolderInput, HardDrive, ListTodo, type LucideIcon, X } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { CatalogProblem } from '../../canvas-view/assets/catalog-problem.tsx';
import { CopyToProjectDialog } from '../../canvas-view/assets/copy-to-project-dialog.tsx';
import { createProjectAssetOperations } from '../../canvas-view/assets/project-asset-operations.ts';
import { useProjectReadModels } from '../../canvas-view/assets/use-project-read-models.ts';
import {
  canCancelQueuedGenerationTask,
  handleCancelGenerationTask,
} from '../../generation/cancel-queued-task.ts';
import { LocalInferencePanel } from '../../generation/local-inference-panel.tsx';
import { TaskName } from '../../generation/task-name.tsx';
import { useLanguage, useListName, useTranslate } from '../../i18n/language.tsx';
import { recentText } from '../../i18n/times.ts';
import type { CanvasPersistenceStatus } from '../../model/canvas-state.ts';
import type { ReadModelState } from '../../model/project/read-models.ts';
import { Button } from '../../ui/controls/button.tsx';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { copyTextToClipboard } from '../../ui/notices/clipboard.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import { projectAuthorityPresentation } from '../projects/project-authority.ts';
import {
  generationEntries,
  type OutputAsset,
  type OutputSource,
  type OutputType,
  outputAssets,
  outputMatchesSource,
  outputMatchesType,
} from './context-lists.ts';
import './context-surface.css';
import { buildSanitizedDiagnosticsReport, type RuntimeDiagnostics } from './diagnostics-report.ts';
import { OutputPreviewDialog, OutputRelinkButton, OutputThumbnail } from './output-pieces.tsx';
import { RunningGroups } from './running-groups.tsx';
import { RUNTIME_NAMES, RUNTIME_STATUSES, type ShownRuntimes, shownRuntimes } from './runtime-states.ts';

export type ContextView = 'queue' | 'shots' | 'outputs' | 'diagnostics';

export interface ContextSurfaceProps {
  projectId: string;
  status: CanvasPersistenceStatus;
  view: ContextView;
  onView: (view: ContextView) => void;
  onClose: () => void;
  /** As its card is called on the screen; nothing for one that the canvas doesn't show. */
  titleOfNode: (nodeId: string) => string | undefined;
  onShowNode: (nodeId: string) => void;
  /** Of a canvas that has any. */
  shots?: ReactNode;
}

const VIEWS = [
  { value: 'queue', label: '任务队列' },
  { value: 'shots', label: '全部镜头' },
  { value: 'outputs', label: '输出' },
  { value: 'diagnostics', label: '诊断' },
];

/** Beside the canvas: what runs, what came of it, and whether all parts work. */
export function ContextSurface(props: ContextSurfaceProps) {
  const { projectId, status, onView, onClose, titleOfNode, onShowNode, shots } = props;
  const view = props.view === 'shots' && !shots ? 'queue' : props.view;
  const t = useTranslate();
  const models = useProjectReadModels(projectId, view === 'queue' ? 'all' : 'assets');
  const isRead = models.hydratedRevision > 0;
  return (
    <aside
      className="context-surface"
      aria-label={t('任务、输出与诊断')}
      data-covers-canvas=""
      data-action-ui-id="shell.context"
    >
      <header>
        <Tabs
          label="任务、输出与诊断"
          items={VIEWS.filter(({ value }) => value !== 'shots' || shots)}
          value={view}
          look="segments"
          onChange={(next) => onView(next as ContextView)}
        />
        <IconButton icon={X} label="关闭" onClick={onClose} />
      </header>
      <CatalogProblem error={models.error} onRetry={models.handleReloadAssetCatalog} />
      {view === 'queue' && (
        <RunningGroups
          projectId={projectId}
          revision={models.hydratedRevision}
          titleOfNode={titleOfNode}
          onShowNode={onShowNode}
        />
      )}
      {view === 'queue' && (
        <LocalInferencePanel
          key={projectId}
          projectId={projectId}
          titleOfNode={titleOfNode}
          onShowNode={onShowNode}
        />
      )}
      {view === 'shots' && shots}
      {isRead && view === 'queue' && (
        <TaskQueue projectId={projectId} models={models} titleOfNode={titleOfNode} onShowNode={onShowNode} />
      )}
      {isRead && view === 'outputs' && <Outputs projectId={projectId} models={models} />}
      {isRead && view === 'diagnostics' && (
        <Diagnostics projectId={projectId} models={models} status={status} />
      )}
    </aside>
  );
}

const TASK_STATES: Readonly<Record<string, string>> = {
  queued: '排队中',
  submitting: '正在提交',
  running: '进行中',
  generating: '进行中',
  cancelling: '正在取消',
  cancelled: '已取消',
  completed: '已完成',
  ready: '已完成',
  failed: '失败',
  error: '失败',
  recoverable_error: '任务待处理',
  status_unknown: '状态未知',
  pending: '排队中',
  loading: '进行中',
  rendering: '进行中',
};

function TaskQueue({
  projectId,
  models,
  titleOfNode,
  onShowNode,
}: Pick<ContextSurfaceProps, 'projectId' | 'titleOfNode' | 'onShowNode'> & { models: ReadModelState }) {
  const t = useTranslate();
  const language = useLanguage();
  const timeOf = (at: number) => recentText(at, language);
  const tasks = generationEntries(models, titleOfNode);
  const cancel = async (taskId: string) => {
    try {
      const task = models.byTaskId[taskId];
      await handleCancelGenerationTask(getLocalBackend({ projectId }), projectId, taskId, task);
    } catch (error) {
      showToast(thrown(error), { tone: 'error' });
    }
  };
  if (tasks.length === 0) return <EmptyState variant="inline" icon={ListTodo} title="没有任务" />;
  return (
    <ul className="context-tasks">
      {tasks.map((task) => (
        <li key={task.taskId} data-status={task.status}>
          <TaskName title={shownNodeTitle(task.title, '', t)} nodeId={task.nodeId} onShow={onShowNode} />
          {task.updatedAt > 0 && <time>{timeOf(task.updatedAt)}</time>}
          <small>{t(TASK_STATES[task.status] ?? '状态未知')}</small>
          {canCancelQueuedGenerationTask(models.byTaskId[task.taskId] ?? {}) && (
            <IconButton icon={X} label="取消任务" onClick={() => void cancel(task.taskId)} />
          )}
        </li>
      ))}
    </ul>
  );
}

const SOURCES = [
  { value: 'all', label: '全部来源' },
  { value: 'generated', label: '生成的' },
  { value: 'imported', label: '导入的' },
];
const TYPES = [
  { value: 'all', label: '全部类型' },
  { value: 'image', label: '图像' },
  { value: 'video', label: '视频' },
  { value: 'audio', label: '音频' },
];

function Outputs({ projectId, models }: { projectId: string; models: ReadModelState }) {
  const t = useTranslate();
  const listName = useListName();
  const [source, setSource] = useState<OutputSource>('all');
  const [type, setType] = useState<OutputType>('all');
  const [shown, setShown] = useState<OutputAsset | null>(null);
  const [copied, setCopied] = useState<ProjectAsset | null>(null);
  const { handleSaveAssetToProject, handleRelinkAsset, handleDownloadAsset } = useMemo(
    () => createProjectAssetOperations(projectId),
    [projectId],
  );
  const outputs = outputAssets(models).filter(
    (output) => outputMatchesSource(output, source) && outputMatchesType(output, type),
  );
  return (
    <>
      <div className="context-filters">
        <SettingsSelect
          label="来源"
          value={source}
          options={SOURCES}
          onChange={(next) => setSource(next as OutputSource)}
        />
        <SettingsSelect
          label="类型"
          value={type}
          options={TYPES.map(({ value, label }) => ({ value, label: listName(label) }))}
          onChange={(next) => setType(next as OutputType)}
        />
      </div>
      {outputs.length === 0 && <EmptyState variant="inline" icon={Boxes} title="没有输出" />}
      <ul className="context-outputs">
        {outputs.map((output) => (
          <li key={output.assetId}>
            <OutputThumbnail asset={output} projectId={projectId} onOpen={() => setShown(output)} />
            <span title={output.label}>{shownNodeTitle(output.label, output.kind, t) || t('输出')}</span>
            {output.available ? (
              <IconButton
                icon={FolderInput}
                label="复制到其他项目"
                actionId="shell.output.copy-to-project"
                onClick={() => setCopied({ ...output })}
              />
            ) : (
              <OutputRelinkButton asset={output} onRelink={handleRelinkAsset} />
            )}
          </li>
        ))}
      </ul>
      <CopyToProjectDialog
        asset={copied}
        projectId={projectId}
        onCopy={handleSaveAssetToProject}
        onClose={() => setCopied(null)}
      />
      <OutputPreviewDialog
        asset={shown}
        projectId={projectId}
        onDownload={handleDownloadAsset}
        onClose={() => setShown(null)}
      />
    </>
  );
}

function Diagnostics({
  projectId,
  models,
  status,
}: Pick<ContextSurfaceProps, 'projectId' | 'status'> & { models: ReadModelState }) {
  const t = useTranslate();
  const [{ helpers, director }, setRuntimes] = useState<ShownRuntimes>({ helpers: [] });
  useEffect(() => {
    void Promise.resolve(getLocalBackend().runtimeStatus())
      .then((answer) => setRuntimes(shownRuntimes(answer)))
      .catch(() => {});
  }, []);
  const runtimeDiagnostics: RuntimeDiagnostics = {
    project: status,
    comfy: helpers.find(({ name }) => name === 'comfyui')?.status,
    director,
  };
  const mediaDirectory = outputAssets(models);
  const missing = mediaDirectory.filter(({ available }) => !available).length;
  const copyReport = async () => {
    const report = buildSanitizedDiagnosticsReport({
      projectId,
      runtimeDiagnostics,
      mediaDirectory,
      generationTasks: new Map(Object.entries(models.byTaskId)),
    });
    const isCopied = await copyTextToClipboard(JSON.stringify(report, null, 2));
    showToast(isCopied ? '诊断报告已复制。' : '无法复制诊断报告。', isCopied ? undefined : { tone: 'error' });
  };
  const { titleStatus } = projectAuthorityPresentation(status, 1);
  return (
    <div className="context-diagnostics">
      <ContextStatusCard
        icon={HardDrive}
        title="项目存储"
        state={titleStatus}
        copy="画布、文本和素材的保存状态。"
      />
      <ContextStatusCard
        icon={Boxes}
        title="媒体文件"
        state={missing === 0 ? '全部可用' : '有文件缺失'}
        copy={t('共 {total} 个，缺失 {missing} 个。', { total: mediaDirectory.length, missing })}
      />
      {helpers.map(({ name, status: state }) => (
        <ContextStatusCard
          key={name}
          icon={Activity}
          title={RUNTIME_NAMES[name] ?? name}
          state={RUNTIME_STATUSES[state] ?? state}
          copy="由本应用管理的后台程序。"
        />
      ))}
      <Button onClick={() => void copyReport()}>{t('复制诊断报告')}</Button>
    </div>
  );
}

export function ContextStatusCard(props: { icon: LucideIcon; title: string; state: string; copy: string }) {
  const t = useTranslate();
  return (
    <article className="context-status">
      <Icon icon={props.icon} />
      <header>
        <strong>{t(props.title)}</strong> <em>{t(props.state)}</em>
      </header>
      <p>{t(props.copy)}</p>
    </article>
  );
}
