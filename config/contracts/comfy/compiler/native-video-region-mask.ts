// The repair that samples a film's slice under a noise mask: only the marked region is made anew. The film is padded to a
// count of frames that the model accepts, cropped around the mask, and put back frame by frame. `WIRING` is the whole of it.
import { clone, isFiniteNumber, isPositiveWhole, type JsonObject, objectOf } from '../../json-values.ts';
import type { ComfyPromptGraph } from '../prompt-graph.ts';
import { isLink, isLinkTo, nodeOf, nodeOfClass } from './template-graph.ts';
import {
  ensureRegion,
  intervalOf,
  isPositive,
  type RegionMaskRequest,
  requireInterval,
  requireOneFilm,
  TOLERANCE,
  type VideoRegionMask,
} from './video-region.ts';

/** Frames that are missing to the next count of the form 17k + 5. */
export const PAD_EXPRESSION = 'max(5, 17 * (floor((a - 5) / 17) + 1) + 5) - a';
/** Minus the megapixels of the work size. */
export const BUDGET_EXPRESSION = '-a * b / 1048576';
/** Stops the run when frames were lost on the way. */
const GUARD_EXPRESSION = '0 if a == b and b == c else 1 / 0';
/**
 * The reference moment as a frame number within the slice: `a` is the moment, `b` the start and
 * `c` the frame rate. A moment of 1.5 s in a slice that starts at 1 s, at 24 frames a second,
 * gives floor(12.000001) = 12. The small addition keeps a product that floating point leaves just
 * under a whole number from falling to the frame before.
 */
const REFERENCE_FRAME_EXPRESSION = 'floor((a - b) * c + 0.000001)';
/**
 * Used for the crop node's `divisible_by` and for the check of the declared multiple, the width
 * and the height, so these change together.
 */
const WORK_STEP = 32;

/**
 * Stands for a link in the tables below. `key` is the name of a declaration field, not a node id:
 * `requireWiring` looks the id up, so one table fits templates that number their nodes
 * differently. The class lets `instanceof` tell a link from a literal.
 */
class Output {
  readonly key: string;
  readonly index: number;
  constructor(key: string, index: number) {
    this.key = key;
    this.index = index;
  }
}

/** The output of the node that the template declares under this name. */
const from = (key: string, index = 0) => new Output(key, index);
/**
 * As a wanted value it means that the node must not carry this input, since `requireWiring` reads
 * a missing input as undefined. An input that a table doesn't list at all goes unchecked.
 */
const ABSENT = undefined;

type Wiring = readonly (readonly [
  key: string,
  classType: string,
  inputs?: Readonly<Record<string, unknown>>,
])[];

/**
 * Appends copies of the last frame. For 48 frames, floor(43 / 17) + 1 = 3 and 17 * 3 + 5 = 56, so
 * 8 copies are added. The count is at least one, because a length that already fits, such as 56,
 * moves on to 73. `maskNodeId` names no image here: that link depends on the kind of mask and is
 * checked in `requireMask`.
 */
const PADDING: Wiring = [
  ['sourceNodeId', 'LoadVideo'],
  ['maskSourceNodeId', 'LoadImage'],
  ['sliceNodeId', 'Video Slice', { video: from('sourceNodeId') }],
  ['sourceFramesNodeId', 'GetVideoComponents', { video: from('sliceNodeId') }],
  ['sourceSizeNodeId', 'GetImageSize', { image: from('sourceFramesNodeId') }],
  [
    'padCountNodeId',
    'ComfyMathExpression',
    { expression: PAD_EXPRESSION, 'values.a': from('sourceSizeNodeId', 2) },
  ],
  ['tailNodeId', 'ImageFromBatch', { image: from('sourceFramesNodeId'), batch_index: -1, length: 1 }],
  ['tailRepeatNodeId', 'RepeatImageBatch', { image: from('tailNodeId'), amount: from('padCountNodeId', 1) }],
  [
    'paddedFramesNodeId',
    'ImageBatch',
    { image1: from('sourceFramesNodeId'), image2: from('tailRepeatNodeId') },
  ],
  ['paddedSizeNodeId', 'GetImageSize', { image: from('paddedFramesNodeId') }],
  ['maskNodeId', 'ImageToMask', { channel: 'red' }],
];

/**
 * Repeats the one picture to the padded count, so that every padded frame gets a mask: 56 copies
 * for a slice of 48 frames.
 */
