/*
 * Reads an exported workflow file into the media route and lets the user name its prompt input and
 * its size node. The file and each later choice take the same path: they are validated against the
 * route, and only a valid workflow reaches onChange. An invalid one is kept here as pending, so
 * that the choices can still put it right, while onProblem tells the parent what is wrong. The
 * line at the end shows the last outcome.
 */
import { useRef, useState } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import type { Feedback } from '../settings-controller.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import {
  fieldKey,
  type ImportedWorkflow,
  MAX_WORKFLOW_BYTES,
  promptCandidates,
  readCloudWorkflow,
  routeWithWorkflow,
  sizeNodes,
  withPrompt,
  withSizeNode,
} from './cloud-workflow-import.ts';

export interface CloudWorkflowApiFieldProps {
  kind: string;
  route: MediaRoute;
  onChange: (route: MediaRoute) => void;
  /** What keeps a workflow that was read from being used; null once it is. */
  onProblem: (problem: Failure | null) => void;
}

/** Takes the file that a cloud service exports for a workflow, and asks what it leaves open. */
export function CloudWorkflowApiField({ kind, route, onChange, onProblem }: CloudWorkflowApiFieldProps) {
  const t = useTranslate();
  const picker = useRef<HTMLInputElement>(null);
  /** Read, but not right yet. */
  const [pending, setPending] = useState<ImportedWorkflow | null>(null);
  // A Failure has a code and is shown as an alert; Feedback has a text and is shown as a status.
  const [told, setTold] = useState<Feedback | Failure | null>(null);
  const { workflowId = '', workflowApi } = route;
  // A pending workflow goes before the one in the route, so the choices below work on what was
  // read last. With neither, they are not shown.
  const shown = pending ?? (workflowApi && { workflowId, workflowApi });

  // Validation throws before onChange is called, so the route keeps its former workflow when the
  // new one is not valid.
  function apply(next: ImportedWorkflow): void {
    try {
      onChange(routeWithWorkflow(route, kind, next));
      setPending(null);
      onProblem(null);
      const count = next.workflowApi.fields.length;
      setTold({ text: '已读取 {count} 个工作流参数；节点将显示可调整的常见选项。', values: { count } });
    } catch (error) {
      // Kept although it failed: a missing prompt input, say, can then be chosen below, which
      // calls this again.
      setPending(next);
      setTold(failureOf(error));
      onProblem(failureOf(error));
    }
  }

  async function read(file: File | undefined): Promise<void> {
    if (!file) return;
    // Checked before the text is read. The route and a pending workflow stay as they are.
    if (file.size > MAX_WORKFLOW_BYTES) return setTold({ text: '工作流配置不能超过 1MB。' });
    try {
      apply(readCloudWorkflow(await file.text(), route, kind));
    } catch (error) {
      // Only faults of reading come here, as apply catches its own. A SyntaxError is what
      // JSON.parse throws for a file that is not JSON.
      setTold(error instanceof SyntaxError ? { text: 'JSON 格式错误，请检查后重试。' } : failureOf(error));
    }
  }

  const config = shown?.workflowApi;
  // An id in the route goes before the imported one, so a correction to the fields does not bring
  // back the id from the file.
  const change = (workflow: ImportedWorkflow['workflowApi']) =>
    shown && apply({ workflowId: workflowId || shown.workflowId, workflowApi: workflow });
  const sizes = config ? sizeNodes(config) : [];
  // Until something was told, a workflow that the route already has is summed up by its number of
  // fields.
  const status =
    told ?? (config && { text: '已配置 {count} 个输入。', values: { count: config.fields.length } });
  return (
    <SettingsGroup title="工作流 API 配置">
      <SettingsRow
        label="平台导出的文件"
        description="导入平台导出的 API JSON。提示词、尺寸、种子及参考文件沿同一工作流映射；不需要修改程序。"
      >
        <input
          ref={picker}
          type="file"
          accept=".json,application/json"
          aria-label={t('导入工作流 API 配置')}
          hidden
          data-action-ui-id="settings.cloud-workflow.file"
          onChange={(event) => {
            void read(event.target.files?.[0]);
            // Without this, choosing the same file again would fire no change event, and a file
            // corrected on disk could not be read a second time. The File was handed on before.
            event.target.value = '';
          }}
        />
        <Button actionId="settings.cloud-workflow.import" onClick={() => picker.current?.click()}>
          {t('导入 API 配置')}
        </Button>
      </SettingsRow>
      {config && (
        <SettingsRow label="正向提示词输入">
          <SettingsSelect
            label="正向提示词输入"
            value={config.fields.filter(({ source }) => source === 'prompt').map(fieldKey)[0] ?? ''}
            options={[
              { value: '', label: '请选择提示词输入' },
              ...promptCandidates(config).map((field) => ({
                value: fieldKey(field),
                label: `${t('节点 {id}', { id: field.nodeId })} · ${field.label || field.fieldName}`,
              })),
            ]}
            onChange={(key) => change(withPrompt(config, key))}
          />
        </SettingsRow>
      )}
      {config && sizes.length > 1 && (
        <SettingsRow label="输出尺寸输入">
          <SettingsSelect
            label="输出尺寸输入"
            value={config.fields.find(({ source }) => source === 'width')?.nodeId ?? ''}
            options={[
              { value: '', label: '保持工作流默认尺寸' },
              ...sizes.map((nodeId) => ({
                value: nodeId,
                label: `${t('节点 {id}', { id: nodeId })} · ${t('宽度 / 高度')}`,
              })),
            ]}
            onChange={(nodeId) => change(withSizeNode(config, nodeId))}
          />
        </SettingsRow>
      )}
      {status && (
        <p className="settings-feedback" role={'code' in status ? 'alert' : 'status'}>
          {'code' in status ? t(status) : t(status.text, status.values)}
        </p>
      )}
    </SettingsGroup>
  );
}
