// The one table of the fields in which nodes hold ids of project media. Whoever looks for media, re-points them or
// counts who uses them follows it.
import { IDENTIFIER } from '../../contracts/identifiers.ts';
import type { MediaKind } from './node-kind.ts';

export const ASSET_ID = IDENTIFIER;

export function validAssetId(value: unknown): value is string {
  return typeof value === 'string' && ASSET_ID.test(value);
}

/** Members that hold one asset id wherever they appear in a node's data. */
export const MEDIA_ASSET_ID_FIELDS: ReadonlySet<string> = new Set([
  'assetId',
  'assetSourceId',
  'sourceAssetId',
  'referenceAssetId',
  'replacementAssetId',
  'canvasAssetId',
  'baseMaskAssetId',
  'lutAssetId',
]);

/** Members whose name says what kind of media they hold, whatever stands around them. */
export const FIXED_KIND_FIELDS: ReadonlyMap<string, MediaKind> = new Map([
  ['lutAssetId', 'file'],
  ['recipeAssetId', 'file'],
  ['audioAssetId', 'audio'],
  ['avatarAssetId', 'image'],
]);

export const ASSET_ID_LISTS: ReadonlySet<string> = new Set([
  'assetIds',
  'referenceAssetIds',
  'assetMissingIds',
]);

/** Recipes hold typed identities, not addresses: references are found in them, but nothing is written there. */
export const OPAQUE_MEDIA_RECIPE_FIELDS: ReadonlySet<string> = new Set([
  'editorSettings',
  'mediaProductSelection',
  'modelParameterIntent',
  'generationRecipe',
  'foregroundContinuation',
  'imageLayer',
  'motionProject',
  'audioDialogueDraft',
  'audioDialogueTake',
]);