const STILL_MASK: Wiring = [
  [
    'maskRepeatNodeId',
    'RepeatImageBatch',
    { image: from('maskSourceNodeId'), amount: from('paddedSizeNodeId', 2) },
  ],
  ['maskNodeId', 'ImageToMask', { image: from('maskRepeatNodeId') }],
];

/**
 * The tracker reads the frames before padding, and its masks are then lengthened with copies of
 * the last one, by the same `padCountNodeId` as the film. Without that second padding the mask
 * batch would be shorter than the film it is cropped with.
 */
const TRACKED_MASK: Wiring = [
  ['modelNodeId', 'UNETLoader'],
  ['initialMaskNodeId', 'ImageToMask', { image: from('maskSourceNodeId'), channel: 'red' }],
  ['referenceTimeNodeId', 'PrimitiveFloat'],
  ['startTimeNodeId', 'PrimitiveFloat'],
  [
    'referenceFrameNodeId',
    'ComfyMathExpression',
    {
      expression: REFERENCE_FRAME_EXPRESSION,
      'values.a': from('referenceTimeNodeId'),
      'values.b': from('startTimeNodeId'),
      'values.c': from('sourceFramesNodeId', 2),
    },
  ],
  [
    'trackNodeId',
    'FabrioSAM3TrackMask',
    {
      model: from('modelNodeId'),
      images: from('sourceFramesNodeId'),
      initial_mask: from('initialMaskNodeId'),
      reference_frame: from('referenceFrameNodeId', 1),
    },
  ],
  ['maskImageNodeId', 'MaskToImage', { mask: from('trackNodeId') }],
  [
    'maskOutputNodeId',
    'VHS_VideoCombine',
    {
      images: from('maskImageNodeId'),
      frame_rate: from('sourceFramesNodeId', 2),
      audio: ABSENT,
      format: 'video/ffv1-mkv',
      pix_fmt: 'gray',
      save_output: true,
    },
  ],
  ['maskTailNodeId', 'ImageFromBatch', { image: from('maskImageNodeId'), batch_index: -1, length: 1 }],
  [
    'maskTailRepeatNodeId',
    'RepeatImageBatch',
    { image: from('maskTailNodeId'), amount: from('padCountNodeId', 1) },
  ],
  [
    'paddedMaskNodeId',
    'ImageBatch',
    { image1: from('maskImageNodeId'), image2: from('maskTailRepeatNodeId') },
  ],
  ['maskNodeId', 'ImageToMask', { image: from('paddedMaskNodeId') }],
];

/**
 * The budget comes out negative: 640 by 384 gives -245760 / 1048576 = -0.234375. It is a fraction
 * and is read from output 0 of the expression node, while the frame counts are read from output 1.
 */
const CROP: Wiring = [
  [
    'budgetNodeId',
    'ComfyMathExpression',
    { expression: BUDGET_EXPRESSION, 'values.a': from('widthNodeId'), 'values.b': from('heightNodeId') },
  ],
  [
    'cropNodeId',
    'MVEx_SubjectCrop',
    {
      original_images: from('paddedFramesNodeId'),
      masks: from('maskNodeId'),
      upscale_megapixels: from('budgetNodeId'),
      mode: 'combined',
      'mode.crop_scale': 1.75,
      'mode.aspect_ratio': 0,
      divisible_by: WORK_STEP,
      resize_method: 'auto',
    },
  ],
  ['cropSizeNodeId', 'GetImageSize', { image: from('cropNodeId') }],
];

/**
 * Width and height are read from the cropped pictures themselves, not from the width and height
 * controls, so that the conditioning has the size of what is encoded.
 */
const CONDITIONING = {
  width: from('cropSizeNodeId'),
  height: from('cropSizeNodeId', 1),
  length: from('paddedSizeNodeId', 2),
};

/**
 * The video latent gets the cropped mask and the audio latent a mask of zero, so sampling leaves
 * the audio part as it is. The frame guard has no use for its number: it is wired into `feather`
 * so that the uncrop node can't run before the counts of the crop, the decoded film and the padded
 * film were compared. Equal counts give a feather of 0, others a division by zero. The trim then
 * keeps the first frames up to the source's count, which drops the padding.
 */
