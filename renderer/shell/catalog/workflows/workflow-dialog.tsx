/*
 * Shows one workflow in a dialog and lets the user run, copy, edit, delete or reconfigure it.
 * Opening reads the details first; an executable workflow is then checked against the models and
 * the ComfyUI environment, and the outcome becomes the notice under the buttons. User actions go
 * through one shared page action, whose busy name disables the other buttons and whose messages
 * appear at the end. Changes to the stored title, description or models, and a deletion, are told
 * to the parent through `onChanged`.
 */
import { useCallback, useEffect, useState } from 'react';
import type { WorkflowDetail } from '../../../../config/contracts/agents/workflow-catalog.ts';
import type { ComfyRunPreflight } from '../../../../config/contracts/comfy/run-requests.ts';
import { failureOf, thrown } from '../../../../config/contracts/failure.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import type { Said } from '../../../../config/contracts/messages/said.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { queueComfyRun } from '../../../media-generation/roads/queue-comfy-run.ts';
import { shownWorkflow, unusableBecause } from '../../../model-routes/catalog/shown-workflow.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { TextArea, TextField } from '../../../ui/controls/field.tsx';
import { SettingsSwitch } from '../../../ui/controls/switch.tsx';
import { confirmAction } from '../../../ui/notices/alerts.ts';
import { Dialog } from '../../../ui/surfaces/dialog.tsx';
import { openSettings } from '../../../ui/text/said-text.tsx';
import { PageMessages } from '../catalog-page.tsx';
import { useNewest, usePageAction } from '../page-action.ts';
import { ModelPanel } from './model-panel.tsx';
import { copyFileName } from './model-slots.ts';

export interface WorkflowDialogProps {
  /** Empty while it is closed. */
  workflowId: string;
  projectId: string;
  importCopy(fileName: string, content: string, title: string): Promise<void>;
  onChanged(): void;
  onClose(): void;
}

type Notice = {
  role: 'status' | 'alert';
  text: Said;
  values?: { count: number };
  /** The names of missing files. */
  missing?: readonly string[];
  /** Where one can do something about it. */
  settings?: string;
};

const CHECKING: Notice = { role: 'status', text: '正在自动检查模型与 ComfyUI 运行环境…' };
/** One that comes along is run by the cards that use it, not by itself. */
const FOR_CARDS: Notice = {
  role: 'status',
  text: '画布上的节点会在模型就绪后使用它。要单独运行，请先复制到我的工作流。',
};

/**
 * The title lives out here because the dialog frame draws it, while only the details inside learn
 * it after reading. The key mounts the details afresh for each workflow, so typed text, notices
 * and an open model panel do not pass from one to the next.
 */
export function WorkflowDialog(props: WorkflowDialogProps) {
  const { workflowId, onClose } = props;
  const [title, setTitle] = useState('工作流');
  return (
    <Dialog
      open={workflowId !== ''}
      title={title}
      size="m"
      onClose={onClose}
      actionId="catalog.workflow.detail"
    >
      {workflowId && <WorkflowDetails key={workflowId} {...props} onTitle={setTitle} />}
    </Dialog>
  );
}

