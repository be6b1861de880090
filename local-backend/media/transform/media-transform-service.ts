// Applies an action to a picture, a sound or a video of a project, and saves what came out beside the node that shows it.
// The source never changes. Which actions there are, and what they do, says the table.
import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { failure, isFailure } from '../../../config/contracts/failure.ts';
import { requirePayload, requireProjectId } from '../../../config/contracts/identifiers.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type {
  MediaTransformRecovery,
  MediaTransformResult,
} from '../../../config/contracts/media/media-transform.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { scopedCanvasRepository } from '../../repositories/canvases/scoped-canvas-repository.ts';
import type { MediaProbeService } from '../probe/media-probe-service.ts';
import type { ImportingRepository } from '../settlement/import-items.ts';
import { settlePreparedMediaBatch } from '../settlement/settle-batch.ts';
import { settleEach } from '../settlement/settle-each.ts';
import { resolveMediaBinaryCandidates } from '../tools/media-binaries.ts';
import { type Execute, run, runWithCandidates } from '../tools/transcoder.ts';
import { MEDIA_ACTIONS } from './action-table.ts';
import type { ActionRun, MediaAction, MediaTransformPlan } from './media-action.ts';
import { runPlans } from './run-plans.ts';
import {
  createTransformOperations,
  type KeptWorkError,
  type MediaTransformRunContext,
} from './transform-operations.ts';
import { measuredSource, readSource, readStoredAsset, showsAsset } from './transform-source.ts';
import { createWorkFolders, newWorkFolder, RECOVERY_FILE } from './work-folders.ts';

export interface MediaTransformCollaborators {
  repository: ImportingRepository;
  storage: Pick<ProjectFileStorage, 'resolveAsset' | 'roots'>;
  mediaProbe: MediaProbeService;
  actions?: ReadonlyMap<string, MediaAction>;
  ffmpegCandidates?: readonly string[];
  execute?: Execute;
  tempRoot?: string;
}

const BATCH = {
  label: '图片处理',
  importFailurePrefix: '图片文件已生成并保留，待完成保存：',
  kept: '图片处理已完成，结果已保留，待 Agent 完成素材保存。',
};

export type MediaTransformService = ReturnType<typeof createMediaTransformService>;

