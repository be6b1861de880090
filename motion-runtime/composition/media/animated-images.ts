// The animated pictures of a scene, each opened once.
import { type AnimatedFrame, type AnimatedImage, openAnimatedImage } from './animated-image.ts';
import { type MediaTiming, resolveVideoTime } from './media-timing.ts';

export interface AnimatedImages {
  /** Nothing for a picture that doesn't move. */
  frame(
    url: string,
    time: number,
    options: MediaTiming,
    signal: AbortSignal,
  ): Promise<AnimatedFrame | undefined>;
  dispose(): void;
}

export function createAnimatedImages(): AnimatedImages {
  const images = new Map<string, Promise<AnimatedImage | undefined>>();
  return {
    async frame(url, time, options, signal) {
      // The promise is kept rather than its result, so requests that come while a picture is still
      // opening share that one opening.
      const opening = images.get(url) ?? openAnimatedImage(url);
      images.set(url, opening);
      const image = await opening;
      // Opening isn't told of the signal, so a request given up meanwhile ends here.
      signal.throwIfAborted();
      return image?.at(resolveVideoTime(time, options), options.loop ?? false, signal);
    },
    dispose() {
      for (const image of images.values()) {
        // A picture that is still opening is closed once it is there, and one that failed to open
        // has nothing to close.
        image.then(
          (opened) => opened?.close(),
          () => {},
        );
      }
      images.clear();
    },
  };
}
