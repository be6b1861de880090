/*
 * Puts what a model made of a marked region back into the picture, or the picture back into what a model made around it.
 * The model is never asked again: where its answer no longer fits, it is kept as it is.
 */

import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import type { ComfyRunReceipt, SourcePreparation } from '../../../config/contracts/comfy/comfy-run.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isPositiveWhole, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import { normalizeImageProcessingSettings } from '../../../config/contracts/media/image-processing/recipe.ts';
import { IMAGE_REGION_EDITS } from '../../../config/contracts/media/media-actions.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { inTemporaryFolder } from '../../files/temporary-folder.ts';
import type { ImageProcessingRequest } from '../runtimes/images/processing-request.ts';
import type { AssetFiles } from '../transform/transform-source.ts';
import { type FrozenSource, freezeSource, showsSource } from './frozen-source.ts';
import type { LocalEditRequest, LocalEditSettlement, PictureComposer } from './local-edit.ts';

/**
 * The repository and storage together read the frozen source, and the storage also takes in the
 * finished composite. A missing imageProcessor is no hindrance to runs of other actions, because
 * they leave before it is looked for.
 */
export interface ImageAnnotationCollaborators {
  readonly projectRepository: AssetFiles['repository'];
  readonly fileStorage: Pick<ProjectFileStorage, 'resolveAsset' | 'stageStream'>;
  readonly imageProcessor?: PictureComposer | undefined;
}

type Frame = Pick<ImageProcessingRequest, 'workDimensions' | 'referenceFrame'>;

const SCHEMA = 'fabrio.image-local-edit.v1';
const RESULT = 'result.png';
/**
 * Typed as unknown so that includes can be asked about whatever method a preparation carries, even
 * none. A method outside this list is recorded as modelMaskInput false.
 */
const MASKED_INPUTS: readonly unknown[] = [
  'source-image-with-alpha-region-mask',
  'source-image-with-alpha-outer-mask',
];

export async function settleImageAnnotation({
  projectId,
  run,
  staged,
  projectRepository: repository,
  fileStorage,
  imageProcessor,
}: LocalEditRequest & ImageAnnotationCollaborators): Promise<LocalEditSettlement> {
  // Other actions get their staged file back with no media, provenance or validateSnapshot, so
  // nothing below may be relied on for them.
  if (!IMAGE_REGION_EDITS.includes(run.mediaActionId)) return { staged };
  const isOutpaint = run.mediaActionId === 'image.outpaint';
  // This name serves twice: with a prefix it is the action asked of the processor, and bare it
  // must come back as the operation of the answer's recipe.
  const operation = isOutpaint ? 'outpaint-composite' : 'annotation-composite';
  const actionId = `image.${operation}`;
  if (!imageProcessor) throw failure('picture_edit_processor_missing');
  const { assetId, sha256, preparation, sourceNodeIds } = frozenReference(run, isOutpaint);
  const settings = normalizeImageProcessingSettings(actionId, preparation.recipe);
  // The picture must still have the digest that the run recorded. A source that is not found
  // yields undefined and fails the same comparison, so no pixels are mixed with another picture.
  const source = await freezeSource({ repository, storage: fileStorage }, projectId, assetId);
  if (source?.sha256 !== sha256) throw failure('picture_edit_source_changed');

  // An extended canvas takes its frame from the preparation, a region from the run's own snapshot.
  // The latter may be empty, and then the request carries no frame at all.
  const frame = isOutpaint ? outpaintFrame(preparation) : regionFrame(run);
  return inTemporaryFolder('fabrio-annotation-composite-', async (folder) => {
    const answer = await imageProcessor.process({
      source: source.file,
      sourceSha256: sha256,
      actionId,
      settings,
      workDir: folder,
      ...frame,
      editedSource: staged.absolutePath,
      editedSha256: staged.sha256,
    });
    // The processor's provenance is first evidence for the checks below. Later it is spread last
    // into the record, so its fields win over those of the same name.
    const { provenance, outputs } = answer;
    const [output, ...others] = outputs;
    // The two actions keep opposite sides: outpainting must keep the picture inside, annotation
    // everything outside the region.
    const preserved = isOutpaint ? provenance.innerPixelsPreserved : provenance.outsidePixelsPreserved;
    // Exactly one output at the agreed path is accepted. The flag must be literally true, so a
    // missing one fails, and the echoed digest ties the composite to this very model answer.
    const isExpected =
      output?.path === join(folder, RESULT) &&
      others.length === 0 &&
      answer.recipe.operation === operation &&
      preserved === true &&
      provenance.editedSha256 === staged.sha256;
    if (!isExpected) throw failure('picture_edit_result_invalid');
    requireFrozenPlace(isOutpaint, frame, provenance, preparation);
    // For outpainting a missing geometry becomes an empty object, not undefined. The expected
    // sides are then undefined, which no side can match, so sizeOf fails instead of skipping the
    // comparison.
    const media = sizeOf(output, provenance, isOutpaint ? (preparation.geometry ?? {}) : undefined);
    const file = join(folder, RESULT);
    // Staging is awaited inside the callback, so the result is read before the work in the
    // temporary folder counts as finished.
    return {
      staged: await fileStorage.stageStream(projectId, 'local-edit.png', createReadStream(file)),
      media,
      // Runs later, with the snapshot of that moment, and uses the source frozen above. The nodes
      // are asked first and the content second, which decides the error that is seen.
      validateSnapshot: async (snapshot) => {
        // The length is tested because every is true for an empty list: a run without any node id
        // would otherwise pass unchecked.
        const isShown =
          sourceNodeIds.length > 0 && sourceNodeIds.every((id) => showsSource(snapshot, id, assetId));
        if (!isShown) throw failure('IMAGE_LOCAL_EDIT_CURRENT_SOURCE_CHANGED');
        await requireContent(source);
      },
      provenance: {
        schema: SCHEMA,
        sourceAssetId: assetId,
        sourceSha256: sha256,
        modelOutputSha256: staged.sha256,
        modelMaskInput: MASKED_INPUTS.includes(preparation.method),
        ...provenance,
      },
    };
  });
}

