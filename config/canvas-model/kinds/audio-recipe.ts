// The settings from which an audio node's sound is made. A result that comes late may replace the node only while they
// are still the ones it was made from.
import {
  clone,
  equalJson,
  isNonEmptyText,
  isObject,
  type JsonObject,
  pick,
} from '../../contracts/json-values.ts';

export interface AudioGenerationRecipe {
  sourceNodeId: string;
  data: JsonObject;
}

/** In whose voice a text is spoken, and how. */
export const VOICE_FIELDS = [
  'speakerVoice',
  'speakerVoicePath',
  'speakerVoiceText',
  'voiceGenerationMode',
  'voiceReferenceSource',
  'voiceFileReference',
  'voiceRecordedReference',
  'speed',
  'pitch',
  'voiceAdjustment',
  'emotion',
] as const;

export const AUDIO_RECIPE_FIELDS = [
  'text',
  'prompt',
  ...VOICE_FIELDS,
  'language',
  'seed',
  'audioControls',
  'mediaRoute',
  'mediaProductSelection',
  'operation',
  'audioDialogueDraft',
] as const;

const AUDIO_KINDS = new Set(['audio', 'audio_edit', 'voice_change']);

interface AudioNode {
  id?: unknown;
  type?: unknown;
  data?: unknown;
}

export function isAudioGenerationRecipe(value: unknown): value is AudioGenerationRecipe {
  return isObject(value) && isNonEmptyText(value.sourceNodeId) && isObject(value.data);
}

/** The source node's id beside the recipe's fields; empty for what is no recipe. */
export function audioGenerationRecipeData(recipe: unknown): JsonObject {
  if (!isAudioGenerationRecipe(recipe)) return {};
  return { sourceNodeId: recipe.sourceNodeId, ...recipeFields(recipe.data) };
}

export function audioGenerationRecipe(node: AudioNode | undefined): AudioGenerationRecipe | undefined {
  if (!node || !AUDIO_KINDS.has(String(node.type)) || typeof node.id !== 'string') return undefined;
  return { sourceNodeId: node.id, data: recipeFields(isObject(node.data) ? node.data : {}) };
}

export function audioGenerationRecipeMatches(recipe: unknown, node: AudioNode | undefined): boolean {
  return (
    isAudioGenerationRecipe(recipe) &&
    equalJson(audioGenerationRecipeData(recipe), audioGenerationRecipeData(audioGenerationRecipe(node)))
  );
}

/** As they are stored: a page may hold members without a value, which make no difference. */
const recipeFields = (data: JsonObject): JsonObject => clone(pick(data, AUDIO_RECIPE_FIELDS));

export type AudioOutputBinding = 'replace-source' | 'derive';

/** Whether a sound becomes that of the node it was asked for at, or a node of its own. */
export function audioOutputBinding(operation: unknown, declared?: unknown): AudioOutputBinding {
  const usual = operation === 'generate' ? 'replace-source' : 'derive';
  if (declared === undefined) return usual;
  if (declared !== 'replace-source' && declared !== 'derive') throw new Error('audio_output_binding_invalid');
  if (declared === 'replace-source' && usual !== declared) {
    throw new Error('audio_output_binding_operation_invalid');
  }
  return declared;
}
