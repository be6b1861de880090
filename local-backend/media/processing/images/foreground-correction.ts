/*
 * Masks and saved selections that a request goes on from. They are taken only as files of the same project, named with their
 * content, and looked at again right before the result is saved. A cut-out that is refined is worked on in the picture that it
 * was made from: the certificate that both share leads there, never a guess about what the cut-out may come from.
 */
import {
  isDigest,
  isObject,
  isSameText,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
} from '../../../../config/contracts/json-values.ts';
import type { ExactAsset } from '../../../../config/contracts/media/image-processing/checks.ts';
import type {
  ForegroundEdgeRefinement,
  ForegroundMaskBinding,
  ForegroundSelection,
} from '../../../../config/contracts/media/image-processing/foreground.ts';
import { normalizeImageProcessingSettings } from '../../../../config/contracts/media/image-processing/recipe.ts';
import type { ForegroundReferenceReport } from '../../../../config/contracts/media/media-inspection.ts';
import {
  contentVersionOf,
  isPresentAsset,
  type ProjectAsset,
} from '../../../../config/contracts/project-asset.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { smallTextOf } from '../../../files/path-facts.ts';
import type { ProjectFileStorage } from '../../../files/project-file-storage.ts';
import type {
  BoundFile,
  ForegroundMaskSource,
  PictureSize,
} from '../../runtimes/images/operation-adapter.ts';

/**
 * What is needed to look up an asset of the project and find its file.
 */
export interface ProjectFiles {
  readonly projectId: string;
  readonly repository: {
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
  };
  readonly storage: Pick<ProjectFileStorage, 'resolveAsset'>;
}

interface Size {
  readonly width?: number | undefined;
  readonly height?: number | undefined;
}

export interface CorrectionInput extends ProjectFiles {
  readonly actionId: string;
  readonly settings: JsonObject;
  /** That the tool is applied to. */
  readonly asset: ProjectAsset;
  /** As people see it, when it was measured. */
  readonly dimensions?: Size | undefined;
}

/** Ties a cut-out and the selection behind it to the picture that they were made from. */
export interface ForegroundContinuation {
  readonly version: 1;
  /** Of the assets that were saved together. */
  readonly batchId: string;
  /**
   * `encodedDimensions` is the size of the source file where it differs from the pixels that were
   * worked on; without it `dimensions` stands for both.
   */
  readonly source: ContinuedFile & { readonly encodedDimensions?: readonly number[]; readonly kind: 'image' };
  readonly result: ContinuedFile & { readonly kind: 'image' };
  readonly state: ContinuedFile & { readonly kind: 'file' };
  /** Of the pixels that were worked on. */
  readonly dimensions: readonly number[];
  /**
   * Both evidence files are optional here. When they are named, an edge refinement has to bring
   * exactly these; when not, the batch and the provenance have to tie them to the cut-out.
   */
  readonly instance?: ExactAsset;
  readonly executionInput?: ExactAsset;
}

interface ContinuedFile extends ExactAsset {
  /**
   * Checked beside the hash, so an asset whose version has moved on counts as changed even when
   * its bytes are the same.
   */
  readonly contentVersion: number;
}

type NativeState = Pick<ForegroundMaskSource, 'selectionState' | 'executionSource'>;

/**
 * Stands in for a mask whose provenance names no preprocessing version.
 */
const LEGACY_PREPROCESSING = 'legacy-saved-binary-alpha-unknown-preprocessing';
const MAX_EXECUTION_INPUT_BYTES = 512 * 1024;
/**
 * The actions whose `foreground` output may be gone on from with a certificate.
 */
const CUT_OUTS: readonly unknown[] = ['image.remove-bg', 'image.layers'];

/**
 * Looks only at whether there is an object. Its members are checked in `requireCertificate`, which
 * has to run before they are relied on.
 */
const continuationOf = (asset: ProjectAsset): ForegroundContinuation | undefined => {
  const { foregroundContinuation } = objectOf(asset.provenance);
  return isObject(foregroundContinuation)
    ? (foregroundContinuation as unknown as ForegroundContinuation)
    : undefined;
};

