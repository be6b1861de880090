// The small checks that the recipes of image processing are made of.
import { failure } from '../../failure.ts';
import { hasOnly, isDigest, isFiniteNumber } from '../../json-values.ts';

/** The sentence is what people and agents read, as it stands. */
export const refused = (sentence: string): Error =>
  failure('IMAGE_PROCESSING_SETTINGS_INVALID', { text: `图片处理：${sentence}` });

export function requireWithin(value: unknown, minimum: number, maximum: number, label: string): number {
  if (isFiniteNumber(value) && value >= minimum && value <= maximum) return value;
  throw refused(`${label}超出范围。`);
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
