// Products that change a part of a picture or film, for an installation of tests: one paints, the other repairs.
import type { ComfyPromptGraph } from '../config/contracts/comfy/prompt-graph.ts';
import type { exampleRegistry } from '../config/contracts/models/registry/example-registry.ts';
import type { ReviewWorkflow } from './test-product-installation.ts';

/**
 * Extends a registry in place with a product for pictures and one for films, each of which reworks
 * part of its source. Node tables become graphs, `review` writes them as workflows and gives their
 * identity, and bindings say which nodes take the model, the prompt and the source. Everything is
 * joined by ids: a product names its capability and execution profiles, the keys of the template
 * bindings repeat the ids of the modes, and the requirements name the artifacts. It has to run
 * before the registry is written.
 */
export const REGION_WEIGHTS = ['retoucher-weight', 'repairer-weight'];

/**
 * An input that is a pair links to another node by its id and the index of its output. `['model',
 * 2]` is the third output of the checkpoint loader, its VAE, and `['model', 1]` its CLIP.
 */
type Nodes = Record<string, [classType: string, inputs: Record<string, unknown>]>;

const graphOf = (nodes: Nodes): ComfyPromptGraph =>
  Object.fromEntries(Object.entries(nodes).map(([id, [class_type, inputs]]) => [id, { class_type, inputs }]));

/**
 * Shared by both graphs, which is why `WORDS` and `PRIMARY` can serve both: they name the nodes
 * `words` and `model`.
 */
const MODEL: Nodes = {
  model: ['CheckpointLoaderSimple', { ckpt_name: 'placeholder.safetensors' }],
  words: ['CLIPTextEncode', { clip: ['model', 1], text: 'placeholder' }],
  noise: ['RandomNoise', { noise_seed: 1 }],
  guider: ['BasicGuider', { model: ['model', 0], conditioning: ['words', 0] }],
};
/**
 * `latent` is the id of the node whose first output is sampled: `mask` for the picture, `encode`
 * for the film.
 */
const sampled = (latent: string): Nodes => ({
  sampler: [
    'SamplerCustomAdvanced',
    { noise: ['noise', 0], guider: ['guider', 0], latent_image: [latent, 0] },
  ],
  decode: ['VAEDecode', { samples: ['sampler', 0], vae: ['model', 2] }],
});

/**
 * The second output of `LoadImage` is the mask, which limits the sampling to a part of the latent
 * image. The size of 512 by 288 is 16:9, and both sides are multiples of the 16 asked for below:
 * 32 and 18 times.
 */
const PICTURE: Nodes = {
  ...MODEL,
  source: ['LoadImage', { image: 'placeholder.png' }],
  resize: [
    'ImageScale',
    { image: ['source', 0], upscale_method: 'lanczos', width: 512, height: 288, crop: 'disabled' },
  ],
  encode: ['VAEEncode', { pixels: ['resize', 0], vae: ['model', 2] }],
  mask: ['SetLatentNoiseMask', { samples: ['encode', 0], mask: ['source', 1] }],
  ...sampled('mask'),
  save: ['SaveImage', { images: ['decode', 0], filename_prefix: 'part' }],
};
/**
 * Has no mask node, so all frames are sampled. The part to change is described by
 * `videoRegionMask` in the binding, whose `frameRate` repeats the 24 of the `save` node.
 */
const FILM: Nodes = {
  ...MODEL,
  source: ['LoadVideo', { file: 'placeholder.mp4' }],
  frames: ['GetVideoComponents', { video: ['source', 0] }],
  encode: ['VAEEncode', { pixels: ['frames', 0], vae: ['model', 2] }],
  ...sampled('encode'),
  save: [
    'VHS_VideoCombine',
    { images: ['decode', 0], frame_rate: 24, filename_prefix: 'part', format: 'video/h264-mp4' },
  ],
};

const WORDS = { controlId: 'prompt', node_id: 'words', class_type: 'CLIPTextEncode', parameter: 'text' };
const PRIMARY = {
  role: 'primary',
  node_id: 'model',
  class_type: 'CheckpointLoaderSimple',
  parameter: 'ckpt_name',
};
/**
 * The id is repeated as `controlId` in `WORDS` and in `contextTextControlIds`.
 */
const prompt = { id: 'prompt', label: 'prompt', type: 'string', nodeField: 'prompt', required: true };

