// An asset's way into another project, also where no host does it.
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import { type JsonObject, objectOf, pick, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { isByAgent, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { calmName } from '../../../config/contracts/values/clicked-names.ts';
import { comparableLabel, freeCopyLabel } from '../../../config/contracts/values/copy-label.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { newestRevision } from '../../backend/on-newest-revision.ts';
import { mediaFileName } from '../../media/media-file-name.ts';
import { textFileResource } from '../../media/text-files/text-file.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import { completeSubjectCopy, type SubjectDetails } from './copy-subject.ts';
import { relinkAssetToFile } from './relink-asset.ts';

/** What to do about a name that is taken there. */
export type ConflictStrategy = 'copy' | 'overwrite';

/**
 * The label is the one wanted in the target project; without a conflictStrategy a taken name is
 * reported and not resolved.
 */
export interface AssetCopy {
  authority: LocalBackend;
  sourceProjectId: string;
  targetProjectId: string;
  asset: Pick<ProjectAsset, 'assetId' | 'kind' | 'mimeType' | 'width' | 'height'> & SubjectDetails;
  label: string;
  conflictStrategy?: ConflictStrategy;
}

/**
 * If the name is taken, existingAssetId and existingLabel say by what, so that the caller can ask
 * and call again with a strategy.
 */
export interface AssetCopyAnswer {
  ok: boolean;
  error?: string;
  copiedAssetId?: string;
  label?: string;
  existingAssetId?: string;
  existingLabel?: string;
  revision?: number;
  [detail: string]: unknown;
}

const MAX_LABEL = 160;
const KINDS: readonly unknown[] = ['image', 'video', 'audio', 'file'];

/** A subject stays one, with its cover. */
export async function copyAssetAcrossProjects(copy: AssetCopy): Promise<AssetCopyAnswer> {
  // The file must have arrived first, as the subject's details are written to the id it got there.
  // The label is the final one too, which may differ from the one asked for.
  const answer = await copyFile(copy);
  const { asset: subject, ...way } = copy;
  const { ok, copiedAssetId, label = copy.label } = answer;
  if (ok && copiedAssetId && subject.classification) {
    await completeSubjectCopy({ ...way, subject, copiedAssetId, label });
  }
  return answer;
}

async function copyFile(copy: AssetCopy): Promise<AssetCopyAnswer> {
  const { authority, sourceProjectId, targetProjectId, asset, conflictStrategy } = copy;
  const { assetId } = asset;
  // Trimmed before it is cut, so blanks at the front don't use up the 160 characters.
  const label = copy.label.trim().slice(0, MAX_LABEL);
  if (!label || !assetId || sourceProjectId === targetProjectId) {
    throw new Error('ASSET_PROJECT_COPY_TARGET_INVALID');
  }
  // What was just written in it may still be on its way.
  await flushPersistenceScope({ projectId: sourceProjectId, resource: textFileResource(assetId) });
  // A host that can copy does all of it, including what happens to a taken name. Everything below
  // is for a backend that can't.
  if (authority.offers('projectCopyAssetToProject')) {
    const request = { sourceProjectId, targetProjectId, assetId, label, conflictStrategy };
    return (await authority.projectCopyAssetToProject(request)) as AssetCopyAnswer;
  }
  // None of these needs another's result, so they run together; if one fails, the copy stops
  // before anything is written.
  const [blob, revision, models, from] = await Promise.all([
    authority.projectReadWebFile({ projectId: sourceProjectId, assetKey: assetId }),
    newestRevision(authority, targetProjectId),
    authority.projectReadModels({ projectId: targetProjectId }),
    authority.projectReadModels({ projectId: sourceProjectId }),
  ]);
  const source = objectOf(from.assets[assetId]);
  const metadata = {
    // Its relative addresses go by it.
    ...pick(source, ['webPage']),
    // Such a page doesn't run by itself there, either.
    ...(isByAgent(source) && { writtenByAgent: true }),
    ...(isTheirs({ type: 'file', data: source }) && { ofOthers: true }),
  };
  // An asset with a tombstone no longer holds its name.
  const live = Object.entries(objectOf(models.assets) as Record<string, ProjectAsset>).filter(
    ([, { tombstoned }]) => !tombstoned,
  );
  // Compared in a common form, in which 'A.png ' and 'a.png' are the same name.
  const existing = live.find(([, each]) => comparableLabel(textOf(each.label)) === comparableLabel(label));
  const existingAssetId = existing?.[0];
  // Returns before the first write, so asking leaves the target project as it was.
  if (existingAssetId !== undefined && !conflictStrategy) {
    const existingLabel = textOf(existing![1].label) || label;
    return { ok: false, error: 'asset_name_conflict', existingAssetId, existingLabel, revision };
  }
  // Its name comes along.
  await authority.projectNoteCardsOf({ projectId: targetProjectId, sourceProjectId });
  // The type of the bytes read goes before the one noted on the asset.
  const type = blob.type || asset.mimeType || 'application/octet-stream';
  // The upload is called after its file, and tells by its ending what it is.
  const called = (name: string) =>
    new File([blob], calmName(mediaFileName(name, type), textOf(source.artifactPath)), { type });
  // With 'overwrite' but no asset of that name, the file is imported below as a new one.
  if (existingAssetId !== undefined && conflictStrategy === 'overwrite') {
    return overwrite(authority, {
      projectId: targetProjectId,
      assetId: existingAssetId,
      revision,
      file: called(label),
      metadata,
      label,
    });
  }

  // Includes earlier copies: if 'a.png' and 'a 副本.png' are taken, the next is 'a 副本 2.png'.
  const taken = live.map(([, each]) => textOf(each.label));
  const finalLabel = existing ? freeCopyLabel(label, taken) : label;
  // One fresh mark serves for the asset and its node, so the new ids don't meet those already
  // there.
  const mark = `project_copy_${randomUUID().replaceAll('-', '')}`;
  // A clip is sent as a video, and a kind that isn't known as a file. A width or height that is
  // missing or 0 falls back to 320 by 180.
  const item = {
    assetId: `asset:${mark}`,
    nodeId: mark,
    label: finalLabel,
    forceCopy: true,
    kind: KINDS.includes(asset.kind) ? asset.kind : asset.kind === 'clip' ? 'video' : 'file',
    file: called(finalLabel),
    position: { x: 80, y: 80 },
    size: { width: asset.width || 320, height: asset.height || 180 },
    ...(Object.keys(metadata).length > 0 && { metadata }),
  };
  const answer = (await authority.projectImportWebFiles({
    projectId: targetProjectId,
    expectedRevision: revision,
    items: [item],
  })) as AssetCopyAnswer & { placements?: { assetId: string }[] };
  // The id the store gave goes before the one proposed. A refused import carries an id as well, so
  // ok has to be read first.
  return { ...answer, copiedAssetId: answer.placements?.[0]?.assetId ?? item.assetId, label: finalLabel };
}

/**
 * Puts the new bytes under the existing id and then writes the label, so whatever refers to that
 * asset shows the new file.
 */
async function overwrite(
  authority: LocalBackend,
  target: {
    projectId: string;
    assetId: string;
    revision: number;
    file: File;
    metadata: JsonObject;
    label: string;
  },
): Promise<AssetCopyAnswer> {
  const { projectId, assetId, revision, file, metadata, label } = target;
  const relinked = (await relinkAssetToFile(authority, {
    projectId,
    assetId,
    file,
    metadata,
    expectedRevision: revision,
  })) as AssetCopyAnswer | undefined;
  if (!relinked) throw new Error('ASSET_PROJECT_OVERWRITE_UNAVAILABLE');
  // A refusal ends it here, and the label isn't touched.
  if (!relinked.ok) return relinked;
  // Linking has moved the project on, so the label is written on the revision that linking
  // returned: from 4 to 5, say.
  const named = await authority.projectAssetUpdateMetadata({
    projectId,
    assetId,
    patch: { label },
    expectedRevision: relinked.revision,
  });
  return { ...(named ?? relinked), copiedAssetId: assetId, label };
}
