// Sounds in the one form that the voice library takes: a WAV of one channel with 16 bits a sample.
import { drawingSoundWave } from '../../config/contracts/drawing/drawingSound.ts';
import { decodeSound } from '../media/sounds/decode-sound.ts';

export const RECORDING_MIN_SECONDS = 3;
export const RECORDING_MAX_SECONDS = 10;

export interface WavRecording {
  readonly blob: Blob;
  /** In seconds. */
  readonly duration: number;
}

const LEAST_RATE = 16_000;
const HIGHEST_RATE = 96_000;

/** With `longest` the rest is cut off, in seconds. */
export async function decodeAudioToWav(
  sound: Blob,
  longest = Number.POSITIVE_INFINITY,
): Promise<WavRecording> {
  const decoded = await decodeSound(sound);
  const rate = Math.min(HIGHEST_RATE, Math.max(LEAST_RATE, decoded.sampleRate));
  const { sampleRate } = decoded;
  const channels = Array.from({ length: decoded.numberOfChannels }, (_, at) => decoded.getChannelData(at));
  const mono = resampled(mixedDown(channels), sampleRate, rate).subarray(0, longest * rate);
  const blob = new Blob([drawingSoundWave(mono, { sampleRate: rate })], { type: 'audio/wav' });
  return { blob, duration: mono.length / rate };
}

/** The mean of all channels: two that say the same stay as loud as one. */
export function mixedDown(channels: readonly Float32Array[]): Float32Array {
  const [first = new Float32Array()] = channels;
  if (channels.length < 2) return first;
  return first.map((_, at) => channels.reduce((sum, samples) => sum + samples[at]!, 0) / channels.length);
}

function resampled(samples: Float32Array, from: number, to: number): Float32Array {
  if (from === to) return samples;
  return Float32Array.from({ length: Math.floor((samples.length * to) / from) }, (_, at) => {
    const place = (at * from) / to;
    const before = Math.floor(place);
    const [one, next] = [samples[before]!, samples[Math.min(before + 1, samples.length - 1)]!];
    return one + (next - one) * (place - before);
  });
}