async function requireContent(source: FrozenSource): Promise<void> {
  if (!(await source.isUnchanged())) throw failure('IMAGE_LOCAL_EDIT_SOURCE_CONTENT_CHANGED');
}

/** The picture may fill several inputs, each time prepared in the same way. */
function frozenReference(run: ComfyRunReceipt, isOutpaint: boolean) {
  const operation = isOutpaint ? 'outpaint-reference' : 'annotation-reference';
  // Inputs of other kinds, or prepared for another operation, are left out here and cannot cause a
  // mismatch.
  const references = (run.sourceReferences ?? []).filter(
    ({ kind, preparation }) => kind === 'image' && preparation?.recipe?.operation === operation,
  );
  // Node ids are left out of the compared text, so one picture may feed two nodes. A different
  // asset, digest or preparation makes the texts differ.
  const texts = references.map(({ assetId, sha256, preparation }) => json([assetId, sha256, preparation]));
  const [first] = references;
  if (!first || texts.some((text) => text !== texts[0])) throw failure('picture_edit_record_invalid');
  const { assetId = '', sha256 = '', preparation = {} } = first;
  // An empty id falls back to the run's node just as a missing one does. Two references without
  // ids thus both give the run's node, and the Set below reduces them to one.
  const nodeIds = references.map(({ sourceNodeId }) => sourceNodeId || run.sourceNodeId);
  const sourceNodeIds = [...new Set(nodeIds)].filter((id) => id !== undefined && id !== '');
  return { assetId, sha256, preparation, sourceNodeIds };
}

/** The order of fields counts. */
const json = (value: unknown): string => JSON.stringify(value);

const outpaintFrame = ({ workDimensions, referenceFrame }: SourcePreparation): Frame => ({
  workDimensions,
  referenceFrame,
});

/** Only the run's own record counts: a product that was changed since moves no pixel of an older result. */
function regionFrame({ productExecutionSnapshot }: ComfyRunReceipt): Frame {
  // A mask with a strategy, or without dimensions, gives an empty frame, for which
  // requireFrozenPlace does not compare the mapping. Dimensions of 256 by 128 alone give these
  // dimensions with 'model-stretch'.
  const { strategy, workDimensions } = productExecutionSnapshot?.imageRegionMask ?? {};
  if (strategy !== undefined || !workDimensions) return {};
  return { workDimensions, referenceFrame: 'model-stretch' };
}

/**
 * Compares where the processor says it put the pixels with what was fixed before the run.
 * Outpainting returns early, so the frame and the selection mask are compared for regions only.
 */
function requireFrozenPlace(
  isOutpaint: boolean,
  frame: Frame,
  told: JsonObject,
  frozen: SourcePreparation,
): void {
  // A field that is missing on both sides counts as the same, since both become undefined. Missing
  // on one side only, it counts as changed.
  const isSame = (...names: (keyof SourcePreparation)[]) =>
    names.every((name) => json(told[name]) === json(frozen[name]));
  if (isOutpaint) {
    if (!isSame('geometry')) throw failure('extended_canvas_changed');
    if (!isSame('referenceFrame', 'modelCanvasMapping')) {
      throw new Error('IMAGE_OUTPAINT_MODEL_CANVAS_MAPPING_CHANGED');
    }
    return;
  }
  const isMapped =
    told.referenceFrame === frame.referenceFrame && json(told.workDimensions) === json(frame.workDimensions);
  if (frame.referenceFrame && !isMapped) throw new Error('IMAGE_ANNOTATION_MODEL_MAPPING_CHANGED');
  // A mask digest is demanded only if the preparation recorded one.
  if (frozen.selectionMaskSha256 && !isSame('selectionMaskSha256')) throw failure('region_selection_changed');
}

function sizeOf(
  output: { width?: number; height?: number },
  { sourceDimensions }: JsonObject,
  geometry: SourcePreparation['geometry'],
): { width: number; height: number } {
  // A side the output does not state is taken from the source's dimensions, width at index 0 and
  // height at index 1.
  const [width, height] = [output.width, output.height].map(
    (side, index) => side ?? listOf(sourceDimensions)[index],
  );
  // Without a geometry any positive whole number will do. With one, the side must also match
  // exactly: an output 200 wide fails against a geometry of 201.
  const isSide = (side: unknown, expected: unknown): side is number =>
    isPositiveWhole(side) && (!geometry || side === expected);
  if (!isSide(width, geometry?.outputWidth) || !isSide(height, geometry?.outputHeight)) {
    throw new Error('IMAGE_LOCAL_EDIT_OUTPUT_DIMENSIONS_INVALID');
  }
  return { width, height };
}
