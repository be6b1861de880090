// Speaks other words into a stretch of a take. Its length, and all that lies around the stretch, stay as they are.
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { AUDIO_DIALOGUE_MAX_WAV_BYTES } from '../../../config/contracts/media/audio-dialogue.ts';
import { decodeSound } from '../../media/sounds/decode-sound.ts';
import type { DialogueTake } from '../draft/dialogue-take.ts';
import type { DialogueRepairRequest } from '../draft/dialogue-work.ts';
import { isWave, readPlainWave, WAVE_HEADER_BYTES } from '../mix/plain-wave.ts';
import { type Recording, type RepairedRange, replaceRange } from './replace-range.ts';
import { synthesizeDialogueLines } from './synthesize-lines.ts';

/**
 * What is known of a take before the new words exist. The samples are missing on purpose: they
 * come from copy once the speech is there.
 */
interface OpenedTake extends Omit<Recording, 'samples'> {
  /**
   * Counted for each channel: 48,000 samples of a stereo file are 24,000 frames.
   */
  readonly frames: number;
  /** A file of its own that is ready to be changed. */
  copy(): Uint8Array<ArrayBuffer>;
}

const USUAL_RATE = 48_000;
const RATES = { least: 8000, most: 96_000 };
const MOST_CHANNELS = 8;
const OUT_OF_RANGE = '补生成选区或原音频大小超出范围。';

export async function repairDialogueTake(request: DialogueRepairRequest): Promise<DialogueTake> {
  const { take, selection, lineId, signal } = request;
  const opened = await openTake(take);
  // Comes before the speaking, so that a selection out of range fails without anything being
  // synthesized.
  const range = requireRange(opened, selection, take);
  const speech = await speak(request, lineId);
  // Decoded at the rate of the take, so that a frame lasts equally long in both sounds.
  const spoken = await decodeSound(speech, opened.sampleRate);
  // Nothing is awaited after this, so an abort can't come in between the change and the result.
  signal.throwIfAborted();
  const bytes = opened.copy();
  // A view on the bytes of the file: what replaceRange writes into it lands in the blob made
  // below, which therefore has to come afterwards.
  const samples = new Int16Array(bytes.buffer, WAVE_HEADER_BYTES);
  const channels = Array.from({ length: spoken.numberOfChannels }, (_, at) => spoken.getChannelData(at));
  replaceRange({ ...opened, samples }, range, channels);
  // A take repaired more than once keeps naming the asset that the first repair replaced.
  const replacesAssetId = take.replacesAssetId ?? take.sourceAssetId;
  // No pcm is handed on from the old take: takeSound prefers it to the blob, and the former words
  // would be heard.
  return {
    key: take.key,
    durationMs: take.durationMs,
    blob: new Blob([bytes], { type: 'audio/wav' }),
    ...(replacesAssetId && { replacesAssetId }),
  };
}

async function openTake({ blob }: DialogueTake): Promise<OpenedTake> {
  const bytes = new Uint8Array(await blob.arrayBuffer());
  const told = isWave(bytes) ? new DataView(bytes.buffer).getUint32(24, true) : 0;
  // A header that says 44,100 keeps its rate; one that says 192,000, or a file that is no WAV, is
  // opened at 48,000.
  const sampleRate = told >= RATES.least && told <= RATES.most ? told : USUAL_RATE;
  const plain = readPlainWave(bytes);
  if (plain?.sampleRate === sampleRate) {
    const { channels, samples } = plain;
    requireChannels(channels);
    // These bytes were read from the blob just now and belong to this call, so they may be changed
    // without touching the take.
    return { sampleRate, channels, frames: samples.length / channels, copy: () => bytes };
  }
  const sound = await decodeSound(blob, sampleRate);
  const { numberOfChannels: channels, length: frames } = sound;
  requireChannels(channels);
  const copy = () => {
    const samples = new Float32Array(frames * channels);
    for (let channel = 0; channel < channels; channel += 1) {
      const source = sound.getChannelData(channel);
      for (let at = 0; at < frames; at += 1) {
        // Channels lie in turn: in stereo, frame 3 of the second channel goes to place 7. Decoded
        // values may exceed full scale and are cut to it.
        samples[at * channels + channel] = Math.min(1, Math.max(-1, source[at]!));
      }
    }
    return drawingSoundWave(samples, { sampleRate, channels });
  };
  return { sampleRate, channels, frames, copy };
}

function requireChannels(channels: number): void {
  if (channels < 1 || channels > MOST_CHANNELS) throw failure('dialogue_repair_channels_limit');
}

/**
 * Turns seconds into frames and refuses what doesn't fit. An end slightly behind the last frame is
 * pulled back to it.
 */
function requireRange(
  { sampleRate, frames, channels }: OpenedTake,
  { start, end }: { start: number; end: number },
  { durationMs }: DialogueTake,
): RepairedRange {
  const range = {
    start: Math.round(start * sampleRate),
    end: Math.min(frames, Math.round(end * sampleRate)),
  };
  // At least a tenth of a second has to be chosen, 2400 frames at 24,000 Hz, or all of a shorter
  // take. NaN fails as no safe integer. The spare millisecond allows for a rounded durationMs: an
  // end at 1.0004 s still fits a take of 1000 ms.
  const isWithin =
    Number.isSafeInteger(range.start) &&
    Number.isSafeInteger(range.end) &&
    range.start >= 0 &&
    range.end - range.start >= Math.min(frames, Math.round(sampleRate / 10)) &&
    range.end > range.start &&
    end * 1000 <= durationMs + 1 &&
    frames * channels * 2 + WAVE_HEADER_BYTES <= AUDIO_DIALOGUE_MAX_WAV_BYTES;
  if (!isWithin) throw new Error(OUT_OF_RANGE);
  return range;
}

/** Collected, not stored: it is only a part of a take. */
async function speak(request: DialogueRepairRequest, lineId: string): Promise<Blob> {
  const { scope, draft, connectedReference, signal } = request;
  let spoken: Blob | undefined;
  await synthesizeDialogueLines({
    scope,
    draft,
    connectedReference,
    signal,
    lineIds: [lineId],
    async onTake(_, { blob }) {
      spoken = blob;
    },
  });
  // Relies on onTake having been called for the one line by the time synthesizeDialogueLines
  // resolves.
  return spoken!;
}
