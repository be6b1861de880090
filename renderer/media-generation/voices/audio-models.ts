// Which models make sounds, and in which ways.
import type { GenerationModelOption, NodeModelProduct } from '../../media-actions/generation-model-option.ts';

/** What a product makes: a song, a voice, or any other sound. */
export function productAudioModes(product: NodeModelProduct | undefined): string[] {
  const { modes = [], audioTask } = product?.capabilityProfile ?? {};
  const generates = modes.some(({ operation, mediaActionId }) => operation === 'generate' && !mediaActionId);
  if (!generates) return [];
  return [audioTask === 'music' ? 'music' : audioTask === 'speech' ? 'native' : 'audio'];
}

/** What a model says of itself, as long as nobody has asked it. */
export const declaredAudioModes = ({
  product,
  audioGenerationModes,
}: Pick<GenerationModelOption, 'product' | 'audioGenerationModes'>): readonly string[] =>
  audioGenerationModes ?? productAudioModes(product);
