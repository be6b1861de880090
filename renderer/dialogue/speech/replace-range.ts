// Puts new speech into a stretch of a recording: as loud as what was there, with soft edges, and never longer than the stretch.

export interface RepairedRange {
  /** In frames. */
  readonly start: number;
  readonly end: number;
}

/** Whole numbers of 16 bits, those of several channels in turn. */
export interface Recording {
  readonly samples: Int16Array;
  readonly channels: number;
  readonly sampleRate: number;
}

const FULL_SCALE = 32_767;
const FADE_SECONDS = 0.008;
const SILENCE = 1e-6;

/** Changes nothing outside of the range. */
export function replaceRange(
  { samples, channels, sampleRate }: Recording,
  { start, end }: RepairedRange,
  speech: readonly Float32Array[],
): void {
  const length = end - start;
  const spoken = speech[0]!.length;
  const step = Math.max(1, spoken / length);
  const fade = Math.max(1, Math.min(Math.round(sampleRate * FADE_SECONDS), Math.floor(length / 2)));
  const of = (channel: number) => speech[Math.min(channel, speech.length - 1)]!;
  const gain = loudnessGain(samples.subarray(start * channels, end * channels), channels, of);
  for (let channel = 0; channel < channels; channel += 1) {
    const source = of(channel);
    for (let at = 0; at < length; at += 1) {
      const place = (start + at) * channels + channel;
      const weight = Math.min(1, at / fade, (length - at - 1) / fade);
      const next = sampleAt(source, at * step) * gain;
      const mixed = (samples[place]! / FULL_SCALE) * (1 - weight) + next * weight;
      samples[place] = Math.round(Math.min(1, Math.max(-1, mixed)) * FULL_SCALE);
    }
  }
}

function sampleAt(samples: Float32Array, place: number): number {
  const before = Math.floor(place);
  if (before >= samples.length) return 0;
  const one = samples[before]!;
  return one + ((samples[before + 1] ?? one) - one) * (place - before);
}

/** New speech is made softer where the old was softer, never louder. */
function loudnessGain(old: Int16Array, channels: number, of: (channel: number) => Float32Array): number {
  let before = 0;
  for (const sample of old) before += (sample / FULL_SCALE) ** 2;
  before /= old.length;
  let after = 0;
  let count = 0;
  for (let channel = 0; channel < channels; channel += 1) {
    const samples = of(channel);
    for (const sample of samples) after += sample ** 2;
    count += samples.length;
  }
  after /= count;
  return before > SILENCE && after > SILENCE ? Math.min(1, Math.sqrt(before / after)) : 1;
}
