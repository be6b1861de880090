// A film stands at whatever moment a frame asks for.
import { aroundLoop, type MediaTiming, resolveVideoTime } from './media-timing.ts';

/** A film is at the wanted moment when it is this near, in seconds. */
const NEAR = 0.0001;
/** Browsers show nothing at the very end of a film. */
const BEFORE_END = 0.001;
const UNREADABLE = '动效视频素材无法解码。';

export async function seekVideoFrame(
  video: HTMLVideoElement,
  time: number,
  options: MediaTiming,
  signal: AbortSignal,
): Promise<void> {
  // Before this the film has no picture to show, and its duration may still be unknown.
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA)
    await waitForMediaEvent(video, 'loadeddata', signal);
  const wanted = resolveVideoTime(time, options);
  const { duration } = video;
  if (!Number.isFinite(wanted) || !Number.isFinite(duration) || duration <= 0) {
    throw new Error('动效视频的采样时间无效。');
  }
  // In a film of 12 seconds, 13.5 becomes 1.5 when looped and 11.999 when not. The inner maximum
  // keeps the limit at 0 for a film shorter than the margin.
  const target = options.loop
    ? aroundLoop(wanted, duration)
    : Math.min(Math.max(0, wanted), Math.max(0, duration - BEFORE_END));
  // During a seek the current time already names the goal while the picture is still the old one,
  // so a running seek is waited for even when the numbers agree.
  if (Math.abs(video.currentTime - target) < NEAR && !video.seeking) return;
  await waitForMediaEvent(video, 'seeked', signal, () => {
    video.currentTime = target;
  });
}

export function waitForMediaEvent(
  media: HTMLMediaElement,
  name: string,
  signal: AbortSignal,
  start?: () => void,
): Promise<void> {
  signal.throwIfAborted();
  if (media.error) return Promise.reject(new Error(UNREADABLE));
  return new Promise((resolve, reject) => {
    // Whichever comes first, the event, an error or an abort, takes all three listeners away
    // through this one signal.
    const settled = new AbortController();
    const settle = (end: () => void) => () => {
      settled.abort();
      end();
    };
    const once = { signal: settled.signal };
    const fail = (reason: unknown) => settle(() => reject(reason))();
    media.addEventListener(name, settle(resolve), once);
    media.addEventListener('error', () => fail(new Error(UNREADABLE)), once);
    signal.addEventListener('abort', () => fail(signal.reason), once);
    // Starts once the listeners are in place, so the event can't be missed; if starting throws,
    // they are removed as well.
    try {
      start?.();
    } catch (error) {
      fail(error);
    }
  });
}
