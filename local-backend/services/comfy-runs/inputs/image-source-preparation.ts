// Turns a project's picture into what a workflow takes: another format, a reference with its region, or a cut-out.
import { readFile, stat } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { type ComfyPromptGraph, classOf } from '../../../../config/contracts/comfy/prompt-graph.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { type FileIdentity, hashFile, identifyMediaFile } from '../../../files/file-identity.ts';
import { inTemporaryFolder } from '../../../files/temporary-folder.ts';
import type { PictureComposer, StagedImage } from '../../../media/local-edits/local-edit.ts';
import { imageFormatConversionPlan } from '../../../media/recipes/image-format.ts';
import type { ImageProcessingRequest } from '../../../media/runtimes/images/processing-request.ts';
import { executeMediaTransform } from '../../../media/tools/transcoder.ts';

export interface ImageSource {
  graph: ComfyPromptGraph;
  inputNodeId: string;
  parameter?: string;
  /** The picture's file. */
  source: string;
  /**
   * Must describe the file in `source`: its hash is compared with what the runtime answers, and is
   * recorded with the prepared picture.
   */
  identity: FileIdentity;
  annotation?: JsonObject;
  modelMask?: JsonObject;
  /**
   * Limits the pictures that are converted or marked here; without it 8 MiB holds.
   */
  maximumBytes?: number;
}

export interface ImageSourceCollaborators {
  /** Makes pictures with masks. */
  imageProcessor?: PictureComposer;
  /** Cuts the subject out. */
  runtime: {
    prepareReference(request: { source: string; sourceSha256: string }): Promise<{
      bytes: Uint8Array;
      preparation: JsonObject;
    }>;
  };
}

/**
 * These settings of the model mask are passed on for an outpaint only.
 */
type ModelCanvas = Pick<ImageProcessingRequest, 'workDimensions' | 'referencePadding' | 'referenceFrame'>;

const MAXIMUM_BYTES = 8 * 1024 ** 2;
const CONVERTED = ['.avif', '.bmp', '.gif'];
const SHAPE_SAVERS = ['SaveGLB', 'FBOHunyuanPaintOutput'];
/**
 * For each action of the page: the action asked of the processor, and the operation and method
 * that its answer must report. An answer that reports others is refused.
 */
const REFERENCES = {
  'image.outpaint': {
    action: 'image.outpaint-reference',
    operation: 'outpaint-reference',
    method: 'source-image-with-alpha-outer-mask',
  },
  'image.annotate': {
    action: 'image.annotation-reference',
    operation: 'annotation-reference',
    method: 'source-image-with-alpha-region-mask',
  },
};

/**
 * `prepare` picks one of four ways, in this order: convert, mark a region, send as it is, or cut
 * the subject out. Conversion comes first because it calls `prepare` again with the PNG, which
 * then takes one of the other ways.
 */
