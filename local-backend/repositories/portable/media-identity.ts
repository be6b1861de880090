// Which asset of a project an object shows, also where it names only the place of a file. Without paths a project file
// keeps such links by asset id.
import { hash } from 'node:crypto';
import { isAbsolute, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';
import { validAssetId } from '../../../config/canvas-model/kinds/asset-fields.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { isLocationKey, isMediaLocation } from './portable-values.ts';

/** What a key stands for; null where several assets claim it. */
type AssetIds = ReadonlyMap<string, string | null>;

export interface MediaIdentityContext {
  readonly assets: ReadonlyMap<string, JsonObject>;
  /** By where their files lie. */
  readonly locations: AssetIds;
  /** By the ids of the media library around the object. */
  readonly media: AssetIds;
}

const GENERATED_MISSING_ID = /^asset:missing:[a-f0-9]{24}$/;
const NO_MEDIA: AssetIds = new Map();

/** The id of media that a file knows only by the place in the canvas where they stood: always the same for one place. */
export const missingAssetId = (identity: string): string =>
  `asset:missing:${hash('sha256', identity).slice(0, 24)}`;

export const isMissingAssetId = (value: unknown): boolean =>
  typeof value === 'string' && GENERATED_MISSING_ID.test(value);

export function mediaIdentityContext(assets: readonly unknown[]): MediaIdentityContext {
  const known = new Map<string, JsonObject>();
  const locations = new Map<string, string | null>();
  for (const asset of assets) {
    if (!isObject(asset) || !validAssetId(asset.assetId)) continue;
    const { assetId } = asset;
    known.set(assetId, asset);
    if (isMissingAssetId(assetId)) continue;
    for (const location of [asset.artifactPath, asset.url].map(locationIdentity)) {
      if (location !== undefined) claim(locations, location, assetId);
    }
  }
  return { assets: known, locations, media: NO_MEDIA };
}

/** The same without the media library of an object that was left behind. */
export const outsideMediaLibrary = (context: MediaIdentityContext): MediaIdentityContext => ({
  ...context,
  media: NO_MEDIA,
});

/** The context of an object and of all that lies in it. */
export function scopedMediaContext(value: JsonObject, context: MediaIdentityContext): MediaIdentityContext {
  const { mediaLibrary } = value;
  const items = isObject(mediaLibrary) ? mediaLibrary.items : mediaLibrary;
  if (!Array.isArray(items)) return context;
  const own = new Map<string, string | null>();
  for (const item of items) {
    if (!isObject(item) || typeof item.id !== 'string') continue;
    claim(own, item.id, resolveMediaIdentity(item, outsideMediaLibrary(context)) ?? null);
  }
  return { ...context, media: new Map([...context.media, ...own]) };
}

export function resolveMediaIdentity(value: JsonObject, context: MediaIdentityContext): string | undefined {
  const declared = declaredIdentity(value);
  if (declared) return declared;
  const { mediaId } = value;
  if (typeof mediaId === 'string' && context.media.has(mediaId))
    return context.media.get(mediaId) ?? undefined;
  const found = new Set(
    locationFields(value)
      .map((field) => context.locations.get(locationIdentity(value[field]) ?? ''))
      .filter((assetId) => typeof assetId === 'string'),
  );
  return found.size === 1 ? [...found][0] : undefined;
}

/** The members of an object that say where its medium lies. */
export const locationFields = (value: JsonObject): string[] =>
  Object.keys(value).filter((key) => isLocationKey(key) && isMediaLocation(value[key]));

function declaredIdentity(value: JsonObject): string | undefined {
  const { assetId, assetSourceId, canvasAssetId, referenceAssetId, sourceAssetId } = value;
  return [
    assetId,
    assetSourceId,
    canvasAssetId,
    objectOf(value.metadata).canvasAssetId,
    referenceAssetId,
    sourceAssetId,
  ].find((id): id is string => validAssetId(id) && !isMissingAssetId(id));
}

function locationIdentity(value: unknown): string | undefined {
  if (!isMediaLocation(value) || /^(?:blob|data):/i.test(value)) return undefined;
  let path = value;
  if (/^file:/i.test(value)) {
    try {
      path = fileURLToPath(value);
    } catch {
      return undefined;
    }
  }
  if (!isAbsolute(path)) return path;
  return process.platform === 'win32' ? normalize(path).toLowerCase() : normalize(path);
}

function claim(ids: Map<string, string | null>, key: string, assetId: string | null): void {
  ids.set(key, ids.has(key) && ids.get(key) !== assetId ? null : assetId);
}
