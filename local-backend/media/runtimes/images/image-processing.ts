/*
 * Carries out one picture tool: finds out what takes part, writes a job for the picture program, runs it once, and holds its
 * answer against the job. Nothing is tried again, and no other model takes the place of one that can't serve.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { callerText, failure, failureOf, finding } from '../../../../config/contracts/failure.ts';
import { isDigest, isText, type JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  type GridReplacementSettings,
  imageGridReplacementRegion,
  normalizeImageGridReplacementSettings,
} from '../../../../config/contracts/media/image-grid-split.ts';
import type { ForegroundMaskBinding } from '../../../../config/contracts/media/image-processing/foreground.ts';
import {
  imageExtensionGeometry,
  type OutpaintFields,
} from '../../../../config/contracts/media/image-processing/outpaint.ts';
import {
  type ImageProcessingRecipe,
  normalizeImageProcessingSettings,
} from '../../../../config/contracts/media/image-processing/recipe.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { takeOwnedLock } from '../../../processes/lock-markers.ts';
import { createPythonFinder, missingPython, type PythonModule } from '../find-python.ts';
import { createModelDigests } from '../model-digests.ts';
import { findWorker, managedRootOf } from '../worker-folders.ts';
import type { ImageProcessingAttachment } from './attachments.ts';
import { dispatchLayers, dispatchMask } from './backend-dispatch.ts';
import { type ForegroundResources, resolveImageForegroundResources } from './foreground-resources.ts';
import { composedFields, isPictureSize } from './model-canvas.ts';
import type { PictureSize } from './operation-adapter.ts';
import type { ChosenBackend, ImageOperationBackends } from './operation-backends.ts';
import { ownPictureTools } from './own-tools.ts';
import {
  type ExecuteWorker,
  executeWorker,
  type PictureProgram,
  pictureProgram,
  picturePython,
} from './picture-program.ts';
import { readProcessingReport } from './processing-report.ts';
import { type ImageProcessingRequest, type ImageProcessingResult, TOOLS } from './processing-request.ts';
import { findProjection, provenRepairModel, type RepairFolders } from './repair-model.ts';

/**
 * Turns one image request into a JSON job for a Python worker and returns its checked report. The
 * settings become a recipe, the source is inspected if the tool needs it, and sizes are checked
 * before a backend makes a mask or layers. Model files and geometry are then added, and the job is
 * written and run. Cancellation is looked for between the long steps. A runtime keeps its Python
 * finder and model digests across calls, while the files of a run go into the request's `workDir`.
 */
export interface ImageProcessingOptions extends RepairFolders {
  /** Without them only the picture program itself takes part. */
  readonly operationBackends?: ImageOperationBackends;
  readonly execute?: ExecuteWorker;
}

export type ImageProcessor = ReturnType<typeof createImageProcessingRuntime>;

/** What is known of a picture once it was looked at. */
interface LookedAt {
  /**
   * Missing when the tool doesn't look first and the caller gave no size. `requireSizes` then
   * counts it as 0 × 0.
   */
  readonly dimensions?: PictureSize | undefined;
  /**
   * Set when the source was inspected for a mask or layers. Backends get this copy as their
   * source, and its presence decides whether `sourceGeometry` is returned.
   */
  readonly normalized?: string;
  /**
   * Absent when no backend needs to be asked.
   */
  readonly backend?: ChosenBackend;
  /**
   * For a cell replacement this is the request's recipe plus `replacementPixelBounds`. The job
   * must therefore use this one and not the recipe made at the start.
   */
  readonly recipe: ImageProcessingRecipe;
}

/**
 * Used as a failure of its own when the worker script is missing, and as the text of the failure
 * when no fitting Python is found.
 */
const MISSING = 'image_tool_python_required';
const CANCELLED = 'MEDIA_TRANSFORM_CANCELLED';
const REPLACES_CELL = 'replace-asset';