/**
 * Exactly two whole numbers above zero: [100, 50] passes, [100, 0] and [100] do not.
 */
const isSize = (value: unknown): value is [number, number] =>
  Array.isArray(value) && value.length === 2 && value.every((side) => isWholeNumber(side) && side > 0);

/** Nothing when a request names no earlier mask or selection. */
export async function resolveForegroundCorrection(
  input: CorrectionInput,
): Promise<ForegroundMaskSource | undefined> {
  const { actionId, settings, asset } = input;
  // The settings are stored as they were given, so the recipe is made from them again here and the
  // checks work on its normalized form.
  const recipe = normalizeImageProcessingSettings(actionId, settings);
  const binding = recipe.foregroundCorrections as ForegroundMaskBinding | undefined;
  const selection = recipe.foregroundSelection as ForegroundSelection | undefined;
  // Without a saved state this stays undefined, and a selection by hints alone needs no earlier
  // file.
  const native = selection?.state && (await nativeStateSource(selection.state, input));
  // An edge refinement ends here, so a mask binding in the same recipe is not looked at.
  if (recipe.foregroundEdgeRefinement) {
    const refinement = recipe.foregroundEdgeRefinement as ForegroundEdgeRefinement;
    return { ...native, edgeRefinement: await refinedEdge(refinement, selection!, native, input) };
  }
  if (!binding) return native;
  // The binding names the picture by id and hash. A correction that was drawn for other bytes of
  // the same asset is refused.
  if (binding.sourceAssetId !== asset.assetId || binding.sourceSha256 !== asset.sha256) {
    throw new Error('FOREGROUND_CORRECTION_SOURCE_CHANGED');
  }
  const mask = await input.repository.getAsset(input.projectId, binding.baseMaskAssetId);
  if (!isPresentAsset(mask) || mask.sha256 !== binding.baseMaskSha256 || mask.mimeType !== 'image/png') {
    throw new Error('FOREGROUND_CORRECTION_MASK_CHANGED');
  }
  const made = objectOf(mask.provenance);
  const isContinuous = made.internalForegroundMask === true;
  // Has to agree in both directions: a continuous mask must carry the internal mark that
  // `maskPlan` sets in its provenance, and any other kind must not carry it.
  if (isContinuous !== (binding.maskKind === 'continuous-mask')) {
    throw new Error('FOREGROUND_CORRECTION_MASK_KIND_CHANGED');
  }
  // A continuous mask must have been made from this very picture. Otherwise the mask may be the
  // picture itself, or a foreground that was cut from it.
  const belongs = isContinuous
    ? made.sourceAssetId === asset.assetId && made.sourceSha256 === asset.sha256
    : mask.assetId === asset.assetId ||
      (made.sourceAssetId === asset.assetId && made.outputRole === 'foreground');
  if (!belongs) throw new Error('FOREGROUND_CORRECTION_MASK_SOURCE_MISMATCH');
  const { foregroundModelSha256: modelSha256, foregroundPreprocessingVersion } = made;
  return {
    ...fileOf(mask, input),
    kind: binding.maskKind,
    ...(isDigest(modelSha256) && { modelSha256 }),
    preprocessingVersion: String(foregroundPreprocessingVersion ?? LEGACY_PREPROCESSING),
    ...native,
  };
}

/** Throws when anything has changed that the result was made of. */
export async function foregroundCorrectionValidator(
  input: CorrectionInput & { readonly sourcePath?: string },
  maskSource: ForegroundMaskSource | undefined,
): Promise<void> {
  const state = maskSource?.selectionState;
  // The record may be unchanged while the file is not, so the saved state is hashed again first.
  if (state) await requireBytes([state], 'OBJECT_MATTE_NATIVE_STATE_CHANGED');
  const { asset, sourcePath, settings } = input;
  const fresh = await input.repository.getAsset(input.projectId, asset.assetId);
  // Presence, hash and version are compared with the record that the work began with; an asset
  // that was removed meanwhile fails too.
  const isSame =
    isPresentAsset(fresh) &&
    fresh.sha256 === asset.sha256 &&
    contentVersionOf(fresh) === contentVersionOf(asset);
  if (!isSame) throw new Error('FOREGROUND_CORRECTION_SOURCE_CHANGED');
  // With an execution source the files are hashed while everything is resolved again below.
  // Without one nothing else would read the picture, so its bytes are checked here.
  if (settings.foregroundSelection && sourcePath && !maskSource?.executionSource) {
    const processed = { path: sourcePath, sha256: String(asset.sha256) };
    await requireBytes([processed], 'OBJECT_MATTE_CONTINUATION_BYTES_CHANGED');
  }
  // Everything is resolved once more from the fresh record and compared with what the work was
  // done with. A path, hash or version that differs stops the saving, and so does any check that
  // throws on the way.
  const again = await resolveForegroundCorrection({ ...input, asset: fresh });
  if (!isSameText(again, maskSource)) throw new Error('FOREGROUND_CORRECTION_MASK_CHANGED');
}

