// A masked edit of a picture runs only on a template that is wired in one of three known ways. Nothing is changed here.
import { failure } from '../../failure.ts';
import { isCount, isObject, isPositiveWhole, type JsonObject, objectOf } from '../../json-values.ts';
import { IMAGE_PROCESSING } from '../../media/image-processing/table.ts';
import * as s from '../../schema.ts';
import type { Dimensions } from '../comfy-dimension-constraints.ts';
import type { ComfyPromptGraph } from '../prompt-graph.ts';
import { isLink, isLinkTo, nodeOf, nodeOfClass } from './template-graph.ts';

/**
 * The two fields these checks need, so the compiler's source bindings can be passed as they are.
 */
interface BoundSource {
  readonly node_id: string;
  readonly kind: string;
}

const edge = s.otherwise(Number.NaN, s.number);

/** The template's declaration, with the size at which the edit is made. */
export const IMAGE_REGION = s.record({
  strategy: s.optional(s.text),
  workDimensions: s.optional(s.record({ width: edge, height: edge })),
  preservedReferenceNodeId: s.optional(s.text),
  referenceFrame: s.optional(s.oneOf('model-stretch', 'model-contain')),
  referencePadding: s.optional(s.record({ mode: s.oneOf('solid'), color: s.list(s.number) })),
});
/**
 * Derived from the schema above, so the type follows any change to it.
 */
export type ImageRegionMask = s.Of<typeof IMAGE_REGION>;

/**
 * Inclusive upper limit for the longest side of a preserved reference.
 */
const MAX_REFERENCE_EDGE = 4096;

/**
 * Adds the common start of the code: PROBLEM becomes MODEL_TEMPLATE_PROBLEM, so callers pass only
 * the rest.
 */
function ensure(holds: unknown, problem: string): asserts holds {
  if (!holds) throw failure(`MODEL_TEMPLATE_${problem}`);
}

/** The size at which the edit is made. */
export function imageRegionWorkSize(
  declared: JsonObject,
  graph: ComfyPromptGraph,
  mediaActionId: string | undefined,
  sources: readonly BoundSource[],
): Dimensions {
  // The strategy decides which wiring is required, and a mismatch throws. The size is then read
  // from the scaling node in the graph, not from the declaration, so it is the one the run will
  // use.
  const read = reader(graph, sources);
  const { strategy } = declared;
  let resize: unknown;
  // Both composites share the canvas wiring and the padding rule; they differ in whether a second,
  // preserved picture takes part.
  if (strategy === 'reference-canvas-composite' || strategy === 'single-canvas-composite') {
    requireComposite(declared, read);
    if (strategy === 'single-canvas-composite') requireSingleCanvas(declared, graph, read, sources);
    else requirePreservedReference(declared, read);
    requirePadding(objectOf(declared.referencePadding));
    resize = declared.canvasResizeNodeId;
  } else {
    ensure(strategy === undefined, 'IMAGE_REGION_STRATEGY_INVALID');
    // No strategy means a latent noise mask. Its scaling node is not declared but found by
    // following links.
    resize = latentMaskResize(declared, read);
  }

  const { width, height } = read.inputs(resize, 'ImageScale');
  const { maximumSide, maximumPixels } = IMAGE_PROCESSING;
  const isEdge = (edge: unknown): edge is number => isPositiveWhole(edge) && edge <= maximumSide;
  // A linked or missing edge is no whole number and fails as well. The area has its own limit, so
  // two permitted sides can still be too large together.
  ensure(
    isEdge(width) && isEdge(height) && width * height <= maximumPixels,
    'IMAGE_REGION_WORK_SIZE_INVALID',
  );
  const grid = declared.workSizeMultiple;
  // Outpainting must state its grid; for other actions it is optional.
  ensure(mediaActionId !== 'image.outpaint' || grid !== undefined, 'IMAGE_REGION_GRID_REQUIRED');
  if (grid !== undefined) {
    const { width: across, height: down } = objectOf(grid);
    // Each edge has its own step. With a step of 16, 1024 passes, while 1000 leaves 8 and fails.
    const divides = (step: unknown, edge: number) => isPositiveWhole(step) && edge % step === 0;
    ensure(
      isObject(grid) && divides(across, width) && divides(down, height),
      'IMAGE_REGION_WORK_GRID_INVALID',
    );
  }
  return { width, height };
}

