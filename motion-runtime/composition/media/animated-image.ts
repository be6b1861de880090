// Finds the frame of an animated picture that belongs to a time. Frames are decoded in order and only as far as asked for.
import { imageCanvas, MAX_CANVAS_PIXELS } from '../textures/texture-canvas.ts';
import { aroundLoop } from './media-timing.ts';

export interface AnimatedFrame {
  index: number;
  blob: Blob;
}

/** What a frame without a length of its own lasts, in microseconds. */
const USUAL_DURATION = 100_000;
const ANIMATED_TYPES = ['image/png', 'image/gif', 'image/webp', 'image/avif'];

/**
 * The duration is in microseconds; null and 0 both count as the usual length. Whoever decodes a
 * frame has to close it.
 */
export interface DecodedFrame {
  readonly duration: number | null;
  close(): void;
}

export interface FrameDecoder<Frame extends DecodedFrame> {
  frameCount: number;
  decode(index: number): Promise<Frame>;
  encode(frame: Frame): Promise<Blob>;
  close(): void;
}

export interface AnimatedImage {
  at(time: number, loop: boolean, signal: AbortSignal): Promise<AnimatedFrame>;
  close(): void;
}

/** Nothing for a picture that stands still, or that this browser can't take apart. */
export async function openAnimatedImage(url: string): Promise<AnimatedImage | undefined> {
  if (!/^(?:blob|data):/i.test(url)) throw new Error('动图必须来自Fabrio场景内的素材。');
  const answer = await fetch(url);
  if (!answer.ok) throw new Error('动图素材无法读取。');
  const written = (answer.headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase();
  // An animated PNG may be served under its own type, but the list and the decoder are asked for
  // it as a PNG.
  const type = written === 'image/apng' ? 'image/png' : written;
  if (!ANIMATED_TYPES.includes(type) || typeof ImageDecoder === 'undefined') return undefined;
  if (!(await ImageDecoder.isTypeSupported(type))) return undefined;
  const decoder = new ImageDecoder({ data: await answer.arrayBuffer(), type, preferAnimation: true });
  try {
    await decoder.tracks.ready;
    // The number of frames may still grow until all data has been taken in, so it is read after
    // this.
    await decoder.completed;
    const track = decoder.tracks.selectedTrack;
    if (track?.animated && track.frameCount > 1) {
      // From here on the sampler owns the decoder and its close ends it; every other way out
      // closes it here.
      return createFrameSampler({
        frameCount: track.frameCount,
        decode: async (frameIndex) => (await decoder.decode({ frameIndex })).image,
        encode: encodeAnimatedFrame,
        close: () => decoder.close(),
      });
    }
  } catch (error) {
    decoder.close();
    throw error;
  }
  decoder.close();
  return undefined;
}

export function createFrameSampler<Frame extends DecodedFrame>(decoder: FrameDecoder<Frame>): AnimatedImage {
  /** Where each frame known so far ends, in microseconds. */
  const ends: number[] = [];
  // The latest answer is kept, so times within the same frame cost no second decoding or encoding.
  let last: AnimatedFrame | undefined;
  // Requests run one after another, since each reads and extends the ends and the last answer
  // across its awaits.
  let queue: Promise<unknown> = Promise.resolve();

  async function sample(time: number, loop: boolean, signal: AbortSignal): Promise<AnimatedFrame> {
    signal.throwIfAborted();
    const wanted = Math.round(time * 1_000_000);
    if (!Number.isFinite(wanted)) throw new Error('动图的采样时间无效。');
    let decoded: { index: number; frame: Frame } | undefined;
    try {
      // Decodes on until a known end lies beyond the wanted time. A looped time below zero counts
      // back from the end, so it needs the whole length and thus every frame.
      while (
        ends.length < decoder.frameCount &&
        (ends.length === 0 || (loop && wanted < 0) || wanted >= ends.at(-1)!)
      ) {
        // The frame before is let go first, so that no more than one is open at a time.
        decoded?.frame.close();
        decoded = undefined;
        const frame = await decoder.decode(ends.length);
        decoded = { index: ends.length, frame };
        ends.push((ends.at(-1) ?? 0) + (frame.duration || USUAL_DURATION));
        signal.throwIfAborted();
      }
      const isWhole = ends.length === decoder.frameCount;
      // Wrapping needs the total length. While that is unknown, the loop above has stopped at an
      // end beyond a time that isn't negative, so the time can stay as it is. With a length of
      // 400000, 450000 becomes 50000.
      const place = loop && isWhole ? aroundLoop(wanted, ends.at(-1)!) : Math.max(0, wanted);
      const found = ends.findIndex((end) => end > place);
      // Nothing is found when an unlooped time lies past the end; the last frame then stays.
      const index = found === -1 ? ends.length - 1 : found;
      if (last?.index === index) return last;
      // The time may lie in a frame passed earlier, whose end is known but whose picture was
      // closed, so it is decoded again.
      if (decoded?.index !== index) {
        decoded?.frame.close();
        decoded = undefined;
        decoded = { index, frame: await decoder.decode(index) };
      }
      last = { index, blob: await decoder.encode(decoded.frame) };
      return last;
    } finally {
      decoded?.frame.close();
    }
  }

  return {
    at(time, loop, signal) {
      const answer = queue.then(() => sample(time, loop, signal));
      // The queue goes on from a promise that can't fail, while the caller still gets the failure.
      queue = answer.catch(() => {});
      return answer;
    },
    close: () => decoder.close(),
  };
}

async function encodeAnimatedFrame(frame: VideoFrame): Promise<Blob> {
  const { displayWidth: width, displayHeight: height } = frame;
  if (width * height > MAX_CANVAS_PIXELS) throw new Error('动图帧超过Fabrio画布容量。');
  const { canvas, context } = imageCanvas(width, height, 'Fabrio无法创建动图取样画布。');
  context.drawImage(frame, 0, 0, width, height);
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  // Gives up the pixels at once; the blob is already written by then.
  canvas.width = 0;
  if (!blob) throw new Error('Fabrio无法保存当前动图帧。');
  return blob;
}
