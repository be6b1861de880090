// Templates that repair a marked region: as reviewed they pass, and with any link moved they don't.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyPromptGraph } from '../prompt-graph.ts';
import { imageRegionWorkSize } from './image-region-mask.ts';
import { isLink } from './template-graph.ts';
import type { RegionMaskRequest } from './video-region.ts';
import { compileVideoRegionMask } from './video-region-mask.ts';

/**
 * Shorthand for a graph: the key is the node id, followed by the class and, where there are any,
 * the inputs.
 */
type Nodes = Record<string, [classType: string, inputs?: Record<string, unknown>]>;

const graphOf = (nodes: Nodes): ComfyPromptGraph =>
  Object.fromEntries(
    Object.entries(nodes).map(([id, [class_type, inputs = {}]]) => [id, { class_type, inputs }]),
  );

/** Each link of the graph, one at a time, reads another output. */
function* withMovedLink(graph: ComfyPromptGraph): Generator<[place: string, graph: ComfyPromptGraph]> {
  for (const [id, node] of Object.entries(graph)) {
    for (const [name, value] of Object.entries(node.inputs)) {
      if (!isLink(value)) continue;
      // Adding 7 gives an output number that no link in these graphs uses, so the moved link can't
      // happen to equal another valid one. The node and the graph are copied on the way, which
      // leaves the original intact for the next link.
      const inputs = { ...node.inputs, [name]: [value[0], value[1] + 7] };
      yield [`${id}.${name}`, { ...graph, [id]: { ...node, inputs } }];
    }
  }
}

/** Every node is declared under its own name. */
const declaredBy = (nodes: Nodes) => Object.fromEntries(Object.keys(nodes).map((id) => [`${id}NodeId`, id]));

/**
 * The plan shared by both film templates. One of the refusals below changes only its action id.
 */
const repair = { nodeKind: 'video', operation: 'edit', mediaActionId: 'video.erase-subtitle' };
/**
 * Binds each named node to one and the same source, as the picture of the mask belongs to the film
 * it was drawn on.
 */
const film = (...nodes: string[]) =>
  nodes.map((node_id) => ({ node_id, kind: 'video', sourceNodeId: 'film' }));
/**
 * Names the entries of `values` that hold the interval: `from` is 1 and `seconds` is 2 in
 * `request`, the same numbers as in the slice nodes.
 */
const interval = { startParameterId: 'from', durationParameterId: 'seconds' };

/**
 * The expressions and numbers are written out here, not imported, so that a change to a table or
 * constant of the compiler shows up as a failing test. Inputs that must be missing, such as the
 * audio of the output, are simply left out. The mask is a still one, as no tracking is declared.
 */