type Reader = ReturnType<typeof reader>;

/**
 * Lookups answer with empty inputs or undefined instead of throwing. The checks below can
 * therefore follow a chain of links in one condition, where a missing node simply makes a later
 * comparison fail.
 */
function reader(graph: ComfyPromptGraph, sources: readonly BoundSource[]) {
  return {
    /** Of a node of that class; nothing is in those of another. */
    inputs: (id: unknown, classType: unknown): JsonObject => nodeOfClass(graph, id, classType)?.inputs ?? {},
    // Needed beside inputs, which gives the same empty object for a missing node and for one
    // without inputs.
    is: (id: unknown, classType: unknown): boolean => nodeOfClass(graph, id, classType) !== undefined,
    // The node must also be bound to a picture of the plan; otherwise it would load the template's
    // placeholder.
    takesPicture: (id: unknown): boolean =>
      sources.some(({ node_id, kind }) => node_id === id && kind === 'image'),
    /** The node that an input reads, from whichever output. */
    before: (value: unknown): string | undefined => (isLink(value) ? value[0] : undefined),
  };
}

/**
 * Required path: the loaded picture is scaled, encoded and read by two ReferenceLatent nodes,
 * which feed the positive and negative sides of the guider. The sampler starts from a separate
 * latent of the same size.
 */
function requireComposite(declared: JsonObject, { inputs, is, takesPicture, before }: Reader): void {
  const { sourceNodeId, initialLatentNodeId, initialLatentClassType, samplerNodeId } = declared;
  const { canvasResizeNodeId, canvasEncoderNodeId, positiveReferenceNodeId, negativeReferenceNodeId } =
    declared;
  const latent = inputs(initialLatentNodeId, initialLatentClassType);
  const sampler = inputs(samplerNodeId, 'SamplerCustomAdvanced');
  const resize = inputs(canvasResizeNodeId, 'ImageScale');
  // The guider is not declared; it is whichever node the sampler reads, and it must be a
  // CFGGuider.
  const guider = inputs(before(sampler.guider), 'CFGGuider');
  const isReference = (id: unknown) => {
    const reference = inputs(id, 'ReferenceLatent');
    const { conditioning } = reference;
    return isLinkTo(reference.latent, canvasEncoderNodeId) && isLink(conditioning) && conditioning[1] === 0;
  };
  // The starting latent must hold plain values, one picture per batch and the same width and
  // height as the scaled canvas; a link could bring in a size unknown here. With crop disabled,
  // scaling stretches the whole picture and cuts nothing off, so positions in source and canvas
  // still correspond.
  ensure(
    is(sourceNodeId, 'LoadImage') &&
      is(initialLatentNodeId, initialLatentClassType) &&
      !Object.values(latent).some(isLink) &&
      latent.batch_size === 1 &&
      isLinkTo(sampler.latent_image, initialLatentNodeId) &&
      isLinkTo(inputs(canvasEncoderNodeId, 'VAEEncode').pixels, canvasResizeNodeId) &&
      resize.crop === 'disabled' &&
      isLinkTo(resize.image, sourceNodeId) &&
      latent.width === resize.width &&
      latent.height === resize.height &&
      isReference(positiveReferenceNodeId) &&
      isReference(negativeReferenceNodeId) &&
      isLinkTo(guider.positive, positiveReferenceNodeId) &&
      isLinkTo(guider.negative, negativeReferenceNodeId) &&
      takesPicture(sourceNodeId),
    'REFERENCE_CANVAS_TOPOLOGY_INVALID',
  );
}

/**
 * Steps back once from the positive and then the negative reference. An entry is undefined where
 * the conditioning is not a link, and the callers' checks then fail.
 */
const conditionersOf = (declared: JsonObject, { inputs, before }: Reader) =>
  [declared.positiveReferenceNodeId, declared.negativeReferenceNodeId].map((id) =>
    before(inputs(id, 'ReferenceLatent').conditioning),
  );

/**
 * The canvas must be the only picture the model sees. Both references therefore read text encoders
 * directly, and the fields that describe a preserved reference have to be absent.
 */
