// A lore anchor pins a recurring character or scene to reference images among the project's assets. Its views keep
// the content they were first bound to, so that a replaced image shows as drift.
import { IDENTIFIER } from '../../contracts/identifiers.ts';
import {
  isDigest,
  isFiniteNumber,
  isNonBlank,
  isObject,
  isWholeNumber,
  type JsonObject,
  objectOf,
} from '../../contracts/json-values.ts';
import { isPresentAsset, type ProjectAsset } from '../../contracts/project-asset.ts';

/**
 * Digest and version are missing until the view has been bound once; from then on they say which
 * content was meant.
 */
export interface LoreReferenceView {
  view: LoreView;
  assetId: string;
  sha256?: string;
  contentVersion?: number;
}

interface CommonLoreAnchor<View> {
  canonicalId: string;
  version: number;
  assetViews: View[];
  constraints: string[];
}

export interface CharacterAnchor<View = LoreReferenceView> extends CommonLoreAnchor<View> {
  kind: 'character';
  role: CharacterRole;
  appearance?: string;
  faceIdSlot?: string;
  loraSlot?: string;
  loraTrigger?: string;
  faceIdWeight?: number;
}

export interface SceneAnchor<View = LoreReferenceView> extends CommonLoreAnchor<View> {
  kind: 'scene';
  location?: string;
  time?: string;
  weather?: string;
  lighting?: string;
  layout?: string;
}

export type LoreAnchor<View = LoreReferenceView> = CharacterAnchor<View> | SceneAnchor<View>;

/**
 * The inherited digest and version stay the pinned ones. The actual ones are added only when the
 * view is stale.
 */
export interface BoundLoreView extends LoreReferenceView {
  actualSha256?: string;
  actualContentVersion?: number;
  stale: boolean;
}

/**
 * The actual version is required because an asset without one counts as version 1; the other
 * values appear only when known.
 */
export interface LoreDriftIssue {
  code: 'lore_anchor_asset_stale';
  assetId: string;
  expectedSha256?: string;
  actualSha256?: string;
  expectedVersion?: number;
  actualVersion: number;
}

export type MaterializedLoreAnchor = LoreAnchor<BoundLoreView> & {
  stale: boolean;
  issues: LoreDriftIssue[];
};

export type CharacterRole = (typeof CHARACTER_ROLES)[number];
export type LoreView = (typeof VIEWS)[number];

export const CHARACTER_ROLES = [
  'male-lead',
  'female-lead',
  'male-support',
  'female-support',
  'antagonist',
  'supporting',
  'custom',
] as const;
/**
 * The order matters: plain asset ids take their views from the first three entries by position.
 */
export const VIEWS = ['front', 'side', 'back', 'top', 'custom'] as const;

const MAX_VIEWS = 6;
const MAX_CONSTRAINTS = 32;
const ASSET_ID = /^asset:[A-Za-z0-9:_-]+$/;
const SLOT_LIMITS = { faceIdSlot: 200, loraSlot: 200, loraTrigger: 200 };
const SCENE_LIMITS = { location: 500, time: 200, weather: 200, lighting: 500, layout: 4000 };

/** The canonical form, with its members in a fixed order; the first rule that fails names the fault. */
export function normalizeLoreAnchor(raw: unknown): LoreAnchor {
  // The kind is checked before anything else, as it decides which members are read at all.
  if (!isObject(raw) || (raw.kind !== 'character' && raw.kind !== 'scene')) {
    throw new Error('lore_anchor_invalid');
  }
  // An empty assetViews list is refused even if assetIds is filled, because only null or undefined
  // falls through to the ids.
  const assetViews = normalizeViews(raw.assetViews ?? raw.assetIds);
  const canonicalId = String(raw.canonicalId ?? '').trim();
  if (!IDENTIFIER.test(canonicalId)) throw new Error('lore_anchor_canonical_id_invalid');
  const common = {
    canonicalId,
    version: isVersion(raw.version) ? raw.version : 1,
    assetViews,
    constraints: normalizeConstraints(raw.constraints),
  };
  // Only the members of its own kind are copied, so a location on a character or a role on a scene
  // is dropped without an error.
  return raw.kind === 'character'
    ? { kind: raw.kind, ...common, ...characterMembers(raw) }
    : { kind: raw.kind, ...common, ...cutTexts(raw, SCENE_LIMITS) };
}

