// What the project keeps about the subject of a picture: masks that can be corrected, and what the last selection has left.
import { type JsonObject, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { ExactAsset } from '../../../../config/contracts/media/image-processing/checks.ts';
import type { ForegroundMaskBinding } from '../../../../config/contracts/media/image-processing/foreground.ts';
import {
  certifiedSelection,
  type ForegroundEditorSettings,
  transitionImageForegroundEditing,
} from '../../../../config/contracts/media/image-processing/foreground-editing.ts';
import { isPresentAsset, type ProjectAsset } from '../../../../config/contracts/project-asset.ts';

export interface ForegroundSource {
  /** The picture that is shown. */
  picture: ProjectAsset | undefined;
  /** Everything in the project, hidden files too. */
  assets: readonly ProjectAsset[];
}

export const provenanceOf = (asset: ProjectAsset | undefined): JsonObject => objectOf(asset?.provenance);

const isLive = (asset: ProjectAsset): boolean => isPresentAsset(asset) && Boolean(asset.sha256);

/** The masks that belong to exactly this picture, the newest first. */
export function foregroundMasks({ picture, assets }: ForegroundSource): ProjectAsset[] {
  if (!picture?.sha256) return [];
  const isOfPicture = (asset: ProjectAsset) => {
    const made = provenanceOf(asset);
    const isFrom = made.sourceAssetId === picture.assetId && made.sourceSha256 === picture.sha256;
    return isFrom && (made.internalForegroundMask === true || made.outputRole === 'foreground');
  };
  return assets
    .filter((asset) => asset.mimeType === 'image/png' && isLive(asset) && isOfPicture(asset))
    .toSorted((one, other) => (other.createdAt ?? 0) - (one.createdAt ?? 0));
}

const maskKindOf = (mask: ProjectAsset): ForegroundMaskBinding['maskKind'] =>
  provenanceOf(mask).internalForegroundMask === true ? 'continuous-mask' : 'existing-result-alpha';

/** No mask has such an id. */
export const BY_MARKS = 'marks';

/**
 * Without a mask the subject is found anew, or from what the user marks. Nothing changes while one of the two files has no
 * fingerprint.
 */
export function chooseForegroundMaskSource(
  settings: ForegroundEditorSettings,
  source: ForegroundSource,
  maskAssetId: string | undefined,
): ForegroundEditorSettings {
  const { picture, assets } = source;
  const context = { source: picture };
  if (!maskAssetId) return transitionImageForegroundEditing(settings, { kind: 'automatic' }, context);
  if (maskAssetId === BY_MARKS) {
    const unbound = settings.foregroundCorrections
      ? transitionImageForegroundEditing(settings, { kind: 'automatic' }, context)
      : settings;
    return transitionImageForegroundEditing(unbound, { kind: 'mode', refine: true }, context);
  }
  const mask = assets.find(({ assetId }) => assetId === maskAssetId);
  if (!picture?.sha256 || !mask?.sha256) return settings;
  const { foregroundCorrections: bound } = settings;
  const isBound =
    bound?.sourceAssetId === picture.assetId &&
    bound.sourceSha256 === picture.sha256 &&
    bound.baseMaskAssetId === mask.assetId &&
    bound.baseMaskSha256 === mask.sha256;
  if (isBound) return settings;
  const binding: ForegroundMaskBinding = {
    version: 1,
    sourceAssetId: picture.assetId,
    sourceSha256: picture.sha256,
    baseMaskAssetId: mask.assetId,
    baseMaskSha256: mask.sha256,
    maskKind: maskKindOf(mask),
    strokes: [],
  };
  return transitionImageForegroundEditing(settings, { kind: 'mask', binding }, context);
}

/** Who chose to mark the subject before the picture was known to this page marks it as soon as it is. */
export function withMarksBegun(
  settings: ForegroundEditorSettings,
  source: ForegroundSource,
): ForegroundEditorSettings {
  const { foregroundRefine, foregroundSelection, foregroundCorrections } = settings;
  const isBegun = foregroundSelection !== undefined || foregroundCorrections !== undefined;
  if (foregroundRefine !== true || isBegun || !source.picture) return settings;
  return chooseForegroundMaskSource(settings, source, BY_MARKS);
}

/** A file that the run has kept which made this picture. */
export function foregroundEvidenceAsset(
  { picture, assets }: ForegroundSource,
  role: string,
): ExactAsset | undefined {
  const batchId = textOf(objectOf(provenanceOf(picture).foregroundContinuation).batchId);
  if (!batchId) return undefined;
  const found = assets.find((asset) => {
    const made = provenanceOf(asset);
    return (
      isLive(asset) &&
      made.internalImageProcessingEvidence === true &&
      made.evidenceRole === role &&
      asset.assetId.startsWith(`asset:transform_${batchId}_`)
    );
  });
  return found && { assetId: found.assetId, sha256: found.sha256! };
}

/** Whether what the settings go on from is there, unchanged, and belongs to the picture. */
export function isForegroundVerified(settings: ForegroundEditorSettings, source: ForegroundSource): boolean {
  const { picture, assets } = source;
  const { foregroundCorrections: binding, foregroundSelection: selection } = settings;
  if (binding) {
    const mask = foregroundMasks(source).find(({ assetId }) => assetId === binding.baseMaskAssetId);
    const isSame =
      mask?.sha256 === binding.baseMaskSha256 &&
      maskKindOf(mask) === binding.maskKind &&
      binding.sourceAssetId === picture?.assetId &&
      binding.sourceSha256 === picture.sha256;
    if (!isSame) return false;
  }
  if (!selection?.state) return true;
  const { state } = selection;
  const stateAsset = assets.find(({ assetId }) => assetId === state.assetId);
  return stateAsset !== undefined && certifiedSelection(selection, picture, stateAsset as JsonObject);
}
