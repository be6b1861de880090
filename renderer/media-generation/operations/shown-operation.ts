// A node's operation as its card shows it. A run on ComfyUI is shown as far as ComfyUI has come with it.
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import type { LocalInferenceTask } from '../../../config/contracts/models/inference-activity.ts';
import type { NodeMediaOperation } from './media-operations.ts';

export interface ShownMediaOperation extends NodeMediaOperation {
  /** What the run is at work on, as ComfyUI names it. */
  readonly stageDetail?: string;
}

export const isFollowedRun = ({ stage, status }: NodeMediaOperation): boolean =>
  stage === 'comfy-submitted' && status === 'running';

export function shownMediaOperation(
  operation: NodeMediaOperation,
  task: LocalInferenceTask | undefined,
): ShownMediaOperation {
  if (!task || !isFollowedRun(operation) || task.projectId !== operation.projectId) return operation;
  const { phase, progress } = task.executionTelemetry ?? {};
  const stage = stageOf(task, phase) ?? operation.stage;
  const isCounted = progress !== undefined && progress.max > 0;
  const percent = isCounted ? Math.round((progress.value / progress.max) * 100) : 0;
  return {
    ...operation,
    stage,
    ...(stage === 'comfy-executing' && { stageDetail: phase }),
    progress: Math.min(100, Math.max(0, percent)),
    indeterminate: !isCounted,
  };
}

function stageOf({ observationLost, status }: LocalInferenceTask, phase?: string): string | undefined {
  if (observationLost) return 'comfy-observation-lost';
  if (status === 'cancelling') return 'cancelling';
  if (status === 'queued') return 'comfy-queued';
  return status === 'running' && phase ? 'comfy-executing' : undefined;
}

const STAGES: Readonly<Record<string, string>> = {
  preparation: '检查模型与准备输入',
  'prompt-writing': '整理模型提示词',
  'model-inference': '模型生成中',
  'codex-generating': '模型生成中',
  'comfy-submitted': '已提交，等待执行',
  'comfy-queued': '等待队列',
  'comfy-executing': '正在生成',
  'comfy-observation-lost': '状态连接中断，任务已保留',
  cancelling: '正在取消，等待运行结束',
  committing: '正在写回画布',
  exporting: '正在导出',
  'outcome-unknown': '结果待确认',
};

/** In Chinese, like all texts of the interface; a tool at work is named where its stage says no more. */
export function mediaOperationStatusText({
  stage,
  actionId,
}: Pick<NodeMediaOperation, 'stage' | 'actionId'>): string | undefined {
  const tool = mediaActionSpec(actionId)?.label;
  if (tool && stage === 'model-inference') return tool;
  return Object.hasOwn(STAGES, stage) ? STAGES[stage] : tool;
}
