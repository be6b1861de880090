// What a request to speak or to convert must look like, before any worker is touched.
import { extname } from 'node:path';
import {
  type AudioOutputBinding,
  audioOutputBinding,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import {
  isFiniteNumber,
  isNonBlank,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { audioVoiceAdjustment } from '../../../config/contracts/media/voice-adjustment.ts';
import type { ModelAdapterRequest } from '../../../config/contracts/models/adapter-requests.ts';
import { assertSpeechPreview } from '../../media/recipes/speech-output.ts';
import { MAX_REFERENCE_TEXT } from '../../repositories/voices/reference-text.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';
import { checkControlShape } from './style-controls.ts';

/**
 * The part that both ways of speaking share. `usesVoiceWeight` decides on it which way to go;
 * `requireWeightRequest` or `readCosyRequest` then applies the rules of that way. The raw `given`
 * stays along for the fields that capturing and settling read later.
 */
export interface SpeechRequest {
  readonly given: ModelAdapterRequest;
  readonly projectId: string;
  readonly sourceNodeId: string;
  readonly isConversion: boolean;
  readonly outputBinding: AudioOutputBinding;
  readonly adjustment: JsonObject;
  readonly input: JsonObject;
}

/**
 * Made by `readCosyRequest`, so `prompt` is trimmed, `voice` is absent or holds 1 to 120
 * characters, and `speed` lies between 0.5 and 2, both included.
 */
export interface CosyRequest extends SpeechRequest {
  readonly prompt: string;
  /** Of the runtime's own voices. */
  readonly voice?: string;
  readonly speed: number;
}

const MAX_PROMPT = 12_000;
const MAX_VOICE = 120;
/**
 * Compared after trimming and lowering the case, so " Neutral " passes for a conversion by weight.
 */
const NEUTRAL = ['', 'neutral', 'natural'];

/**
 * Throws on what neither way accepts and fills in the defaults: the operation "generate", and the
 * project "default" when the id is empty.
 */
export function readSpeechRequest(given: ModelAdapterRequest, settings: CosyVoiceSettings): SpeechRequest {
  assertSpeechPreview(given);
  const adjustment = audioVoiceAdjustment(given.voiceAdjustment);
  const input = objectOf(given.input);
  checkControlShape(input, settings);
  const operation = given.operation ?? 'generate';
  const outputBinding = audioOutputBinding(operation, given.outputBinding);
  // A duration of 0 or an empty one counts as not given.
  if (input.duration || input.durationSeconds) throw new Error('NATIVE_AUDIO_FIXED_DURATION_UNSUPPORTED');
  return {
    given,
    adjustment,
    input,
    outputBinding,
    isConversion: operation === 'voice-change',
    projectId: textOf(given.projectId) || 'default',
    sourceNodeId: textOf(given.sourceNodeId),
  };
}

/** A trained weight converts recordings by another runtime. */
export const usesVoiceWeight = ({ isConversion, input }: SpeechRequest): boolean =>
  isConversion && hasExtension(input.voicePath, ['.pth']);

/**
 * A weight brings its own voice, so a linked recording, a named voice, style controls and an
 * emotion that isn't neutral are refused instead of being dropped silently.
 */
export function requireWeightRequest({ input }: SpeechRequest): void {
  if (hasControls(input)) throw new Error('RVC_EXTRA_CONTROLS_UNSUPPORTED');
  if (input.conditioning || input.voice) throw new Error('RVC_VOICE_SELECTION_CONFLICT');
  if (!NEUTRAL.includes(textOf(input.emotion).trim().toLowerCase()))
    throw new Error('RVC_EMOTION_UNSUPPORTED');
}

/**
 * Limits and defaults for the input itself; the choice of a voice file is checked later by
 * `requireVoiceFile`, once a linked recording has been resolved.
 */
export function readCosyRequest(request: SpeechRequest): CosyRequest {
  const { given, input, isConversion } = request;
  const { operation = 'generate' } = given;
  if (operation !== 'generate' && !isConversion) {
    throw new Error(`MEDIA_OPERATION_UNSUPPORTED:local:cosyvoice:${operation}`);
  }
  const prompt = textOf(input.prompt).trim();
  // A conversion takes its words from the source recording, so its prompt may be empty and its
  // length isn't checked.
  if (!isConversion && !prompt) throw new Error('MEDIA_PROMPT_REQUIRED');
  if (!isConversion && prompt.length > MAX_PROMPT) throw new Error('COSYVOICE_TEXT_TOO_LONG');
  // A pitch of 0 means no change and passes.
  if (input.pitch) throw new Error('COSYVOICE_PITCH_UNSUPPORTED');
  const voice = textOf(input.voice).trim();
  // Asks the raw value, not the trimmed one: "" means that no voice was chosen, while "  " was
  // chosen but is blank and gets refused.
  const hasVoice = Boolean(input.voice);
  if (hasVoice && (!voice || voice.length > MAX_VOICE)) throw new Error('COSYVOICE_VOICE_INVALID');
  const speed = input.speed ?? 1;
  if (!isFiniteNumber(speed) || speed < 0.5 || speed > 2) throw new Error('COSYVOICE_SPEED_INVALID');
  return { ...request, prompt, speed, ...(hasVoice && { voice }) };
}

/** The path is that of a recording, of a pack of voices, or empty. */
export function requireVoiceFile({ input, voice, isConversion }: CosyRequest, voicePath: string): void {
  // A named voice and a file would be two answers to the same question.
  if (voice && voicePath) throw new Error('COSYVOICE_VOICE_SELECTION_CONFLICT');
  if (voicePath && !hasExtension(voicePath, ['.wav', '.mp3', '.flac', '.pt'])) {
    throw new Error('COSYVOICE_REFERENCE_AUDIO_REQUIRED');
  }
  // An empty path is neither a recording nor a pack, which leaves the choice to `voice` or to the
  // catalogue.
  const isRecording = voicePath !== '' && !isVoicePack(voicePath);
  if (!isConversion && isRecording && !isTranscript(input.voiceText)) {
    throw new Error('COSYVOICE_REFERENCE_TEXT_REQUIRED');
  }
  const asksForMore = voice || input.emotion || hasControls(input);
  // A conversion needs a recording, not a pack, as its target voice. Unlike a conversion by
  // weight, it refuses even the emotion "neutral".
  if (isConversion && (!isRecording || asksForMore))
    throw new Error('COSYVOICE_CONVERSION_REFERENCE_REQUIRED');
}

export const isVoicePack = (path: string): boolean => hasExtension(path, ['.pt']);

/**
 * Blank text fails, and a text of exactly the greatest length passes.
 */
export const isTranscript = (value: unknown): value is string =>
  isNonBlank(value) && value.length <= MAX_REFERENCE_TEXT;

/**
 * The case doesn't matter: "a.WAV" matches ".wav". A path without an extension matches none of the
 * lists.
 */
const hasExtension = (path: unknown, extensions: readonly string[]): boolean =>
  extensions.includes(extname(textOf(path)).toLowerCase());

/**
 * An empty object counts as no controls.
 */
const hasControls = ({ controls }: JsonObject): boolean => Object.keys(objectOf(controls)).length > 0;
