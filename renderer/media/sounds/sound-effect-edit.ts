// What is taken of a sound effect: its stretch, how loud it is, and how it begins and ends.
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import { type SoundEffectSample, soundEffectSeconds } from './sound-effect.ts';

export interface SoundEffectEdit {
  /** In seconds, within the sample. */
  readonly start: number;
  readonly end: number;
  /** In decibels. */
  readonly gain: number;
  readonly fadeIn: number;
  readonly fadeOut: number;
}

const LONGEST_FADE = 3;
/** Both edges keep this much between them. */
const SHORTEST = 0.05;

export const defaultSoundEffectEdit = (sample: SoundEffectSample): SoundEffectEdit => ({
  start: 0,
  end: soundEffectSeconds(sample),
  gain: 0,
  fadeIn: 0,
  fadeOut: 0,
});

export const longestFade = ({ start, end }: Pick<SoundEffectEdit, 'start' | 'end'>): number =>
  Math.min(LONGEST_FADE, (end - start) / 2);

/** The fades fit into what is left of the sound. */
export function changedSoundEffectEdit(
  edit: SoundEffectEdit,
  change: Partial<SoundEffectEdit>,
): SoundEffectEdit {
  const next = { ...edit, ...change };
  const limit = longestFade(next);
  return { ...next, fadeIn: Math.min(next.fadeIn, limit), fadeOut: Math.min(next.fadeOut, limit) };
}

/** An edge stays within the sound and on its own side of the other. */
export function movedEdge(
  { start, end }: Pick<SoundEffectEdit, 'start' | 'end'>,
  edge: 'start' | 'end',
  seconds: number,
  duration: number,
): Partial<Pick<SoundEffectEdit, 'start' | 'end'>> {
  const gap = Math.min(SHORTEST, duration);
  if (edge === 'start') return { start: Math.min(Math.max(0, seconds), Math.max(0, end - gap)) };
  return { end: Math.max(Math.min(duration, seconds), Math.min(duration, start + gap)) };
}

export function renderSoundEffectEdit(
  sample: SoundEffectSample,
  edit = defaultSoundEffectEdit(sample),
): { blob: Blob; seconds: number } {
  const { channels, sampleRate } = sample;
  const { length } = channels[0]!;
  const first = Math.min(Math.max(Math.round(edit.start * sampleRate), 0), length - 1);
  const end = Math.min(Math.max(Math.round(edit.end * sampleRate), first + 1), length);
  const count = end - first;
  const loudness = 10 ** (edit.gain / 20);
  const [fadeIn, fadeOut] = [edit.fadeIn * sampleRate, edit.fadeOut * sampleRate];
  const samples = new Float32Array(count * channels.length);
  for (let at = 0; at < count; at += 1) {
    const rising = fadeIn > 0 ? at / fadeIn : 1;
    const falling = fadeOut > 0 ? (count - at - 1) / fadeOut : 1;
    const factor = Math.min(1, rising, falling) * loudness;
    channels.forEach((channel, index) => {
      const value = channel[first + at]! * factor;
      samples[at * channels.length + index] = Math.min(Math.max(value, -1), 1);
    });
  }
  const wave = drawingSoundWave(samples, { sampleRate, channels: channels.length });
  return { blob: new Blob([wave], { type: 'audio/wav' }), seconds: count / sampleRate };
}
