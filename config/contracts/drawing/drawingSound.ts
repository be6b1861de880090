// The short sounds of a drawing, made from numbers: the preview and the film sound the same on every machine.
import type { DrawingCue, DrawingCueKind, DrawingScene } from './drawing-scene.ts';
import { nextNoise } from './noise.ts';

/** Samples in a second. */
export const DRAWING_SOUND_RATE = 24_000;

/** A tone that slides from one frequency to another, mixed with noise. */
interface SoundProfile {
  seconds: number;
  from: number;
  to: number;
  tone: number;
  grit: number;
}

const PROFILES: Readonly<Record<DrawingCueKind, SoundProfile>> = {
  scrape: { seconds: 0.13, from: 1200, to: 420, tone: 0.22, grit: 0.82 },
  spark: { seconds: 0.19, from: 1450, to: 480, tone: 0.45, grit: 0.44 },
  jump: { seconds: 0.23, from: 360, to: 1600, tone: 0.7, grit: 0.06 },
  land: { seconds: 0.16, from: 194, to: 84, tone: 0.65, grit: 0.16 },
  burst: { seconds: 0.23, from: 174, to: 45, tone: 0.55, grit: 0.55 },
  chime: { seconds: 0.32, from: 880, to: 670, tone: 0.78, grit: 0.03 },
};

const WAV_HEADER_BYTES = 44;

/** The sound of a normalised scene from its beginning to its last frame, or nothing when it is silent. */
export function drawingSoundPcm(scene: DrawingScene): Float32Array<ArrayBuffer> | undefined {
  if (!scene.cues?.length) return undefined;
  const frames = Math.ceil(scene.fps * scene.duration);
  const track = new Float32Array(Math.trunc((frames * DRAWING_SOUND_RATE) / scene.fps + 1));
  for (const cue of scene.cues) addCue(track, cue);
  for (let index = 0; index < track.length; index += 1) {
    track[index] = Math.min(Math.max(track[index]!, -1), 1);
  }
  return track;
}

function addCue(track: Float32Array, { kind, time, gain }: DrawingCue): void {
  const { seconds, from, to, tone, grit } = PROFILES[kind];
  const start = Math.round(time * DRAWING_SOUND_RATE);
  const count = Math.min(track.length - start, Math.ceil(seconds * DRAWING_SOUND_RATE));
  let state = start + 7531;
  for (let index = 0; index < count; index += 1) {
    const t = index / DRAWING_SOUND_RATE;
    state = nextNoise(state);
    const noise = (state >>> 16) / 32768 - 1;
    const phase = 2 * Math.PI * (from * t + ((to - from) * t ** 2) / (2 * seconds));
    const envelope = Math.min(1, 500 * t) * (1 - t / seconds) ** 3;
    const swept = Math.sin(phase) + 0.17 * Math.sin(2.71 * phase);
    track[start + index]! += gain * envelope * (tone * swept + grit * noise);
  }
}

interface WaveForm {
  readonly sampleRate?: number;
  readonly channels?: number;
}

/** A WAV file of 16-bit samples. Those of several channels come interleaved. */
export function drawingSoundWave(
  samples: Float32Array | readonly number[],
  form: WaveForm = {},
): Uint8Array<ArrayBuffer> {
  const wave = silentWave(samples.length, form);
  const view = new DataView(wave.buffer);
  for (let index = 0; index < samples.length; index += 1) {
    view.setInt16(WAV_HEADER_BYTES + index * 2, Math.round(samples[index]! * 32767), true);
  }
  return wave;
}

/** The same file before its samples are written. */
export function silentWave(
  count: number,
  { sampleRate = DRAWING_SOUND_RATE, channels = 1 }: WaveForm = {},
): Uint8Array<ArrayBuffer> {
  const dataBytes = count * 2;
  const bytes = new Uint8Array(WAV_HEADER_BYTES + dataBytes);
  const view = new DataView(bytes.buffer);
  const writeName = (at: number, name: string) => bytes.set(new TextEncoder().encode(name), at);
  writeName(0, 'RIFF');
  view.setUint32(4, WAV_HEADER_BYTES - 8 + dataBytes, true);
  writeName(8, 'WAVE');
  writeName(12, 'fmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, channels, true);
  view.setUint32(24, sampleRate, true);
  view.setUint32(28, sampleRate * channels * 2, true);
  view.setUint16(32, channels * 2, true);
  view.setUint16(34, 16, true);
  writeName(36, 'data');
  view.setUint32(40, dataBytes, true);
  return bytes;
}
