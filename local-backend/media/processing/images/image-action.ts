// A picture tool as an action on a picture of the project. The result is only saved while the picture, and every mask that it was
// made with, are still what they were.

import { dirname } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import {
  nativeImageActionSettingsDefinition,
  normalizeNativeImageActionSettings,
} from '../../../../config/contracts/media/image-action-settings.ts';
import { normalizeImageProcessingSettings } from '../../../../config/contracts/media/image-processing/recipe.ts';
import { contentVersionOf } from '../../../../config/contracts/project-asset.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import type { ActionRun, CheckedPlans } from '../../transform/media-action.ts';
import {
  type CorrectionInput,
  foregroundCorrectionValidator,
  resolveForegroundCorrection,
} from './foreground-correction.ts';
import { imageProcessingPlans } from './image-plans.ts';
import { keptMaskStage, withKeptMaskStage } from './kept-mask-stage.ts';

/** Stay as they were given: the recipe of a later step is made from them again. */
export function imageToolSettings(actionId: string, given: unknown): JsonObject {
  if (nativeImageActionSettingsDefinition(actionId)) {
    return normalizeNativeImageActionSettings(actionId, given);
  }
  // Called for its checks alone; its result is dropped and the given settings are returned.
  normalizeImageProcessingSettings(actionId, given);
  return objectOf(given);
}

/**
 * Resolves the masks first, then lets the processor work, and hands back the plans with the check
 * that belongs to them. Nothing is saved here.
 */
export async function planImageTool(actionId: string, run: ActionRun): Promise<CheckedPlans> {
  const { settings, source, project, signal, progress } = run;
  const { projectId, repository, storage, sourceNodeId, operationId } = project;
  const { asset, file, width, height } = source;
  const processor = requireProcessor(run.runtimes);
  const input: CorrectionInput = {
    actionId,
    settings,
    asset,
    projectId,
    repository,
    storage,
    dimensions: { width, height },
  };
  const maskSource = await resolveForegroundCorrection(input);
  // The file is hashed only when the record has no hash of its own.
  const sourceSha256 = asset.sha256 ?? (await hashInBlocks(file)).sha256;
  // `place` is asked for a file only to learn the folder that the run works in.
  const workDir = dirname(run.place('job.json'));
  // The stage is named by the picture that the work is really done on: for a cut-out that is gone
  // on from, the original's hash and not that of the cut-out. The asset id stays that of the asset
  // the tool was applied to.
  const stage = {
    workDir,
    projectId,
    sourceNodeId,
    sourceAssetId: asset.assetId,
    operationId,
    actionId,
    sourceSha256: maskSource?.executionSource?.sha256 ?? sourceSha256,
  };
  try {
    const plans = await imageProcessingPlans({
      actionId,
      settings,
      source: file,
      sourceAssetId: asset.assetId,
      sourceSha256,
      maskSource,
      sourceContentVersion: contentVersionOf(asset),
      workDir,
      probe: project.mediaProbe,
      processor,
      signal,
      progress,
    });
    const recovery = await keptMaskStage(stage);
    return {
      plans,
      // Runs later than the work, with the same `maskSource`, so that anything changed in between
      // is noticed.
      validateSnapshot: () => foregroundCorrectionValidator({ ...input, sourcePath: file }, maskSource),
      ...(recovery && { recovery }),
    };
  } catch (error) {
    // The error of a failed run passes through here with the stage, and is thrown in any case.
    throw await withKeptMaskStage(error, stage);
  }
}

export function requireProcessor({ imageProcessor }: ActionRun['runtimes']) {
  if (!imageProcessor) throw failure('image_tool_python_required');
  return imageProcessor;
}
