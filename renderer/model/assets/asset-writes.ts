// Changes of a project's assets that others may change at the same time.
import type { AssetMetadataPatch } from '../../../config/contracts/asset-metadata-patch.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { onNewestRevision } from '../../backend/on-newest-revision.ts';

interface AssetWrite {
  authority: LocalBackend;
  projectId: string;
}

/**
 * The revision is optional, so a caller can't count on getting one back.
 */
type Answer = { ok: boolean; revision?: number; error?: string };

/** In characters, but the tags themselves are counted. */
const LIMITS = { label: 160, description: 4000, prompt: 8000, tag: 80, tags: 30 };

/**
 * canvasId, assetId and hidden go on as they are; the revision is added for each try.
 */
export function setAssetHidden({
  authority,
  projectId,
  ...change
}: AssetWrite & { canvasId?: string; assetId: string; hidden: boolean }): Promise<Answer> {
  return onNewestRevision(authority, projectId, (expectedRevision) =>
    authority.projectAssetSetHidden({ projectId, ...change, expectedRevision }),
  );
}

/**
 * The patch is checked once, before a revision is asked for, so an invalid one never reaches the
 * store and comes back as an answer, not as a throw.
 */
export async function updateAssetMetadata(
  request: AssetWrite & { assetId: string; patch: AssetMetadataPatch },
): Promise<Answer> {
  const { authority, projectId, assetId } = request;
  const patch = normalisedPatch(request.patch);
  if (!patch) return { ok: false, error: 'asset_metadata_invalid' };
  return onNewestRevision(authority, projectId, (expectedRevision) =>
    authority.projectAssetUpdateMetadata({ projectId, assetId, patch, expectedRevision }),
  );
}

/**
 * Gives undefined if a limit is broken; nothing is cut to fit. A description, prompt or tags left
 * out of the patch are sent as empty, so callers must pass on what they want to keep.
 */
function normalisedPatch(patch: AssetMetadataPatch): AssetMetadataPatch | undefined {
  const label = textOf(patch.label).trim();
  const description = textOf(patch.description).trim();
  const prompt = textOf(patch.prompt).trim();
  // Trimmed before doubles are removed: [' a', 'a', ''] becomes ['a'].
  const tags = [...new Set((patch.tags ?? []).map((tag) => tag.trim()).filter(Boolean))];
  const isValid =
    label !== '' &&
    label.length <= LIMITS.label &&
    description.length <= LIMITS.description &&
    prompt.length <= LIMITS.prompt &&
    tags.length <= LIMITS.tags &&
    tags.every((tag) => tag.length <= LIMITS.tag);
  if (!isValid) return undefined;
  // These four are sent just when given, but an empty attachments list counts as given.
  const { provenance, coverCollage, classification, attachments } = patch;
  return {
    label,
    description,
    prompt,
    tags,
    ...(provenance && { provenance }),
    ...(coverCollage && { coverCollage }),
    ...(classification && { classification }),
    ...(attachments && { attachments }),
  };
}
