// Pictures that move, stopped at the time that a frame asks for.
import type { MediaTiming } from './media-timing.ts';

export interface AnimatedFrame {
  index: number;
  blob: Blob;
}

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