export function createImageProcessingRuntime(options: ImageProcessingOptions = {}) {
  const { operationBackends, env = process.env, execute = executeWorker } = options;
  // Worked out again at each use and not once at creation. An empty string stands for no managed
  // folder.
  const managedRoot = () => managedRootOf(options) ?? '';

  const findPython = createPythonFinder(options);
  const proveModel = createModelDigests();

  /** `more` are the libraries of the models that take part. */
  async function findProgram(signal?: AbortSignal, ...more: readonly PythonModule[]) {
    const worker = findWorker('image-processing/process.py', options);
    if (!worker) throw failure(MISSING);
    // The modules are part of what is looked for, so an interpreter is sought that can run the
    // models too. The same list goes into the failure if there is none.
    const wish = picturePython(...more);
    const python = await findPython(wish);
    if (!python) {
      const { configRoot } = options;
      throw missingPython(wish.modules, { configRoot, text: callerText(finding(MISSING)) });
    }
    return pictureProgram({ python, worker }, execute, { env, ...(signal && { signal }) });
  }

  // The underscore keeps the global `process` in reach: a function named `process` in this scope
  // would be hoisted over it, and `process.env` in the defaults above would be undefined.
  async function process_(request: ImageProcessingRequest): Promise<ImageProcessingResult> {
    const { actionId, settings = {}, signal, workDir, maskSource } = request;
    stopIfCancelled(signal);
    // Set for a composite that puts another picture in place of a grid cell, and undefined for
    // everything else. Several later steps branch on it.
    const cell =
      actionId === 'image.annotation-composite' && settings.annotationMode === REPLACES_CELL
        ? normalizeImageGridReplacementSettings(settings)
        : undefined;
    // Cell settings are no annotation settings, so the recipe is normalized from empty ones and
    // the cell is carried separately.
    const recipe = recipeOf(actionId, cell ? {} : settings, cell !== undefined);
    // Comes before any search for Python, so a request that needs a backend fails early in a
    // runtime that has none.
    if (!operationBackends) requireNoBackend(recipe);
    const root = managedRoot();
    // Where backends exist, the model is theirs to choose, so the recipe's model id counts only
    // without them.
    const modelId = operationBackends ? undefined : (recipe.foregroundModelId as string | undefined);
    const usual = resolveImageForegroundResources(root, modelId, undefined, [], options);
    // This first program is looked for without model libraries. That is enough to inspect
    // pictures, and it also does the work when no model takes part.
    const program = await findProgram(signal);

    const looked = await lookAt(request, recipe, cell, program, root);
    const { dimensions, normalized, backend } = looked;
    requireSizes(request, looked.recipe.operation, dimensions);
    // A digest given by the caller saves reading the file again. The same value goes into the job
    // and is later held against the report.
    const sourceSha256 = request.sourceSha256 ?? (await digestOf(request.source, signal));
    const stage = { request, recipe, managedRoot: root, sourceSha256, dimensions: dimensions! };
    // A backend is set only after an inspection, so the size and the normalized copy are there
    // whenever one of the two dispatches reads them.
    const dispatched = !backend
      ? {}
      : recipe.operation === 'element-layers'
        ? await dispatchLayers(backend, { ...stage, source: normalized! })
        : await dispatchMask(backend, { ...stage, source: normalized! });
    const corrections = recipe.foregroundCorrections as ForegroundMaskBinding | undefined;
    // Corrections were drawn on one particular mask. On a mask with another digest they would land
    // in the wrong places, so both digests have to agree.
    if (corrections && (!maskSource || maskSource.sha256 !== corrections.baseMaskSha256)) {
      throw new Error('FOREGROUND_CORRECTION_MASK_REQUIRED');
    }
    // These models run inside the picture program itself, so the job needs the backend's own
    // worker and weights, and Python needs `onnxruntime`.
    const isOnnx = backend?.declaration.adapterId === 'onnx-foreground';
    const foreground = isOnnx ? foregroundOf(backend, root) : usual;
    const repair = await repairFields(actionId, recipe, dimensions, root);
    // Later spreads win: fields from the dispatch may replace the foreground entries above them,
    // and repair fields come last. Annotation tools get no `sourceDimensions` unless a cell is
    // replaced, because their size may be unknown or merely stated by the caller.
    const job: JsonObject = {
      source: request.source,
      sourceSha256,
      ...((!TOOLS[recipe.operation]?.ofAnnotation || cell) && {
        sourceDimensions: [dimensions?.width, dimensions?.height],
      }),
      recipe: looked.recipe,
      workDir,
      maximumPixels: IMAGE_PROCESSING.maximumPixels,
      maximumModelSide: IMAGE_PROCESSING.maximumModelSide,
      foregroundModule: foreground.worker,
      foregroundModel: foreground.model,
      foregroundProfile: foreground.profile,
      ...dispatched.fields,
      ...(corrections && { maskSource }),
      ...composedFields(request, looked.recipe, dimensions, cell !== undefined),
      ...repair,
    };
    // Asking a backend or checking a model can take long. A request cancelled meanwhile stops
    // here, before the worker is started.
    stopIfCancelled(signal);
    const libraries = [...(isOnnx ? (['onnxruntime'] as const) : []), ...librariesOf(repair.repairModel)];
    // Python is looked for a second time only if a model needs more libraries, so plain tools
    // don't depend on `torch` or `onnxruntime`.
    const artist = libraries.length > 0 ? await findProgram(signal, ...libraries) : program;
    await carryOut(artist, job, request, recipe.operation);
    // An answer that arrives after cancellation is not read.
    stopIfCancelled(signal);

    // The expected values come from the request and the inspection, not from the worker, so a
    // report that agrees merely with itself doesn't pass.
    const report = await readProcessingReport({
      operation: recipe.operation,
      sourceSha256,
      workDir,
      source: dimensions,
      output: outputSize(request, recipe, job),
    });
    request.onProgress?.(75);
    const attachments: readonly ImageProcessingAttachment[] = dispatched.attachments ?? [];
    return {
      recipe: looked.recipe,
      ...report,
      ...(normalized && { sourceGeometry: { ...dimensions!, orientation: 'exif-transposed' as const } }),
      ...(attachments.length > 0 && { attachments }),
    };
  }

  /** The picture as people see it, and who finds its subject. What it already leaves transparent needs nobody. */
  async function lookAt(
    request: ImageProcessingRequest,
    recipe: ImageProcessingRecipe,
    cell: GridReplacementSettings | undefined,
    program: PictureProgram,
    root: string,
  ): Promise<LookedAt> {
    const { source, sourceSha256, settings = {}, signal, workDir } = request;
    const { operation } = recipe;
    const tool = TOOLS[operation] ?? {};
    const refines = recipe.foregroundRefine === true;
    // A corrected mask already says what the subject is, so a backend is needed for it only if the
    // mask shall also be refined.
    if (tool.needsMask && operationBackends && (!recipe.foregroundCorrections || refines)) {
      stopIfCancelled(signal);
      // The inspection is given a path in this folder, so the folder has to exist long before
      // `carryOut` makes sure of it again.
      await mkdir(workDir, { recursive: true });
      const normalized = join(workDir, 'source-normalized.png');
      const { width, height, hasTransparency } = await program.inspect(source, {
        ...(sourceSha256 !== undefined && { sha256: sourceSha256 }),
        normalized,
      });
      const looked = { dimensions: { width, height }, normalized, recipe };
      // Layers need a backend even for a transparent picture, and so does refining. In the
      // remaining cases the source's own alpha serves as the mask.
      if (operation !== 'element-layers' && hasTransparency && !refines) return looked;
      const actionId = operation === 'remove-background' ? 'image.remove-bg' : 'image.layers';
      return {
        ...looked,
        backend: await operationBackends.resolve({ actionId, settings, managedRoot: root }),
      };
    }
    // Here the caller's size is passed on without being measured.
    if (!tool.looksFirst && !cell) return { dimensions: request.dimensions, recipe };
    const { width, height } = await program.inspect(source, {
      ...(cell && sourceSha256 !== undefined && { sha256: sourceSha256 }),
    });
    const dimensions = { width, height };
    // Without a cell the measured size is all that was wanted, and the recipe stays as it was.
    if (!cell) return { dimensions, recipe };
    return {
      dimensions,
      recipe: { ...recipe, replacementPixelBounds: await boundsOf(cell, request, dimensions, program) },
    };
  }

  // Gives an empty object for tools that repair nothing. For the others the model is proven first,
  // so a problem with the model is reported before one with the picture's shape.
  async function repairFields(
    actionId: string,
    recipe: ImageProcessingRecipe,
    dimensions: PictureSize | undefined,
    root: string,
  ): Promise<JsonObject> {
    if (!TOOLS[recipe.operation]?.repairs) return {};
    const { repairDeclaration } = IMAGE_PROCESSING.actions[actionId] ?? {};
    const model = await provenRepairModel(repairDeclaration, root, options, proveModel);
    // `outputSize` later reads this geometry from the job to know how large the extended picture
    // has to be.
    if (recipe.operation === 'outpaint') {
      const { width = 0, height = 0 } = dimensions ?? {};
      return {
        geometry: imageExtensionGeometry(width, height, recipe as unknown as OutpaintFields),
        ...model,
      };
    }
    if (recipe.operation !== 'panorama-repair') return model;
    // A panorama must be exactly twice as wide as high: 4096 × 2048 passes, 4096 × 2047 doesn't.
    // An unknown size fails as well, since undefined never equals NaN.
    if (dimensions?.width !== 2 * Number(dimensions?.height)) {
      throw failure('panorama_shape_required');
    }
    return { ...model, projectionDirectory: findProjection(recipe.projectionDirectory, root, options) };
  }

  // Resources that came with the chosen backend go first. Otherwise they are resolved from the
  // model id it declares.
  function foregroundOf({ foreground, declaration }: ChosenBackend, root: string): ForegroundResources {
    return foreground ?? resolveImageForegroundResources(root, declaration.modelId, undefined, [], options);
  }

  return Object.freeze({
    describe: async () => (await operationBackends?.describe(managedRoot())) ?? [],
    async describeOwnTools() {
      // A missing worker or Python becomes a value here and not a rejection, so the tools can
      // still be listed along with the reason why they can't run.
      const noProgram = await findProgram().then(() => undefined, failureOf);
      return ownPictureTools(noProgram, managedRoot(), options);
    },
    process: process_,
  });
}

