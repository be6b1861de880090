// Makes one sound of the takes of a dialogue. Lines that lie over each other are all heard, and their sum is never cut off.
import { silentWave } from '../../../config/contracts/drawing/drawingSound.ts';
import { failure } from '../../../config/contracts/failure.ts';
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

type Rest = () => Promise<void> | undefined;

const FRAMES_PER_MS = AUDIO_DIALOGUE_SAMPLE_RATE / 1000;
const LOUDEST_SUM = 0.98;
const FULL_SCALE = 32_767;
/** Short enough to stay near the processor. */
const STRETCH_FRAMES = 32_768;
const PIECE_BYTES = 4 * 1024 ** 2;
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
      throw failure('dialogue_mix_too_long');
    }
    if (frames <= 0) throw failure('dialogue_line_silent');
  }
  if (end === 0) throw failure('dialogue_mix_empty');

  const bytes = silentWave(end, { sampleRate: AUDIO_DIALOGUE_SAMPLE_RATE });
  const samples = new Int16Array(bytes.buffer, WAVE_HEADER_BYTES);
  const rest = createRest();
  const peak = await writeSum(samples, parts, 1, rest);
  // Then all of it becomes softer, not only the loud places.
  if (mayOverlap && peak > 1) await writeSum(samples, parts, LOUDEST_SUM / peak, rest);
  for (const { sound, from, frames, start, gain, fadeIn, fadeOut } of mayOverlap ? [] : parts) {
    const isUntouched = sound.isStored && gain === 1 && fadeIn === 0 && fadeOut === 0;
    if (isUntouched) samples.set(sound.pcm!.subarray(from, from + frames), start);
  }
  const receipt = validateAudioDialogueMix({ takes }, bytes, mayOverlap);
  return { blob: await inPieces(bytes, rest), receipt };
}

const inFrames = (ms = 0): number => Math.round(ms * FRAMES_PER_MS);

function partOf(line: DialogueMixItem['line'], sound: TakeSound, end: number): Part {
  const { startMs, endMs } = usedWindow(line, sound.frames / FRAMES_PER_MS);
  const from = inFrames(startMs);
  const frames = Math.max(0, Math.min(sound.frames, inFrames(endMs)) - from);
  const fade = (ms: number | undefined) => Math.min(frames, inFrames(ms));
  return {
    sound,
    from,
    frames,
    start: line.startMs === undefined ? end : inFrames(line.startMs),
    gain: 10 ** (Math.min(12, Math.max(-24, line.gainDb ?? 0)) / 20),
    fadeIn: fade(line.fadeInMs),
    fadeOut: fade(line.fadeOutMs),
  };
}

/** Adds up all parts, a short stretch at a time, and answers how loud the sum would be at its loudest. */
async function writeSum(
  samples: Int16Array,
  parts: readonly Part[],
  factor: number,
  rest: Rest,
): Promise<number> {
  const stretch = new Float32Array(STRETCH_FRAMES);
  let peak = 0;
  for (let from = 0; from < samples.length; from += STRETCH_FRAMES) {
    const to = Math.min(samples.length, from + STRETCH_FRAMES);
    stretch.fill(0);
    for (const part of parts) addPart(stretch, part, from, to);
    peak = Math.max(peak, writeStretch(samples.subarray(from, to), stretch, factor));
    await rest();
  }
  return peak;
}

/** Answers the largest of its sums. Hardly any stretch is too loud, so that the usual one is written without a further look. */
function writeStretch(samples: Int16Array, stretch: Float32Array, factor: number): number {
  const { length } = samples;
  const scale = factor * FULL_SCALE;
  let [highest, lowest] = [0, 0];
  for (let at = 0; at < length; at += 1) {
    const sum = stretch[at]!;
    if (sum > highest) highest = sum;
    else if (sum < lowest) lowest = sum;
    samples[at] = Math.floor(sum * scale + 0.5);
  }
  const peak = Math.max(highest, -lowest);
  if (peak * factor <= 1) return peak;
  for (let at = 0; at < length; at += 1) {
    samples[at] = Math.round(Math.min(1, Math.max(-1, stretch[at]! * factor)) * FULL_SCALE);
  }
  return peak;
}

/** Most of a take is as loud as the rest of it: only its ends need a factor for each sample. */
function addPart(stretch: Float32Array, part: Part, from: number, to: number): void {
  const { start, frames, fadeIn, fadeOut, gain } = part;
  const [first, end] = [Math.max(0, from - start), Math.min(frames, to - start)];
  if (first >= end) return;
  const place = start - from;
  const [risen, falling] = [Math.max(first, Math.min(end, fadeIn)), Math.max(fadeIn, frames - fadeOut)];
  const even = Math.max(risen, Math.min(end, falling));
  const envelope = (at: number) =>
    gain * Math.min(1, fadeIn > 0 ? at / fadeIn : 1, fadeOut > 0 ? (frames - at - 1) / fadeOut : 1);
  addFading(stretch, part, place, first, risen, envelope);
  addEven(stretch, part, place, risen, even);
  addFading(stretch, part, place, even, end, envelope);
}

function addEven(
  stretch: Float32Array,
  { sound, from, gain }: Part,
  place: number,
  first: number,
  end: number,
): void {
  const { pcm, channels } = sound;
  if (pcm) {
    const factor = gain / 32_768;
    for (let at = first; at < end; at += 1) stretch[place + at]! += pcm[from + at]! * factor;
    return;
  }
  const factor = gain / channels.length;
  for (const channel of channels) {
    for (let at = first; at < end; at += 1) stretch[place + at]! += channel[from + at]! * factor;
  }
}

function addFading(
  stretch: Float32Array,
  { sound, from }: Part,
  place: number,
  first: number,
  end: number,
  envelope: (at: number) => number,
): void {
  const { pcm, channels } = sound;
  for (let at = first; at < end; at += 1) {
    let sample = 0;
    if (pcm) sample = pcm[from + at]! / 32_768;
    else for (const channel of channels) sample += channel[from + at]! / channels.length;
    stretch[place + at]! += sample * envelope(at);
  }
}

/** Handing over a long sound at once would take as long as mixing it. */
async function inPieces(bytes: Uint8Array<ArrayBuffer>, rest: Rest): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let from = 0; from < bytes.length; from += PIECE_BYTES) {
    pieces.push(new Blob([bytes.subarray(from, from + PIECE_BYTES)]));
    await rest();
  }
  return new Blob(pieces, { type: 'audio/wav' });
}

/** Lets the page go on once the work has taken long enough. A timer would rest for longer than is needed. */
function createRest(): Rest {
  let since = performance.now();
  return () => {
    if (performance.now() - since < SLICE_MS) return undefined;
    return new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => {
        port1.close();
        since = performance.now();
        resolve();
      };
      port2.postMessage(undefined);
    });
  };
}
