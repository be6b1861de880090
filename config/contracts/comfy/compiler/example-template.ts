// A template for tests and measurements: one picture on ComfyUI's core nodes, with a place for LoRAs.
import type { ModelProductExecutionPlan } from '../../models/execution-plan.ts';
import type { TemplateBinding } from '../../models/model-product.ts';
import type { ComfyPromptGraph } from '../prompt-graph.ts';
import type { CompileRequest } from './compile-product.ts';

/**
 * Used by both exampleBinding and exampleRequest, so the compiler finds equal hashes of the right
 * form. It is not computed from the graph, so a test can change nodes without touching it.
 */
const DIGEST = 'a'.repeat(64);

/**
 * Names one input of one node in the form the compiler's targets use; callers spread it beside a
 * role or controlId.
 */
const at = (node_id: string, class_type: string, parameter: string) => ({ node_id, class_type, parameter });

/**
 * Builds a new graph on each call, so one test's edits do not reach another. A link is a node id
 * and an output number. Model and clip pass through node 2, the LoRA slot, on their way to nodes
 * 3, 4 and 6, while the VAE goes straight from node 1 to node 7.
 */
export function exampleTemplate(): ComfyPromptGraph {
  return {
    '1': { class_type: 'CheckpointLoaderSimple', inputs: { ckpt_name: 'placeholder.safetensors' } },
    '2': {
      class_type: 'LoraLoader',
      inputs: { model: ['1', 0], clip: ['1', 1], lora_name: 'placeholder', strength_model: 1 },
    },
    '3': { class_type: 'CLIPTextEncode', inputs: { clip: ['2', 1], text: 'placeholder' } },
    '4': { class_type: 'CLIPTextEncode', inputs: { clip: ['2', 1], text: '' } },
    '5': { class_type: 'EmptyLatentImage', inputs: { width: 512, height: 512, batch_size: 1 } },
    '6': {
      class_type: 'KSampler',
      inputs: {
        model: ['2', 0],
        positive: ['3', 0],
        negative: ['4', 0],
        latent_image: ['5', 0],
        seed: 1,
        steps: 20,
        cfg: 7,
        sampler_name: 'euler',
        scheduler: 'normal',
        denoise: 1,
      },
    },
    '7': { class_type: 'VAEDecode', inputs: { samples: ['6', 0], vae: ['1', 2] } },
    '8': { class_type: 'SaveImage', inputs: { images: ['7', 0], filename_prefix: 'picture' } },
  };
}

/**
 * Changes replace whole fields: a new parameterBindings list drops all four defaults, and a
 * loraSlot of undefined gives a template without a slot. A plan value that is neither bound nor
 * consumed, such as cfg, makes the compiler fail.
 */
export function exampleBinding(changes: TemplateBinding = {}): TemplateBinding {
  return {
    workflowId: 'bundled:picture',
    sourceSha256: DIGEST,
    artifactBindings: [{ role: 'primary', ...at('1', 'CheckpointLoaderSimple', 'ckpt_name') }],
    parameterBindings: [
      { controlId: 'prompt', ...at('3', 'CLIPTextEncode', 'text') },
      { controlId: 'width', ...at('5', 'EmptyLatentImage', 'width') },
      { controlId: 'height', ...at('5', 'EmptyLatentImage', 'height') },
      { controlId: 'steps', ...at('6', 'KSampler', 'steps') },
    ],
    contextTextControlIds: ['prompt'],
    loraSlot: {
      node_id: '2',
      class_type: 'LoraLoader',
      fileParameter: 'lora_name',
      strengthBindings: [{ controlId: 'strength', parameter: 'strength_model' }],
      streams: [
        { input: 'model', output: 0 },
        { input: 'clip', output: 1 },
      ],
    },
    ...changes,
  };
}

/** The example's picture, made from a source that all cells look at. */
export function exampleStoryboard(): { graph: ComfyPromptGraph; binding: TemplateBinding } {
  // The added path runs from source through resize and encode to look, which joins the picture to
  // the prompt of node 3.
  const graph = exampleTemplate();
  graph.source = { class_type: 'LoadImage', inputs: { image: 'placeholder.png' } };
  graph.resize = {
    class_type: 'ImageScaleToMaxDimension',
    inputs: { image: ['source', 0], upscale_method: 'lanczos', largest_size: 512 },
  };
  graph.encode = { class_type: 'VAEEncode', inputs: { pixels: ['resize', 0], vae: ['1', 2] } };
  graph.look = { class_type: 'ReferenceLatent', inputs: { conditioning: ['3', 0], latent: ['encode', 0] } };
  // The sampler read node 3 directly until now; without this link the reference would have no
  // effect on the picture.
  graph['6']!.inputs.positive = ['look', 0];
  // Storyboard declarations spell the key classType, unlike the targets made by at, hence a second
  // helper.
  const cell = (node_id: string, classType: string, parameter?: string) => ({
    node_id,
    classType,
    parameter,
  });
  const latent = cell('5', 'EmptyLatentImage');
  // The source, its resize and its encoder stay out of nodeIds, as does the negative prompt in
  // node 4, so cells share them. Only 16:9 is listed, so a plan needs that as its cell ratio, or
  // as its ratio when it has none.
  return {
    graph,
    binding: {
      mediaActionCapabilities: { 'image.storyboard-grid': { ratios: ['16:9'] } },
      storyboardGrid: {
        nodeIds: ['3', 'look', '5', '6', '7'],
        sourceResize: {
          ...cell('resize', 'ImageScaleToMaxDimension', 'largest_size'),
          sourceNodeId: 'source',
          encoderNodeId: 'encode',
          referenceNodeIds: ['look'],
        },
        positiveText: cell('3', 'CLIPTextEncode', 'text'),
        samplingNodes: [cell('6', 'KSampler')],
        latentNodes: [{ ...latent, batchParameter: 'batch_size' }],
        imageOutput: { node_id: '7', output: 0 },
        saveImage: cell('8', 'SaveImage', 'images'),
        sizeTargets: ['width', 'height'].map((value) => ({ ...latent, parameter: value, value })),
        singleFramePrompt: 'One picture: {shotPrompt}.',
        stitch: {
          classType: 'ImageStitch',
          image1: 'image1',
          image2: 'image2',
          direction: 'direction',
          matchImageSize: 'match_image_size',
          spacingWidth: 'spacing_width',
        },
      },
    },
  };
}

export function exampleRequest(
  plan: Partial<ModelProductExecutionPlan> = {},
  binding: TemplateBinding = {},
  graph: ComfyPromptGraph = exampleTemplate(),
): CompileRequest {
  // Taken out first because the plan and the file list must have equal lengths. It is set again
  // after the spread, so an explicit undefined cannot win.
  const loras = plan.loras ?? [];
  // The plan's fields are replaced whole too: passing parameters with only a width loses the
  // prompt. A LoRA with the id "ink" gets the file "ink.safetensors". By default only the prompt
  // is set, and the size stays 512 by 512.
  return {
    plan: {
      parameters: { prompt: 'a fox' },
      derived: {},
      inputs: [],
      nodeKind: 'image',
      operation: 'generate',
      ...plan,
      loras,
    } as unknown as ModelProductExecutionPlan,
    binding: exampleBinding(binding),
    detail: { id: 'bundled:picture', source_sha256: DIGEST, graph },
    filesByRole: { primary: ['sketch.safetensors'] },
    loraFiles: loras.map(({ id }) => `${id}.safetensors`),
  };
}