/** Binds each view to its asset as it is now; an asset that has changed since is reported, not refused. */
export function materializeLoreAnchor(
  anchor: unknown,
  assetsById: ReadonlyMap<string, ProjectAsset> = new Map(),
): MaterializedLoreAnchor {
  // Normalizing first means that a bound anchor can be bound again: its stale marks and issues are
  // dropped and worked out afresh, while the pinned digest and version survive.
  const canonical = normalizeLoreAnchor(anchor);
  const issues: LoreDriftIssue[] = [];
  const assetViews = canonical.assetViews.map((view): BoundLoreView => {
    const asset = assetsById.get(view.assetId);
    // A single missing asset fails the whole anchor, since a view without an asset has nothing to
    // be compared with.
    if (!isPresentAsset(asset)) throw new Error('lore_anchor_asset_unavailable');
    const { sha256 } = asset;
    const contentVersion = asset.contentVersion ?? 1;
    // Digests are compared only if both sides have one. The version counts by itself: pinned at 3
    // with the asset at 4 is stale even when the digests agree. A view that was never bound has
    // neither and can't be stale.
    const stale =
      Boolean(view.sha256 && sha256 && view.sha256 !== sha256) ||
      (view.contentVersion !== undefined && view.contentVersion !== contentVersion);
    if (stale) {
      issues.push({
        code: 'lore_anchor_asset_stale',
        assetId: view.assetId,
        ...(view.sha256 && { expectedSha256: view.sha256 }),
        ...(sha256 && { actualSha256: sha256 }),
        ...(view.contentVersion && { expectedVersion: view.contentVersion }),
        actualVersion: contentVersion,
      });
    }
    // The pinned digest wins over the current one. Taking the current one would hide the drift at
    // the next binding.
    const pinnedSha256 = view.sha256 ?? sha256;
    return {
      view: view.view,
      assetId: view.assetId,
      ...(pinnedSha256 && { sha256: pinnedSha256 }),
      contentVersion: view.contentVersion ?? contentVersion,
      ...(stale && { ...(sha256 && { actualSha256: sha256 }), actualContentVersion: contentVersion }),
      stale,
    };
  });
  return { ...canonical, assetViews, stale: issues.length > 0, issues };
}

function normalizeViews(entries: unknown): LoreReferenceView[] {
  if (!Array.isArray(entries) || entries.length < 1 || entries.length > MAX_VIEWS) {
    throw new Error('lore_anchor_asset_views_invalid');
  }
  // Shared by all entries of one call, so the same asset is refused even under two different
  // views.
  const seen = new Set<string>();
  return entries.map((entry, index) => {
    // Plain ids are the three usual views, in their order.
    const named =
      typeof entry === 'string' ? { view: index < 3 ? VIEWS[index] : 'custom', assetId: entry } : entry;
    const { view, assetId, sha256, contentVersion } = objectOf(named);
    if (!isOneOf(VIEWS, view) || typeof assetId !== 'string' || !ASSET_ID.test(assetId)) {
      throw new Error('lore_anchor_asset_view_invalid');
    }
    if (seen.has(assetId)) throw new Error('lore_anchor_asset_duplicate');
    seen.add(assetId);
    // A malformed digest or version is left out rather than refused, and the view then counts as
    // not yet bound in that respect.
    return {
      view,
      assetId,
      ...(isDigest(sha256) && { sha256 }),
      ...(isVersion(contentVersion) && { contentVersion }),
    };
  });
}

function normalizeConstraints(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  // Blank entries are removed before the cut, so they don't use up any of the 32 places.
  return value
    .filter(isNonBlank)
    .slice(0, MAX_CONSTRAINTS)
    .map((constraint) => constraint.trim().slice(0, 500));
}

function characterMembers(raw: JsonObject): Omit<CharacterAnchor, 'kind' | keyof CommonLoreAnchor<unknown>> {
  const role = String(raw.role ?? 'custom');
  if (!isOneOf(CHARACTER_ROLES, role)) throw new Error('lore_anchor_character_role_invalid');
  // Numeric text is accepted, so "0.5" becomes 0.5; only undefined counts as not given.
  const faceIdWeight = raw.faceIdWeight === undefined ? undefined : Number(raw.faceIdWeight);
  // Both ends of the range are allowed: 0 and 2 pass, 2.01 doesn't. Text that isn't a number
  // becomes NaN and fails here, too.
  if (faceIdWeight !== undefined && (!isFiniteNumber(faceIdWeight) || faceIdWeight < 0 || faceIdWeight > 2)) {
    throw new Error('lore_anchor_face_weight_invalid');
  }
  // Slots are trimmed and left out when blank, unlike the texts from cutTexts, which keep their
  // spaces.
  const slots = Object.entries(SLOT_LIMITS).flatMap(([slot, limit]) => {
    const text = raw[slot];
    return isNonBlank(text) ? [[slot, text.trim().slice(0, limit)]] : [];
  });
  return {
    role,
    ...cutTexts(raw, { appearance: 4000 }),
    ...Object.fromEntries(slots),
    ...(faceIdWeight !== undefined && { faceIdWeight }),
  };
}

/**
 * Members that aren't strings are skipped without an error, and longer texts are cut to their
 * limit. The order of `limits` sets the order of the result.
 */
function cutTexts(raw: JsonObject, limits: Record<string, number>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(limits).flatMap(([member, limit]) => {
      const text = raw[member];
      return typeof text === 'string' ? [[member, text.slice(0, limit)]] : [];
    }),
  );
}

/**
 * Versions start at 1, so a valid one is never falsy and can be tested for by truth alone.
 */
function isVersion(value: unknown): value is number {
  return isWholeNumber(value) && value >= 1;
}

/**
 * The cast only satisfies the parameter type of includes; the comparison itself works for a value
 * of whatever type.
 */
function isOneOf<T extends string>(allowed: readonly T[], value: unknown): value is T {
  return allowed.includes(value as T);
}
