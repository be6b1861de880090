// WAV files without anything but samples: a header of 44 bytes, and whole numbers of 16 bits to the end.

export interface PlainWave {
  readonly sampleRate: number;
  readonly channels: number;
  /** Those of several channels lie in turn. The view shares the bytes of the file. */
  readonly samples: Int16Array<ArrayBuffer>;
}

export const WAVE_HEADER_BYTES = 44;
const PCM = 1;

export const markAt = (bytes: Uint8Array, at: number): string =>
  String.fromCharCode(...bytes.subarray(at, at + 4));

/** Whether the file begins like a WAV with its format first. */
export const isWave = (bytes: Uint8Array): boolean =>
  bytes.length >= WAVE_HEADER_BYTES &&
  markAt(bytes, 0) === 'RIFF' &&
  markAt(bytes, 8) === 'WAVE' &&
  markAt(bytes, 12) === 'fmt ';

/** Has the header say how long the file is. */
export function setWaveLength({ buffer, length }: Uint8Array<ArrayBuffer>): void {
  const view = new DataView(buffer);
  view.setUint32(4, length - 8, true);
  view.setUint32(40, length - WAVE_HEADER_BYTES, true);
}

/** Nothing for any other file. */
export function readPlainWave(bytes: Uint8Array<ArrayBuffer>): PlainWave | undefined {
  if (!isWave(bytes) || bytes.byteOffset !== 0) return undefined;
  const view = new DataView(bytes.buffer, 0, bytes.length);
  const dataBytes = bytes.length - WAVE_HEADER_BYTES;
  const channels = view.getUint16(22, true);
  const isPlain =
    view.getUint32(16, true) === 16 &&
    view.getUint16(20, true) === PCM &&
    view.getUint16(34, true) === 16 &&
    markAt(bytes, 36) === 'data' &&
    view.getUint32(40, true) === dataBytes &&
    channels > 0 &&
    dataBytes % (2 * channels) === 0;
  if (!isPlain) return undefined;
  const samples = new Int16Array(bytes.buffer, WAVE_HEADER_BYTES, dataBytes / 2);
  return { sampleRate: view.getUint32(24, true), channels, samples };
}
