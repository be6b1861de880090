// Whether a model speaks on this machine: then its voice can be changed afterwards.
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import type { VoiceCatalogAnswer } from './node-parameters.ts';

/**
 * A workflow bound to a speech task is enough by itself. Otherwise two things must hold: the model
 * is local, and something shows that it speaks.
 */
export function supportsLocalVoiceSynthesis(
  modelId: string,
  providerId: string,
  { task, workflowBinding }: VoiceCatalogAnswer,
  model?: Pick<GenerationModelOption, 'voiceDesign' | 'audioGenerationModes'>,
): boolean {
  if (task === 'speech' && workflowBinding) return true;
  const isLocal = modelId === 'local:cosyvoice' || providerId === 'local-adapter';
  // Without a model no modes are known, and only the task can show speech.
  const modes = model?.audioGenerationModes ?? [];
  const speaks =
    task === 'speech' || model?.voiceDesign || modes.includes('native') || modes.includes('clone');
  return isLocal && Boolean(speaks);
}
