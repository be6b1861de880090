// The sound of a clip that is played backwards: browsers play only forwards, so it is turned round.
import type { Medium } from './media.ts';

/** Longer ones would take too much memory. */
const LONGEST_SECONDS = 600;
/**
 * Bytes in front of the first sample.
 */
const HEADER = 44;

/**
 * Holds promises, not results, so callers that ask during the work share it. Being weak, it does
 * not keep a medium alive.
 */
const made = new WeakMap<Medium, Promise<string | undefined>>();

/** An address, or nothing for a medium without a sound. */
export function turnedRound(medium: Medium): Promise<string | undefined> {
  const known = made.get(medium);
  if (known) return known;
  // A failure becomes undefined and is remembered like any result, so it is not tried again.
  const address = turn(medium).catch((error) => {
    console.warn(`[clip-editor] ${medium.name} has no sound backwards`, error);
    return undefined;
  });
  made.set(medium, address);
  return address;
}

async function turn({ file, duration }: Medium): Promise<string | undefined> {
  if (!file || duration > LONGEST_SECONDS) return undefined;
  // Used only to decode. Its single frame and channel do not limit the result, but the sound is
  // resampled to its 44,100 Hz.
  const context = new OfflineAudioContext(1, 1, 44_100);
  const sound = await context.decodeAudioData(await file.arrayBuffer());
  const channels = Array.from({ length: Math.min(2, sound.numberOfChannels) }, (_, index) =>
    sound.getChannelData(index),
  );
  const bytes = 2 * channels.length * sound.length;
  const view = new DataView(new ArrayBuffer(HEADER + bytes));
  writeHeader(view, channels.length, sound.sampleRate, bytes);
  let at = HEADER;
  // Frames run from last to first, but channels keep their order within a frame, so left stays
  // left.
  for (let index = sound.length - 1; index >= 0; index -= 1) {
    for (const samples of channels) {
      // Decoded samples can pass ±1 and would wrap round as 16-bit numbers, hence the clamp; 1
      // becomes 32767.
      view.setInt16(at, Math.max(-1, Math.min(1, samples[index]!)) * 0x7fff, true);
      at += 2;
    }
  }
  return URL.createObjectURL(new Blob([view], { type: 'audio/wav' }));
}

function writeHeader(view: DataView, channels: number, rate: number, bytes: number): void {
  const name = (at: number, text: string) => {
    for (const [index, letter] of [...text].entries()) view.setUint8(at + index, letter.charCodeAt(0));
  };
  name(0, 'RIFF');
  // Counts what follows the first 8 bytes: 36 plus the samples.
  view.setUint32(4, HEADER - 8 + bytes, true);
  name(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, channels, true);
  view.setUint32(24, rate, true);
  // Bytes per second: 176,400 for stereo at 44,100.
  view.setUint32(28, rate * channels * 2, true);
  view.setUint16(32, channels * 2, true);
  view.setUint16(34, 16, true);
  name(36, 'data');
  view.setUint32(40, bytes, true);
}
