// The one sound that is made of a dialogue of several voices, and where each line lies in it.
import { failure } from '../failure.ts';
import { isCount, isDigest, isNonBlank, listOf, objectOf } from '../json-values.ts';
import { AUDIO_DIALOGUE_MAX_LINES, DIALOGUE_ID } from './dialogue-draft.ts';

export interface AudioDialogueTake {
  /** Of the line. */
  readonly id: string;
  /** What the take was made from. */
  readonly signature: string;
  /** In samples, as its length. */
  readonly start: number;
  readonly frames: number;
}

/** What is kept with the sound, so that its lines can be cut out again. */
export interface AudioDialogueMixReceipt {
  readonly takes: readonly AudioDialogueTake[];
  /** The lines one after another, when the sound itself has them over each other. */
  readonly source?: { readonly assetId: string; readonly takes: readonly AudioDialogueTake[] };
  readonly assetId?: string;
}

export const AUDIO_DIALOGUE_SAMPLE_RATE = 24_000;
/** It travels within one request. */
export const AUDIO_DIALOGUE_MAX_WAV_BYTES = 11 * 1024 ** 2;
export const AUDIO_VOICE_PREVIEW_MAX_TEXT = 180;

const MAX_DIRECTED = AUDIO_VOICE_PREVIEW_MAX_TEXT + 33 * 303;
const DIRECTION = /\[[^[\]\r\n]{1,300}\] ?/g;
const HEADER_BYTES = 44;
const BYTES_PER_FRAME = 2;

/** With `allowOverlap`, takes may lie over each other. */
export function validateAudioDialogueMix(
  mix: unknown,
  bytes: Uint8Array,
  allowOverlap = false,
): { takes: AudioDialogueTake[] } {
  const refuse = (): never => {
    throw failure('AUDIO_DIALOGUE_MIX_INVALID');
  };
  if (!isDialogueWave(bytes)) refuse();
  const length = (bytes.length - HEADER_BYTES) / BYTES_PER_FRAME;
  const { takes } = objectOf(mix);
  if (!Array.isArray(takes) || takes.length < 1 || takes.length > AUDIO_DIALOGUE_MAX_LINES) refuse();
  const seen = new Set<unknown>();
  let end = 0;
  return {
    takes: listOf(takes).map((take) => {
      const { id, signature, start, frames } = objectOf(take);
      const isValid =
        typeof id === 'string' &&
        DIALOGUE_ID.test(id) &&
        !seen.has(id) &&
        isDigest(signature) &&
        isCount(start) &&
        isCount(frames) &&
        frames >= 1 &&
        start + frames <= length &&
        (allowOverlap || start >= end);
      if (!isValid) refuse();
      seen.add(id);
      end = Number(start) + Number(frames);
      return { id, signature, start, frames } as AudioDialogueTake;
    }),
  };
}

/** One channel of whole numbers, and nothing in the file besides. */
function isDialogueWave(bytes: Uint8Array): boolean {
  const { length } = bytes;
  if (length <= HEADER_BYTES || length > AUDIO_DIALOGUE_MAX_WAV_BYTES || length % 2 !== 0) return false;
  const view = new DataView(bytes.buffer, bytes.byteOffset, length);
  const mark = (at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));
  return (
    mark(0) === 'RIFF' &&
    view.getUint32(4, true) === length - 8 &&
    mark(8) === 'WAVE' &&
    mark(12) === 'fmt ' &&
    view.getUint32(16, true) === 16 &&
    view.getUint16(20, true) === 1 &&
    view.getUint16(22, true) === 1 &&
    view.getUint32(24, true) === AUDIO_DIALOGUE_SAMPLE_RATE &&
    view.getUint16(34, true) === 16 &&
    mark(36) === 'data' &&
    view.getUint32(40, true) === length - HEADER_BYTES
  );
}

/** Directions in square brackets aren't spoken, where a model understands them. */
export function speechPreviewTextValid(prompt: unknown, takesDirections: boolean): boolean {
  if (!isNonBlank(prompt)) return false;
  if (prompt.length <= AUDIO_VOICE_PREVIEW_MAX_TEXT) return true;
  if (!takesDirections || prompt.length > MAX_DIRECTED) return false;
  const spoken = prompt.replaceAll(DIRECTION, '');
  return isNonBlank(spoken) && spoken.length <= AUDIO_VOICE_PREVIEW_MAX_TEXT;
}
