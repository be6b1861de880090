// Puts another picture of the project into one cell of a picture grid. No model takes part, and nothing is scaled.
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { isDigest, isPositiveWhole, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import { normalizeImageGridReplacementSettings } from '../../../config/contracts/media/image-grid-split.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { ImageProcessingResult } from '../runtimes/images/processing-request.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import type { AssetFiles } from '../transform/transform-source.ts';
import { type FrozenSource, freezeSource, showsSource } from './frozen-source.ts';
import type { PictureComposer } from './local-edit.ts';

/**
 * The settings come in unchecked and are normalized before anything is read. The processor may be
 * undefined in the type, but the work is refused without it.
 */
export interface ImageAssetReplacement extends AssetFiles {
  /**
   * Opening the project is needed on top of the usual file access, because the node's current
   * picture is checked once before any work begins.
   */
  readonly repository: AssetFiles['repository'] & {
    openProject(projectId: string, view?: { canvasId?: string }): Promise<ProjectSnapshot>;
  };
  readonly projectId: string;
  readonly canvasId?: string;
  readonly sourceAssetId: string;
  readonly sourceNodeId: string;
  readonly settings: unknown;
  readonly processor: PictureComposer | undefined;
  /** Created when it is needed. */
  readonly workDir: string;
  readonly signal?: AbortSignal;
}

export interface ImageAssetReplacementPlans {
  readonly plans: readonly MediaTransformPlan[];
  /** Fails when either picture, or what the node shows, is another one by now. */
  validateSnapshot(snapshot: ProjectSnapshot): Promise<void>;
}

const ACTION = 'image.annotate';
const SCHEMA = 'fabrio.image-asset-replacement.v1';
const METHOD = 'existing-asset-cell-replacement';

/**
 * Reads both pictures, checks them against the open project, writes the recipe, has the cell
 * composed and checks the answer. It stores nothing in the project: the plans point to two files
 * in workDir, which must outlive this call until they are taken over.
 */
export async function imageAssetReplacementPlans({
  repository,
  storage,
  projectId,
  canvasId,
  sourceAssetId,
  sourceNodeId,
  processor,
  workDir,
  signal,
  settings: given,
}: ImageAssetReplacement): Promise<ImageAssetReplacementPlans> {
  const settings = normalizeImageGridReplacementSettings(given);
  if (!processor) throw failure('cell_replacement_processor_missing');
  const files = { repository, storage };
  const base = await readPicture(files, projectId, sourceAssetId);
  const replacement = await readPicture(files, projectId, settings.replacementAssetId);
  // Used twice: below, before any file is written, and by the caller, who gets the same function
  // and can repeat the check with a later snapshot.
  const validateSnapshot = async (snapshot: ProjectSnapshot) => {
    if (!showsSource(snapshot, sourceNodeId, base.assetId)) {
      throw failure('cell_source_changed');
    }
    for (const picture of [base, replacement]) {
      // The content is hashed anew and compared with the digest held since reading, so a file
      // overwritten under an unchanged record is noticed. The hash is skipped when isUnchanged
      // already says no.
      const isSame = (await picture.isUnchanged()) && (await picture.hash()).sha256 === picture.sha256;
      if (!isSame) throw failure('cell_pictures_changed');
    }
  };
  // An absent or empty canvasId is left out of the view altogether rather than passed as
  // undefined.
  await validateSnapshot(await repository.openProject(projectId, { ...(canvasId && { canvasId }) }));
  // Looked at once before the first write. From then on the processor gets the signal and has to
  // heed it itself.
  if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');

  // The same list goes into the recipe file and into the provenance of both plans, so the three
  // name the same digests and versions.
  const sources = [referenceTo('base', base), referenceTo('replacement', replacement)];
  const recipeFile = join(workDir, 'image-replacement-recipe.json');
  await mkdir(workDir, { recursive: true });
  const recipe = { schema: SCHEMA, actionId: ACTION, settings, sources };
  await writeFile(recipeFile, JSON.stringify(recipe, null, 2));
  // The chosen picture takes the place that a model's answer has in other edits: it is the
  // editedSource of an ordinary annotation composite, and the settings say which cell it fills.
  const answer = await processor.process({
    source: base.file,
    sourceSha256: base.sha256,
    editedSource: replacement.file,
    editedSha256: replacement.sha256,
    actionId: 'image.annotation-composite',
    settings: { ...settings },
    workDir,
    ...(signal && { signal }),
  });
  const output = join(workDir, 'result.png');
  const { width, height } = composedSize(answer, output, replacement.sha256);
  // Shared by both plans. In the picture's plan the processor's provenance is spread after it and
  // wins where names coincide.
  const origin = { sourceAssetId: base.assetId, sourceReferences: sources };
  return {
    validateSnapshot,
    plans: [
      {
        kind: 'image',
        mimeType: 'image/png',
        extension: '.png',
        output,
        suffix: 'replaced-cell',
        prepared: true,
        forceCopy: true,
        metadata: {
          width,
          height,
          editorRecipeActionId: ACTION,
          mediaActionId: ACTION,
          editorSettings: settings,
        },
        provenance: { ...origin, sourceSha256: base.sha256, ...answer.provenance },
      },
      {
        kind: 'file',
        mimeType: 'application/json',
        extension: '.json',
        output: recipeFile,
        suffix: 'editable-image-recipe',
        prepared: true,
        attachOnly: true,
        forceCopy: true,
        provenance: {
          ...origin,
          internalImageProcessingEvidence: true,
          evidenceRole: 'editable-image-recipe',
        },
      },
    ],
  };
}

/** As an action on a picture of the project. */
export const planCellReplacement = (run: ActionRun): Promise<ImageAssetReplacementPlans> => {
  // The run's folder is found through the place it would give to job.json, so recipe and result
  // land beside it. No canvasId is passed on, so the project is opened with an empty view.
  const { projectId, repository, storage, sourceNodeId } = run.project;
  return imageAssetReplacementPlans({
    projectId,
    repository,
    storage,
    sourceNodeId,
    sourceAssetId: run.source.asset.assetId,
    settings: run.settings,
    processor: run.runtimes.imageProcessor,
    workDir: dirname(run.place('job.json')),
    ...(run.signal && { signal: run.signal }),
  });
};

/**
 * The digest is certain here, which lets later comparisons and requests use it without asking
 * again.
 */
type Picture = FrozenSource & { readonly sha256: string };

async function readPicture(files: AssetFiles, projectId: string, assetId: string): Promise<Picture> {
  const found = await freezeSource(files, projectId, assetId);
  // A picture that is not found, an asset of another kind and one without a proper digest all end
  // in the same failure. The cast below rests on this check.
  if (found?.kind !== 'image' || !isDigest(found.sha256)) {
    throw failure('cell_picture_unreadable');
  }
  return found as Picture;
}

const referenceTo = (role: string, { assetId, sha256, contentVersion }: Picture): JsonObject => ({
  role,
  assetId,
  sha256,
  contentVersion,
});

/** The cell alone may have changed, and by nothing but the chosen picture. */
function composedSize(
  { outputs, recipe, provenance }: ImageProcessingResult,
  file: string,
  editedSha256: string,
): { width: number; height: number } {
  const [output, ...others] = outputs;
  // With no output the sides are undefined, so the failure below is raised instead of a TypeError.
  const { width, height } = output ?? {};
  const [sourceWidth, sourceHeight] = listOf(provenance.sourceDimensions);
  // Strict comparisons make a missing statement fail. No resampling and a feather of 0 together
  // mean that the cell holds the chosen picture's own pixels, with no blended edge.
  const isExpected =
    output?.path === file &&
    others.length === 0 &&
    recipe.operation === 'annotation-composite' &&
    provenance.method === METHOD &&
    provenance.outsidePixelsPreserved === true &&
    provenance.resampled === false &&
    provenance.featherInsidePixels === 0 &&
    provenance.editedSha256 === editedSha256;
  // Replacing a cell never changes the sheet's size: a source of 200 by 100 must come back as 200
  // by 100.
  if (
    !isExpected ||
    !isPositiveWhole(width) ||
    !isPositiveWhole(height) ||
    width !== sourceWidth ||
    height !== sourceHeight
  ) {
    throw failure('cell_result_invalid');
  }
  return { width, height };
}