const SAMPLING: Wiring = [
  ['encodeNodeId', 'VAEEncode', { pixels: from('cropNodeId'), vae: from('videoVaeNodeId') }],
  [
    'latentMaskNodeId',
    'MVEx_MaskToLatentSpace',
    {
      masks: from('cropNodeId', 1),
      vae: from('videoVaeNodeId'),
      compression: 'auto',
      spatial_method: 'max',
      temporal_method: 'max',
      grow_spatial: 0,
      grow_temporal: 0,
      grow_temp_mode: 'both',
    },
  ],
  [
    'noiseMaskNodeId',
    'SetLatentNoiseMask',
    { samples: from('encodeNodeId'), mask: from('latentMaskNodeId') },
  ],
  ['emptyAVSplitNodeId', 'LTXVSeparateAVLatent', { av_latent: from('conditioningNodeId', 1) }],
  ['audioZeroNodeId', 'SolidMask', { value: 0, width: 32, height: 32 }],
  [
    'audioMaskNodeId',
    'SetLatentNoiseMask',
    { samples: from('emptyAVSplitNodeId', 1), mask: from('audioZeroNodeId') },
  ],
  [
    'concatNodeId',
    'LTXVConcatAVLatent',
    { video_latent: from('noiseMaskNodeId'), audio_latent: from('audioMaskNodeId') },
  ],
  ['samplerNodeId', 'KSampler', { latent_image: from('concatNodeId'), positive: from('conditioningNodeId') }],
  ['separateNodeId', 'LTXVSeparateAVLatent', { av_latent: from('samplerNodeId') }],
  ['decodeNodeId', 'VAEDecode', { samples: from('separateNodeId'), vae: from('videoVaeNodeId') }],
  ['decodeSizeNodeId', 'GetImageSize', { image: from('decodeNodeId') }],
  [
    'frameGuardNodeId',
    'ComfyMathExpression',
    {
      expression: GUARD_EXPRESSION,
      'values.a': from('cropSizeNodeId', 2),
      'values.b': from('decodeSizeNodeId', 2),
      'values.c': from('paddedSizeNodeId', 2),
    },
  ],
  [
    'uncropNodeId',
    'MVEx_SubjectUncrop',
    {
      cropped_images: from('decodeNodeId'),
      original_images: from('paddedFramesNodeId'),
      bboxes: from('cropNodeId', 2),
      feather: from('frameGuardNodeId', 1),
      cropped_masks: ABSENT,
    },
  ],
  [
    'trimNodeId',
    'ImageFromBatch',
    { image: from('uncropNodeId'), length: from('sourceSizeNodeId', 2), batch_index: 0 },
  ],
  [
    'outputNodeId',
    'VHS_VideoCombine',
    { images: from('trimNodeId'), frame_rate: from('sourceFramesNodeId', 2), audio: ABSENT },
  ],
];

const REFERENCES = [
  ['ref_images', 'ref_image_'],
  ['ref_videos', 'ref_video_'],
  ['ref_audios', 'ref_audio_'],
] as const;

/**
 * Compares the graph stage by stage with the tables and throws at the first difference; the graph
 * itself isn't changed here. What comes back is the declaration together with the interval and the
 * work size of this request.
 */
export function compileNativeVideoRegionMask(
  { finalGraph: graph, values, parameterBindings, sourceBindings }: RegionMaskRequest,
  declared: JsonObject,
): VideoRegionMask {
  const verify = (wiring: Wiring, names: JsonObject = declared) => requireWiring(graph, names, wiring);
  verify(PADDING);
  requireMask(graph, declared, values);

  const { width, height } = values;
  const isOnStep = (edge: unknown) => isPositiveWhole(edge) && edge % WORK_STEP === 0;
  // 640 and 384 pass, being 20 and 12 steps of 32; 641 is refused.
  ensureRegion(declared.workSizeMultiple === WORK_STEP && isOnStep(width) && isOnStep(height), 'WORK_SIZE');
  // Each edge needs two things: the node holds the value of this request now, and a binding ties
  // that node's `value` to the control of the same name. A matching number without the binding
  // isn't enough.
  for (const edge of ['width', 'height']) {
    const id = declared[`${edge}NodeId`];
    verify([[`${edge}NodeId`, 'PrimitiveInt', { value: values[edge] }]]);
    const isBound = (target: JsonObject) =>
      target.node_id === id &&
      target.class_type === 'PrimitiveInt' &&
      target.parameter === 'value' &&
      target.controlId === edge;
    ensureRegion(parameterBindings.some(isBound));
  }
  verify(CROP);
  requireConditioning(graph, declared);
  verify(SAMPLING);

  requireOneFilm(declared, sourceBindings);
  // The node is sure to exist, because `PADDING` has already been checked and lists the slice.
  const slice = nodeOf(graph, declared.sliceNodeId)!.inputs;
  const { start, duration } = requireInterval(declared, values, slice);
  const { frameRate } = declared;
  ensureRegion(
    isFiniteNumber(values.duration) && duration <= values.duration + TOLERANCE && isPositive(frameRate),
    'WORK_SIZE',
  );
  // The fields after the spread win over declared ones of the same name. `fps` is the declared
  // rate; the graph takes its own from the source film.
  return {
    ...clone(declared),
    start,
    duration,
    workBudget: { width, height },
    frameCountAuthority: 'source-video-batch',
    cropDimensionsAuthority: 'crop-image-batch',
    fps: frameRate,
  };
}