/** The picture that a saved selection was made on. Only looks. */
export async function resolveForegroundReference(
  input: StateInput & { readonly state: ExactAsset; readonly dimensions: PictureSize },
): Promise<ForegroundReferenceReport['reference']> {
  const { asset, state, dimensions } = input;
  const { selectionState, executionSource } = await nativeStateSource(state, input);
  // The bytes of the original, the cut-out and the state were already hashed in
  // `continuationSource`, so they are not read again.
  if (executionSource) {
    const { assetId, sha256, contentVersion } = executionSource;
    // The size of the pixels that were worked on, not the encoded size; `requireCertificate` has
    // made sure that it is a pair.
    const [width, height] = executionSource.dimensions as [number, number];
    return { assetId, sha256, contentVersion, width, height };
  }
  // The state was made on this asset itself, and on this path nothing has hashed a file yet.
  const file = fileOf(asset, input);
  await requireBytes([selectionState!, file], 'OBJECT_MATTE_NATIVE_STATE_CHANGED');
  const { width, height } = dimensions;
  const { sha256, contentVersion } = file;
  return { assetId: asset.assetId, sha256, contentVersion, width, height };
}

type StateInput = Omit<CorrectionInput, 'actionId' | 'settings'>;

/**
 * Checks that the named file is a saved selection state, then finds the picture that belongs to
 * it. If the state was made from the asset, the asset is that picture and no execution source is
 * returned. If not, the asset has to be a cut-out whose certificate leads to the picture.
 */
async function nativeStateSource(state: ExactAsset, input: StateInput): Promise<NativeState> {
  const { asset } = input;
  const saved = await input.repository.getAsset(input.projectId, state.assetId);
  const made = objectOf(saved?.provenance);
  const isState =
    isPresentAsset(saved) &&
    saved.sha256 === state.sha256 &&
    saved.mimeType === 'application/json' &&
    made.internalImageProcessingEvidence === true &&
    made.evidenceRole === 'object-selection-state';
  if (!isState) throw new Error('OBJECT_MATTE_NATIVE_STATE_CHANGED');
  const selectionState = fileOf(saved, input);
  // Say the state was made from picture A and the tool is applied to cut-out B: the state names A
  // as its source, so B has to bring a certificate.
  if (made.sourceAssetId !== asset.assetId || made.sourceSha256 !== asset.sha256) {
    const continuation = continuationOf(asset);
    if (!continuation) throw new Error('OBJECT_MATTE_NATIVE_STATE_CHANGED');
    return { selectionState, executionSource: await continuationSource(continuation, saved, input) };
  }
  // Id and hash fit, but the asset may have got a new version since. The certificate on the state
  // shows which version was meant; a state without one is accepted on id and hash.
  const own = continuationOf(saved);
  if (own && own.source.contentVersion !== contentVersionOf(asset)) {
    throw new Error('OBJECT_MATTE_CONTINUATION_SOURCE_CHANGED');
  }
  return { selectionState };
}

