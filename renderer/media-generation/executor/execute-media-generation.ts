/*
 * The one way in which the page makes or changes the media of a node: a copy of the request goes through preparation and
 * one road, its steps are kept and told, and what went wrong is recorded before the caller hears of it.
 */
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { modelNodeFailureCode } from '../../../config/contracts/comfy/model-node-failure.ts';
import { describeGenerationFailure } from '../failures/generation-failures.ts';
import type {
  MediaGenerationRequest,
  MediaGenerationResult,
  MediaOperationUpdate,
} from '../generation-request.ts';
import {
  advanceMediaGenerationProgress,
  beginMediaGenerationProgress,
  finishMediaGenerationProgress,
  type GenerationStage,
  recordCanvasWriteProgress,
} from '../progress/generation-progress.ts';
import { type PreparationCollaborators, runPreparedGeneration } from './run-prepared-generation.ts';

export interface ExecutorCollaborators extends PreparationCollaborators {
  announceTaskCompletion(notice: {
    kind: 'media';
    projectId: string;
    taskId: string;
    result?: { canvasId: string; nodeId: string };
  }): unknown;
}

export type ExecuteMediaGeneration = (request: MediaGenerationRequest) => Promise<MediaGenerationResult>;

const PREPARATION = '检查模型与准备输入';
const WRITING: Readonly<Record<CloudMediaKind, string>> = {
  image: '图片写回画布',
  video: '视频写回画布',
  audio: '音频写回画布',
  '3d': '模型写回画布',
};
const STEPS: Readonly<Record<string, readonly [GenerationStage, string]>> = {
  'prompt-writing': ['prompt-writing', '整理模型提示词'],
  'model-inference': ['inference', '模型生成'],
  'comfy-submitted': ['inference', '模型生成'],
  'codex-generating': ['inference', '模型生成'],
  processing: ['inference', '模型生成'],
};
const ENDED: readonly string[] = ['failed', 'cancelled', 'succeeded'];

export function createMediaGenerationExecutor(collaborators: ExecutorCollaborators): ExecuteMediaGeneration {
  return async function executeMediaGeneration(given) {
    const { projectId, node, kind, route, requestSource, agentRequestId } = given;
    const progressId = beginMediaGenerationProgress({
      projectId,
      nodeId: node.id,
      kind,
      modelLabel: route?.modelId ?? '媒体生成',
      ...(requestSource === 'agent' && agentRequestId && { agentRequestId }),
    });
    advanceMediaGenerationProgress(progressId, 'preparation', PREPARATION);
    let last: MediaOperationUpdate | undefined;
    const request = {
      ...given,
      ...(route && { route: { ...route } }),
      // What the preparation writes into the node is for this run only.
      node: { ...node, data: structuredClone(node.data) },
      progressId,
      onOperation(update: MediaOperationUpdate) {
        last = update;
        const [stage, label] = stepOf(update.stage, kind);
        advanceMediaGenerationProgress(progressId, stage, label, update.operationId);
        given.onOperation?.(update);
      },
    };
    try {
      const result = await runPreparedGeneration(request, collaborators);
      recordCanvasWriteProgress(progressId, result, WRITING[kind]);
      finishMediaGenerationProgress(progressId, result.status);
      if (last && result.status !== 'submitted') {
        const ended = { status: 'succeeded', progress: 100, cancelable: false, indeterminate: false };
        given.onOperation?.({ ...last, ...ended });
      }
      announce(given, result);
      return result;
    } catch (error) {
      const status = progressStatusOf(error);
      finishMediaGenerationProgress(progressId, status);
      if (last && !ENDED.includes(last.status)) {
        const isUnknown = status === 'outcome-unknown';
        given.onOperation?.({
          ...last,
          status,
          error: modelNodeFailureCode(error),
          cancelable: false,
          indeterminate: isUnknown,
          ...(isUnknown && { stage: 'outcome-unknown' }),
        });
      }
      throw error;
    }
  };

  function announce(request: MediaGenerationRequest, result: MediaGenerationResult): void {
    const taskId = result.runId ?? result.taskId ?? result.assetId;
    // A clip's end is told with its task.
    const isHeard = request.requestSource !== 'agent' && !request.workflowVoicePreview && !request.clip;
    if (result.status !== 'succeeded' || !isHeard || !taskId) return;
    const { projectId, canvasId = projectId, node } = request;
    const { nodeId = node.id } = result;
    void collaborators.announceTaskCompletion({
      kind: 'media',
      projectId,
      taskId,
      result: { canvasId, nodeId },
    });
  }
}

function stepOf(stage: string, kind: CloudMediaKind): readonly [GenerationStage, string] {
  if (stage === 'committing') return ['canvas-write', WRITING[kind]];
  return (Object.hasOwn(STEPS, stage) ? STEPS[stage] : undefined) ?? ['preparation', PREPARATION];
}

function progressStatusOf(error: unknown): 'outcome-unknown' | 'cancelled' | 'failed' {
  const described = describeGenerationFailure(error)?.status;
  if (described === 'outcome-unknown' || described === 'submitted') return 'outcome-unknown';
  const isAborted = (error as { code?: unknown } | undefined)?.code === 'SURFACE_ABORTED';
  return described === 'cancelled' || isAborted ? 'cancelled' : 'failed';
}
