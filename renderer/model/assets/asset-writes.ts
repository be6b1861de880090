// Changes of a project's assets that others may change at the same time.
import type { AssetMetadataPatch } from '../../../config/contracts/asset-metadata-patch.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { onNewestRevision, type Refusal } from './newest-revision.ts';

interface AssetWrite {
  authority: LocalBackend;
  projectId: string;
  initialRevision: number;
  wait?: (ms: number) => Promise<void>;
}

type Answer = { ok: boolean; revision?: number };

/** In characters, but the tags themselves are counted. */
const LIMITS = { label: 160, description: 4000, prompt: 8000, tag: 80, tags: 30 };

export async function setAssetHiddenWithRetry({
  authority,
  projectId,
  initialRevision,
  wait,
  ...change
}: AssetWrite & { canvasId?: string; assetId: string; hidden: boolean }): Promise<Answer | Refusal> {
  const write = (expectedRevision: number) =>
    authority.projectAssetSetHidden!({ projectId, ...change, expectedRevision });
  return onNewestRevision<Answer>(authority, projectId, initialRevision, write, wait);
}

export async function updateAssetMetadataWithRetry(
  request: AssetWrite & { assetId: string; patch: AssetMetadataPatch },
): Promise<Answer | Refusal> {
  const { authority, projectId, assetId, initialRevision, wait } = request;
  const patch = normalisedPatch(request.patch);
  if (!patch) return { ok: false, error: 'asset_metadata_invalid' };
  const write = (expectedRevision: number) =>
    authority.projectAssetUpdateMetadata!({ projectId, assetId, patch, expectedRevision });
  return onNewestRevision<Answer>(authority, projectId, initialRevision, write, wait);
}

function normalisedPatch(patch: AssetMetadataPatch): AssetMetadataPatch | undefined {
  const label = textOf(patch.label).trim();
  const description = textOf(patch.description).trim();
  const prompt = textOf(patch.prompt).trim();
  const tags = [...new Set((patch.tags ?? []).map((tag) => tag.trim()).filter(Boolean))];
  const isValid =
    label !== '' &&
    label.length <= LIMITS.label &&
    description.length <= LIMITS.description &&
    prompt.length <= LIMITS.prompt &&
    tags.length <= LIMITS.tags &&
    tags.every((tag) => tag.length <= LIMITS.tag);
  if (!isValid) return undefined;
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
