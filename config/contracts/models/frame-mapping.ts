import { failure } from '../failure.ts';
import { isFiniteNumber } from '../json-values.ts';
import type { FrameMapping } from './model-product.ts';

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
  const frames = round((seconds * fps - grid.offset) / grid.step) * grid.step + grid.offset;
  if (!Number.isSafeInteger(frames) || frames <= 0) throw failure('MODEL_FRAME_MAPPING_INVALID');
  return frames;
}
