// Media that steer a local generation: which kinds a model takes, and which files of the project a request means. A worker
// reads only files whose content the project vouches for; nothing reaches it by a path or an address of a request.
import { requireIdentifier, requireProjectId } from '../../../config/contracts/identifiers.ts';
import {
  hasOnly,
  isAbsentOr,
  isObject,
  isWholeNumber,
  isWrittenDigest,
  type JsonObject,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  CONDITIONING_CAPABILITIES,
  type ConditioningCapability,
  type ConditioningKind,
  type ConditioningRole,
  MAX_CONDITIONING_ITEMS,
} from '../../../config/contracts/models/adapter-manifest.ts';
import { isPresentAsset, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { required } from '../../../config/contracts/schema.ts';
import { isPlaylistFile } from '../../assets/probe-report.ts';

/**
 * Checks the media list of a request against what the adapter takes, then turns each entry into a
 * file path with a digest, a size and a version. resolveAdapterConditioning is the whole route:
 * validateConditioningRequests runs first and looks at nothing but the request and the adapter,
 * and only then are the repository and the file storage asked. The items come back twice, with
 * paths as input for the worker and without them as provenance. Refusals made here are errors
 * whose message is a code.
 */
const KINDS: readonly unknown[] = ['image', 'video', 'audio'];
const FRAMES: readonly unknown[] = ['first-frame', 'last-frame'];
/**
 * Bounds the recursion of refuseUnresolvedMedia. The fields of the input are level 1, so a field
 * at level 17 is refused.
 */
const MAX_LEVELS = 16;
/**
 * Compared with the whole field name in lower case. "conditions" is refused only below the top
 * level, because validateConditioningRequests takes the outer one out before the scan.
 */
const MEDIA_FIELDS = new Set(
  [
    'conditions',
    'reference',
    'references',
    'referenceImage',
    'referenceImages',
    'referenceVideo',
    'referenceVideos',
    'referenceAudio',
    'referenceAudios',
    'firstFrame',
    'lastFrame',
    'firstFrameAssetId',
    'lastFrameAssetId',
  ].map((name) => name.toLowerCase()),
);
const ITEM_FIELDS = ['assetId', 'kind', 'role', 'sha256', 'size', 'contentVersion'];

/**
 * The three optional fields are claims about the content. An absent claim is not compared; a
 * present one must agree with the file.
 */
export interface ConditioningItem {
  assetId: string;
  kind: ConditioningKind;
  role: ConditioningRole;
  sha256?: string;
  size?: number;
  contentVersion?: number;
}

/** What is stored with the produced asset. */
export interface ConditioningProvenance extends Required<ConditioningItem> {}

export interface ResolvedConditioning extends ConditioningProvenance {
  path: string;
}

export interface ConditioningRequest {
  adapter: { readonly conditioning?: readonly ConditioningCapability[] };
  projectId: string;
  input?: JsonObject;
  projectRepository: {
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
  };
  fileStorage: {
    resolveAsset(projectId: string, artifactPath: string): string;
    hashFile(path: string): Promise<{ sha256: string; size: number }> | { sha256: string; size: number };
  };
}

/**
 * A missing list is read as an empty one, so an adapter that declares nothing takes no items.
 * List, entries and roles are rebuilt and frozen, so a holder of the result can't widen them.
 */
export function validateConditioningCapabilities(value: unknown = []): readonly ConditioningCapability[] {
  const code = 'model_adapter_conditioning_capabilities_invalid';
  const entries = required(CONDITIONING_CAPABILITIES, value, code);
  return Object.freeze(
    entries.map(({ kind, roles, maxItems, inputFormat }) =>
      Object.freeze({
        kind,
        roles: Object.freeze([...roles]),
        maxItems,
        ...(inputFormat && { inputFormat }),
      }),
    ),
  );
}

/** The items that a request asks for, each within what the model takes. */
export function validateConditioningRequests(
  adapter: ConditioningRequest['adapter'],
  input: unknown,
): ConditioningItem[] {
  if (!isObject(input)) throw new Error('model_adapter_input_invalid');
  // The legacy list has to leave the input before the scan, which would refuse it by its name and
  // by the "uri" of its entries. "conditioning" is put back, so its items are scanned like the
  // rest.
  const { conditions, conditioning = [], ...rest } = input;
  refuseUnresolvedMedia({ ...rest, conditioning }, 1);
  if (!Array.isArray(conditioning) || conditioning.length > MAX_CONDITIONING_ITEMS) {
    throw new Error('model_adapter_conditioning_invalid');
  }
  if (conditions !== undefined && !areLegacyConditions(conditions, conditioning.length > 0)) {
    throw new Error('model_adapter_legacy_conditions_invalid');
  }
  const capabilities = validateConditioningCapabilities(adapter.conditioning);
  const counts = new Map<unknown, number>();
  const frames = new Set<unknown>();
  for (const item of conditioning) {
    if (!hasOnly(item, ITEM_FIELDS)) throw new Error('model_adapter_conditioning_invalid');
    const { assetId, kind, role } = item;
    requireIdentifier(assetId, 'model_adapter_conditioning_asset_id');
    // Only the first capability of a kind is consulted.
    const capability = capabilities.find((entry) => entry.kind === kind);
    if (!capability?.roles.some((allowed) => allowed === role)) {
      throw new Error('model_adapter_conditioning_unsupported');
    }
    // maxItems limits a kind over all its roles: with 2 for images, a first frame and a last frame
    // pass and a third image throws.
    const count = (counts.get(kind) ?? 0) + 1;
    if (count > capability.maxItems) throw new Error('model_adapter_conditioning_count_exceeded');
    counts.set(kind, count);
    // Only the two frame roles ever enter this set, so other roles may repeat. A frame role is
    // unique across kinds too.
    if (frames.has(role)) throw new Error('model_adapter_conditioning_duplicate_frame');
    if (FRAMES.includes(role)) frames.add(role);
    // This tests only the form of the claims. They are compared with the file in
    // resolveAdapterConditioning.
    if (!hasValidClaims(item)) throw new Error('model_adapter_conditioning_identity_invalid');
  }
  // This is the array of the request itself, not a copy.
  return conditioning;
}

/** Each item becomes a file of the project whose content is what its asset says, read just now. */
export async function resolveAdapterConditioning(request: ConditioningRequest): Promise<{
  input: JsonObject & { conditioning: ResolvedConditioning[] };
  provenance: ConditioningProvenance[];
}> {
  const { adapter, input = {}, projectRepository, fileStorage } = request;
  const projectId = requireProjectId(request.projectId);
  const conditioning: ResolvedConditioning[] = [];
  // One item at a time, so the result keeps the order of the request and one file is hashed at
  // once. The first failure rejects the whole request.
  for (const item of validateConditioningRequests(adapter, input)) {
    const { assetId, kind, role } = item;
    const asset = await projectRepository.getAsset(projectId, assetId);
    if (!isPresentAsset(asset) || !asset.artifactPath || asset.assetId !== assetId) {
      throw new Error('model_adapter_conditioning_asset_unavailable');
    }
    if (asset.kind !== kind) throw new Error('model_adapter_conditioning_kind_mismatch');
    const { sha256, size, contentVersion } = asset;
    // Without a digest, a size and a version on the asset there would be nothing to hold the file
    // against.
    if (!isWrittenDigest(sha256) || !isFromOne(size) || !isFromOne(contentVersion)) {
      throw new Error('model_adapter_conditioning_identity_missing');
    }
    const path = fileStorage.resolveAsset(projectId, asset.artifactPath);
    const file = await fileStorage.hashFile(path);
    // An absent claim falls back to the measured value and so agrees. Only the claim is put in
    // lower case, which relies on hashFile answering in lower case. The version is compared with
    // the asset's, since a file has none.
    const isSame = (claim: Partial<ConditioningItem>) =>
      (claim.sha256 ?? file.sha256).toLowerCase() === file.sha256 &&
      (claim.size ?? file.size) === file.size &&
      (claim.contentVersion ?? contentVersion) === contentVersion;
    // Two comparisons: the asset's record with the file, which finds content changed on disk, and
    // then the claims of the request.
    if (!isSame({ sha256, size }) || !isSame(item)) {
      throw new Error('model_adapter_conditioning_identity_mismatch');
    }
    // Programs of models would follow it to other files, as ffmpeg does.
    if (await isPlaylistFile(path)) throw new Error('model_adapter_conditioning_kind_mismatch');
    // The spread stores the digest and size just measured, not the ones claimed.
    conditioning.push({ assetId, kind, role, path, ...file, contentVersion });
  }
  return {
    input: { ...input, conditioning },
    provenance: conditioning.map(({ path: _, ...provenance }) => provenance),
  };
}

/**
 * Goes by the names of fields and never by their values: "maskPath" or "Image_URL" is refused
 * whatever it holds. Arrays are walked as well, so objects inside lists are covered.
 */
function refuseUnresolvedMedia(value: unknown, level: number): void {
  if (typeof value !== 'object' || value === null) return;
  for (const [name, member] of Object.entries(value)) {
    if (level > MAX_LEVELS) throw new Error('model_adapter_input_invalid');
    const lower = name.toLowerCase();
    const namesMedia = /(?:path|uri|url)$/.test(lower) || MEDIA_FIELDS.has(lower);
    if (!Array.isArray(value) && namesMedia) throw new Error('model_adapter_input_external_media_denied');
    refuseUnresolvedMedia(member, level + 1);
  }
}

/** An older form of input: addresses that are handed on as they came. */
function areLegacyConditions(value: unknown, hasConditioning: boolean): boolean {
  if (!Array.isArray(value) || value.length > MAX_CONDITIONING_ITEMS) return false;
  // The two forms can't be mixed, but an empty legacy list may stand beside new items.
  if (value.length > 0 && hasConditioning) return false;
  return value.every(
    (entry) =>
      hasOnly(entry, ['type', 'uri', 'role', 'frame_index']) &&
      KINDS.includes(entry.type) &&
      isPlainHttps(entry.uri) &&
      [undefined, 'reference', 'keyframe'].includes(entry.role as string) &&
      (entry.frame_index === undefined || (isWholeNumber(entry.frame_index) && entry.frame_index >= 0)),
  );
}

function isPlainHttps(value: unknown): boolean {
  // URL.parse gives null for a text that is no address instead of throwing, and the comparison
  // below is then false. Addresses that carry a user name or password are refused.
  const address = URL.parse(textOf(value));
  return address?.protocol === 'https:' && address.username === '' && address.password === '';
}

function hasValidClaims({ sha256, size, contentVersion }: JsonObject): boolean {
  return (
    isAbsentOr(sha256, isWrittenDigest) &&
    isAbsentOr(size, isFromOne) &&
    isAbsentOr(contentVersion, isFromOne)
  );
}

/**
 * Zero is refused, so an empty file never counts as a valid asset.
 */
const isFromOne = (value: unknown): value is number => isWholeNumber(value) && value >= 1;
