// A repair of a film's region runs only on a template that is wired as its strategy demands. Nothing is changed here.
import {
  clone,
  isCount,
  isFiniteNumber,
  isObject,
  isPositiveWhole,
  type JsonObject,
  objectOf,
} from '../../json-values.ts';
import { compileNativeVideoRegionMask } from './native-video-region-mask.ts';
import { isLink, isLinkTo, nodeOfClass } from './template-graph.ts';
import {
  areOneFilm,
  ensureRegion,
  intervalOf,
  isPositive,
  type RegionMaskRequest,
  requireInterval,
  requireOneFilm,
  TOLERANCE,
  type VideoRegionMask,
} from './video-region.ts';

/**
 * Undefined means that the template declares no region, which isn't an error. A declaration
 * without a strategy goes to controlledRegion, and a strategy that neither branch knows is
 * refused.
 */
export function compileVideoRegionMask(request: RegionMaskRequest): VideoRegionMask | undefined {
  const { videoRegionMask: declared } = request.binding;
  if (declared === undefined) return undefined;
  const { nodeKind, operation, mediaActionId } = request.plan;
  const isRepair = nodeKind === 'video' && operation === 'edit' && mediaActionId === 'video.erase-subtitle';
  // A region declared for any other action is refused, not ignored: under the operation 'generate'
  // it throws MODEL_TEMPLATE_VIDEO_REGION_MASK_INVALID.
  ensureRegion(isObject(declared) && isRepair);
  if (declared.strategy === 'native-latent-mask') return compileNativeVideoRegionMask(request, declared);
  if (declared.strategy === 'cropped-reference') return croppedReference(request, declared);
  ensureRegion(declared.strategy === undefined);
  return controlledRegion(request, declared);
}

/** The run crops the film itself: the graph only has to make a film again. */
function croppedReference(
  { finalGraph, values, sourceBindings }: RegionMaskRequest,
  declared: JsonObject,
): VideoRegionMask {
  // The length is asked for because areOneFilm is true of an empty list.
  ensureRegion(sourceBindings.length > 0 && areOneFilm(sourceBindings), 'SOURCE');
  const { start, duration } = intervalOf(declared, values);
  const { frameRate, outputNodeId } = declared;
  // The interval may be longer than values.duration by TOLERANCE only: against 5 seconds,
  // 5.0000005 passes and 5.1 fails.
  ensureRegion(
    nodeOfClass(finalGraph, outputNodeId, 'VHS_VideoCombine') &&
      isFiniteNumber(start) &&
      start >= 0 &&
      isPositive(duration) &&
      isFiniteNumber(values.duration) &&
      duration <= values.duration + TOLERANCE &&
      isPositive(frameRate),
    'WORK_SIZE',
  );
  // The values found here stand after the declaration's, so they win over fields of the same name.
  return { ...clone(declared), start, duration, fps: frameRate };
}

/**
 * Follows the links of the graph backwards. The film must run from LoadVideo through the slice and
 * GetVideoComponents to the control node, the mask from LoadImage through ImageToMask to the same
 * node, and the sampler must take its model from there. Each path may have an ImageScale in it,
 * but only both together.
 */