async function continuationSource(
  continuation: ForegroundContinuation,
  saved: ProjectAsset,
  input: StateInput,
): Promise<NonNullable<ForegroundMaskSource['executionSource']>> {
  const { asset } = input;
  // Comes first, because the lines below read members of the certificate that nothing has checked
  // before.
  requireCertificate(continuation, saved, input);
  const { source, result, state, dimensions } = continuation;
  // Both assets still have to be at the version that was recorded when they were saved.
  if (result.contentVersion !== contentVersionOf(asset) || state.contentVersion !== contentVersionOf(saved)) {
    throw new Error('OBJECT_MATTE_CONTINUATION_CHANGED');
  }
  // For example, a certificate with dimensions [100, 50] and no encoded size gives [100, 50] for
  // both.
  const encodedDimensions = source.encodedDimensions ?? dimensions;
  if (!isSize(encodedDimensions)) throw new Error('OBJECT_MATTE_CONTINUATION_GEOMETRY_CHANGED');
  const original = await input.repository.getAsset(input.projectId, source.assetId);
  const made = objectOf(saved.provenance);
  // The certificate, the provenance of the state and the current record have to agree on one
  // original. It must not be the cut-out itself, or the trail would lead back to where it began.
  const isOriginal =
    isPresentAsset(original) &&
    original.kind === 'image' &&
    original.assetId !== asset.assetId &&
    original.sha256 === source.sha256 &&
    contentVersionOf(original) === source.contentVersion &&
    made.sourceAssetId === source.assetId &&
    made.sourceSha256 === source.sha256;
  if (!isOriginal) throw new Error('OBJECT_MATTE_CONTINUATION_SOURCE_CHANGED');
  const file = fileOf(original, input);
  // All three are hashed on disk, since agreeing records say nothing about files that were changed
  // behind them.
  const all = [fileOf(asset, input), file, fileOf(saved, input)];
  await requireBytes(all, 'OBJECT_MATTE_CONTINUATION_BYTES_CHANGED');
  const { sha256, contentVersion, path } = file;
  return {
    assetId: source.assetId,
    sha256,
    contentVersion,
    path,
    encodedDimensions,
    dimensions,
    continuation: { ...continuation },
  };
}

function requireCertificate(
  continuation: ForegroundContinuation,
  saved: ProjectAsset,
  { asset, dimensions: measured }: StateInput,
): void {
  // These come from the provenance of the cut-out: only a foreground that a transform of this
  // project code saved can carry a valid certificate.
  const { source, actionId, outputRole } = objectOf(asset.provenance);
  const { version, batchId, dimensions, result, state } = continuation;
  const [width, height] = listOf(dimensions);
  const names = (named: unknown, { assetId, sha256 }: ProjectAsset) =>
    objectOf(named).assetId === assetId && objectOf(named).sha256 === sha256;
  // A size that was not measured is no objection. A measured one has to match in both width and
  // height.
  const isMeasured = !measured?.width || (measured.width === width && measured.height === height);
  // The certificate must name the cut-out and the state by id and hash, and the state must carry
  // the same certificate. Either of them alone is not enough, so a certificate moved to another
  // asset does not fit.
  const isSound =
    version === 1 &&
    /^[0-9a-f]{32}$/.test(String(batchId)) &&
    source === 'local-media-transform' &&
    CUT_OUTS.includes(actionId) &&
    outputRole === 'foreground' &&
    names(result, asset) &&
    names(state, saved) &&
    isObject(continuation.source) &&
    isSameText(continuationOf(saved), continuation) &&
    isSize(dimensions) &&
    asset.width === width &&
    asset.height === height &&
    isMeasured;
  if (!isSound) throw new Error('OBJECT_MATTE_CONTINUATION_MISMATCH');
}