const NATIVE: Nodes = {
  source: ['LoadVideo'],
  maskSource: ['LoadImage'],
  slice: ['Video Slice', { video: ['source', 0], start_time: 1, duration: 2 }],
  sourceFrames: ['GetVideoComponents', { video: ['slice', 0] }],
  sourceSize: ['GetImageSize', { image: ['sourceFrames', 0] }],
  padCount: [
    'ComfyMathExpression',
    { expression: 'max(5, 17 * (floor((a - 5) / 17) + 1) + 5) - a', 'values.a': ['sourceSize', 2] },
  ],
  tail: ['ImageFromBatch', { image: ['sourceFrames', 0], batch_index: -1, length: 1 }],
  tailRepeat: ['RepeatImageBatch', { image: ['tail', 0], amount: ['padCount', 1] }],
  paddedFrames: ['ImageBatch', { image1: ['sourceFrames', 0], image2: ['tailRepeat', 0] }],
  paddedSize: ['GetImageSize', { image: ['paddedFrames', 0] }],
  maskRepeat: ['RepeatImageBatch', { image: ['maskSource', 0], amount: ['paddedSize', 2] }],
  mask: ['ImageToMask', { image: ['maskRepeat', 0], channel: 'red' }],
  width: ['PrimitiveInt', { value: 640 }],
  height: ['PrimitiveInt', { value: 384 }],
  budget: [
    'ComfyMathExpression',
    { expression: '-a * b / 1048576', 'values.a': ['width', 0], 'values.b': ['height', 0] },
  ],
  crop: [
    'MVEx_SubjectCrop',
    {
      original_images: ['paddedFrames', 0],
      masks: ['mask', 0],
      upscale_megapixels: ['budget', 0],
      mode: 'combined',
      'mode.crop_scale': 1.75,
      'mode.aspect_ratio': 0,
      divisible_by: 32,
      resize_method: 'auto',
    },
  ],
  cropSize: ['GetImageSize', { image: ['crop', 0] }],
  conditioning: [
    'OrvexNimbraImageToVideo',
    { width: ['cropSize', 0], height: ['cropSize', 1], length: ['paddedSize', 2] },
  ],
  videoVae: ['VAELoader'],
  encode: ['VAEEncode', { pixels: ['crop', 0], vae: ['videoVae', 0] }],
  latentMask: [
    'MVEx_MaskToLatentSpace',
    {
      masks: ['crop', 1],
      vae: ['videoVae', 0],
      compression: 'auto',
      spatial_method: 'max',
      temporal_method: 'max',
      grow_spatial: 0,
      grow_temporal: 0,
      grow_temp_mode: 'both',
    },
  ],
  noiseMask: ['SetLatentNoiseMask', { samples: ['encode', 0], mask: ['latentMask', 0] }],
  emptyAVSplit: ['LTXVSeparateAVLatent', { av_latent: ['conditioning', 1] }],
  audioZero: ['SolidMask', { value: 0, width: 32, height: 32 }],
  audioMask: ['SetLatentNoiseMask', { samples: ['emptyAVSplit', 1], mask: ['audioZero', 0] }],
  concat: ['LTXVConcatAVLatent', { video_latent: ['noiseMask', 0], audio_latent: ['audioMask', 0] }],
  sampler: ['KSampler', { latent_image: ['concat', 0], positive: ['conditioning', 0] }],
  separate: ['LTXVSeparateAVLatent', { av_latent: ['sampler', 0] }],
  decode: ['VAEDecode', { samples: ['separate', 0], vae: ['videoVae', 0] }],
  decodeSize: ['GetImageSize', { image: ['decode', 0] }],
  frameGuard: [
    'ComfyMathExpression',
    {
      expression: '0 if a == b and b == c else 1 / 0',
      'values.a': ['cropSize', 2],
      'values.b': ['decodeSize', 2],
      'values.c': ['paddedSize', 2],
    },
  ],
  uncrop: [
    'MVEx_SubjectUncrop',
    {
      cropped_images: ['decode', 0],
      original_images: ['paddedFrames', 0],
      bboxes: ['crop', 2],
      feather: ['frameGuard', 1],
    },
  ],
  trim: ['ImageFromBatch', { image: ['uncrop', 0], length: ['sourceSize', 2], batch_index: 0 }],
  output: ['VHS_VideoCombine', { images: ['trim', 0], frame_rate: ['sourceFrames', 2] }],
};

/**
 * Here the mask and the frames go straight into the control node, without padding or crop, and the
 * sampler is reached through its model input.
 */
const CONTROLLED: Nodes = {
  source: ['LoadVideo'],
  maskSource: ['LoadImage'],
  mask: ['ImageToMask', { image: ['maskSource', 0], channel: 'red' }],
  slice: ['Video Slice', { video: ['source', 0], start_time: 1, duration: 2 }],
  frames: ['GetVideoComponents', { video: ['slice', 0] }],
  apply: ['OrvexNimbraFunControlNetApply', { mask: ['mask', 0], source_video: ['frames', 0] }],
  sampler: ['KSampler', { model: ['apply', 0] }],
  output: ['VHS_VideoCombine', { frame_rate: 24 }],
};

/**
 * Builds a request that passes, from which the tests then change one thing at a time. `declared`
 * and `values` are spread last, so a caller can override any default. The cast is needed because
 * only the fields listed here are filled in.
 */
function request(nodes: Nodes, declared: object, values: object = {}): RegionMaskRequest {
  // The width and height bindings are made for both templates, though only the first has nodes
  // with these ids.
  const sized = ['width', 'height'].map((controlId) => ({
    node_id: controlId,
    class_type: 'PrimitiveInt',
    parameter: 'value',
    controlId,
  }));
  return {
    binding: { videoRegionMask: { ...declaredBy(nodes), ...interval, ...declared } },
    plan: repair,
    finalGraph: graphOf(nodes),
    values: { from: 1, seconds: 2, duration: 2, width: 640, height: 384, ...values },
    parameterBindings: sized,
    sourceBindings: film('source', 'maskSource'),
  } as unknown as RegionMaskRequest;
}