/** A weight tells by its name what runs it. */
function librariesOf(model: unknown): readonly PythonModule[] {
  // Without a repair model there is no path, and so no library to ask for.
  if (!isText(model)) return [];
  // For example, `fill.onnx` asks for `onnxruntime`, and any other ending asks for `torch`.
  return model.endsWith('.onnx') ? ['onnxruntime'] : ['torch'];
}

/**
 * Throws a fixed message whatever reason the signal carries. Without a signal, nothing can be
 * cancelled and it returns.
 */
function stopIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error(CANCELLED);
}

function recipeOf(actionId: string, settings: JsonObject, replacesCell: boolean): ImageProcessingRecipe {
  const recipe = normalizeImageProcessingSettings(actionId, settings);
  if (!replacesCell) return recipe;
  // For a cell, `replacementPixelBounds` says where the picture goes. Crop fields left in the
  // recipe would name a second, different region.
  const { cropX: _x, cropY: _y, cropWidth: _w, cropHeight: _h, guidanceColor: _color, ...rest } = recipe;
  return rest;
}

/**
 * Refining is refused in any case. A named backend is refused unless corrections bring their own
 * mask, and `auto`, also the default, passes.
 */
function requireNoBackend({
  foregroundRefine,
  foregroundCorrections,
  imageOperationBackendId: chosen = 'auto',
}: ImageProcessingRecipe): void {
  if (foregroundRefine === true || (chosen !== 'auto' && !foregroundCorrections)) {
    throw new Error('IMAGE_OPERATION_BACKEND_AUTHORITY_REQUIRED');
  }
}

