// How a failed generation is told, and what the user may do about it.

import { FAILED_STATUS } from '../../../config/canvas-model/kinds/data-rules.ts';
import { restingStatus } from '../../../config/canvas-model/kinds/resting-status.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { canReturnToModelPreparationEditing } from '../../../config/contracts/comfy/model-node-failure.ts';
import { type Failure, failureOf, finding, isFailure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { keptOutputPathOfNode } from '../../../config/contracts/media/kept-output.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { FINISHED, type NodePatch } from '../../media-generation/failures/failed-node.ts';
import {
  hasPendingCloudTask,
  isOutcomeUnknown,
  isOutdatedResult,
  isTerminalEngineFailure,
  isUnconfirmedOrder,
} from '../../media-generation/failures/node-failure.ts';

export interface GenerationFailurePresentation {
  /**
   * Decides more than the look: failureActions derives most of the offered buttons from it.
   */
  variant: 'cancelled' | 'failed' | 'recoverable' | 'uncertain' | 'concurrency';
  title: string;
  description: Said;
}

/**
 * Tested ahead of OUT_OF_MEMORY, so a message that matches both gets the words about the compile
 * step.
 */
const MEMORY_COMPILE_ERROR = /aimdo memory compile error/i;
/** As the graphics card, the processor and Python itself say it. */
const OUT_OF_MEMORY =
  /out ?of ?memory|not enough memory|can.t allocate memory|^allocation on device|MemoryError/i;

/**
 * The first case that matches wins, so the order is part of the result: moving a general case up
 * would hide the more exact ones below it. Data without a status counts as an error, and if
 * nothing else fits it ends at the general words of the last return.
 */
export function generationFailurePresentation(data: NodeData): GenerationFailurePresentation {
  // An empty errorMessage is passed over too, in favour of the reason.
  const message = data.errorMessage || data.errorReason;
  const status = data.status || 'error';
  const failure = data.generationFailure ?? {};
  if (failure.status === 'cancelled') {
    return told('cancelled', '已取消', '原素材和设置已保留，可以再次主动生成。');
  }
  // All three must hold. A failed record without a task id, or without an explicit true, goes on
  // to the checks below.
  if (failure.status === 'failed' && failure.retryGeneration === true && failure.taskId) {
    const said = textOf(failure.said);
    const description = said
      ? finding('media_provider_task_refused', { said })
      : '原云端任务已结束。参数与素材已保留，可以修改后重新生成。';
    return told('failed', '云端生成失败', description);
  }
  // Stands before the engine's failure: while a cloud task is still to be looked up, the card must
  // not call the generation lost.
  if (hasPendingCloudTask(data)) {
    return told('recoverable', '云端任务待核对', '任务记录已保留，可查询原任务结果。');
  }
  if (isTerminalEngineFailure(data)) {
    return told('failed', '生成失败', engineReason(objectOf(failure.failure)));
  }
  // An unconfirmed order whose reason is not a proper failure has nothing to tell here and goes on
  // to the later cases.
  if (isUnconfirmedOrder(data) && isFailure(failure.reason)) {
    return told('uncertain', '生成结果待确认', failure.reason);
  }
  if (status === 'status_unknown') {
    const description = '任务可能已经提交，但当前无法确认结果。为避免重复生成，不会自动重试。';
    return told('uncertain', '生成结果待确认', description);
  }
  // Prefers the recorded reason, then the failure's code. If there are no words for that, the
  // node's own message is used, so the card does not show a bare code that nobody has worded.
  if (failure.nodeFailure) {
    const reason = isFailure(failure.reason) ? failure.reason : failureOf(failure.nodeFailure.code ?? '');
    return told('recoverable', '任务待处理', hasMessage(reason) ? reason : failureOf(message ?? ''));
  }
  if (status === 'recoverable_error') {
    return told('recoverable', '生成暂时中断', '任务凭据仍然保留，可以等待恢复或取消本次生成。');
  }
  // Reads errorMessage alone, not message: that one falls back to errorReason, which here is just
  // the code concurrency_limit, and the advice to retry later would never be reached.
  if (data.errorReason === 'concurrency_limit') {
    const { errorMessage: reason } = data;
    const description = reason ? failureOf(reason) : '请稍后使用原参数重试。';
    return told('concurrency', '同时生成数量已达上限', description);
  }
  const description = message ? failureOf(message) : '生成没有完成，请检查设置后重试。';
  return told('failed', '生成失败', description);
}

/**
 * Goes from the particular to the general: an engine that exited, then the two memory cases, then
 * the engine's own text, and a fixed sentence if there is no text.
 */
function engineReason({ exceptionType, exceptionMessage }: JsonObject): Said {
  if (exceptionType === 'ComfyRuntimeExited') return finding('comfy_runtime_exited_before_terminal_receipt');
  const detail = textOf(exceptionMessage);
  if (MEMORY_COMPILE_ERROR.test(detail)) {
    return '推理引擎在采样阶段编译显存分配失败。未生成成品，原素材和设置已保留。';
  }
  // The type is tested as well, because the message may not mention memory. torch.OutOfMemoryError
  // is recognised even with an empty message.
  if (OUT_OF_MEMORY.test(detail) || OUT_OF_MEMORY.test(textOf(exceptionType))) {
    return finding('comfy_run_out_of_memory');
  }
  return detail
    ? finding('COMFY_RUN_EXECUTION_FAILED', { detail })
    : '这次生成已结束，未生成成品。原素材和设置已保留。';
}

/**
 * The answers are independent, and several can hold at once. They say what makes sense for the
 * failure; whether a button appears can also depend on the handlers the panel was given.
 */
export interface FailureActions {
  returnToEditing: boolean;
  clearPlaceholder: boolean;
  cancel: boolean;
  retry: boolean;
  /** The words of the button that fetches what was made already; nothing without it. */
  recover: '恢复成品' | '核对并恢复' | undefined;
  changeSettings: boolean;
  remove: boolean;
  report: boolean;
}

/**
 * The variant must come from the presentation of the same data, otherwise the buttons would not
 * fit the words above them.
 */
export function failureActions(data: NodeData, { variant }: GenerationFailurePresentation): FailureActions {
  const returnToEditing = canReturnToModelPreparationEditing(data);
  // True while it is unsettled what became of the work. An unconfirmed order does not count by its
  // unknown outcome alone, but a pending cloud task or an outdated result still makes it true.
  const mustCheck =
    (isOutcomeUnknown(data) && !isUnconfirmedOrder(data)) ||
    hasPendingCloudTask(data) ||
    isOutdatedResult(data);
  // A plain failed variant gives changeSettings, remove and report; concurrency gives retry and no
  // report. For recoverable, cancel gives way to returnToEditing. In recover the check comes
  // before a kept output, so a node with both is offered the check.
  return {
    returnToEditing,
    clearPlaceholder: variant === 'uncertain' || isLostFromSight(data),
    cancel: variant === 'recoverable' && !returnToEditing,
    retry: variant === 'concurrency',
    recover: mustCheck ? '核对并恢复' : keptOutputPathOfNode(data) !== undefined ? '恢复成品' : undefined,
    changeSettings: variant === 'failed',
    remove: variant === 'failed',
    report: variant !== 'concurrency' && variant !== 'cancelled',
  };
}

/**
 * Any one of these is enough to find the work again. A new kind of handle has to be added here, or
 * its node would be offered the clearing of its placeholder.
 */
const IDENTITIES = ['runId', 'taskId', 'operationId', 'cloudTask', 'recoverableOutputPath'] as const;

/** It was handed on, and has no name by which anybody could look for it. */
function isLostFromSight({ generationFailure: failure = {} }: NodeData): boolean {
  const { status, nodeFailure } = failure;
  // Each name is looked for in the record first and in its nodeFailure if it is null or undefined
  // there. A record with status submitted and nothing else is lost from sight; with runId 'r' it
  // is not.
  const isNamed = IDENTITIES.some((name) => failure[name] ?? objectOf(nodeFailure)[name]);
  return status === 'submitted' && !isNamed;
}

export const wasCancelled = (data: NodeData): boolean => data.generationFailure?.status === 'cancelled';

/** What the card has to say of a tool that ended. Who cancelled it knows that. */
export function toolFailure(error: unknown): Failure | null {
  // Null means there is nothing to show, so callers must tell it apart from a failure. An aborted
  // tool gives null; any other error comes back as a failure.
  const failure = failureOf(error);
  return failure.code === 'SURFACE_ABORTED' ? null : failure;
}

/** A generation of the node ended without a result, and something can still be done about it. */
export const holdsGenerationFailure = (data: NodeData): boolean =>
  !wasCancelled(data) && (data.generationFailure !== undefined || FAILED_STATUS.includes(data.status ?? ''));

/** For a user who has done with the failure: nothing of it stays in sight, and the node can be made anew. */
export const withoutFailure = (node: CanvasNode): NodePatch => ({
  ...FINISHED,
  status: restingStatus(node),
  progress: 0,
  errorReportedAt: undefined,
  pendingClipRun: undefined,
});

const told = (
  variant: GenerationFailurePresentation['variant'],
  title: string,
  description: Said,
): GenerationFailurePresentation => ({ variant, title, description });
