// What happens to speech once a model has spoken it: its voice is adjusted, and a short taste of it is answered.
import { readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { speechPreviewTextValid } from '../../../config/contracts/media/audio-dialogue.ts';
import { hasAudioVoiceAdjustment } from '../../../config/contracts/media/voice-adjustment.ts';
import type { ModelAdapterRequest } from '../../../config/contracts/models/adapter-requests.ts';
import { inTemporaryFolder } from '../../files/temporary-folder.ts';
import { executeMediaTransform } from '../tools/transcoder.ts';
import { audioLoudnessPlans, type LoudnessRecord } from './audio-loudness.ts';
import { voiceAdjustmentArgs } from './audio-voice.ts';
import {
  requirePreviewWav,
  SPEECH_PREVIEW_MAX_BYTES,
  type SpeechPreview,
  speechPreviewBytes,
} from './speech-preview.ts';

/** The bytes of a WAV, or where it lies. */
export type WavInput = Buffer | string;

/**
 * Two minutes.
 */
const ADJUSTMENT_TIMEOUT_MS = 120_000;

/** The adjusted file is there until `consume` has ended. */
export function withVoiceAdjustmentFile<Result>(
  input: WavInput,
  value: unknown,
  consume: (file: string) => Result | Promise<Result>,
): Promise<Result> {
  return inTemporaryFolder('Fabrio-voice-adjust-', async (folder) => {
    const adjusted = join(folder, 'adjusted.wav');
    const source = typeof input === 'string' ? input : join(folder, 'source.wav');
    // Bytes need a file for ffmpeg to read; a given path is read where it lies. `wx` fails if the
    // name is taken.
    if (typeof input !== 'string') await writeFile(source, input, { flag: 'wx' });
    await executeMediaTransform(voiceAdjustmentArgs(value, source, adjusted), {
      timeout: ADJUSTMENT_TIMEOUT_MS,
    });
    return await consume(adjusted);
  });
}

/**
 * Without an adjustment ffmpeg isn't started, and a given Buffer is answered itself, not a copy.
 */
export async function adjustGeneratedWav(input: WavInput, value?: unknown): Promise<Buffer> {
  if (hasAudioVoiceAdjustment(value)) return withVoiceAdjustmentFile(input, value, (file) => readFile(file));
  return typeof input === 'string' ? readFile(input) : input;
}

export async function generatedSpeechPreview(
  input: WavInput,
  value?: unknown,
  normalizeDialogueLoudness = false,
): Promise<SpeechPreview & { loudness?: LoudnessRecord }> {
  // Measured before anything is read or adjusted, so a file that is too large never gets into
  // memory. Exactly 4 MiB still passes.
  const size = typeof input === 'string' ? (await stat(input)).size : input.length;
  if (size > SPEECH_PREVIEW_MAX_BYTES) throw new Error('AUDIO_VOICE_PREVIEW_WAV_INVALID');
  const adjusted = await adjustGeneratedWav(input, value);
  if (!normalizeDialogueLoudness) return speechPreviewBytes(adjusted);
  // Adjusting may have changed the length, so the bytes are checked again before they are
  // levelled.
  requirePreviewWav(adjusted);
  return inTemporaryFolder('Fabrio-dialogue-loudness-', async (folder) => {
    const [source, output] = [join(folder, 'source.wav'), join(folder, 'leveled.wav')];
    await writeFile(source, adjusted, { flag: 'wx' });
    const request = { source, output, dialogue: true, executeFfmpeg: executeMediaTransform };
    // For silence the catch gives undefined, and the preview is answered below without levelling
    // and without `loudness`. Other errors go on to the caller.
    const plans = await audioLoudnessPlans(request).catch((error: Error) => {
      // Silence has no loudness.
      if (error.message !== 'AUDIO_NORMALIZE_NO_MEASURABLE_AUDIO') throw error;
    });
    if (!plans) return speechPreviewBytes(adjusted);
    const [{ args, provenance }] = plans;
    await executeMediaTransform(args);
    // The levelled file goes through the same check of size and form as the others.
    return { ...speechPreviewBytes(await readFile(output)), loudness: provenance.loudness };
  });
}

/** Refuses a request for speech whose preview would be none: one that saves something, or is too long. */
export function assertSpeechPreview(raw: Partial<ModelAdapterRequest>, inlineDirections = false): void {
  // A missing `operation` counts as `generate`.
  const { preview, normalizeDialogueLoudness, operation = 'generate', sourceNodeId, outputBinding } = raw;
  // Levelling may be asked for in a preview alone. An explicit `false` is refused too: the check
  // below accepts undefined or this case.
  const levelsPreview = normalizeDialogueLoudness === true && preview === true;
  const isPreview =
    operation === 'generate' &&
    !sourceNodeId &&
    !outputBinding &&
    speechPreviewTextValid(objectOf(raw.input).prompt, inlineDirections);
  // A request with neither `preview` nor levelling passes whatever its text. With `preview: true`
  // it must generate, name no source node or output binding, and have a valid text.
  const isSound =
    (normalizeDialogueLoudness === undefined || levelsPreview) && (preview !== true || isPreview);
  if (!isSound) throw new Error('AUDIO_VOICE_PREVIEW_REQUEST_INVALID');
}

/** A reference recording, as the models read it. */
export async function prepareReferenceWav(source: string, output: string): Promise<void> {
  // Empty settings change nothing in the voice but use the same arguments as an adjustment, so
  // both kinds of file get the same form.
  await executeMediaTransform(voiceAdjustmentArgs({}, source, output));
}
