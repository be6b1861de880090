// How long a stretch of time is on the screen, and which times are written above it.

/** Pixels for a second. */
export const SCALES = [12, 20, 32, 48, 72, 110, 160, 240] as const;
export const USUAL_SCALE = 72;

export const pixels = (ms: number, scale: number): number => (ms * scale) / 1000;

const STEPS_S = [0.5, 1, 2, 5, 10, 15, 30, 60];
const LEAST_APART = 56;

/** In seconds: as many as can be read. */
export function rulerMarks(lengthMs: number, scale: number): number[] {
  const step = STEPS_S.find((seconds) => seconds * scale >= LEAST_APART) ?? 120;
  return Array.from({ length: Math.floor(lengthMs / 1000 / step) + 1 }, (_, index) => index * step);
}

export const steppedScale = (scale: number, by: 1 | -1): number => {
  const at = SCALES.findIndex((each) => each >= scale);
  return SCALES[Math.min(SCALES.length - 1, Math.max(0, at + by))]!;
};