/**
 * The multiples differ, 32 and 16, and 640 by 384 fits both. The length of 48 is 2 seconds at 24
 * frames a second.
 */
const films: [name: string, RegionMaskRequest][] = [
  [
    'under a noise mask',
    request(NATIVE, { strategy: 'native-latent-mask', workSizeMultiple: 32, frameRate: 24 }),
  ],
  ['with a control', request(CONTROLLED, { workSizeMultiple: 16 }, { length: 48 })],
];

test('a film is repaired by a template that is wired as reviewed, and by no other', () => {
  for (const [name, given] of films) {
    const made = compileVideoRegionMask(given);
    // Checked first, so that the refusals below can't come from a request that was wrong from the
    // start.
    assert.deepEqual([made?.start, made?.duration, made?.fps], [1, 2, 24], name);
    // The graphs come from the links themselves, so a link added to a template is covered without
    // a new case. `place` names the link in the message when a moved one gets through.
    for (const [place, finalGraph] of withMovedLink(given.finalGraph)) {
      assert.throws(
        () => compileVideoRegionMask({ ...given, finalGraph }),
        /VIDEO_REGION_MASK_INVALID/,
        place,
      );
    }
    // Each entry replaces one field of the passing request: another action, a mask picture that
    // isn't bound, a start of 0 where the slice says 1, and a width of 641, which is one more than
    // a multiple of both 32 and 16. The differing codes show that the refusal comes from the
    // intended check.
    const refused: [code: RegExp, change: Partial<RegionMaskRequest>][] = [
      [/VIDEO_REGION_MASK_/, { plan: { ...repair, mediaActionId: 'video.other' } as never }],
      [/VIDEO_REGION_SOURCE_/, { sourceBindings: film('source') as never }],
      [/VIDEO_REGION_TIME_/, { values: { ...given.values, from: 0 } }],
      [/VIDEO_REGION_WORK_SIZE_/, { values: { ...given.values, width: 641 } }],
    ];
    for (const [code, change] of refused) {
      assert.throws(() => compileVideoRegionMask({ ...given, ...change }), code, `${name} ${code}`);
    }
  }
});

/**
 * The picture is encoded and sampled under a noise mask. The mask is output 1 of the same
 * `LoadImage` node that gives the picture, so one source is enough.
 */
const LATENT: Nodes = {
  source: ['LoadImage'],
  resize: ['ImageScale', { image: ['source', 0], crop: 'disabled', width: 1024, height: 1008 }],
  encode: ['VAEEncode', { pixels: ['resize', 0] }],
  mask: ['SetLatentNoiseMask', { samples: ['encode', 0], mask: ['source', 1] }],
  sampler: ['SamplerCustomAdvanced', { latent_image: ['mask', 0] }],
};
/**
 * Sampling starts from an empty latent here, and the picture comes in as a reference on both the
 * positive and the negative side. The empty latent and the resized canvas have the same size, 1024
 * by 1008.
 */
const SINGLE: Nodes = {
  source: ['LoadImage'],
  canvasResize: ['ImageScale', { image: ['source', 0], crop: 'disabled', width: 1024, height: 1008 }],
  canvasEncoder: ['VAEEncode', { pixels: ['canvasResize', 0] }],
  words: ['CLIPTextEncode'],
  without: ['CLIPTextEncode'],
  positiveReference: ['ReferenceLatent', { latent: ['canvasEncoder', 0], conditioning: ['words', 0] }],
  negativeReference: ['ReferenceLatent', { latent: ['canvasEncoder', 0], conditioning: ['without', 0] }],
  guider: ['CFGGuider', { positive: ['positiveReference', 0], negative: ['negativeReference', 0] }],
  initialLatent: ['EmptyLatentImage', { width: 1024, height: 1008, batch_size: 1 }],
  sampler: ['SamplerCustomAdvanced', { latent_image: ['initialLatent', 0], guider: ['guider', 0] }],
};
/**
 * Takes over `SINGLE` and replaces its two reference nodes: the conditioning now passes through
 * `first` or `second`, which add the preserved picture, before the canvas is added. The order of
 * the spread matters, since the later entries must win.
 */
