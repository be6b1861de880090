// Fills in the poles of a panorama: only those that are missing, on top of what was repaired before.

import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { normalizeImageProcessingSettings } from '../../../../config/contracts/media/image-processing/recipe.ts';
import type {
  MediaTransformRecovery,
  MediaTransformResult,
} from '../../../../config/contracts/media/media-transform.ts';
import { contentVersionOf } from '../../../../config/contracts/project-asset.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { newWorkFolder } from '../../../files/work-folders.ts';
import {
  acknowledgePanoramaRepairReuse,
  panoramaRepairContext,
  panoramaRootOf,
  settlePanoramaRepair,
} from '../../settlement/panorama-repair-settlement.ts';
import type { MediaTransformPlan, OwnRun } from '../../transform/media-action.ts';
import { keptWork, newStem } from '../../transform/planned-run.ts';
import { PICTURES_TOGETHER } from '../../transform/saved-together.ts';
import type { KeptWorkError } from '../../transform/transform-operations.ts';
import { foregroundCorrectionValidator } from './foreground-correction.ts';
import { requireProcessor } from './image-action.ts';
import { imageProcessingPlans } from './image-plans.ts';

const ACTION = 'image.panorama-repair';
const EVIDENCE = 'Retained per-pole started/completed records; an unknown inference is not replayed.';

export async function repairPanorama(run: OwnRun): Promise<MediaTransformResult> {
  const { projectId, repository, sourceNodeId, source } = run;
  const root = panoramaRootOf(await repository.openProject(projectId), sourceNodeId, source.asset.assetId);
  return run.alone(`${projectId}:${root}`, 'panorama_repair_busy', () => repairAlone(run));
}

async function repairAlone(run: OwnRun): Promise<MediaTransformResult> {
  const { projectId, repository, storage, sourceNodeId, source, settings, signal, progress } = run;
  const { assetId } = source.asset;
  const context = await panoramaRepairContext({
    snapshot: await repository.openProject(projectId),
    sourceNodeId,
    assetId,
    repository,
    storage,
    projectId,
    recipe: normalizeImageProcessingSettings(ACTION, settings),
  });
  if (context.missing.length === 0) {
    return acknowledgePanoramaRepairReuse({ repository, projectId, sourceNodeId, actionId: ACTION, context });
  }
  const processor = requireProcessor(run.runtimes);
  const base = context.baseAsset ?? source.asset;
  const file = context.baseAsset ? storage.resolveAsset(projectId, base.artifactPath!) : source.file;
  const sourceSha256 = base.sha256 ?? (await hashInBlocks(file)).sha256;
  const missing: JsonObject = {
    ...settings,
    panoramaRepairPole: context.missing.length > 1 ? 'both' : context.missing[0],
  };
  // The same request finds what an earlier one has computed and could not save.
  const recipe = normalizeImageProcessingSettings(ACTION, missing);
  const key = sha256(JSON.stringify({ source: sourceSha256, recipe }));
  const workDir = newWorkFolder(storage.roots(projectId).staging, 'image-processing-', `panorama-${key}`);
  let plans: readonly MediaTransformPlan[] = [];
  try {
    progress('processing', 8);
    plans = await imageProcessingPlans({
      actionId: ACTION,
      settings: missing,
      source: file,
      sourceAssetId: base.assetId,
      sourceSha256,
      sourceContentVersion: contentVersionOf(base),
      workDir,
      probe: run.mediaProbe,
      processor,
      signal,
      progress,
    });
    progress('committing', 80);
    return await settlePanoramaRepair(
      {
        plans,
        repository,
        projectId,
        sourceNodeId,
        matchesSource: run.matchesSource,
        stem: newStem(),
        mediaProbe: run.mediaProbe,
        position: run.position,
        actionId: ACTION,
        ...(signal && { signal }),
        validateSnapshot: () =>
          foregroundCorrectionValidator(
            { actionId: ACTION, settings: missing, asset: base, projectId, repository, storage },
            undefined,
          ),
        label: PICTURES_TOGETHER.label(source.asset),
        unsaved: PICTURES_TOGETHER.unsaved,
      },
      context,
    );
  } catch (thrown) {
    throw await keptRepair(thrown as Error, run, workDir, plans);
  }
}

/** Whatever was computed of a pole stays. */
async function keptRepair(
  error: Error,
  { projectId, sourceNodeId, source, settings }: OwnRun,
  workDir: string,
  plans: readonly MediaTransformPlan[],
): Promise<KeptWorkError> {
  const recovery = { actionId: ACTION, settings, stageEvidence: EVIDENCE };
  if (plans.length > 0) {
    const kept = { actionId: ACTION, source, target: { projectId, sourceNodeId } };
    return keptWork(error, { plans, recovery }, PICTURES_TOGETHER, workDir, kept);
  }
  const { assetId: sourceAssetId } = source.asset;
  const ids = { sourceNodeId, sourceAssetId, workDir };
  const kept: MediaTransformRecovery = { ...recovery, retryGeneration: false, ...ids, outputs: [] };
  return Object.assign(error, { recovery: kept });
}