export function createMediaTransformService({
  repository,
  storage,
  mediaProbe,
  actions = MEDIA_ACTIONS,
  ffmpegCandidates = resolveMediaBinaryCandidates('ffmpeg'),
  execute = run,
  tempRoot,
}: MediaTransformCollaborators) {
  if (!repository || !storage) throw new Error('MEDIA_TRANSFORM_AUTHORITY_REQUIRED');
  const workFolder = createWorkFolders(tempRoot);

  function requireAction(request: JsonObject): { actionId: string; action: MediaAction } {
    if (request.voiceId !== undefined) throw new Error('VOICE_REFERENCE_TRANSCRIPTION_SCOPE_INVALID');
    requireProjectId(request.projectId);
    const actionId = textOf(request.actionId);
    const action = actions.get(actionId);
    if (!action) throw new Error(`MEDIA_TRANSFORM_ACTION_UNSUPPORTED:${actionId}`);
    return { actionId, action };
  }

  const checkedSettings = (action: MediaAction, { settings }: JsonObject): JsonObject =>
    action.settings(settings ?? {});

  async function transform(
    payload: unknown,
    { signal, onProgress }: MediaTransformRunContext = {},
  ): Promise<MediaTransformResult> {
    const request = requirePayload(payload);
    const { actionId, action } = requireAction(request);
    const projectId = request.projectId as string;
    const scoped = scopedCanvasRepository(repository, projectId, request.canvasId as string | undefined);
    if ('referenceOnly' in request) throw new Error('AUDIO_REFERENCE_TRANSCRIPTION_SCOPE_INVALID');
    if ('preview' in request && !(request.preview === true && action.preview)) {
      throw new Error('MEDIA_TRANSFORM_PREVIEW_UNSUPPORTED');
    }
    const [assetId, sourceNodeId] = [textOf(request.assetId), textOf(request.sourceNodeId)];
    if (!assetId || !sourceNodeId) throw new Error('MEDIA_TRANSFORM_SOURCE_REQUIRED');
    const progress = (stage: string, value: number) => {
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      onProgress?.({ stage, progress: Math.round(Math.min(100, Math.max(0, value))) });
    };
    progress('preparing', 3);
    const settings = checkedSettings(action, request);

    const files = { repository: scoped, storage };
    const stored = await readSource(files, projectId, assetId, action.source);
    const { document } = await scoped.openProject(projectId);
    const matchesSource = showsAsset(sourceNodeId, assetId, action.source);
    if (!document.nodes.some(matchesSource)) throw new Error('MEDIA_TRANSFORM_SOURCE_MISMATCH');
    const source = await measuredSource(stored, action.source, mediaProbe);

    const stem = randomUUID().replaceAll('-', '');
    const isBatch = action.saves === 'batch';
    const workDir = isBatch
      ? newWorkFolder(storage.roots(projectId).staging, 'image-processing-', stem)
      : workFolder(stem);
    const transcode: ActionRun['transcode'] = (args, options) =>
      runWithCandidates(ffmpegCandidates, args, execute, { ...options, signal });
    const actionRun: ActionRun = {
      ...{ settings, source, signal, transcode, progress },
      place: (fileName) => join(workDir, fileName),
      readAsset: (id) => readStoredAsset(files, projectId, id),
    };

    let plans: readonly MediaTransformPlan[] = [];
    /** From here on there is something to lose. */
    let isFinished = false;
    let isKept = false;
    let result: MediaTransformResult;
    try {
      if (request.preview) return (await action.preview!(actionRun)) as MediaTransformResult;
      progress('processing', 8);
      plans = await action.plan(actionRun);
      await runPlans(plans, {
        ...{ transcode, mediaProbe },
        onDone: (count) => progress('processing', 12 + (63 * count) / plans.length),
      });
      progress('committing', 80);
      isFinished = true;
      const settlement = {
        ...{ repository: scoped, projectId, matchesSource, plans, mediaProbe, actionId, sourceNodeId, stem },
        position: request.position,
      };
      result = isBatch
        ? await settlePreparedMediaBatch({ ...settlement, ...BATCH, signal })
        : await settleEach({
            ...settlement,
            source,
            ...(action.recordsTransform && { recordedSettings: settings }),
            onSaved: (count) =>
              onProgress?.({ stage: 'committing', progress: Math.round(80 + (19 * count) / plans.length) }),
          });
    } catch (error) {
      isKept = isBatch && isFinished;
      if (!isKept) throw withoutPaths(error as Error, [workDir, dirname(source.file)]);
      const work = { workDir, sourceNodeId, sourceAssetId: assetId };
      throw await keptWork(error as Error, plans, work, { projectId, actionId });
    } finally {
      if (!isKept) await rm(workDir, { recursive: true, force: true }).catch(() => {});
    }
    onProgress?.({ stage: 'completed', progress: 100 });
    return result;
  }

  const closing = new AbortController();
  const running = new Set<Promise<unknown>>();
  /** A run ends with this service as it ends with its own signal. */
  const transformWhileOpen: typeof transform = (payload, context = {}) => {
    const signals = [closing.signal, ...(context.signal ? [context.signal] : [])];
    const result = transform(payload, { ...context, signal: AbortSignal.any(signals) });
    const ended = result.catch(() => {}).finally(() => running.delete(ended));
    running.add(ended);
    return result;
  };

  return Object.freeze({
    transform: (payload: unknown, context?: MediaTransformRunContext) => transformWhileOpen(payload, context),
    ...createTransformOperations({
      transform: transformWhileOpen,
      check(request) {
        const { actionId, action } = requireAction(request);
        checkedSettings(action, request);
        return { actionId };
      },
    }),
    /** Ends what still runs, with its processes and files. */
    async dispose(): Promise<void> {
      closing.abort();
      await Promise.all(running);
    },
  });
}

/** What ffmpeg and the system say is full of them, and agents and phones read it. */
function withoutPaths(error: Error, folders: readonly string[]): Error {
  // ffmpeg puts marks in front of quotes.
  const places = folders.map((folder) =>
    Array.from(folder + sep, (char) =>
      /[\\/]/.test(char) ? '[\\\\/]+' : `\\\\*${RegExp.escape(char)}`,
    ).join(''),
  );
  const cleaned = (text: string) => text.replaceAll(new RegExp(places.join('|'), 'g'), '');
  if (isFailure(error) && typeof error.values.text === 'string') {
    return failure(error.code, { ...error.values, text: cleaned(error.values.text) }, { cause: error });
  }
  error.message = cleaned(error.message);
  return error;
}

/** The finished files stay, with a description beside them: nothing is computed twice for a save that failed. */
async function keptWork(
  cause: Error,
  plans: readonly MediaTransformPlan[],
  of: Pick<MediaTransformRecovery, 'workDir' | 'sourceNodeId' | 'sourceAssetId'>,
  action: { projectId: string; actionId: string },
): Promise<KeptWorkError> {
  const outputs = plans.map(({ output, kind, mimeType, suffix, attachOnly }) => ({
    ...{ path: output, kind, mimeType, role: suffix, attachment: attachOnly === true },
  }));
  const recovery: MediaTransformRecovery = { retryGeneration: false, ...of, outputs };
  const record = { ...recovery, ...action, failure: cause.message };
  await writeFile(join(of.workDir, RECOVERY_FILE), JSON.stringify(record)).catch(() => {});
  return Object.assign(new Error(BATCH.kept, { cause }), {
    ...{ recovery, recoverableOutputPath: outputs[0]!.path, retryGeneration: false as const },
  });
}
