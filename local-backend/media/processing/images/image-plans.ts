// The results of a picture tool as files that are ready to be saved: those that people see first, and beside them what a later
// edit goes on from.
import { mkdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import type { MediaProbeService } from '../../../assets/media-probe-service.ts';
import type { ImageProcessingAttachment } from '../../runtimes/images/attachments.ts';
import type { ImageProcessor } from '../../runtimes/images/image-processing.ts';
import type { ForegroundMaskSource } from '../../runtimes/images/operation-adapter.ts';
import type {
  ImageProcessingOutput,
  ImageProcessingResult,
} from '../../runtimes/images/processing-request.ts';
import type { MediaTransformPlan, SelectionBinding } from '../../transform/media-action.ts';

/**
 * `source` and the three members named after it describe the asset that the tool is applied to; an
 * execution source in `maskSource` takes the place of all four.
 */
export interface ImagePlanInput {
  readonly actionId: string;
  readonly settings: JsonObject;
  readonly source: string;
  readonly sourceAssetId: string;
  readonly sourceSha256: string;
  readonly sourceContentVersion: number;
  readonly maskSource?: ForegroundMaskSource | undefined;
  readonly workDir: string;
  readonly probe: Pick<MediaProbeService, 'inspect'>;
  readonly processor: Pick<ImageProcessor, 'process'>;
  readonly signal?: AbortSignal | undefined;
  progress(stage: 'processing', percent: number): void;
}

const RECIPE_ROLE = 'editable-image-recipe';
const RECIPE_FILE = 'editable-image-recipe.json';
const MANIFEST_SCHEMA = 'fabrio.editable-image-recipe.v1';

export async function imageProcessingPlans(input: ImagePlanInput): Promise<MediaTransformPlan[]> {
  const { actionId, settings, workDir, maskSource, signal, processor } = input;
  // Path, hash, id and version are taken together from one side. Mixing them would record the
  // cut-out as the source of pixels that came from the original.
  const { path, sha256, assetId, contentVersion } = maskSource?.executionSource ?? {
    path: input.source,
    sha256: input.sourceSha256,
    assetId: input.sourceAssetId,
    contentVersion: input.sourceContentVersion,
  };
  await mkdir(workDir, { recursive: true });
  // Measures the file that is worked on. When either side is missing, the processor gets no
  // dimensions at all.
  const { width, height } = await input.probe.inspect(path, 'image');
  const result = await processor.process({
    actionId,
    settings,
    workDir,
    maskSource,
    signal,
    source: path,
    sourceSha256: sha256,
    ...(width && height && { dimensions: { width, height } }),
    onProgress: (percent) => input.progress('processing', percent),
  });
  const origin = { sourceAssetId: assetId, sourceSha256: sha256 };
  // The layer plans name the manifest before it exists; it is written further down, before the
  // plans are returned.
  const layers = result.recipe.operation === 'element-layers';
  const manifest = join(workDir, RECIPE_FILE);
  const plans = result.outputs.map((output) =>
    visiblePlan(output, result, origin, layers ? manifest : undefined),
  );
  const evidence = [
    ...(result.mask ? [maskPlan(result.mask, result.provenance, origin)] : []),
    ...(result.attachments ?? []).map((attachment) => evidencePlan(attachment, origin)),
  ];
  // The suffix of an evidence plan is its role, so this finds out whether the processor left a
  // state to go on from.
  const isSelected = evidence.some(({ suffix }) => suffix === 'object-selection-state');
  if (layers || isSelected) {
    const { recipe } = result;
    // The source is recorded with its version, beside the recipe as the processor carried it out.
    const record = { schema: MANIFEST_SCHEMA, actionId, recipe, source: { ...origin, contentVersion } };
    await writeFile(manifest, JSON.stringify(record));
    const attachment = { path: manifest, role: RECIPE_ROLE, mimeType: 'application/json' } as const;
    evidence.push(evidencePlan(attachment, origin));
  }
  const cutOut = plans[0];
  // Only the first result can be the cut-out that a later selection goes on from, and only when it
  // is the foreground. It gets what is needed to tie it to its state.
  if (isSelected && cutOut?.suffix === 'foreground') {
    // The geometry reported by the processor goes first. Without it the size of the cut-out is
    // taken: one of 100 by 50 gives [100, 50].
    const geometry = result.sourceGeometry ?? cutOut.metadata;
    const nativeSelection: SelectionBinding = {
      actionId,
      settings,
      manifest,
      source: { assetId, sha256, contentVersion },
      dimensions: [Number(geometry?.width), Number(geometry?.height)],
    };
    plans[0] = { ...cutOut, nativeSelection };
  }
  const all = [...plans, ...evidence];
  for (const plan of all) {
    // A missing file already fails in `stat`; an empty one is refused here, so no plan is returned
    // for either.
    if ((await stat(plan.output)).size === 0) throw new Error('MEDIA_TRANSFORM_OUTPUT_MISSING');
  }
  return all;
}

interface Origin {
  readonly sourceAssetId: string;
  readonly sourceSha256: string;
}

/**
 * A result that people see. The origin is spread after the provenance of the processor, so the
 * source recorded here wins.
 */
function visiblePlan(
  { path, role, width, height, name }: ImageProcessingOutput,
  { provenance, recipe }: ImageProcessingResult,
  origin: Origin,
  layerManifest: string | undefined,
): MediaTransformPlan {
  const plan: MediaTransformPlan = {
    kind: 'image',
    mimeType: 'image/png',
    extension: '.png',
    output: path,
    suffix: role,
    prepared: true,
    provenance: { ...provenance, ...origin },
  };
  // The recipe travels as text in the provenance of the picture itself, as no manifest is written
  // for this operation.
  if (recipe.operation === 'panorama-repair') {
    const made = { ...plan.provenance, panoramaRepairRecipe: JSON.stringify(recipe) };
    return { ...plan, provenance: made, metadata: { width, height } };
  }
  if (!layerManifest) return { ...plan, metadata: { width, height } };
  // How the layers look together is seen on the canvas as soon as they lie there.
  if (role === 'layer-preview') {
    return { ...plan, attachOnly: true, forceCopy: true, metadata: { width, height, hidden: true } };
  }
  // Taken from the provenance of the whole run, so each layer of one result carries the same
  // value.
  const { hiddenBackgroundReconstructed } = objectOf(provenance);
  const imageLayer = {
    role,
    ...(name !== undefined && { name }),
    width,
    height,
    hiddenBackgroundReconstructed,
  };
  // Each layer gets a copy of its own, even when another asset has the same bytes, since its role
  // and name differ.
  return { ...plan, forceCopy: true, layerManifest, metadata: { width, height, imageLayer } };
}

/** What is kept beside a result belongs to this result alone, even when its bytes are known: its name is recorded. */
const KEPT = { prepared: true, attachOnly: true, forceCopy: true } as const;

/**
 * The names written here are read again in `resolveForegroundCorrection`: the internal mark
 * decides the kind of the mask, and model and preprocessing version are passed on from it.
 * Renaming one of them on one side would break corrections of saved masks.
 */
function maskPlan(
  { path, width, height }: NonNullable<ImageProcessingResult['mask']>,
  { modelSha256, preprocessingVersion }: JsonObject,
  origin: Origin,
): MediaTransformPlan {
  return {
    kind: 'image',
    mimeType: 'image/png',
    extension: '.png',
    output: path,
    suffix: 'foreground-mask',
    ...KEPT,
    metadata: { width, height, hidden: true },
    provenance: {
      ...origin,
      internalForegroundMask: true,
      ...(modelSha256 !== undefined && { foregroundModelSha256: modelSha256 }),
      foregroundPreprocessingVersion: preprocessingVersion,
    },
  };
}

/**
 * Marks the file as internal evidence with its role, which is how a saved state or instance is
 * recognized later. It is hidden, and only a picture has a width and height.
 */
function evidencePlan(
  { path, role, mimeType, width, height }: ImageProcessingAttachment,
  origin: Origin,
): MediaTransformPlan {
  // There are two cases only: what is not a PNG is saved as a file with the ending `.json`.
  const isPicture = mimeType === 'image/png';
  return {
    kind: isPicture ? 'image' : 'file',
    mimeType,
    extension: isPicture ? '.png' : '.json',
    output: path,
    suffix: role,
    ...KEPT,
    metadata: { ...(isPicture && { width, height }), hidden: true },
    provenance: { ...origin, internalImageProcessingEvidence: true, evidenceRole: role },
  };
}
