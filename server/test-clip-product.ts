// A product that makes films shot by shot, for an installation of tests: each film begins with the picture that it is given,
// and its last frame is saved beside it.
import type { ComfyPromptGraph } from '../config/contracts/comfy/prompt-graph.ts';
import type { exampleRegistry } from '../config/contracts/models/registry/example-registry.ts';
import type { ReviewWorkflow } from './test-product-installation.ts';

/**
 * Serves as the artifact's id, as the stem of its file name and as the product's primary artifact,
 * which therefore agree.
 */
export const CLIP_WEIGHT = 'filmer-weight';
/** Of the film of a clip that begins by itself. */
const FRAMES = 5;

const node = (class_type: string, inputs: Record<string, unknown>) => ({ class_type, inputs });

/**
 * A pair such as ['model', 1] is a link: the id of a node and the number of its output. The
 * checkpoint loader gives the model at 0, the text encoder at 1 and the VAE at 2. Five frames at 5
 * per second make one second.
 */
export const FILM: ComfyPromptGraph = {
  model: node('CheckpointLoaderSimple', { ckpt_name: 'placeholder.safetensors' }),
  words: node('CLIPTextEncode', { clip: ['model', 1], text: 'placeholder' }),
  without: node('CLIPTextEncode', { clip: ['model', 1], text: '' }),
  size: node('EmptyLatentImage', { width: 320, height: 192, batch_size: FRAMES }),
  sampler: node('KSampler', {
    model: ['model', 0],
    positive: ['words', 0],
    negative: ['without', 0],
    latent_image: ['size', 0],
    seed: 1,
    steps: 4,
    cfg: 1,
    sampler_name: 'euler',
    scheduler: 'normal',
    denoise: 1,
  }),
  decode: node('VAEDecode', { samples: ['sampler', 0], vae: ['model', 2] }),
  film: node('CreateVideo', { images: ['decode', 0], fps: 5 }),
  save: node('SaveVideo', { video: ['film', 0], filename_prefix: 'clip', format: 'auto', codec: 'auto' }),
};
/**
 * Only the film node is replaced, and save still points to it by its id. The given picture is put
 * before the 5 generated frames, so this film has 6 and lasts 1.2 seconds.
 */
const CONTINUED: ComfyPromptGraph = {
  ...FILM,
  source: node('LoadImage', { image: 'placeholder.png' }),
  frames: node('ImageBatch', { image1: ['source', 0], image2: ['decode', 0] }),
  film: node('CreateVideo', { images: ['frames', 0], fps: 5 }),
};

const at = (node_id: string, class_type: string, parameter: string) => ({ node_id, class_type, parameter });

/**
 * Takes the id of the node whose pictures become the film: decode for one that begins by itself,
 * frames for one that is continued. The tail must read from the same node.
 */
const bindings = (frames: string) => ({
  artifactBindings: [{ role: 'primary', ...at('model', 'CheckpointLoaderSimple', 'ckpt_name') }],
  parameterBindings: [{ controlId: 'prompt', ...at('words', 'CLIPTextEncode', 'text') }],
  contextTextControlIds: ['prompt'],
  clipComposition: {
    tail: {
      nodes: {
        last: node('ImageFromBatch', { image: [frames, 0], batch_index: 4095, length: 1 }),
        tail: node('SaveImage', { images: ['last', 0], filename_prefix: 'placeholder' }),
      },
      filenameTarget: at('tail', 'SaveImage', 'filename_prefix'),
    },
  },
});

/**
 * Changes the given registry in place. Its first product and first execution profile serve as
 * patterns, so it must already have both, and the profile at least one requirement.
 */
export function addClipProduct(registry: ReturnType<typeof exampleRegistry>, review: ReviewWorkflow): void {
  const [painter] = registry.products;
  const [graph] = registry.executionProfiles;
  const mode = (id: string, inputs: object[]) => ({
    id,
    label: id,
    operation: 'generate',
    inputs,
    controls: [],
    outputs: [{ kind: 'video', role: 'result' }],
  });
  // The names tie the parts together: the control prompt is the one bound in bindings(), and the
  // ids of the modes are the keys of templateBindings below.
  registry.capabilityProfiles.push({
    id: 'clips',
    controls: [{ id: 'prompt', label: 'prompt', type: 'string', nodeField: 'prompt', required: true }],
    modes: [
      mode('words', []),
      mode('continued', [{ id: 'first', kind: 'image', role: 'first-frame', minimum: 1, maximum: 1 }]),
    ],
  });
  // Copied deeply, because a requirement is pushed onto it below. A shared list would make the
  // first profile ask for this weight as well.
  const runtimePolicy = structuredClone(graph!.runtimePolicy) as { requirements: { artifactId: string }[] };
  const [requirement] = runtimePolicy.requirements;
  registry.artifacts.push({
    id: CLIP_WEIGHT,
    role: 'model',
    files: [{ relativePath: `${CLIP_WEIGHT}.safetensors` }],
  });
  // Takes over everything from the first requirement but the artifact.
  runtimePolicy.requirements.push({ ...requirement!, artifactId: CLIP_WEIGHT });
  // Only the continued template has a source binding. It leads the picture given as the input
  // first into the LoadImage node.
  registry.executionProfiles.push({
    ...graph,
    id: 'clip-films',
    runtimePolicy,
    templateBindings: {
      words: { ...review('clip.json', FILM), ...bindings('decode') },
      continued: {
        ...review('continued-clip.json', CONTINUED),
        ...bindings('frames'),
        sourceBindings: [{ inputId: 'first', ...at('source', 'LoadImage', 'image'), uploadKind: 'image' }],
      },
    },
  });
  // What isn't named here is inherited from the first product. The ids point to the profiles and
  // the artifact added above.
  registry.products.push({
    ...painter,
    id: 'filmer',
    label: 'filmer',
    primaryArtifactId: CLIP_WEIGHT,
    nodeKind: 'video',
    capabilityProfileId: 'clips',
    executionProfileId: 'clip-films',
  });
}
