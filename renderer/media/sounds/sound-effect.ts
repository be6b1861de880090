// A sound effect that is still being worked on, and how it travels between the phone and the desktop.
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, isWholeNumber, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';

export interface SoundEffectRequest {
  readonly description: string;
  /** The length that is asked for. */
  readonly seconds: number;
  readonly mode: 'local' | 'model' | 'cloud';
  readonly loop: boolean;
  /** From 0 to 1: how closely a cloud model keeps to the description. */
  readonly influence: number;
}

export type SoundChannel = Float32Array<ArrayBuffer>;

export interface SoundEffectSample {
  readonly id: string;
  readonly request: SoundEffectRequest;
  readonly sampleRate: number;
  /** One or two, equally long. */
  readonly channels: readonly SoundChannel[];
}

/** The channels as Base64 of their 32-bit floats. */
export type EncodedSoundEffect = Omit<SoundEffectSample, 'channels'> & {
  readonly channels: readonly string[];
};

const LONGEST_SECONDS = 32;
const LEAST_RATE = 8000;
const HIGHEST_RATE = 96_000;

export const soundEffectSeconds = ({ channels, sampleRate }: SoundEffectSample): number =>
  channels[0]!.length / sampleRate;

export const encodeSoundEffectSample = (sample: SoundEffectSample): EncodedSoundEffect => ({
  ...sample,
  channels: sample.channels.map(({ buffer, byteOffset, byteLength }) =>
    new Uint8Array(buffer, byteOffset, byteLength).toBase64(),
  ),
});

export function decodeSoundEffectSample(given: unknown): SoundEffectSample {
  const { id, request, sampleRate, channels: encoded } = objectOf(given);
  const texts = listOf(encoded).map(textOf);
  const isRate = isWholeNumber(sampleRate) && sampleRate >= LEAST_RATE && sampleRate <= HIGHEST_RATE;
  const longest = (Number(sampleRate) * LONGEST_SECONDS * 4 * 4) / 3 + 8;
  const isSound = texts.length >= 1 && texts.length <= 2 && texts.every((text) => text.length <= longest);
  if (!isRate || !isSound || !isObject(request)) throw failure('sound_effect_format_invalid');
  const channels = texts.map(floatsOf);
  const [first] = channels;
  if (!first?.length || channels.some((channel) => channel?.length !== first.length)) {
    throw failure('sound_effect_channels_invalid');
  }
  const sample = { id: textOf(id), request: request as unknown as SoundEffectRequest, sampleRate };
  return { ...sample, channels: channels as SoundChannel[] };
}

function floatsOf(text: string): SoundChannel | undefined {
  try {
    const bytes = Uint8Array.fromBase64(text);
    return bytes.length % 4 === 0 ? new Float32Array(bytes.buffer) : undefined;
  } catch {
    return undefined;
  }
}
