/*
 * Turns a length in seconds into a frame count on the grid offset + n * step. The schema gives the
 * mapping its shape and its type, and the conversion tests the numbers again before it computes. A
 * bad number, an unknown rounding or a result that is not a positive safe integer throws.
 */
import { failure } from '../failure.ts';
import { isFiniteNumber } from '../json-values.ts';
import * as s from '../schema.ts';
import { RECORD_ID } from './registry/record-values.ts';

/** Turns the length that a person sets into the frames that a model makes. */
export const FRAME_MAPPING = s.record({
  durationParameter: RECORD_ID,
  frameParameter: RECORD_ID,
  fps: s.where(s.number, (fps) => fps > 0),
  grid: s.record({
    step: s.wholeBetween(1, Number.MAX_SAFE_INTEGER),
    offset: s.where(s.number, Number.isSafeInteger),
  }),
  rounding: s.optional(s.oneOf('nearest', 'floor', 'ceil')),
});
export type FrameMapping = s.Of<typeof FRAME_MAPPING>;

const ROUNDINGS: Readonly<Record<string, (value: number) => number>> = {
  nearest: Math.round,
  floor: Math.floor,
  ceil: Math.ceil,
};

/** How many frames a model makes for a length in seconds: it accepts only some counts. */
export function mappedFrames(seconds: unknown, { fps, grid, rounding = 'nearest' }: FrameMapping): number {
  const isPositive = (value: unknown): value is number => isFiniteNumber(value) && value > 0;
  const isValid =
    isPositive(seconds) &&
    isPositive(fps) &&
    isPositive(grid?.step) &&
    Number.isSafeInteger(grid.step) &&
    Number.isSafeInteger(grid.offset);
  if (!isValid) throw failure('MODEL_FRAME_MAPPING_INVALID');
  const round = Object.hasOwn(ROUNDINGS, rounding) ? ROUNDINGS[rounding] : undefined;
  if (!round) throw failure('MODEL_FRAME_ROUNDING_UNSUPPORTED');
  // 5 seconds at 24 fps, with step 8 and offset 1, give (120 - 1) / 8 = 14.875: nearest takes 15
  // and returns 121, floor takes 14 and returns 113.
  const frames = round((seconds * fps - grid.offset) / grid.step) * grid.step + grid.offset;
  if (!Number.isSafeInteger(frames) || frames <= 0) throw failure('MODEL_FRAME_MAPPING_INVALID');
  return frames;
}
