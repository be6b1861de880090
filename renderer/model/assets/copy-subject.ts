// What belongs to a subject beside its own file: what it is, and the files that are kept under it, its cover among them.
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { calmName } from '../../../config/contracts/values/clicked-names.ts';
import { newestRevision } from '../../backend/on-newest-revision.ts';
import { mediaFileName } from '../../media/media-file-name.ts';
import { filesAt, sendFiles } from '../importing/imported-files.ts';
import { updateAssetMetadata } from './asset-writes.ts';

export interface SubjectCopy {
  authority: LocalBackend;
  sourceProjectId: string;
  targetProjectId: string;
  subject: Pick<ProjectAsset, 'assetId'> & SubjectDetails;
  copiedAssetId: string;
  /** Of the copy. */
  label: string;
}

/**
 * Each field is unknown because it is taken as it comes: completeSubjectCopy passes every one
 * through textOf or listOf before it reaches the store.
 */
export interface SubjectDetails {
  classification?: unknown;
  attachments?: unknown;
  description?: unknown;
  prompt?: unknown;
  tags?: unknown;
}

/** Makes the copy of a subject's file a subject too. */
export async function completeSubjectCopy(copy: SubjectCopy): Promise<void> {
  const { authority, targetProjectId: projectId, subject, copiedAssetId: assetId, label } = copy;
  // Attachments go first, since the patch names the ids they get in the target project. If one of
  // them fails, this throws and no metadata is written.
  const attachments = await copyAttachments(copy);
  // Without copied attachments the spread of false adds nothing, so the patch has no attachments
  // key instead of an empty list.
  const patch = {
    label,
    description: textOf(subject.description),
    prompt: textOf(subject.prompt),
    tags: listOf(subject.tags).map(textOf),
    classification: textOf(subject.classification),
    ...(attachments.length > 0 && { attachments }),
  };
  const answer = await updateAssetMetadata({ authority, projectId, assetId, patch });
  if (!answer.ok) throw new Error(answer.error ?? 'asset_info_not_saved');
}

/** Answers their ids there. */
async function copyAttachments(copy: SubjectCopy): Promise<string[]> {
  const { authority, sourceProjectId, targetProjectId, subject } = copy;
  const wanted = listOf(subject.attachments).map(textOf);
  if (wanted.length === 0) return [];
  const models = await authority.projectReadModels({ projectId: sourceProjectId });
  const assets = objectOf(models.assets) as Record<string, ProjectAsset>;
  const copied: string[] = [];
  // One after the other, not in parallel: each import is a write on the target project and needs
  // the revision that the one before it left.
  for (const assetKey of wanted) {
    const asset = assets[assetKey];
    // An id that the source project doesn't know, or whose asset is tombstoned, is passed over
    // without an error. Three wanted ids with one tombstoned answer two.
    if (!asset || asset.tombstoned) continue;
    const blob = await authority.projectReadWebFile({ projectId: sourceProjectId, assetKey });
    // A blob of unknown type has an empty string here, not undefined, so only || moves on to the
    // asset's own type.
    const type = blob.type || asset.mimeType || 'application/octet-stream';
    const label = textOf(asset.label) || assetKey;
    // The file is kept there by the ending of this name.
    const name = calmName(mediaFileName(label, type), textOf(asset.artifactPath));
    const [item] = filesAt([new File([blob], name, { type })], { x: 0, y: 0 });
    const basis = {
      projectId: targetProjectId,
      expectedRevision: await newestRevision(authority, targetProjectId),
      onAnyRevision: true as const,
    };
    const answer = await sendFiles(authority, basis, [
      { ...item!, label, attachOnly: true, forceCopy: true },
    ]);
    if (!answer.ok) throw new Error(answer.error);
    // One file was sent, so its placement is the first. The ids keep the order of the subject's
    // list.
    copied.push(answer.placements[0]!.assetId);
  }
  return copied;
}