const PRESERVED: Nodes = {
  ...SINGLE,
  preservedReference: ['LoadImage'],
  referenceResize: ['ImageScaleToMaxDimension', { image: ['preservedReference', 0], largest_size: 1024 }],
  referenceEncoder: ['VAEEncode', { pixels: ['referenceResize', 0] }],
  first: ['ReferenceLatent', { latent: ['referenceEncoder', 0], conditioning: ['words', 0] }],
  second: ['ReferenceLatent', { latent: ['referenceEncoder', 0], conditioning: ['without', 0] }],
  positiveReference: ['ReferenceLatent', { latent: ['canvasEncoder', 0], conditioning: ['first', 0] }],
  negativeReference: ['ReferenceLatent', { latent: ['canvasEncoder', 0], conditioning: ['second', 0] }],
};

test('a picture is edited under a mask by one of three known templates, at a size that fits', () => {
  // 1024 and 1008 are 64 and 63 times 16, so the size fits the grid. The colour includes 0 and
  // 255, which shows that both ends of the range are accepted.
  const canvas = {
    initialLatentClassType: 'EmptyLatentImage',
    referencePadding: { mode: 'solid', color: [0, 128, 255] },
    workSizeMultiple: { width: 16, height: 16 },
  };
  const pictures = (...nodes: string[]) => nodes.map((node_id) => ({ node_id, kind: 'image' }));
  const single = { ...canvas, strategy: 'single-canvas-composite', referenceFrame: 'model-contain' };
  const preserved = { ...canvas, strategy: 'reference-canvas-composite' };
  // Of some links only the node counts, not which of its outputs.
  const forms: [Nodes, declared: object, sources: ReturnType<typeof pictures>, free?: string[]][] = [
    [LATENT, {}, pictures('source'), ['encode.pixels', 'mask.samples']],
    [SINGLE, single, pictures('source'), ['sampler.guider']],
    [
      ...([PRESERVED, preserved, pictures('source', 'preservedReference')] as const),
      ['sampler.guider', 'positiveReference.conditioning', 'first.conditioning', 'second.conditioning'],
    ],
  ];
  // `free` lists links whose output number isn't checked. They are skipped below, with no claim
  // that moving them passes.
  for (const [nodes, declared, sources, free = []] of forms) {
    // `more` is spread last and so overrides the declaration. The graph is built anew for each
    // call that doesn't bring its own.
    const size = (more: object = {}, graph = graphOf(nodes), action?: string) =>
      imageRegionWorkSize({ ...declaredBy(nodes), ...declared, ...more }, graph, action, sources);
    assert.deepEqual(size(), { width: 1024, height: 1008 });
    for (const [place, graph] of withMovedLink(graphOf(nodes))) {
      if (!free.includes(place)) assert.throws(() => size({}, graph), /MODEL_TEMPLATE_/, place);
    }
    // 1024 leaves a remainder of 24 when divided by 1000, so the width alone breaks the grid; the
    // height still fits.
    const odd = { workSizeMultiple: { width: 1000, height: 16 } };
    assert.throws(() => size(odd), { code: 'MODEL_TEMPLATE_IMAGE_REGION_WORK_GRID_INVALID' });
    // The multiple is optional in itself, as the first template passes without one, but
    // outpainting requires it. Setting it to undefined removes it from the two templates that
    // declare it.
    assert.throws(() => size({ workSizeMultiple: undefined }, graphOf(nodes), 'image.outpaint'), {
      code: 'MODEL_TEMPLATE_IMAGE_REGION_GRID_REQUIRED',
    });
  }
  // The last channel is 256, one above the largest value accepted; all else is as in the passing
  // case, so the padding code must be the one reported.
  const padded = {
    ...declaredBy(SINGLE),
    ...single,
    referencePadding: { mode: 'solid', color: [0, 0, 256] },
  };
  assert.throws(() => imageRegionWorkSize(padded, graphOf(SINGLE), undefined, pictures('source')), {
    code: 'MODEL_TEMPLATE_REFERENCE_CANVAS_PADDING_INVALID',
  });
});
