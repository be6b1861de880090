// Makes one sound of the takes of a dialogue. Lines that lie over each other are all heard, and their sum is never cut off.
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import {
  AUDIO_DIALOGUE_MAX_WAV_BYTES,
  AUDIO_DIALOGUE_SAMPLE_RATE,
  type AudioDialogueTake,
  validateAudioDialogueMix,
} from '../../../config/contracts/media/audio-dialogue.ts';
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import type { DialogueTake } from '../draft/dialogue-take.ts';
import { WAVE_HEADER_BYTES } from './plain-wave.ts';
import { type TakeSound, takeSound } from './take-sound.ts';
import { usedWindow } from './used-window.ts';

/** Lines with a start lie where they are told to; without one they follow one another. */
export interface DialogueMixItem {
  readonly line: Pick<
    AudioDialogueLine,
    'id' | 'pauseMs' | 'startMs' | 'trim' | 'gainDb' | 'fadeInMs' | 'fadeOutMs'
  >;
  readonly take: DialogueTake;
}

export interface DialogueMix {
  readonly blob: Blob;
  readonly receipt: { readonly takes: readonly AudioDialogueTake[] };
}

/** One take in the mix, in samples. */
interface Part {
  readonly sound: TakeSound;
  readonly from: number;
  readonly frames: number;
  readonly start: number;
  readonly gain: number;
  readonly fadeIn: number;
  readonly fadeOut: number;
}

const FRAMES_PER_MS = AUDIO_DIALOGUE_SAMPLE_RATE / 1000;
const LOUDEST_SUM = 0.98;
/** So long the page may stand still at a time. */
const SLICE_MS = 12;

export async function mixDialogue(items: readonly DialogueMixItem[]): Promise<DialogueMix> {
  const mayOverlap = items.some(({ line }) => line.startMs !== undefined);
  const takes: AudioDialogueTake[] = [];
  const parts: Part[] = [];
  let end = 0;
  for (const { line, take } of items) {
    const part = partOf(line, await takeSound(take), end);
    const { start, frames } = part;
    takes.push({ id: line.id, signature: take.key, start, frames });
    parts.push(part);
    end = Math.max(end, start + frames + inFrames(line.pauseMs));
    if (WAVE_HEADER_BYTES + 2 * end > AUDIO_DIALOGUE_MAX_WAV_BYTES) {
      throw new Error('配音成品过长，请分场写入。');
    }
    if (frames <= 0) throw new Error('有一条台词的音频为空，请单独重做。');
  }
  if (end === 0) throw new Error('没有可合成的配音。');

  const rest = createRest();
  const buffer = new Float32Array(end);
  const isUntouched = ({ sound, gain, fadeIn, fadeOut }: Part) =>
    !mayOverlap && sound.isStored && gain === 1 && fadeIn === 0 && fadeOut === 0;
  for (const part of parts) {
    if (!isUntouched(part)) addPart(buffer, part);
    await rest();
  }
  fitIn(buffer, mayOverlap);
  await rest();
  const bytes = drawingSoundWave(buffer, { sampleRate: AUDIO_DIALOGUE_SAMPLE_RATE });
  const samples = new Int16Array(bytes.buffer, WAVE_HEADER_BYTES);
  for (const part of parts.filter(isUntouched)) {
    const { sound, from, frames, start } = part;
    samples.set(sound.pcm!.subarray(from, from + frames), start);
  }
  const receipt = validateAudioDialogueMix({ takes }, bytes, mayOverlap);
  return { blob: new Blob([bytes], { type: 'audio/wav' }), receipt };
}

const inFrames = (ms = 0): number => Math.round(ms * FRAMES_PER_MS);

function partOf(line: DialogueMixItem['line'], sound: TakeSound, end: number): Part {
  const { startMs, endMs } = usedWindow(line, sound.frames / FRAMES_PER_MS);
  const from = inFrames(startMs);
  const frames = Math.max(0, Math.min(sound.frames, inFrames(endMs)) - from);
  const fade = (ms: number | undefined) => Math.min(frames, inFrames(ms));
  return {
    ...{ sound, from, frames, start: line.startMs === undefined ? end : inFrames(line.startMs) },
    gain: 10 ** (Math.min(12, Math.max(-24, line.gainDb ?? 0)) / 20),
    ...{ fadeIn: fade(line.fadeInMs), fadeOut: fade(line.fadeOutMs) },
  };
}

/** Most of a take is as loud as the rest of it: only its ends need a factor for each sample. */
function addPart(buffer: Float32Array, part: Part): void {
  const { frames, gain, fadeIn, fadeOut } = part;
  const full = { from: fadeIn, to: Math.max(fadeIn, frames - fadeOut) };
  const envelope = (at: number) =>
    gain *
    Math.min(1, fadeIn > 0 ? at / fadeIn : 1, fadeOut > 0 ? Math.max(0, (frames - at - 1) / fadeOut) : 1);
  addFading(buffer, part, 0, full.from, envelope);
  addEven(buffer, part, full.from, full.to);
  addFading(buffer, part, full.to, frames, envelope);
}

function addEven(buffer: Float32Array, { sound, from, start, gain }: Part, first: number, end: number): void {
  const place = start + first;
  const count = end - first;
  if (sound.pcm) {
    const factor = gain / 32_768;
    const samples = sound.pcm.subarray(from + first, from + end);
    const target = buffer.subarray(place, place + count);
    for (let at = 0; at < count; at += 1) target[at]! += samples[at]! * factor;
    return;
  }
  const factor = gain / sound.channels.length;
  for (const channel of sound.channels) {
    for (let at = 0; at < count; at += 1) buffer[place + at]! += channel[from + first + at]! * factor;
  }
}

function addFading(
  buffer: Float32Array,
  { sound, from, start }: Part,
  first: number,
  end: number,
  envelope: (at: number) => number,
): void {
  const { pcm, channels } = sound;
  for (let at = first; at < end; at += 1) {
    let sample = 0;
    if (pcm) sample = pcm[from + at]! / 32_768;
    else for (const channel of channels) sample += channel[from + at]! / channels.length;
    buffer[start + at]! += sample * envelope(at);
  }
}

/** Overlapping lines may add up to more than a file can hold: then all of it becomes softer, not only the loud places. */
function fitIn(buffer: Float32Array, mayOverlap: boolean): void {
  let peak = 1;
  for (let at = 0; at < buffer.length; at += 1) peak = Math.max(peak, Math.abs(buffer[at]!));
  if (peak === 1) return;
  const factor = mayOverlap ? LOUDEST_SUM / peak : 1;
  for (let at = 0; at < buffer.length; at += 1) {
    buffer[at] = Math.min(1, Math.max(-1, buffer[at]! * factor));
  }
}

/** Lets the page go on once the work has taken long enough. */
function createRest(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < SLICE_MS) return undefined;
    return new Promise((resolve) => {
      setTimeout(() => {
        since = performance.now();
        resolve();
      });
    });
  };
}
