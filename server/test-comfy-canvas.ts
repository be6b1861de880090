// A canvas of ComfyUI's own nodes, wired as a graph is.
import { projectComfyNativePorts } from '../config/canvas-model/kinds/comfy-native-node.ts';
import type { NodeCatalogue } from '../config/contracts/comfy/comfy-input-constraints.ts';
import { type ComfyPromptGraph, isComfyConnection } from '../config/contracts/comfy/prompt-graph.ts';

/** A picture from words. */
export function textToImage({ seed = 7, text = 'a fox', steps = 4 } = {}): ComfyPromptGraph {
  // Inputs hold either a plain value or a link of node id and output number. The sampler gathers
  // the links from the model, both texts and the size, and nativeCanvas tells the two kinds apart.
  return {
    model: { class_type: 'CheckpointLoaderSimple', inputs: { ckpt_name: 'stand-in.safetensors' } },
    prompt: { class_type: 'CLIPTextEncode', inputs: { text, clip: ['model', 1] } },
    without: { class_type: 'CLIPTextEncode', inputs: { text: '', clip: ['model', 1] } },
    size: { class_type: 'EmptyLatentImage', inputs: { width: 640, height: 360, batch_size: 1 } },
    sampler: {
      class_type: 'KSampler',
      inputs: {
        seed,
        steps,
        cfg: 7,
        sampler_name: 'euler',
        scheduler: 'normal',
        denoise: 1,
        model: ['model', 0],
        positive: ['prompt', 0],
        negative: ['without', 0],
        latent_image: ['size', 0],
      },
    },
    picture: { class_type: 'VAEDecode', inputs: { samples: ['sampler', 0], vae: ['model', 2] } },
    save: { class_type: 'SaveImage', inputs: { images: ['picture', 0], filename_prefix: 'fox' } },
  };
}

/** A second of sound. */
export function textToSound({ text = 'a bell' } = {}): ComfyPromptGraph {
  // Takes four nodes over from the picture graph, with its default seed and steps. Their links go
  // by id, so the empty sound must be called size: the sampler's latent_image still points there.
  const { model, prompt, without, sampler } = textToImage({ text });
  return {
    model: model!,
    prompt: prompt!,
    without: without!,
    sampler: sampler!,
    size: { class_type: 'EmptyLatentAudio', inputs: { seconds: 1, batch_size: 1 } },
    sound: { class_type: 'VAEDecodeAudio', inputs: { samples: ['sampler', 0], vae: ['model', 2] } },
    save: { class_type: 'SaveAudio', inputs: { audio: ['sound', 0], filename_prefix: 'bell' } },
  };
}

/**
 * Splits a graph in two: plain values stay in the nodes, links become edges between ports. The
 * catalogue must know the class of each node, as the ports are read from it.
 */
export function nativeCanvas(graph: ComfyPromptGraph, catalogue: NodeCatalogue) {
  const portsOf = (id: string) => projectComfyNativePorts(catalogue[graph[id]!.class_type]);
  // Nodes stand in one row in the order of the graph. A step of 300 with a width of 240 leaves 60
  // between neighbours.
  const nodes = Object.entries(graph).map(([id, { class_type, inputs }], index) => ({
    id,
    type: 'file',
    position: { x: index * 300, y: 0 },
    size: { width: 240, height: 160 },
    data: {
      title: class_type,
      status: 'ready',
      comfyNativeNode: true,
      comfyNodeClass: class_type,
      comfyNodeInputs: Object.fromEntries(
        Object.entries(inputs).filter(([, value]) => !isComfyConnection(value)),
      ),
      comfyNativePorts: portsOf(id),
    },
  }));
  // The sampler's input positive with the link ['prompt', 0] becomes the edge sampler-positive,
  // from comfy-out:0 of prompt to comfy-in:positive of sampler. An input takes one link at most,
  // so these ids don't repeat as long as no two joined names coincide. Plain values give an empty
  // list, which flatMap drops.
  const edges = Object.entries(graph).flatMap(([targetNodeId, { inputs }]) =>
    Object.entries(inputs).flatMap(([name, link]) =>
      isComfyConnection(link)
        ? {
            id: `${targetNodeId}-${name}`,
            sourceNodeId: String(link[0]),
            sourcePortId: `comfy-out:${link[1]}`,
            targetNodeId,
            targetPortId: `comfy-in:${name}`,
          }
        : [],
    ),
  );
  return { nodes, edges };
}
