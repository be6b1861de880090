import { spring as springAt } from '../timing/spring.ts';

export interface LibrarySpringOptions {
  frame: number;
  fps: number;
  config?: { damping?: number; mass?: number; stiffness?: number; overshootClamping?: boolean };
  from?: number;
  to?: number;
  /** Stretched or shortened so that it rests after so many frames. */
  durationInFrames?: number;
  /** How near to its end it counts as resting. */
  durationRestThreshold?: number;
  delay?: number;
  reverse?: boolean;
}

const LONGEST_SECONDS = 60;

/** Counted in frames, by the motion of a spring. */
export function spring(options: LibrarySpringOptions): number {
  const { frame, fps, config = {}, from = 0, to = 1, durationInFrames, delay = 0, reverse = false } = options;
  const { overshootClamping = false, ...physics } = config;
  const rest = restingSeconds(physics, options.durationRestThreshold ?? 0.005);
  const length = durationInFrames ?? Math.ceil(rest * fps);
  const passed = frame - delay;
  const counted = reverse ? length - passed : passed;
  const seconds = durationInFrames === undefined ? counted / fps : (counted / durationInFrames) * rest;
  const place = springAt(seconds, physics);
  return from + (to - from) * (overshootClamping ? Math.min(1, place) : place);
}

function restingSeconds(physics: object, threshold: number): number {
  const step = 1 / 60;
  let last = 0;
  for (let time = 0; time < LONGEST_SECONDS; time += step) {
    if (Math.abs(springAt(time, physics) - 1) > threshold) last = time;
  }
  return last + step;
}