function controlledRegion(request: RegionMaskRequest, declared: JsonObject): VideoRegionMask {
  const { finalGraph: graph, values, sourceBindings } = request;
  // Throws when no such node is found, so the checks below can read its inputs without asking
  // again.
  const inputs = (id: unknown, classType: string): JsonObject => {
    const node = nodeOfClass(graph, id, classType);
    ensureRegion(node);
    return node.inputs;
  };
  // One of the two ids is enough: a half-declared pair must fail in requireResizePair and not pass
  // for a graph without a resize.
  const hasResize = declared.sourceResizeNodeId !== undefined || declared.maskResizeNodeId !== undefined;
  if (hasResize) requireResizePair(request, declared);

  inputs(declared.sourceNodeId, 'LoadVideo');
  inputs(declared.maskSourceNodeId, 'LoadImage');
  const mask = inputs(declared.maskNodeId, 'ImageToMask');
  const apply = inputs(declared.applyNodeId, 'OrvexNimbraFunControlNetApply');
  const sampler = inputs(declared.samplerNodeId, 'KSampler');
  const slice = inputs(declared.sliceNodeId, 'Video Slice');
  const output = inputs(declared.outputNodeId, 'VHS_VideoCombine');
  // The link that must come from GetVideoComponents: with a resize it enters the ImageScale,
  // otherwise the control node itself.
  const frames = hasResize ? inputs(declared.sourceResizeNodeId, 'ImageScale').image : apply.source_video;
  // isLink has to stand before frames[1] and frames[0]: a missing input would otherwise end in a
  // TypeError and not in a region failure.
  ensureRegion(
    mask.channel === 'red' &&
      isLinkTo(mask.image, hasResize ? declared.maskResizeNodeId : declared.maskSourceNodeId) &&
      isLinkTo(apply.mask, declared.maskNodeId) &&
      isLinkTo(sampler.model, declared.applyNodeId) &&
      isLinkTo(slice.video, declared.sourceNodeId) &&
      isLink(frames) &&
      frames[1] === 0 &&
      isLinkTo(nodeOfClass(graph, frames[0], 'GetVideoComponents')?.inputs.video, declared.sliceNodeId),
  );
  requireOneFilm(declared, sourceBindings);
  // The slice is compared exactly, without TOLERANCE, so the graph must already carry the chosen
  // start and duration.
  const { start, duration } = requireInterval(declared, values, slice);

  const { workSizeMultiple: step } = declared;
  const { width, height, length } = values;
  const { frame_rate: fps } = output;
  // With a step of 32, an edge of 832 passes and 840 leaves 8 and fails. It is called only after
  // the step itself was found to be above zero.
  const isOnStep = (edge: unknown) => isPositiveWhole(edge) && edge % Number(step) === 0;
  // The frames must last at least as long as the interval: at 16 fps, 81 frames give 5.0625
  // seconds and cover 5, while 79 give 4.9375 and are refused.
  ensureRegion(
    isCount(step) &&
      step > 0 &&
      isOnStep(width) &&
      isOnStep(height) &&
      Number.isSafeInteger(length) &&
      isPositive(fps) &&
      Number(length) / fps + TOLERANCE >= duration,
    'WORK_SIZE',
  );
  return { ...clone(declared), start, duration, workDimensions: { width, height }, frameCount: length, fps };
}

/** Film and mask are brought to the size at which the model works, both alike. */
function requireResizePair(
  { finalGraph: graph, values, parameterBindings }: RegionMaskRequest,
  declared: JsonObject,
): void {
  const { sourceResizeNodeId, maskResizeNodeId, samplerNodeId, maskSourceNodeId, maskNodeId, applyNodeId } =
    declared;
  const { width, height } = values;
  // Two missing sizes would count as equal here; controlledRegion refuses them afterwards, when it
  // checks width and height against the step.
  const isSized = (inputs: JsonObject) => inputs.width === width && inputs.height === height;
  // The film may be smoothed, but the mask needs 'nearest-exact', which blends no neighbouring
  // pixels and so adds no grey edge between masked and unmasked.
  const isResize = (id: unknown, method: string) => {
    const inputs = nodeOfClass(graph, id, 'ImageScale')?.inputs;
    return inputs?.crop === 'disabled' && inputs.upscale_method === method && isSized(inputs);
  };
  // Equal numbers aren't enough: both inputs must also be bound to the control of the same name,
  // or the resize wouldn't follow when another size is chosen.
  const isBound = (id: unknown) =>
    ['width', 'height'].every((parameter) =>
      parameterBindings.some(
        (target) =>
          target.node_id === id &&
          target.class_type === 'ImageScale' &&
          target.parameter === parameter &&
          target.controlId === parameter,
      ),
    );
  // The sampler's latent must be output 1 of its maker, whose size is then held against that of
  // the resizes.
  const latent = nodeOfClass(graph, samplerNodeId, 'KSampler')?.inputs.latent_image;
  const maker = isLink(latent) && latent[1] === 1 ? graph[latent[0]] : undefined;
  const inputsOf = (id: unknown): JsonObject =>
    objectOf(typeof id === 'string' ? graph[id]?.inputs : undefined);
  // The last three links close the paths through the resizes; controlledRegion doesn't check what
  // enters the mask's resize, nor that the control node takes the resized film.
  ensureRegion(
    isResize(sourceResizeNodeId, 'bilinear') &&
      isResize(maskResizeNodeId, 'nearest-exact') &&
      maker &&
      ['OrvexNimbraReferenceToVideo', 'OrvexNimbraImageToVideo'].includes(maker.class_type) &&
      isSized(maker.inputs) &&
      isBound(sourceResizeNodeId) &&
      isBound(maskResizeNodeId) &&
      isLinkTo(inputsOf(maskResizeNodeId).image, maskSourceNodeId) &&
      isLinkTo(inputsOf(maskNodeId).image, maskResizeNodeId) &&
      isLinkTo(inputsOf(applyNodeId).source_video, sourceResizeNodeId),
  );
}
