// How the sound of a run is given out: as a short taste that is stored nowhere, or with its voice adjusted.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AudioGenerationRecipe } from '../../../config/canvas-model/kinds/audio-recipe.ts';
import type { InputSlot } from '../../../config/contracts/comfy/frozen-manifest.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  isFiniteNumber,
  isNonBlank,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import {
  audioVoiceAdjustment,
  hasAudioVoiceAdjustment,
} from '../../../config/contracts/media/voice-adjustment.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';
import { type VoiceWorkflowBinding, valueAt } from './voice-catalog.ts';

/** The workflow that makes short sounds, and what it takes. */
export interface SoundEffectModel {
  workflowId: string;
  slots: { prompt: InputSlot; duration: InputSlot; seed: InputSlot };
  /** In seconds. */
  duration: { minimum: number; maximum: number };
  /**
   * Counted as string length, and the limit itself is allowed.
   */
  promptMaxLength: number;
}

export interface AudioOutputOptions {
  /**
   * Left out for an ordinary run, whose options then hold at most a voice adjustment.
   */
  audioPreview?: 'sound-effect' | 'voice';
  voiceAdjustment?: JsonObject;
}

/**
 * The longest text for a voice preview, as string length: 180 passes, 181 is refused.
 */
const MAX_SPOKEN = 180;

/** A file that can't be read costs the sound effects, not the server. */
export function soundEffectModelOf(configRoot: string): () => SoundEffectModel | undefined {
  // Kept after the first successful read, so later edits of the file need a restart. A failure
  // isn't kept: the next call reads again, and logs again.
  let model: SoundEffectModel | undefined;
  return () => {
    try {
      model ??= parseCatalogJson(
        readFileSync(join(configRoot, 'model-audio-sound-effect.json')),
      ) as unknown as SoundEffectModel;
    } catch (error) {
      console.error('[agent-bridge] sound effects can’t be tried:', error);
    }
    return model;
  };
}

/** `prompt` is the graph as it will be submitted. */
export function comfyAudioOutputOptions(
  request: JsonObject,
  { id }: { id: string },
  binding: VoiceWorkflowBinding | undefined,
  prompt: ComfyPromptGraph,
  soundEffects?: SoundEffectModel,
): AudioOutputOptions {
  const { audioPreview } = request;
  // An ordinary run takes its adjustment from the recipe and gets it only if a voice is bound and
  // the adjustment changes something. Otherwise the options are empty, and no error is raised.
  if (audioPreview === undefined) {
    const { voiceAdjustment } = objectOf(objectOf(request.generationRecipe).data);
    const isAdjusted = binding && voiceAdjustment !== undefined && hasAudioVoiceAdjustment(voiceAdjustment);
    return isAdjusted ? { voiceAdjustment: audioVoiceAdjustment(voiceAdjustment) } : {};
  }
  // A preview may not bring an output binding, a product execution or a graph of its own; one of
  // these is enough to have it refused below.
  const isBare = [request.outputBinding, request.productExecution, request.workflowGraph].every(
    (value) => value === undefined,
  );
  if (isBare && audioPreview === 'sound-effect' && soundEffects?.workflowId === id) {
    if (isSoundEffect(request, prompt, soundEffects)) return { audioPreview };
  } else if (isBare && audioPreview === 'voice' && binding && request.sourceNodeId) {
    // Read from the graph, not from the request, so the limit holds for the words that will really
    // be spoken.
    const text = valueAt(prompt, binding.prompt);
    if (isNonBlank(text) && text.length <= MAX_SPOKEN) {
      // A preview carries its adjustment on the request itself, unlike an ordinary run, where it
      // sits in the recipe.
      return { audioPreview, voiceAdjustment: audioVoiceAdjustment(request.voiceAdjustment) };
    }
  }
  // Reached by a preview of an unknown kind as well as by one that fails a condition, so a refused
  // preview doesn't go on as an ordinary run.
  throw new Error('AUDIO_WORKFLOW_PREVIEW_REQUEST_INVALID');
}

/**
 * Checks the request for what it brings along, and the finished graph for the values that will
 * take effect.
 */
function isSoundEffect(
  request: JsonObject,
  prompt: ComfyPromptGraph,
  { slots, duration: { minimum, maximum }, promptMaxLength }: SoundEffectModel,
): boolean {
  const { sourceNodeId, sourceBindings, sourceAssetId, voiceAdjustment, inputValues } = request;
  // Even null counts as given here: only undefined passes.
  const hasSource = [sourceNodeId, sourceBindings, sourceAssetId, voiceAdjustment].some(
    (value) => value !== undefined,
  );
  const placeOf = ({ node_id, parameter }: JsonObject) => `${node_id}:${parameter}`;
  const given = listOf(inputValues).map((value) => placeOf(objectOf(value)));
  const wanted = Object.values(slots).map((slot) => placeOf({ ...slot }));
  // Equal counts and each wanted place present leave no room for extra inputs. With three slots,
  // giving one of them twice and another not at all has the right count but still fails.
  const isExact = given.length === wanted.length && wanted.every((place) => given.includes(place));
  const text = valueAt(prompt, slots.prompt);
  const duration = valueAt(prompt, slots.duration);
  // Has to be a whole number from 0 to 2^53 - 1, beyond which neighbouring integers can't be told
  // apart.
  const seed = valueAt(prompt, slots.seed);
  return (
    !hasSource &&
    isExact &&
    isNonBlank(text) &&
    text.length <= promptMaxLength &&
    isFiniteNumber(duration) &&
    duration >= minimum &&
    duration <= maximum &&
    Number.isSafeInteger(seed) &&
    Number(seed) >= 0
  );
}

/** Says what was really spoken, whatever the node said. */
export function projectAudioGenerationRecipe(
  recipe: AudioGenerationRecipe | undefined,
  binding: VoiceWorkflowBinding | undefined,
  prompt: ComfyPromptGraph,
): AudioGenerationRecipe | undefined {
  // Without a bound voice there is no place in the graph to read from, so the recipe stays as it
  // is.
  if (!recipe || !binding) return recipe;
  const spoken = valueAt(prompt, binding.prompt);
  // Stays undefined when the voice has no reference text, and the recipe then keeps its own
  // `speakerVoiceText`. A value that isn't a string is likewise passed over.
  const heard = binding.referenceText && valueAt(prompt, binding.referenceText);
  return {
    ...recipe,
    data: {
      ...recipe.data,
      ...(typeof spoken === 'string' && { text: spoken, prompt: spoken }),
      ...(typeof heard === 'string' && { speakerVoiceText: heard }),
    },
  };
}