export function addRegionProducts(
  registry: ReturnType<typeof exampleRegistry>,
  review: ReviewWorkflow,
): void {
  // The first product and the first execution profile serve as patterns: the new ones take over
  // each field that they do not set themselves.
  const [painter] = registry.products;
  const [graph] = registry.executionProfiles;
  const source = (kind: string) => [{ id: 'source', kind, role: 'source', minimum: 1, maximum: 1 }];
  // The result is of the same kind as the one source that a mode takes.
  const mode = (id: string, mediaActionId: string, kind: string, controls: object[]) => ({
    id,
    label: id,
    operation: 'edit',
    mediaActionId,
    inputs: source(kind),
    controls,
    outputs: [{ kind, role: 'result' }],
  });
  const workSizeMultiple = { width: 16, height: 16 };
  // One workflow serves both `mark` and `extend`, so it is written once. The node ids in the mask
  // entry are keys of `PICTURE`.
  const picture = {
    ...review('part-of-picture.json', graphOf(PICTURE)),
    artifactBindings: [PRIMARY],
    parameterBindings: [WORDS],
    contextTextControlIds: ['prompt'],
    sourceBindings: [
      {
        inputId: 'source',
        node_id: 'source',
        class_type: 'LoadImage',
        parameter: 'image',
        uploadKind: 'image',
      },
    ],
    imageRegionMask: {
      sourceNodeId: 'source',
      maskNodeId: 'mask',
      samplerNodeId: 'sampler',
      workSizeMultiple,
    },
  };
  // Keyed by the action of the media, so each of the two modes gets an entry of its own while
  // sharing the rest of `picture`.
  const capability = (id: string) => ({ [id]: { ratios: ['16:9'], defaultRatio: '16:9' } });
  // `start` and `duration` are bound to no node. They are listed as consumed, and the region mask
  // refers to them by the ids that the controls of the mode `repair` have.
  const film = {
    ...review('part-of-film.json', graphOf(FILM)),
    artifactBindings: [PRIMARY],
    parameterBindings: [WORDS],
    contextTextControlIds: ['prompt'],
    consumedParameters: ['start', 'duration'],
    sourceBindings: [
      {
        inputId: 'source',
        node_id: 'source',
        class_type: 'LoadVideo',
        parameter: 'file',
        uploadKind: 'video',
      },
    ],
    videoRegionMask: {
      strategy: 'cropped-reference',
      startParameterId: 'start',
      durationParameterId: 'duration',
      frameRate: 24,
      outputNodeId: 'save',
    },
  };
  const seconds = (id: string, usual: number) => ({
    id,
    label: id,
    type: 'number',
    minimum: 0,
    maximum: 600,
    default: usual,
  });
  registry.capabilityProfiles.push(
    {
      id: 'parts-of-pictures',
      controls: [prompt],
      modes: [mode('mark', 'image.annotate', 'image', []), mode('extend', 'image.outpaint', 'image', [])],
    },
    {
      id: 'parts-of-films',
      controls: [prompt],
      modes: [mode('repair', 'video.erase-subtitle', 'video', [seconds('start', 0), seconds('duration', 1)])],
    },
  );
  // A deep copy, because the requirements are added to below. Without it the painter's own profile
  // would ask for these weights as well.
  const runtimePolicy = structuredClone(graph!.runtimePolicy) as { requirements: { artifactId: string }[] };
  const [requirement] = runtimePolicy.requirements;
  const weights = REGION_WEIGHTS.map((id) => ({
    id,
    role: 'model',
    files: [{ relativePath: `${id}.safetensors` }],
  }));
  registry.artifacts.push(...weights);
  // Each added requirement copies the first one and changes only the artifact. Both new profiles
  // share this policy, so either asks for both weights besides those of the painter.
  runtimePolicy.requirements.push(...REGION_WEIGHTS.map((artifactId) => ({ ...requirement!, artifactId })));
  registry.executionProfiles.push(
    {
      ...graph,
      id: 'picture-part',
      runtimePolicy,
      templateBindings: {
        mark: { ...picture, mediaActionCapabilities: capability('image.annotate') },
        extend: { ...picture, mediaActionCapabilities: capability('image.outpaint') },
      },
    },
    { ...graph, id: 'film-part', runtimePolicy, templateBindings: { repair: film } },
  );
  // The weight's id is made from the product's: `retoucher` gives `retoucher-weight`, which has to
  // be in `REGION_WEIGHTS`. `placeWeights` of the installation does not write these files.
  const product = (
    id: string,
    nodeKind: string,
    capabilityProfileId: string,
    executionProfileId: string,
  ) => ({
    ...painter,
    id,
    label: id,
    primaryArtifactId: `${id}-weight`,
    nodeKind,
    capabilityProfileId,
    executionProfileId,
  });
  registry.products.push(
    product('retoucher', 'image', 'parts-of-pictures', 'picture-part'),
    product('repairer', 'video', 'parts-of-films', 'film-part'),
  );
}