/** Another picture takes the place of one cell: it has to fit to the pixel. */
async function boundsOf(
  cell: GridReplacementSettings,
  { editedSource, editedSha256 }: ImageProcessingRequest,
  { width, height }: PictureSize,
  program: PictureProgram,
): Promise<JsonObject> {
  // On 200 × 100 with two columns and one row, the cell in row 1 and column 2 is x 100, y 0, 100 ×
  // 100.
  const region = imageGridReplacementRegion(width, height, cell);
  if (!isText(editedSource) || !isDigest(editedSha256)) throw failure('replacement_picture_required');
  // The digest goes along, which ties the measured size to the picture the caller meant.
  const given = await program.inspect(editedSource, { sha256: editedSha256 });
  if (given.width !== region.width || given.height !== region.height) {
    // The order matters for the message: the cell's size comes first, then that of the chosen
    // picture, such as 100×100 and 98×100.
    const [wanted, chosen] = [region, given].map((size) => `${size.width}×${size.height}`) as [
      string,
      string,
    ];
    throw failure('cell_picture_size_differs', { wanted, chosen });
  }
  return { x: region.x, y: region.y, width: region.width, height: region.height };
}

function requireSizes(
  { maskSource, editedSource, editedSha256 }: ImageProcessingRequest,
  operation: string,
  dimensions: PictureSize | undefined,
): void {
  // An unknown size becomes 0 × 0, which `isPictureSize` refuses because a side has to be at least
  // 1.
  const { width = 0, height = 0 } = dimensions ?? {};
  const worked = maskSource?.executionSource?.dimensions;
  // A mask that was worked out on a picture of another size would no longer lie over its subject.
  if (worked && (worked[0] !== width || worked[1] !== height)) {
    throw new Error('OBJECT_MATTE_CONTINUATION_GEOMETRY_CHANGED');
  }
  const tool = TOOLS[operation];
  if (tool?.takesEdited && (!isText(editedSource) || !isDigest(editedSha256))) {
    throw failure('local_edit_result_missing');
  }
  // Annotation tools are let through, since their size may not be known at this point.
  if (!tool?.ofAnnotation && !isPictureSize({ width, height })) {
    throw failure('image_tool_size_unsupported');
  }
}

