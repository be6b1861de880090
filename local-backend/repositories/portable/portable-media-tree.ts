// Data that shows media, without their places: each object that lost one keeps the id of its asset, and the names of the
// members that an import fills again.
import { validAssetId } from '../../../config/canvas-model/kinds/asset-fields.ts';
import { mediaKind } from '../../../config/canvas-model/kinds/media-references.ts';
import type { MediaKind } from '../../../config/canvas-model/kinds/node-kind.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import {
  isMissingAssetId,
  locationFields,
  type MediaIdentityContext,
  missingAssetId,
  resolveMediaIdentity,
  scopedMediaContext,
} from './media-identity.ts';
import {
  isAuthoredKey,
  isSettings,
  portableMembers,
  portableValue,
  requireNesting,
} from './portable-values.ts';

export interface MediaTreePlace {
  /** Tells this place from every other one, in each export alike. */
  identity: string;
  fallbackKind: MediaKind;
  depth: number;
  /** Whether the outermost object shows no medium of its own. */
  skipRoot?: boolean;
}

export function portableMediaTree(
  value: unknown,
  place: MediaTreePlace,
  context: MediaIdentityContext,
): unknown {
  const { identity, fallbackKind, depth, skipRoot } = place;
  if (typeof value !== 'object' || value === null) return portableValue(value, depth);
  requireNesting(depth);
  if (Array.isArray(value)) {
    // A list that names its entries by their place must not shrink.
    return value.map(
      (element, index) =>
        portableMediaTree(
          element,
          { identity: `${identity}:${index}`, fallbackKind, depth: depth + 1 },
          context,
        ) ?? null,
    );
  }
  const source = value as JsonObject;
  const scoped = scopedMediaContext(source, context);
  const kind = mediaKind(source, fallbackKind);
  const result = portableMembers(source, depth, (key, member) =>
    typeof member !== 'object' || member === null || isAuthoredKey(key)
      ? portableValue(member, depth + 1, isAuthoredKey(key))
      : portableMediaTree(
          member,
          { identity: `${identity}:${key}`, fallbackKind: kindByKey(key) ?? kind, depth: depth + 1 },
          scoped,
        ),
  );
  delete result.assetMissing;
  delete result.assetMissingIds;
  if (!skipRoot) markMedia(result, source, identity, kind, scoped);
  return result;
}

/** The kind that an asset's own record says, or else looks like. */
export function assetKind(asset: JsonObject): MediaKind {
  const { kind } = asset;
  return kind === 'image' || kind === 'video' || kind === 'audio' || kind === 'file'
    ? kind
    : mediaKind(asset);
}

function markMedia(
  result: JsonObject,
  source: JsonObject,
  identity: string,
  kind: MediaKind,
  context: MediaIdentityContext,
): void {
  const lost = locationFields(source);
  const resolved = resolveMediaIdentity(source, context);
  const marked: unknown[] | undefined = Array.isArray(result.assetUrlFields)
    ? result.assetUrlFields
    : undefined;
  if (lost.length === 0 && !marked && !(resolved && isMediaLink(source))) return;
  const present = result.assetId ?? result.assetSourceId;
  if (!validAssetId(present) || isMissingAssetId(present)) {
    result.assetId = resolved || result.assetId || missingAssetId(identity);
  }
  result.assetUrlFields = [...new Set([...(marked ?? []), ...lost])];
  const asset = context.assets.get(String(result.assetId));
  result.assetMediaKind = asset ? assetKind(asset) : kind;
}

function isMediaLink(source: JsonObject): boolean {
  return (
    typeof source.mediaId === 'string' ||
    Boolean(source.canvasAssetId) ||
    Boolean(objectOf(source.metadata).canvasAssetId)
  );
}

function kindByKey(key: string): MediaKind | undefined {
  if (/assetViews|image/i.test(key)) return 'image';
  if (/audio/i.test(key)) return 'audio';
  return /video/i.test(key) ? 'video' : undefined;
}

/** Whether an object, or one within it, says where a medium lies. */
export function holdsLocation(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(holdsLocation);
  if (!isObject(value)) return false;
  return (
    locationFields(value).length > 0 ||
    Object.entries(value).some(([key, member]) => !isSettings(key, member) && holdsLocation(member))
  );
}
