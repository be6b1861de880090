// The sound of a take as samples at the rate of the mix. The takes of the speech models are plain enough to be read as they
// are; any other file is decoded.
import { AUDIO_DIALOGUE_SAMPLE_RATE } from '../../../config/contracts/media/audio-dialogue.ts';
import { decodeSound } from '../../media/sounds/decode-sound.ts';
import type { DialogueTake } from '../draft/dialogue-take.ts';
import { readPlainWave } from './plain-wave.ts';

export interface TakeSound {
  readonly frames: number;
  /** Whole numbers, as they lie in a file: of one channel. */
  readonly pcm?: Int16Array;
  /** Its samples were stored before: unchanged they stay the same to the byte. */
  readonly isStored: boolean;
  readonly channels: readonly Float32Array[];
}

export async function takeSound({ pcm, blob }: DialogueTake): Promise<TakeSound> {
  if (pcm) return ofPcm(wholeNumbers(pcm), true);
  const plain = readPlainWave(new Uint8Array(await blob.arrayBuffer()));
  if (plain?.sampleRate === AUDIO_DIALOGUE_SAMPLE_RATE && plain.channels === 1) {
    return ofPcm(plain.samples, false);
  }
  const sound = await decodeSound(blob, AUDIO_DIALOGUE_SAMPLE_RATE);
  const channels = Array.from({ length: sound.numberOfChannels }, (_, at) => sound.getChannelData(at));
  return { frames: sound.length, channels, isStored: false };
}

const ofPcm = (pcm: Int16Array, isStored: boolean): TakeSound => ({
  frames: pcm.length,
  pcm,
  isStored,
  channels: [],
});

/** A view where the bytes lie even, else a copy. */
function wholeNumbers(bytes: Uint8Array): Int16Array {
  const even = bytes.byteOffset % 2 === 0 ? bytes : bytes.slice();
  return new Int16Array(even.buffer, even.byteOffset, even.byteLength >> 1);
}
