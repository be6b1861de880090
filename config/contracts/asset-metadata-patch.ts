// Which descriptive fields of an asset may be changed after its import, and to what.
import { projectIdFrom, requireIdentifier, requireProjectPayload } from './identifiers.ts';
import { isNonBlank, isObject, isTextUpTo, isWrittenDigest } from './json-values.ts';

export interface AssetMetadataPatch {
  label?: string;
  description?: string;
  prompt?: string;
  tags?: string[];
  /**
   * The source is tied to the keys of PROVENANCE_KEYS, so a source added to that table is allowed
   * by this type and by the check at once.
   */
  provenance?: { source: keyof typeof PROVENANCE_KEYS; [detail: string]: string };
  classification?: string;
  /** Asset ids. */
  coverCollage?: string[];
  attachments?: string[];
}

export interface AssetMetadataUpdate {
  projectId: string;
  assetId: string;
  patch: AssetMetadataPatch;
  /** Compared by the store, not here. */
  expectedRevision: unknown;
}

const PROVENANCE_KEYS = {
  'agent.suggestion': ['originalSource', 'sourceAssetId', 'sourceUrl'],
  'project-copy': ['sourceProjectId', 'sourceAssetId'],
  'model-fixed-camera-render': [
    'sourceProjectId',
    'sourceAssetId',
    'sourceSha256',
    'sourceReferenceAssetId',
    'sourceReferenceSha256',
  ],
};

/** As long as those of pages that somebody has brought something from. */
const MAX_URL = 4096;
/**
 * Only the names of these are checked here, not their values: `{ label: null }` passes, so code
 * that takes the patch can't rely on their declared types.
 */
const FREE_FIELDS = ['label', 'description', 'tags'];
/**
 * Colons and dots may follow the prefix, a slash may not: `asset:b:c` fits, `asset:a/b` doesn't.
 */
const COVER_ASSET_ID = /^asset:[A-Za-z0-9:._-]{1,120}$/;

/** In the order of the checks: the first field that fails names the fault. */
const FIELD_RULES: readonly [field: string, valid: (value: unknown) => boolean, code: string][] = [
  ['provenance', validProvenance, 'asset_metadata_provenance_invalid'],
  ['coverCollage', validCoverCollage, 'asset_metadata_cover_collage_invalid'],
  ['attachments', validAttachments, 'asset_metadata_attachments_invalid'],
  ['prompt', (value) => isTextUpTo(value, 8000), 'asset_metadata_prompt_invalid'],
  ['classification', (value) => isShortText(value, 40), 'asset_metadata_classification_invalid'],
];
/**
 * Built from the rules, so a new rule makes its field patchable without a second list to keep in
 * step.
 */
const FIELDS = new Set([...FREE_FIELDS, ...FIELD_RULES.map(([field]) => field)]);

export function assetMetadataUpdateFrom(value: unknown): AssetMetadataUpdate {
  const payload = requireProjectPayload(value);
  const assetId = requireIdentifier(payload.assetId, 'asset_id');
  const { patch, expectedRevision } = payload;
  if (!isObject(patch)) throw new Error('asset_metadata_patch_invalid');
  // Comes before any value is looked at: `{ prompt: null, artifactPath: '/x' }` is forbidden, not
  // an invalid prompt. An own `__proto__` key, as JSON.parse makes it, is listed by Object.keys
  // and refused as well.
  if (!Object.keys(patch).every((field) => FIELDS.has(field))) {
    throw new Error('asset_metadata_patch_forbidden');
  }
  for (const [field, valid, code] of FIELD_RULES) {
    // An absent field is skipped, but one that is present as undefined still goes to its check.
    if (Object.hasOwn(patch, field) && !valid(patch[field])) throw new Error(code);
  }
  return { projectId: projectIdFrom(payload), assetId, patch, expectedRevision };
}

function validProvenance(value: unknown): boolean {
  if (!isObject(value)) return false;
  const { source, ...details } = value;
  // Object.hasOwn keeps inherited names out: `toString` would be found by a plain lookup and is no
  // source.
  if (typeof source !== 'string' || !Object.hasOwn(PROVENANCE_KEYS, source)) return false;
  const allowed = PROVENANCE_KEYS[source as keyof typeof PROVENANCE_KEYS];
  // The source decides which details may stand beside it: `sourceSha256` is refused for
  // `project-copy`, however well formed. No details at all pass, as `every` holds for an empty
  // list. Keys that end in `Sha256` must be digests besides being short.
  return Object.entries(details).every(
    ([key, detail]) =>
      allowed.includes(key) &&
      isShortText(detail, key === 'sourceUrl' ? MAX_URL : 160) &&
      (!key.endsWith('Sha256') || isWrittenDigest(detail)),
  );
}

function validCoverCollage(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.length >= 2 &&
    value.length <= 4 &&
    value.every((assetId) => typeof assetId === 'string' && COVER_ASSET_ID.test(assetId))
  );
}

/**
 * An empty list passes, 33 entries don't.
 */
function validAttachments(value: unknown): boolean {
  return Array.isArray(value) && value.length <= 32 && value.every((entry) => isShortText(entry, 160));
}

/**
 * Blanks around a text are neither trimmed nor refused, and they count: ' x ' passes with a length
 * of 3, while ' ' alone fails.
 */
function isShortText(value: unknown, maxLength: number): value is string {
  return isNonBlank(value) && value.length <= maxLength;
}
