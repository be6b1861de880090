// Copies an asset's file and record from one project into another.
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { Point } from '../../config/contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../config/contracts/json-values.ts';
import { isByAgent, type ProjectAsset } from '../../config/contracts/project-asset.ts';
import { comparableLabel, freeCopyLabel } from '../../config/contracts/values/copy-label.ts';
import { createMediaProbeService } from '../../local-backend/assets/media-probe-service.ts';
import { createProjectFileStorage } from '../../local-backend/files/project-file-storage.ts';
import { importKindOf } from '../../local-backend/repositories/imports/import-items.ts';
import type { WorkerProjectStoreManager } from '../../local-backend/repositories/manager/worker-manager.ts';
import { relinkFromPath } from './relink-from-path.ts';

export interface AssetCopyRequest {
  sourceProjectId: unknown;
  targetProjectId: unknown;
  assetId: unknown;
  label: unknown;
  /** Without one, a taken name is only reported. */
  conflictStrategy: unknown;
  position: unknown;
}

const MAX_LABEL = 160;
const FIRST_PLACE: Point = { x: 80, y: 80 };

/**
 * Checks the request, reads source and target, then either reports a taken name, overwrites the
 * asset that has it, or imports a new one. Refusals of the request throw, while a taken name is an
 * answer with ok: false, as the caller can ask again with a strategy.
 */
export async function copyProjectAssetToProject(
  manager: WorkerProjectStoreManager,
  projectsRoot: string,
  request: AssetCopyRequest,
): Promise<Record<string, unknown>> {
  const { conflictStrategy } = request;
  const [sourceProjectId, targetProjectId, assetId] = [
    request.sourceProjectId,
    request.targetProjectId,
    request.assetId,
  ].map((id) => String(id ?? '')) as [string, string, string];
  // A copy within one project is refused here too, not only a missing id.
  if (!sourceProjectId || !targetProjectId || !assetId || sourceProjectId === targetProjectId) {
    throw new Error('ASSET_PROJECT_COPY_TARGET_INVALID');
  }
  if (conflictStrategy !== undefined && conflictStrategy !== 'copy' && conflictStrategy !== 'overwrite') {
    throw new Error('ASSET_PROJECT_COPY_STRATEGY_INVALID');
  }
  const source = await manager.getAsset(sourceProjectId, assetId);
  if (!source?.artifactPath || source.tombstoned || source.available === false) {
    throw new Error('ASSET_PROJECT_COPY_SOURCE_MISSING');
  }
  const storage = createProjectFileStorage(undefined, { projectsRoot });
  const sourcePath = storage.resolveAsset(sourceProjectId, source.artifactPath);
  // Read before the names of the target's assets. Both ways of writing below hand this revision on
  // as the one they expect.
  const { revision } = await manager.openProject(targetProjectId);
  const models = await manager.readModels(targetProjectId);
  // Older records may lack their own id, for which the key stands in. Deleted assets don't keep
  // their names taken.
  const present = Object.entries(models.assets as Record<string, ProjectAsset>)
    .map(([key, asset]) => ({ ...asset, assetId: asset.assetId ?? key, label: textOf(asset.label) }))
    .filter(({ tombstoned }) => !tombstoned);
  // The first that isn't blank wins: the requested label, the source's, then the file's name. It
  // is trimmed before it is cut, so ' A.TXT' becomes 'A.TXT'.
  const label = [textOf(request.label), textOf(source.label), basename(sourcePath)]
    .map((each) => each.trim().slice(0, MAX_LABEL))
    .find(Boolean)!;
  // Compares loosely, so 'A.TXT' meets an existing 'a.txt'.
  const existing = present.find((asset) => comparableLabel(asset.label) === comparableLabel(label));
  // Returns before anything is written to the target.
  if (existing && !conflictStrategy) {
    return {
      ok: false,
      error: 'asset_name_conflict',
      revision,
      existingAssetId: existing.assetId,
      existingLabel: existing.label,
    };
  }
  // Its description and prompt come along.
  await manager.noteCardsOf(targetProjectId, sourceProjectId);
  const before = objectOf(source.provenance);
  // The default applies only where no original source is noted yet. A file from 'upload' keeps
  // 'upload' as its originalSource through a second copy, whose own source would only say
  // 'project-copy'.
  const { originalSource = before.source } = before;
  // Shared by both ways of writing, so that an overwritten asset tells its origin just as a new
  // one does.
  const origin = {
    ...pick(source, ['webPage', 'ofOthers']),
    provenance: {
      ...before,
      ...(originalSource !== undefined && { originalSource }),
      source: 'project-copy',
      sourceProjectId,
      sourceAssetId: assetId,
    },
    // Such a page doesn't run by itself there, either.
    ...(isByAgent(source) && { writtenByAgent: true }),
  };

  // Keeps the existing asset's id and replaces its file first, then its record. Without a taken
  // name this strategy has nothing to replace, and the asset is imported below.
  if (existing && conflictStrategy === 'overwrite') {
    const relinked = await relinkFromPath(
      { repository: manager, storage, mediaProbe: createMediaProbeService() },
      {
        projectId: targetProjectId,
        assetId: existing.assetId,
        expectedRevision: revision,
        sourcePath,
        name: existing.label,
      },
    );
    // The record must not claim a new origin while the old file is still behind it.
    if (!relinked.ok) return { ...relinked };
    // Relinking has moved the project on, so this expects the revision that it answered, not the
    // one read at the start. The label takes the requested spelling: 'a.txt' becomes 'A.TXT'.
    const answer = await manager.updateManagedAsset(targetProjectId, {
      assetId: existing.assetId,
      expectedRevision: relinked.revision,
      patch: { label, ...origin },
      action: 'asset.project-copy-overwrite',
      summary: `覆盖项目素材 ${existing.assetId}`,
    });
    return { ...answer, copiedAssetId: existing.assetId, label, conflictStrategy };
  }

  // Only the strategy 'copy' gets here with a taken name. All present labels are passed, so that a
  // second copy avoids the first one's name as well.
  const finalLabel = existing
    ? freeCopyLabel(
        label,
        present.map((asset) => asset.label),
      )
    : label;
  // One mark names both the asset and its card; it is random, so copying the same asset twice
  // gives two of each.
  const mark = `project_copy_${randomUUID().replaceAll('-', '')}`;
  const answer = await manager.importAsset(targetProjectId, {
    expectedRevision: revision,
    assetId: `asset:${mark}`,
    nodeId: mark,
    sourcePath,
    kind: importKindOf(source.kind, sourcePath),
    label: finalLabel,
    forceCopy: true,
    position: placeOf(request.position),
    metadata: {
      description: textOf(source.description),
      prompt: textOf(source.prompt),
      tags: listOf(source.tags),
      ...origin,
    },
  });
  // The strategy is named only if there was a conflict to settle.
  return {
    ...answer,
    copiedAssetId: `asset:${mark}`,
    label: finalLabel,
    ...(existing && { conflictStrategy }),
  };
}

/**
 * Both coordinates have to be finite: { x: 10 } lands at 80, 80 and not at 10, 80.
 */
const placeOf = (value: unknown): Point =>
  isObject(value) && isFiniteNumber(value.x) && isFiniteNumber(value.y)
    ? { x: value.x, y: value.y }
    : FIRST_PLACE;