async function digestOf(file: string, signal: AbortSignal | undefined): Promise<string> {
  try {
    return (await hashInBlocks(file, signal)).sha256;
  } catch (error) {
    // Hashing that was cut short by the signal fails with an error of its own. The cancellation
    // goes first, so callers see the same message as everywhere else, and other errors pass
    // unchanged.
    stopIfCancelled(signal);
    throw error;
  }
}

/**
 * Leaves the job in the work folder as `job.json` and hands the program just that path. The folder
 * may not exist yet, because not every tool is inspected into it.
 */
async function carryOut(
  program: PictureProgram,
  job: JsonObject,
  { workDir, onProgress }: ImageProcessingRequest,
  operation: string,
): Promise<void> {
  await mkdir(workDir, { recursive: true });
  const file = join(workDir, 'job.json');
  await writeFile(file, JSON.stringify(job));
  // Layers start at 65 because their backend has already done its part. The caller reports 75 once
  // the answer has been checked.
  onProgress?.(operation === 'element-layers' ? 65 : 10);
  if (operation !== 'panorama-repair') return program.carryOut(file);
  const lock = join(workDir, 'execution.lock');
  // Taken outside the `try`: if the lock can't be had, the `finally` must not run and delete the
  // lock of another run in this folder.
  takeOwnedLock(lock, failureOf('EEXIST: file already exists'));
  try {
    await program.carryOut(file);
  } finally {
    // With `force`, a lock file that is already gone raises no error that would hide the program's
    // own.
    await rm(lock, { force: true });
  }
}

function outputSize(
  { referenceFrame, workDimensions }: ImageProcessingRequest,
  { operation }: ImageProcessingRecipe,
  { geometry }: JsonObject,
): PictureSize | 'as-reported' | undefined {
  if (TOOLS[operation]?.ofAnnotation) return 'as-reported';
  // In the model's frame the output is the canvas itself, for example 96 × 96, and not the
  // extended picture of 240 × 100.
  if (operation === 'outpaint-reference' && referenceFrame === 'model-contain') return workDimensions;
  // Tools without geometry have no output size of their own to expect here.
  if (!geometry) return undefined;
  const { outputWidth, outputHeight } = geometry as { outputWidth: number; outputHeight: number };
  return { width: outputWidth, height: outputHeight };
}