function requireWiring(graph: ComfyPromptGraph, names: JsonObject, wiring: Wiring): void {
  for (const [key, classType, wanted = {}] of wiring) {
    const node = nodeOfClass(graph, names[key], classType);
    ensureRegion(node);
    for (const [input, value] of Object.entries(wanted)) {
      // Only own inputs count, so a name that every object inherits can't pass for an input.
      const own = Object.hasOwn(node.inputs, input) ? node.inputs[input] : undefined;
      // Literals are compared by identity, so a table can hold strings, numbers and booleans, but
      // an array or object there would never match.
      ensureRegion(value instanceof Output ? isLinkTo(own, names[value.key], value.index) : own === value);
    }
  }
}

/** The mask stands still, or follows what it was drawn on. */
function requireMask(graph: ComfyPromptGraph, declared: JsonObject, values: JsonObject): void {
  const { annotationTrackingMode: mode = 'static', annotationAtSec: at } = values;
  // Without declared tracking a request for `sam3` is refused, not quietly run with a still mask.
  if (declared.tracking === undefined) {
    ensureRegion(mode === 'static');
    requireWiring(graph, declared, STILL_MASK);
    return;
  }
  const tracking = objectOf(declared.tracking);
  ensureRegion(mode === 'sam3' && tracking.mode === 'sam3');
  // Tracking names are laid over the declared ones, so that one table can refer to nodes of both.
  const names = { ...declared, ...tracking };
  requireWiring(graph, names, TRACKED_MASK);
  const { start, duration } = intervalOf(declared, values);
  const valueAt = (id: unknown) => nodeOf(graph, id)?.inputs.value;
  // The end is excluded: with start 1 and duration 2, a moment of 3 is refused, as it would be
  // frame 48 at 24 frames a second, where the last is 47. Both time nodes must hold exactly these
  // numbers, since the reference frame is computed from them.
  ensureRegion(
    isFiniteNumber(at) &&
      isFiniteNumber(start) &&
      isFiniteNumber(duration) &&
      at >= start &&
      at < start + duration &&
      valueAt(tracking.referenceTimeNodeId) === at &&
      valueAt(tracking.startTimeNodeId) === start,
  );
}

/**
 * Two node classes are accepted. The first must have neither a first nor a last frame; the second
 * must have at least one reference. Another class fails in the second check.
 */
function requireConditioning(graph: ComfyPromptGraph, declared: JsonObject): void {
  const classType = nodeOf(graph, declared.conditioningNodeId)?.class_type;
  if (classType === 'OrvexNimbraImageToVideo') {
    const frames = { first_frame: ABSENT, last_frame: ABSENT };
    requireWiring(graph, declared, [['conditioningNodeId', classType, { ...frames, ...CONDITIONING }]]);
    return;
  }
  requireWiring(graph, declared, [['conditioningNodeId', 'OrvexNimbraReferenceToVideo', CONDITIONING]]);
  const { inputs } = nodeOf(graph, declared.conditioningNodeId)!;
  const isReference = (value: unknown) => isLink(value) && nodeOf(graph, value[0]) !== undefined;
  const hasReference = REFERENCES.some(([group, prefix]) => {
    // Takes both spellings of a flat input, `ref_image_1` and `ref_images.ref_image_1`; the digits
    // are required.
    const slot = new RegExp(`^(?:${group}\\.)?${prefix}\\d+$`);
    // References may also sit in an object under the group's name. Dotted names are dropped there,
    // because the pattern would otherwise accept the group prefix a second time inside its own
    // group.
    const ofGroup = Object.entries(objectOf(inputs[group])).filter(([name]) => !name.includes('.'));
    return [...Object.entries(inputs), ...ofGroup].some(
      ([name, value]) => slot.test(name) && isReference(value),
    );
  });
  ensureRegion(hasReference);
}
