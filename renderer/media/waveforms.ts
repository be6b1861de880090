import { createWaveformQueue, type WaveformDecoder, type WaveformQueue } from './waveform-queue.ts';

const DEFAULT_RESOLUTION = 96;
const DECODE_RATE = 8000;

const pageWaveforms = createWaveformQueue((...request) => fetch(...request));

export const subscribeWaveform: WaveformQueue['subscribe'] = pageWaveforms.subscribe;

/** The loudest moment of each stretch, the loudest of all being 1. */
export const decodeWaveform: WaveformDecoder = async (bytes, resolution = DEFAULT_RESOLUTION) => {
  const context = new OfflineAudioContext(1, 1, DECODE_RATE);
  const sound = await context.decodeAudioData(bytes);
  const channels = Array.from({ length: sound.numberOfChannels }, (_, index) => sound.getChannelData(index));
  return soundPeaks(channels, resolution);
};

/** Of all channels together: a voice may be on the second one alone. */
export function soundPeaks(channels: readonly Float32Array[], resolution: number): number[] {
  const peaks = Array.from({ length: resolution }, () => 0);
  for (const samples of channels) {
    const stretch = samples.length / resolution;
    for (let index = 0; index < peaks.length; index += 1) {
      const end = Math.min(samples.length, Math.floor((index + 1) * stretch));
      for (let at = Math.floor(index * stretch); at < end; at += 1)
        peaks[index] = Math.max(peaks[index]!, Math.abs(samples[at]!));
    }
  }
  const loudest = Math.max(...peaks);
  return loudest > 0 ? peaks.map((peak) => peak / loudest) : peaks;
}

/** The part of the peaks within a range of the whole length. */
export function peaksWithin(peaks: readonly number[], range?: readonly [number, number]): readonly number[] {
  if (!range) return peaks;
  const [from, to] = range;
  return peaks.slice(Math.floor(from * peaks.length), Math.ceil(to * peaks.length));
}