export function createComfyImageSourcePreparation({ imageProcessor, runtime }: ImageSourceCollaborators) {
  async function prepare(request: ImageSource): Promise<StagedImage> {
    const { graph, inputNodeId, parameter, source, identity, annotation } = request;
    const actionId = textOf(annotation?.actionId) || 'image.annotate';
    // Without an annotation the default action passes here, so only marks with an unknown action
    // are refused.
    if (!Object.hasOwn(REFERENCES, actionId)) throw failure('picture_marks_unsupported');
    const extension = extname(source).toLowerCase();
    // ComfyUI goes by the content, and would have a program run what is written in PostScript.
    const isPicture = identifyMediaFile(source, 'image')?.kind === 'image';
    if (CONVERTED.includes(extension) || !isPicture) return converted(request, extension);
    if (annotation) return reference(request, actionId as keyof typeof REFERENCES, annotation);
    if (!needsShapeForeground(graph, inputNodeId, parameter)) {
      // Nothing is altered, so the file keeps its extension and its given identity.
      return { bytes: await readFile(source), extension, identity };
    }
    const { bytes, preparation } = await runtime.prepareReference({ source, sourceSha256: identity.sha256 });
    // Two hashes must agree: the runtime worked on the very file that was asked for, and the bytes
    // that arrived are the ones it made.
    if (preparation.sourceSha256 !== identity.sha256 || preparation.preparedSha256 !== sha256(bytes)) {
      throw failure('model_view_changed');
    }
    return { ...asPng(bytes), preparation };
  }

  async function converted(request: ImageSource, from: string): Promise<StagedImage> {
    const { source, identity, maximumBytes = MAXIMUM_BYTES } = request;
    return inTemporaryFolder('fabrio-comfy-image-', async (folder) => {
      const output = join(folder, 'input.png');
      await executeMediaTransform(imageFormatConversionPlan(source, output, 'png').args);
      const { size } = await stat(output);
      // An empty file counts as a failed conversion, and gets the same error as one above the
      // limit.
      if (size < 1 || size > maximumBytes) throw failure('converted_picture_too_large');
      const normalized = hashFile(output);
      // The PNG replaces the source together with its hash, as later checks compare the two. It
      // has to be awaited here, while the temporary folder still holds the file.
      const prepared = await prepare({ ...request, source: output, identity: normalized });
      const conversion = {
        from,
        to: '.png',
        sourceSha256: identity.sha256,
        normalizedSha256: normalized.sha256,
      };
      // The conversion is added to what the second pass recorded. For a converted GIF that is then
      // marked, `sourceSha256` in the preparation is the PNG's, and the GIF's own hash stands
      // under `conversion`.
      return { ...prepared, preparation: { ...prepared.preparation, conversion } };
    });
  }

  async function reference(
    { source, identity, modelMask = {}, maximumBytes = MAXIMUM_BYTES }: ImageSource,
    actionId: keyof typeof REFERENCES,
    annotation: JsonObject,
  ): Promise<StagedImage> {
    if (!imageProcessor) throw new Error('IMAGE_PROCESSING_UNAVAILABLE');
    const expected = REFERENCES[actionId];
    const { workDimensions, referencePadding, referenceFrame } = modelMask as ModelCanvas;
    const isOutpaint = actionId === 'image.outpaint';
    return inTemporaryFolder('fabrio-annotation-reference-', async (folder) => {
      const { outputs, recipe, provenance } = await imageProcessor.process({
        source,
        sourceSha256: identity.sha256,
        actionId: expected.action,
        settings: objectOf(annotation.settings),
        workDir: folder,
        ...(isOutpaint && { workDimensions, referencePadding, referenceFrame }),
      });
      // Exactly one output is accepted, and it must be `result.png` in this folder, since that is
      // the file read below.
      const [output, ...others] = outputs;
      const result = join(folder, 'result.png');
      const isExpected =
        others.length === 0 &&
        resolve(output?.path ?? '') === result &&
        recipe.operation === expected.operation &&
        provenance.method === expected.method;
      if (!isExpected) throw failure('marked_region_invalid');
      // An outpaint that asked for a frame must report the same frame and a mapping to the model's
      // canvas. Other requests do not need either.
      const hasFrame = provenance.referenceFrame === referenceFrame && provenance.modelCanvasMapping;
      if (isOutpaint && referenceFrame && !hasFrame)
        throw new Error('IMAGE_OUTPAINT_REFERENCE_FRAME_MISSING');
      const bytes = await readFile(result);
      // The limit itself is checked too: compared with NaN, a picture of any size would count as
      // small enough.
      if (!Number.isSafeInteger(maximumBytes) || maximumBytes < 1 || bytes.length > maximumBytes) {
        throw failure('marked_picture_too_large');
      }
      // Provenance is spread over the fields before it, so it wins where names are equal; for an
      // outpaint the requested dimensions win over both.
      const preparation = {
        schema: 'fabrio.image-annotation-reference.v2',
        sourceSha256: identity.sha256,
        preparedSha256: sha256(bytes),
        recipe,
        ...provenance,
        ...(isOutpaint && { workDimensions }),
      };
      return { ...asPng(bytes), preparation };
    });
  }

  return Object.freeze({ prepare });
}

const asPng = (bytes: Uint8Array): StagedImage => ({
  bytes,
  extension: '.png',
  identity: { sha256: sha256(bytes), size: bytes.length },
});

/** A shape is made of the subject alone, so the picture that it is seen in needs its background cut off. */
export function needsShapeForeground(
  graph: ComfyPromptGraph,
  inputNodeId: string,
  parameter = 'image',
): boolean {
  // Only the `image` input of a `LoadImage` node can need a cut-out; anything else is sent without
  // one.
  if (parameter !== 'image' || classOf(graph[inputNodeId]) !== 'LoadImage') return false;
  // A link is a pair of node id and output number. The id is compared as text, so a link to 4 also
  // matches node "4". Only output 0 is followed.
  const isFrom = (value: unknown, id: string) =>
    Array.isArray(value) && value.length === 2 && String(value[0]) === id && value[1] === 0;
  // Finds the nodes that take the output of `id`, through the named input if one is given,
  // otherwise through any.
  const fed = (id: string, input?: string) =>
    Object.keys(graph).filter((other) => {
      const inputs = objectOf(graph[other]?.inputs);
      return input ? isFrom(inputs[input], id) : Object.values(inputs).some((value) => isFrom(value, id));
    });
  // The picture must reach the shape conditioning through a vision encoder. If it does not, the
  // list is empty and the answer is false.
  const ahead = fed(inputNodeId, 'image')
    .filter((id) => classOf(graph[id]) === 'CLIPVisionEncode')
    .flatMap((id) => fed(id, 'clip_vision_output'))
    .filter((id) => classOf(graph[id]) === 'Hunyuan3Dv2Conditioning');
  // Nodes already visited are skipped, so branches that meet are followed once and a loop in the
  // graph ends.
  const seen = new Set<string>();
  while (ahead.length > 0) {
    const id = ahead.pop() as string;
    if (seen.has(id)) continue;
    seen.add(id);
    // Reaching one saver is enough. From `load` the way goes over the encoder to the conditioning,
    // then to `VoxelToMesh` and `SaveGLB`, and the answer is true. A conditioning whose result is
    // not saved as a shape needs no cut-out.
    if (SHAPE_SAVERS.includes(classOf(graph[id]))) return true;
    ahead.push(...fed(id));
  }
  return false;
}
