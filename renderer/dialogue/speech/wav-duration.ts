/*
 * Tells how long a sound lasts, first by walking through the chunks of a WAV header and, if that
 * fails, by decoding it. Both ways end in milliseconds, and a length that can't be found is an
 * error, never 0.
 */
import { decodeSound } from '../../media/sounds/decode-sound.ts';
import { markAt, WAVE_HEADER_BYTES } from '../mix/plain-wave.ts';

const READ_BYTES = 64 * 1024;
const UNREADABLE = '无法读取生成音频的时长。';

/** Read from its header: nothing is decoded. */
export async function wavDurationMs(blob: Blob): Promise<number> {
  // The start is enough: the sound itself may reach beyond it, so its end is compared with the
  // size of the blob.
  const bytes = new Uint8Array(await blob.slice(0, READ_BYTES).arrayBuffer());
  const isWave =
    bytes.length >= WAVE_HEADER_BYTES && markAt(bytes, 0) === 'RIFF' && markAt(bytes, 8) === 'WAVE';
  const view = new DataView(bytes.buffer);
  let bytesPerSecond = 0;
  for (let at = 12; isWave && at + 8 <= bytes.length; ) {
    const name = markAt(bytes, at);
    const size = view.getUint32(at + 4, true);
    const end = at + 8 + size;
    if (name === 'fmt ' && size >= 16 && end <= bytes.length) bytesPerSecond = view.getUint32(at + 16, true);
    if (name === 'data' && bytesPerSecond > 0 && size > 0 && end <= blob.size) {
      // 24,000 bytes at 48,000 bytes a second make 500 ms.
      return Math.round((size * 1000) / bytesPerSecond);
    }
    // Chunks of odd size are followed by one byte of padding that their size doesn't count.
    at = end + (size % 2);
  }
  throw new Error(UNREADABLE);
}

/** Of any sound: a line that was spoken for minutes isn't thrown away for an unusual header. */
export async function soundDurationMs(
  blob: Blob,
  sampleRate: number,
  unreadable = UNREADABLE,
): Promise<number> {
  const duration = await wavDurationMs(blob).catch(async () => {
    const sound = await decodeSound(blob, sampleRate).catch(() => undefined);
    // A failed decoding counts as 0 and is refused below.
    return Math.round((sound?.duration ?? 0) * 1000);
  });
  if (!Number.isFinite(duration) || duration <= 0) throw new Error(unreadable);
  return duration;
}
