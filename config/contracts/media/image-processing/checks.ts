// The small checks that the recipes of image processing are made of.
import { type FailureValues, failure, finding } from '../../failure.ts';
import { hasOnly, isDigest, isFiniteNumber } from '../../json-values.ts';
import type { PICTURE_SETTING_MESSAGES } from '../../messages/picture-settings.ts';

export type PictureSettingFault = keyof typeof PICTURE_SETTING_MESSAGES;

/** All faults share one code, by which callers know them; the reason says which it is. */
export const refused = (fault: PictureSettingFault, values?: FailureValues): Error =>
  failure('IMAGE_PROCESSING_SETTINGS_INVALID', { reason: finding(fault, values) });

export function requireWithin(
  value: unknown,
  minimum: number,
  maximum: number,
  fault: PictureSettingFault,
): number {
  if (isFiniteNumber(value) && value >= minimum && value <= maximum) return value;
  throw refused(fault);
}

export const isAssetName = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith('asset:') && value.length <= 256;

/** A file of the project, named together with its content. */
export interface ExactAsset {
  assetId: string;
  sha256: string;
}

export function exactAsset(value: unknown): ExactAsset | undefined {
  if (!hasOnly(value, ['assetId', 'sha256'])) return undefined;
  const { assetId, sha256 } = value;
  return isAssetName(assetId) && isDigest(sha256) ? { assetId, sha256 } : undefined;
}