function requireSingleCanvas(
  declared: JsonObject,
  graph: ComfyPromptGraph,
  read: Reader,
  sources: readonly BoundSource[],
): void {
  // Counts over the whole graph, so an extra loader or reference that the declaration does not
  // mention is noticed too.
  const countOf = (classType: string) =>
    Object.values(graph).filter((node) => node.class_type === classType).length;
  ensure(
    declared.referenceFrame === 'model-contain' &&
      declared.preservedReferenceNodeId === undefined &&
      declared.referenceEncoderNodeId === undefined &&
      declared.referenceResizeNodeId === undefined &&
      conditionersOf(declared, read).every((id) => nodeOf(graph, id)?.class_type === 'CLIPTextEncode') &&
      countOf('LoadImage') === 1 &&
      countOf('ReferenceLatent') === 2 &&
      sources.length === 1 &&
      sources[0]?.node_id === declared.sourceNodeId,
    'SINGLE_CANVAS_REFERENCE_INVALID',
  );
}

/**
 * Here references are stacked: each canvas reference takes its conditioning from another
 * ReferenceLatent, which reads the encoded preserved picture. That picture has its own loader,
 * scaling and encoder, and must differ from the source being edited.
 */
function requirePreservedReference(declared: JsonObject, read: Reader): void {
  const { sourceNodeId, preservedReferenceNodeId, referenceEncoderNodeId, referenceResizeNodeId } = declared;
  const { inputs, is, takesPicture } = read;
  const resize = inputs(referenceResizeNodeId, 'ImageScaleToMaxDimension');
  const { largest_size: edge } = resize;
  ensure(
    preservedReferenceNodeId !== sourceNodeId &&
      is(preservedReferenceNodeId, 'LoadImage') &&
      isLinkTo(inputs(referenceEncoderNodeId, 'VAEEncode').pixels, referenceResizeNodeId) &&
      isLinkTo(resize.image, preservedReferenceNodeId) &&
      isCount(edge) &&
      edge >= 1 &&
      edge <= MAX_REFERENCE_EDGE &&
      conditionersOf(declared, read).every((id) =>
        isLinkTo(inputs(id, 'ReferenceLatent').latent, referenceEncoderNodeId),
      ) &&
      takesPicture(preservedReferenceNodeId),
    'REFERENCE_CANVAS_TOPOLOGY_INVALID',
  );
}

/**
 * The colour is exactly three whole numbers up to 255: [255, 255, 255] passes, while [0, 0, 256]
 * or a list with a fourth value fails.
 */
function requirePadding({ mode, color }: JsonObject): void {
  const isTone = (tone: unknown) => isCount(tone) && tone <= 255;
  ensure(
    mode === 'solid' && Array.isArray(color) && color.length === 3 && color.every(isTone),
    'REFERENCE_CANVAS_PADDING_INVALID',
  );
}

/**
 * Walks back from the mask node to the encoder and on to the scaling node, whose id it returns. A
 * wrong class on the way yields empty inputs, so the crop test fails without a check for each
 * step.
 */
function latentMaskResize(declared: JsonObject, { inputs, is, takesPicture, before }: Reader): unknown {
  const { sourceNodeId, maskNodeId, samplerNodeId } = declared;
  const mask = inputs(maskNodeId, 'SetLatentNoiseMask');
  const encoder = before(mask.samples);
  const resizeId = before(inputs(encoder, 'VAEEncode').pixels);
  const resize = inputs(resizeId, 'ImageScale');
  // Picture and mask must come from the same loader, the mask from its output 1, so that they
  // belong together. The sampler has to read the masked latent, or the edit would not be confined
  // to the region.
  ensure(
    is(sourceNodeId, 'LoadImage') &&
      isLinkTo(mask.mask, sourceNodeId, 1) &&
      isLinkTo(inputs(samplerNodeId, 'SamplerCustomAdvanced').latent_image, maskNodeId) &&
      resize.crop === 'disabled' &&
      isLinkTo(resize.image, sourceNodeId) &&
      takesPicture(sourceNodeId),
    'IMAGE_REGION_MASK_INVALID',
  );
  return resizeId;
}