/** Only the edge is made anew: the selection has to be exactly the one that the cut-out was saved with. */
async function refinedEdge(
  refinement: ForegroundEdgeRefinement,
  selection: ForegroundSelection,
  native: NativeState | undefined,
  input: CorrectionInput,
): Promise<NonNullable<ForegroundMaskSource['edgeRefinement']>> {
  const { asset, actionId } = input;
  const continuation = continuationOf(asset);
  const executionSource = native?.executionSource;
  const saved = objectOf(asset.editorSettings).foregroundSelection;
  // An edge can only be refined on a cut-out that was resolved through its certificate, so an
  // execution source is required. The saved selection is normalized before the comparison, because
  // the requested one comes from a normalized recipe.
  const isSaved =
    executionSource &&
    continuation &&
    saved !== undefined &&
    isSameText(savedSelection(actionId, saved), selection);
  if (!isSaved) throw new Error('OBJECT_MATTE_EDGE_SELECTION_CHANGED');

  // Finds one evidence file of the run behind the cut-out and ties it to that run before its bytes
  // are read.
  async function piece(
    name: 'instance' | 'executionInput',
    role: string,
    mimeType: string,
  ): Promise<BoundFile> {
    const { assetId, sha256 } = refinement[name];
    const certified = continuation![name];
    const found = await input.repository.getAsset(input.projectId, assetId);
    const [made, own] = [objectOf(found?.provenance), objectOf(asset.provenance)];
    // Hash, type and role say what the file is. The same action, source and batch say that it was
    // saved together with the cut-out; the batch is read from the beginning of the asset id. A
    // file with equal bytes from another run therefore fails.
    const isCertified =
      (!certified || (certified.assetId === assetId && certified.sha256 === sha256)) &&
      isPresentAsset(found) &&
      found.sha256 === sha256 &&
      found.mimeType === mimeType &&
      made.internalImageProcessingEvidence === true &&
      made.evidenceRole === role &&
      made.source === 'local-media-transform' &&
      ['actionId', 'sourceAssetId', 'sourceSha256'].every((member) => made[member] === own[member]) &&
      assetId.startsWith(`asset:transform_${continuation!.batchId}_`);
    if (!isCertified) throw new Error('OBJECT_MATTE_EDGE_CERTIFICATE_CHANGED');
    const file = fileOf(found, input);
    await requireBytes([file], 'OBJECT_MATTE_EDGE_CERTIFICATE_BYTES_CHANGED');
    return file;
  }
  const instance = await piece('instance', 'instance-mask', 'image/png');
  const executionInput = await piece('executionInput', 'mask-execution-input', 'application/json');
  // Read only after `piece` has compared its hash, so the text belongs to the certified file.
  const text = smallTextOf(executionInput.path, MAX_EXECUTION_INPUT_BYTES);
  if (text === undefined) throw new Error('OBJECT_MATTE_EDGE_CERTIFICATE_INVALID');
  const executed = objectOf(parsedJson(text));
  // The record of the run has to name the same original, the same working size and the same hints.
  // The state is left out on both sides: a first run with hints alone records no state, while the
  // selection saved from it has one.
  const isSelection =
    executed.canonicalSourceSha256 === executionSource.sha256 &&
    isSameText(executed.dimensions, continuation.dimensions) &&
    isSameText(withoutState(executed.selection), withoutState(selection));
  if (!isSelection) throw new Error('OBJECT_MATTE_EDGE_SELECTION_CHANGED');
  return { instance, executionInput };
}

/**
 * Settings that can no longer be normalized give undefined, which the caller then refuses as a
 * changed selection.
 */
function savedSelection(actionId: string, foregroundSelection: unknown): unknown {
  try {
    const settings = { foregroundRefine: true, foregroundSelection };
    return normalizeImageProcessingSettings(actionId, settings).foregroundSelection;
  } catch {
    return undefined;
  }
}

function withoutState(selection: unknown): JsonObject {
  const { state: _, ...hints } = objectOf(selection);
  return hints;
}

/**
 * Binds the path to the hash and version in the record. It reads no bytes, so callers that depend
 * on them use `requireBytes` as well.
 */
function fileOf(asset: ProjectAsset, { storage, projectId }: ProjectFiles): BoundFile {
  const { artifactPath = '', sha256 = '' } = asset;
  return {
    path: storage.resolveAsset(projectId, artifactPath),
    sha256,
    contentVersion: contentVersionOf(asset),
  };
}

async function requireBytes(
  files: readonly Pick<BoundFile, 'path' | 'sha256'>[],
  changed: string,
): Promise<void> {
  for (const { path, sha256 } of files) {
    // A file that is missing or cannot be read has no hash and so counts as changed, with the same
    // error.
    const found = await hashInBlocks(path).catch(() => undefined);
    if (found?.sha256 !== sha256) throw new Error(changed);
  }
}
