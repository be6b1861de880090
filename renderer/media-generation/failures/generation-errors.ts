// The errors with which a generation ends. Each tells what was submitted and kept, and none may be answered by simply
// generating again.
import type { ComfyInputIssue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { ComfyRunFailure, ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { isSizeIssue, issueReason } from '../../../config/contracts/comfy/run-refusal.ts';
import { type Failure, type FailureValues, failure } from '../../../config/contracts/failure.ts';
import { isNonBlank, isNonEmptyText, withoutAbsent } from '../../../config/contracts/json-values.ts';
import { keptOutputText } from '../../../config/contracts/media/kept-output.ts';

/**
 * The key is the error's name and the value its extra fields. GenerationErrorName and the type of
 * each error are derived from here, so a new kind of error begins with an entry in this table.
 */
export interface GenerationErrorFields {
  CodexImageGenerationError: {
    operationId?: string;
    recoverableOutputPath?: string;
    operationRecordPath?: string;
  };
  ComfyWorkflowPreflightError: { issues: readonly ComfyInputIssue[] };
  ComfyRunExecutionError: {
    runId: string;
    status: string;
    workflowId?: string;
    failure?: ComfyRunFailure;
    promptId?: string;
    projectId?: string;
  };
  MediaGenerationSettlementError: { recoverableOutputPath?: string };
  CloudMediaTaskTerminalError: {
    providerId: string;
    modelId: string;
    taskId: string;
    terminal: string;
    /** Why, in the service's own words. */
    said?: string;
  };
}

export type GenerationErrorName = keyof GenerationErrorFields;
/**
 * The literal false makes it a type error to build one that allows a retry.
 */
export type GenerationError<Name extends GenerationErrorName> = Error &
  Failure &
  GenerationErrorFields[Name] & { name: Name; retryGeneration: false };

/**
 * Remembers the errors that were made here, without keeping them alive.
 */
const made = new WeakSet<object>();

export function isGenerationError<Name extends GenerationErrorName>(
  error: unknown,
  name: Name,
): error is GenerationError<Name> {
  // The name alone proves nothing, as any error may bear it. A copy, such as one rebuilt after
  // being sent between processes, isn't in the set and doesn't count.
  return error instanceof Error && made.has(error) && error.name === name;
}

function generationError<Name extends GenerationErrorName>(
  name: Name,
  code: string,
  values: FailureValues & { text: string },
  fields: GenerationErrorFields[Name],
): GenerationError<Name> {
  // The name is assigned last, so it replaces the one that the error was created with, and no
  // field can take its place.
  const error = Object.assign(failure(code, values), withoutAbsent({ ...fields }), {
    name,
    retryGeneration: false as const,
  });
  made.add(error);
  return error as unknown as GenerationError<Name>;
}

export function codexImageGenerationError(
  code: string,
  fields: GenerationErrorFields['CodexImageGenerationError'],
): GenerationError<'CodexImageGenerationError'> {
  // With a kept output the next step is to import it; without one, to look at the login and the
  // task.
  const next = fields.recoverableOutputPath
    ? '已保留生成输出，请恢复导入。'
    : '请检查 CLI 登录、工具权限和本次任务状态。';
  const text = `Codex CLI 图片任务未确认完成。${next}不要自动再次生成；继续使用同一请求。`;
  return generationError('CodexImageGenerationError', code, { text }, fields);
}

export function comfyWorkflowPreflightError(
  issues: readonly ComfyInputIssue[],
): GenerationError<'ComfyWorkflowPreflightError'> {
  // One issue of size is enough to decide the code for the whole list, and adviceFor gets the same
  // issue.
  const sized = issues.find(isSizeIssue);
  const code = sized ? 'COMFY_WORKFLOW_INPUT_CONSTRAINT' : 'COMFY_WORKFLOW_PREFLIGHT_FAILED';
  // Of six issues the text tells the first four; the error's `issues` field holds all six. An
  // empty list gets a general hint instead.
  const told = issues.slice(0, MOST_TOLD_ISSUES).map(describedIssue).join('；');
  const detail = told || '请检查节点及模型是否可用';
  const text = `ComfyUI 工作流输入预检未通过：${detail}。${adviceFor(issues, sized)}`;
  const reason = issueReason(issues);
  return generationError('ComfyWorkflowPreflightError', code, { text, reason }, { issues });
}

export function comfyRunExecutionError(
  run: Pick<ComfyRunReceipt, 'runId' | 'workflowId' | 'failure' | 'promptId' | 'projectId'> & {
    status: string;
  },
): GenerationError<'ComfyRunExecutionError'> {
  const { runId, workflowId, status, failure: reason, promptId, projectId } = run;
  // A run may end without a reason. The text then names the status and the run, with
  // ComfyExecutionError as the type.
  const { nodeId = '', nodeType, exceptionType = 'ComfyExecutionError', exceptionMessage } = reason ?? {};
  // For node 7 of type KSampler the text says `节点 7 KSampler：` before the exception. Without a
  // type the node's id isn't told either.
  const place = nodeType ? `节点 ${nodeId} ${nodeType}：` : '';
  const detail = exceptionMessage ? `：${exceptionMessage}` : '';
  const text =
    status === 'cancelled'
      ? '本次任务已取消，原素材和设置已保留。'
      : `ComfyUI 生成未完成（${status}），任务 ${runId}。${place}${exceptionType}${detail}。请读取该任务的现有记录诊断原因；不要自动重复生成。`;
  // A status other than cancelled or failed gets the code for an unknown outcome, since it doesn't
  // prove that the run has ended without a result.
  return generationError(
    'ComfyRunExecutionError',
    RUN_CODES[status] ?? 'COMFY_RUN_OUTCOME_UNKNOWN',
    { text, detail: exceptionMessage ?? '' },
    { runId, workflowId, status, failure: reason, promptId, projectId },
  );
}

export function mediaGenerationSettlementError(
  code: string,
  recoverableOutputPath: string,
): GenerationError<'MediaGenerationSettlementError'> {
  // The path is handed to the text and also kept as a field, where code can read it without taking
  // the text apart.
  const text = keptOutputText(code, recoverableOutputPath);
  return generationError('MediaGenerationSettlementError', code, { text }, { recoverableOutputPath });
}

export function cloudMediaTaskTerminalError(
  fields: GenerationErrorFields['CloudMediaTaskTerminalError'],
): GenerationError<'CloudMediaTaskTerminalError'> {
  // A terminal state that isn't listed as cancelled counts as failed. The text quotes the state
  // itself; the service's own words in `said` stay a field of the error.
  const isCancelled = CANCELLED_STATES.includes(fields.terminal);
  const code = isCancelled ? 'MEDIA_PROVIDER_TASK_CANCELLED' : 'MEDIA_PROVIDER_TASK_FAILED';
  const text = `云端任务${isCancelled ? '已取消' : '没有完成'}（${fields.terminal}）。参数与素材已保留。`;
  return generationError('CloudMediaTaskTerminalError', code, { text }, fields);
}

/**
 * Providers spell it either way. This and the constants below are read when the functions above
 * are called, so those mustn't be called while this module is still loading.
 */
export const CANCELLED_STATES: readonly string[] = ['cancelled', 'canceled'];

const RUN_CODES: Readonly<Record<string, string>> = {
  cancelled: 'COMFY_RUN_CANCELLED',
  failed: 'COMFY_RUN_EXECUTION_FAILED',
};
const MOST_TOLD_ISSUES = 4;
/** ComfyUI and the checks say these in words of their own. */
const SELF_EXPLAINED = [
  'nimbra_dialogue_audio_output_missing',
  'custom_validation_failed',
  'prompt_outputs_failed_validation',
  'prompt_no_outputs',
  'invalid_prompt',
  'missing_node_type',
];

/**
 * The first that fits is told: a message of its own, then a missing model file, then the value
 * with its limits. A width of 100 on node 5 with min 64 and step 8 reads `节点 5 的 width=100（最小
 * 64、步长 8）`.
 */
function describedIssue(issue: ComfyInputIssue): string {
  const { code, message, model, node_id, parameter, value, min, max, step } = issue;
  if (SELF_EXPLAINED.includes(code) && typeof message === 'string') return message;
  if (code === 'model_file_missing') {
    return `未找到工作流所需模型文件：${isNonBlank(model) ? model : '文件名未提供'}`;
  }
  // Compared with undefined, so a minimum of 0 is still told.
  const limits = [
    ...(min === undefined ? [] : [`最小 ${min}`]),
    ...(max === undefined ? [] : [`最大 ${max}`]),
    ...(step === undefined ? [] : [`步长 ${step}`]),
  ];
  const range = limits.length > 0 ? `（${limits.join('、')}）` : '';
  // Without the name of a parameter the code of the issue stands in its place.
  return `节点 ${node_id} 的 ${isNonEmptyText(parameter) ? parameter : code}=${shown(value)}${range}`;
}

/**
 * Objects would read as `[object Object]` otherwise. Null also takes the JSON way and gives
 * `null`.
 */
const shown = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : String(value));

/**
 * One piece of advice for the whole list, and size comes first: with a size issue and a missing
 * model together, the user reads about the size.
 */
function adviceFor(issues: readonly ComfyInputIssue[], sized: ComfyInputIssue | undefined): string {
  const { requestedDimensions: asked, suggestedDimensions: fitting } = sized ?? {};
  // Needs both the asked and the fitting size. A size issue without a suggestion falls through to
  // the advice below.
  if (asked && fitting) {
    return `实际提交尺寸 ${asked.width}×${asked.height}；最接近的有效候选 ${fitting.width}×${fitting.height}。尺寸不会自动更改；请先向用户确认候选，再由用户或 Agent 修改节点参数并重新提交。`;
  }
  if (issues.some(({ code }) => code === 'model_file_missing')) {
    return '请打开设置 → ComfyUI，确认运行目录，并检查该目录的 models 文件夹是否包含上述文件。预检尚未通过，不要重复提交生成。';
  }
  return '请根据预检问题修改工作流参数后重新提交。';
}
