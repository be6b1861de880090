import { spring as springAt } from '../timing/spring.ts';

interface SpringPhysics {
  damping?: number;
  mass?: number;
  stiffness?: number;
}

export interface LibrarySpringOptions {
  frame: number;
  fps: number;
  config?: SpringPhysics & { overshootClamping?: boolean };
  from?: number;
  to?: number;
  /** Stretched or shortened so that it rests after so many frames. */
  durationInFrames?: number;
  /** How near to its end it counts as resting. */
  durationRestThreshold?: number;
  delay?: number;
  reverse?: boolean;
}

/** Counted in frames, by the motion of a spring. */
export function spring(options: LibrarySpringOptions): number {
  const { frame, fps, config = {}, from = 0, to = 1, durationInFrames, delay = 0, reverse = false } = options;
  const { overshootClamping = false, ...physics } = config;
  const isFitted = durationInFrames !== undefined;
  const rest = isFitted || reverse ? restingSeconds(physics, options.durationRestThreshold) : 0;
  const passed = frame - delay;
  const counted = reverse ? (durationInFrames ?? Math.ceil(rest * fps)) - passed : passed;
  const place = springAt(isFitted ? (counted / durationInFrames) * rest : counted / fps, physics);
  return from + (to - from) * (overshootClamping ? Math.min(1, place) : place);
}

const LONGEST_SECONDS = 60;
const STEP = 1 / 60;

function restingSeconds(
  { mass = 1, stiffness = 100, damping = 10 }: SpringPhysics,
  threshold = 0.005,
): number {
  const decay = damping / (2 * mass);
  const slowest = decay - Math.sqrt(Math.max(0, decay ** 2 - stiffness / mass));
  // It rests before this for certain: looking back from there, the last moment that it moves is near.
  const resting = (Math.log(1 / threshold) + 5) / slowest;
  let time = Math.min(LONGEST_SECONDS, resting);
  while (time > 0 && Math.abs(springAt(time, { mass, stiffness, damping }) - 1) <= threshold) time -= STEP;
  return time + STEP;
}
