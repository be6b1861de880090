// Makes a small picture of a medium in the page.
import { decodeWaveform, subscribeWaveform } from '../waveforms.ts';
import type { ThumbnailKind } from './thumbnail-request.ts';

const MAX_SIDE = 384;
/** Without a sign of life: a slow line may take longer. */
const SILENCE_MS = 12_000;
const WAVE = { width: 210, height: 58, colour: '#818792' };

/**
 * Answers undefined when there is no picture to be had, be it for an abort, a failed load or an
 * empty size. `url` has to stay valid until the promise settles, since the medium is read from it
 * all that time.
 */
export async function renderMediaThumbnail(
  page: Document,
  type: ThumbnailKind,
  url: string,
  signal: AbortSignal,
): Promise<HTMLCanvasElement | undefined> {
  // A signal that is already aborted fires no further event, so the listeners added below would
  // never hear of it.
  if (!page.defaultView || signal.aborted) return undefined;
  if (type === 'audio') return waveThumbnail(page, url, signal);
  const element = type === 'image' ? page.createElement('img') : page.createElement('video');
  if (element instanceof HTMLVideoElement) {
    element.muted = true;
    element.preload = 'auto';
  }
  try {
    // A video fires `loadeddata` once its first frame is there, which is the frame that gets
    // drawn.
    const isLoaded = await loaded(element, type === 'image' ? 'load' : 'loadeddata', url, signal);
    return isLoaded ? drawn(page, element) : undefined;
  } finally {
    // Runs after a timeout or an abort too, so that a medium nobody waits for stops loading. The
    // canvas has its own copy of the pixels by then.
    element.removeAttribute('src');
    // Frees the decoder.
    if (element instanceof HTMLVideoElement) element.load();
  }
}

/**
 * Never rejects for a medium that fails: an error, an abort and too long a silence all give false.
 */
function loaded(
  element: HTMLImageElement | HTMLVideoElement,
  event: string,
  url: string,
  signal: AbortSignal,
): Promise<boolean> {
  return new Promise((resolve) => {
    const end = new AbortController();
    const settle = (isLoaded: boolean) => {
      clearTimeout(timer);
      // Takes off all four listeners at once, also the one on `signal`, which may outlive this
      // element.
      end.abort();
      resolve(isLoaded);
    };
    const giveUpLater = () => setTimeout(() => settle(false), SILENCE_MS);
    let timer = giveUpLater();
    // Each sign of progress starts the full wait again, so only a gap between two of them counts,
    // not the whole time.
    const goOn = () => {
      clearTimeout(timer);
      timer = giveUpLater();
    };
    element.addEventListener('progress', goOn, { signal: end.signal });
    element.addEventListener(event, () => settle(true), { signal: end.signal });
    element.addEventListener('error', () => settle(false), { signal: end.signal });
    signal.addEventListener('abort', () => settle(false), { signal: end.signal });
    // Set last, when every listener is in place.
    element.src = url;
  });
}

function drawn(page: Document, element: HTMLImageElement | HTMLVideoElement): HTMLCanvasElement | undefined {
  const isVideo = element instanceof HTMLVideoElement;
  const width = isVideo ? element.videoWidth : element.naturalWidth;
  const height = isVideo ? element.videoHeight : element.naturalHeight;
  if (!width || !height) return undefined;
  // Only ever shrinks: 1920 by 1080 gives 384 / 1920 = 0.2 and so 384 by 216, while 200 by 100
  // stays as it is.
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height));
  const canvas = page.createElement('canvas');
  // A very thin picture would round to nothing: 4000 by 1 has a scale of 0.096, and its height is
  // kept at 1.
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  try {
    canvas.getContext('2d')?.drawImage(element, 0, 0, canvas.width, canvas.height);
    return canvas;
  } catch {
    return undefined;
  }
}

async function waveThumbnail(
  page: Document,
  url: string,
  signal: AbortSignal,
): Promise<HTMLCanvasElement | undefined> {
  let unsubscribe = () => {};
  const peaks = await new Promise<readonly number[]>((resolve) => {
    signal.addEventListener('abort', () => resolve([]), { once: true });
    unsubscribe = subscribeWaveform(url, decodeWaveform, (value) => resolve(value.peaks));
  });
  // Called only after the wait, so it is the real function even if the peaks came while
  // subscribing.
  unsubscribe();
  if (signal.aborted || peaks.length === 0) return undefined;
  const canvas = page.createElement('canvas');
  canvas.width = WAVE.width;
  canvas.height = WAVE.height;
  const context = canvas.getContext('2d');
  if (!context) return undefined;
  context.fillStyle = WAVE.colour;
  // With 70 peaks a step is 3 wide: each bar is 1 wide and starts 1 into its step.
  const step = WAVE.width / peaks.length;
  for (const [index, peak] of peaks.entries()) {
    // Silence still shows as a bar of 4. A peak of 0.5 is 24 high and starts at (58 - 24) / 2 =
    // 17, which centres it.
    const height = Math.max(4, peak * 48);
    context.fillRect(index * step + 1, (WAVE.height - height) / 2, Math.max(1, step - 2), height);
  }
  return canvas;
}