function WorkflowDetails(props: WorkflowDialogProps & { onTitle(title: string): void }) {
  const { workflowId, projectId, importCopy, onChanged, onClose, onTitle } = props;
  const t = useTranslate();
  const action = usePageAction();
  // The callbacks below depend on these two and not on the whole action, whose `busy` changes with
  // each thing the user does.
  const { run, fail } = action;
  // Two separate counters: a repeated check overtakes only older checks, and does not make a
  // running read of the details stale.
  const newestDetail = useNewest();
  const newestCheck = useNewest();
  const [workflow, setWorkflow] = useState<WorkflowDetail | null>(null);
  // Starts as the checking notice, so the dialog has something to show before the details are
  // there.
  const [notice, setNotice] = useState<Notice | null>(CHECKING);
  const [isChecking, setChecking] = useState(false);
  const [title, setTitle] = useState('');
  const [description, setDescription] = useState('');
  const [showsModels, setShowsModels] = useState(false);

  const preflight = useCallback(async () => {
    const isNewest = newestCheck();
    setChecking(true);
    setNotice(CHECKING);
    let outcome: Notice;
    try {
      outcome = noticeOf(await getLocalBackend().comfyRunPreflight({ projectId, workflowId }));
    } catch (error) {
      const problem = failureOf(error);
      // A workflow that is not frozen is no failure here. The constant itself has to go into the
      // state, not a copy, because the toolbar hides running and checking by comparing the notice
      // with it.
      outcome = problem.code === 'comfy_workflow_not_frozen' ? FOR_CARDS : { role: 'alert', text: problem };
    }
    // An overtaken check touches neither the notice nor the busy mark; both belong to the newer
    // one by now.
    if (!isNewest()) return;
    setNotice(outcome);
    setChecking(false);
  }, [projectId, workflowId, newestCheck]);

  // Fills the form and the comparison value from the same object, so `hasChanged` is false right
  // after a read or a save.
  const take = useCallback(
    (read: WorkflowDetail) => {
      const found = shownWorkflow(read, t);
      setWorkflow(found);
      setTitle(found.title);
      setDescription(found.description);
      onTitle(found.title);
    },
    [onTitle, t],
  );
  const open = useCallback(async () => {
    const isNewest = newestDetail();
    try {
      const found = (await getLocalBackend().workflowDetail({ id: workflowId })) as WorkflowDetail;
      if (!isNewest()) return;
      take(found);
      const reason = unusableBecause(found);
      // Not awaited: the form is usable while the check goes on, and `preflight` turns its own
      // failures into a notice. Without a check, the reason why the workflow cannot be used
      // replaces the checking notice, or nothing does.
      if (found.executable) void preflight();
      else setNotice(reason ? { role: 'status', text: reason } : null);
    } catch (error) {
      if (!isNewest()) return;
      // No check will follow that could replace the checking notice, so it is taken away before
      // the failure is shown.
      setNotice(null);
      fail(failureOf(error));
    }
  }, [workflowId, newestDetail, take, preflight, fail]);
  // `void` keeps the promise from being returned to React, which expects a cleanup function or
  // nothing.
  useEffect(() => void open(), [open]);

  // A failed first read stays in this branch, with the messages of the action and no form.
  if (!workflow) {
    return (
      <>
        {notice && <p role={notice.role}>{t(notice.text)}</p>}
        <PageMessages action={action} />
      </>
    );
  }
  const isOwn = workflow.source === 'user';
  const isBusy = action.busy !== '';
  const hasChanged = title !== workflow.title || description !== workflow.description;

  const save = () =>
    run('save', async () => {
      // The fields take over what the backend answers, so later edits are compared with the stored
      // text and not with the typed one.
      take(
        (await getLocalBackend().workflowUpdateMetadata({
          id: workflowId,
          title,
          description,
        })) as WorkflowDetail,
      );
      onChanged();
      return t('工作流信息已保存。');
    });
  const copy = () =>
    run('copy', async () => {
      // Reading for display leaves the graph out; only a copy asks for it.
      const detail = await getLocalBackend().workflowDetail({ id: workflowId, includeGraph: true });
      const { graph } = objectOf(detail);
      if (!graph) throw new Error('workflow_graph_unavailable');
      // Uses the stored title, not an unsaved edit, and keeps to the 80 characters that the title
      // field allows. The file gets a name of its own: a title of 人像 leaves no usable character,
      // so its file is called `workflow-copy-` plus the time.
      const name = t('{name} 副本', { name: workflow.title }).slice(0, 80);
      await importCopy(copyFileName(workflow.title), JSON.stringify(graph, null, 2), name);
      return t('已复制为 {name}', { name });
    });
  const queue = () =>
    run('queue', async () => {
      const answer = await queueComfyRun(getLocalBackend(), { projectId, workflowId });
      // Anything but a clear yes counts as failure. An answer with an `error` keeps its own cause;
      // a missing answer or one without a cause gets the general code.
      if (answer?.ok !== true) {
        throw answer && 'error' in answer ? thrown(answer) : new Error('comfy_queue_failed');
      }
      return t('已开始运行：{title}', { title: workflow.title });
    });
  const remove = async () => {
    // Asked before `run`, so the page action is not busy while the question is open.
    const isSure = await confirmAction({
      title: '删除工作流',
      text: workflow.title,
      confirmLabel: '删除',
      danger: true,
    });
    if (!isSure) return;
    const isDone = await run('remove', async () => {
      await getLocalBackend().workflowRemove({ id: workflowId });
      return undefined;
    });
    // After a failed deletion the dialog stays open, since its message is shown inside it.
    if (!isDone) return;
    onChanged();
    onClose();
  };
  const setAgent = (enabled: boolean) =>
    run('agent', async () => {
      await getLocalBackend().workflowSetAgentEnabled({ id: workflowId, enabled });
      // Runs only after the backend accepted the change, so a failure leaves the switch where it
      // was. `take` is avoided on purpose of the fields: it would overwrite a title or description
      // that is typed but not yet saved.
      setWorkflow({ ...workflow, agent_enabled: enabled });
      return undefined;
    });

  return (
    <div className="catalog-form">
      {isOwn ? (
        <>
          <TextField
            label="标题"
            value={title}
            maxLength={80}
            actionId="catalog.workflow.title"
            onValueChange={setTitle}
          />
          <TextArea
            label="描述"
            rows={2}
            value={description}
            maxLength={500}
            onValueChange={setDescription}
          />
        </>
      ) : (
        workflow.description && <p>{workflow.description}</p>
      )}
      <div className="catalog-tools">
        {workflow.executable && notice !== FOR_CARDS && (
          <>
            <Button
              look="primary"
              busy={action.busy === 'queue'}
              disabled={isBusy}
              actionId="catalog.workflow.run"
              onClick={() => void queue()}
            >
              {t('运行')}
            </Button>
            <Button busy={isChecking} disabled={isBusy} onClick={() => void preflight()}>
              {t('重新检查')}
            </Button>
          </>
        )}
        <Button disabled={isBusy} actionId="catalog.workflow.copy" onClick={() => void copy()}>
          {t('复制到我的工作流')}
        </Button>
        {isOwn && (
          <>
            <Button disabled={isBusy || !hasChanged || !title.trim()} onClick={() => void save()}>
              {t('保存信息')}
            </Button>
            <Button disabled={isBusy} look="danger" onClick={() => void remove()}>
              {t('删除')}
            </Button>
          </>
        )}
        <Button
          look="quiet"
          disabled={isBusy}
          aria-expanded={showsModels}
          actionId="catalog.workflow.models"
          onClick={() => setShowsModels(!showsModels)}
        >
          {t(showsModels ? '收起模型配置' : '更换工作流模型')}
        </Button>
        {notice?.settings && (
          <Button actionId="catalog.workflow.settings" onClick={() => openSettings(notice.settings!)}>
            {t('打开设置')}
          </Button>
        )}
      </div>
      {showsModels && (
        <ModelPanel
          workflowId={workflowId}
          onSaved={() => {
            // Closing unmounts the panel along with its graph and digest, which describe the
            // source before the save. Reading again then also repeats the check, now for the newly
            // chosen files.
            setShowsModels(false);
            onChanged();
            void open();
          }}
        />
      )}
      <div className="catalog-tools">
        <SettingsSwitch
          label="Agent 可以使用"
          checked={workflow.agent_enabled}
          disabled={isBusy}
          onChange={(enabled) => void setAgent(enabled)}
        />
        <span aria-hidden="true">{t('Agent 可以使用')}</span>
      </div>
      {/* What comes late pushes no button away from under the pointer. */}
      {notice && <p role={notice.role}>{t(notice.text, notice.values)}</p>}
      {notice?.missing && (
        <ul className="workflow-missing">
          {notice.missing.map((name) => (
            <li key={name}>{name}</li>
          ))}
        </ul>
      )}
      <PageMessages action={action} />
    </div>
  );
}

/**
 * Turns the result of a check into a notice and names the settings page that can help. Unavailable
 * models come first; if none is missing, the environment itself is the cause. The names serve as
 * list keys and must be unique: two unavailable entries called `a.safetensors` give a count of 2
 * and one line in the list.
 */
function noticeOf({ ok, modelStatus }: ComfyRunPreflight): Notice {
  if (ok) return { role: 'status', text: '所需模型和运行环境均可使用。' };
  const missing = modelStatus.filter(({ available }) => !available).map(({ name }) => name);
  const count = missing.length;
  return count > 0
    ? {
        role: 'alert',
        text: '有 {count} 个所需模型不可用，请补齐后重新检查。',
        values: { count },
        missing: [...new Set(missing)],
        settings: 'generationModels',
      }
    : { role: 'alert', text: '当前运行环境不可用，请检查 ComfyUI 后重新尝试。', settings: 'comfyui' };
}
