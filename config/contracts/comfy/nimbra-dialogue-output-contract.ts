// A film with spoken words needs sound and picture of the same sample: a graph that leaves one out, or mixes two samples,
// makes a silent or wrong shot without any error.
import { objectOf, textOf } from '../json-values.ts';
import type { ComfyInputIssue, NodeCatalogue } from './comfy-input-constraints.ts';
import { ancestorsOf, type ComfyPromptGraph, isComfyConnection, type PromptLink } from './prompt-graph.ts';

type Role = 'audio' | 'video';

const CONDITIONING = ['OrvexNimbraImageToVideo', 'OrvexNimbraReferenceToVideo'];
const SEPARATOR = 'LTXVSeparateAVLatent';
const CONTAINERS = ['VHS_VideoCombine', 'CreateVideo'];
const DECODERS = {
  audio: ['VAEDecodeAudio', 'VAEDecodeAudioTiled'],
  video: ['VAEDecode', 'VAEDecodeTiled'],
};
/**
 * By the role of the decoder, with the file that it must not use. Only a name known to be the
 * opposite one is refused; any other name passes.
 */
const OPPOSITE_VAE = {
  audio: /(?:^|[\\/])orvex_nimbra_video_vae(?:[._-]|$)/i,
  video: /(?:^|[\\/])orvex_nimbra_audio_vae(?:[._-]|$)/i,
};
const SEPARATED_OUTPUT = { video: 0, audio: 1 };
/**
 * Tags around nothing don't count: in '<d> </d>' the first character that isn't a space belongs to
 * the closing tag, and no further closing tag follows.
 */
const DIALOGUE = /<d>\s*\S[\s\S]*?<\/d>/i;
const MESSAGE =
  'Nimbra提示词包含对白，但同一镜头的原生音画输出链路未通过检查。请核对视频与音频VAE、同次采样的解码和视频音轨；若改用画外旁白，请明确修改声音方案和画面内人物动作。';

/**
 * For each spoken prompt that leads to an output, finds the containers that show its pictures, and
 * demands that each also has sound decoded from the same sample. A prompt that fails gives one
 * issue, however many containers are wrong.
 */
export function inspectNimbraDialogueOutputs(
  graph: ComfyPromptGraph,
  objectInfo: NodeCatalogue,
): ComfyInputIssue[] {
  const inputOf = (id: string, name: string) => graph[id]?.inputs[name];
  const isOf = (id: string, classes: readonly string[]) => classes.includes(graph[id]?.class_type ?? '');
  // Nodes that lead to no output node are left out, so a spoken prompt in an unused branch raises
  // nothing.
  const inTrees = new Set(
    Object.keys(graph)
      .filter((id) => objectOf(objectInfo[graph[id]!.class_type]).output_node === true)
      .flatMap((id) => [
        id,
        ...Object.values(graph[id]!.inputs).flatMap((value) => [...ancestorsOf(graph, value)]),
      ]),
  );
  const containers = [...inTrees].filter((id) => isOf(id, CONTAINERS));

  // Goes from a decoder back to the sample before the separator. Sound at ['split', 1] and
  // pictures at ['split', 0] both lead to ['sampler', 0], which makes them comparable. Without a
  // separator the decoder's own link is the sample.
  const sampledLink = (decoder: string, role: Role): PromptLink | undefined => {
    const samples = inputOf(decoder, 'samples');
    if (!isComfyConnection(samples)) return undefined;
    const [source, output] = [String(samples[0]), samples[1]];
    if (!isOf(source, [SEPARATOR])) return samples;
    const latent = inputOf(source, 'av_latent');
    // A crossed output, a latent from a node that isn't in the graph, or one separator behind
    // another gives no sample, and so can't match.
    const isSampled =
      output === SEPARATED_OUTPUT[role] &&
      isComfyConnection(latent) &&
      Object.hasOwn(graph, String(latent[0])) &&
      !isOf(String(latent[0]), [SEPARATOR]);
    return isSampled ? latent : undefined;
  };
  const hasOppositeVae = (decoder: string, role: Role) => {
    const vae = inputOf(decoder, 'vae');
    const loader = isComfyConnection(vae) ? String(vae[0]) : '';
    return isOf(loader, ['VAELoader']) && OPPOSITE_VAE[role].test(textOf(inputOf(loader, 'vae_name')));
  };
  // Samples become text such as 'sampler:0', since two link arrays with the same content wouldn't
  // be equal to includes.
  const samplesOf = (container: string, input: string, role: Role, conditioning?: string) =>
    [...ancestorsOf(graph, inputOf(container, input))]
      .filter(
        (id) =>
          isOf(id, DECODERS[role]) &&
          !hasOppositeVae(id, role) &&
          (conditioning === undefined || ancestorsOf(graph, inputOf(id, 'samples')).has(conditioning)),
      )
      .map((id) => sampledLink(id, role))
      .filter((link) => link !== undefined)
      .map(([node, output]) => `${node}:${output}`);

  return Object.keys(graph).flatMap((id): ComfyInputIssue[] => {
    const speaks = DIALOGUE.test(textOf(inputOf(id, 'prompt')));
    if (!inTrees.has(id) || !isOf(id, CONDITIONING) || !speaks) return [];
    const shown = containers.filter((container) => ancestorsOf(graph, inputOf(container, 'images')).has(id));
    // The prompt is demanded of the sound alone; the pictures share its sample, so they come from
    // it too. One common sample is enough, and other sound may be mixed in.
    const isWhole = (container: string) => {
      const pictures = samplesOf(container, 'images', 'video');
      return samplesOf(container, 'audio', 'audio', id).some((sample) => pictures.includes(sample));
    };
    // The length is checked because every is true of an empty list: spoken words that no container
    // shows would pass otherwise.
    if (shown.length > 0 && shown.every(isWhole)) return [];
    return [
      { node_id: id, parameter: 'prompt', code: 'nimbra_dialogue_audio_output_missing', message: MESSAGE },
    ];
  });
}
