// A part of a track that plays over and over.
import { isFiniteNumber, isObject } from '../../../config/contracts/json-values.ts';

export interface AnimationLoop {
  start: number;
  end: number;
  mode: 'repeat' | 'ping-pong';
}

export const isAnimationLoop = (value: unknown): value is AnimationLoop =>
  isObject(value) &&
  isFiniteNumber(value.start) &&
  isFiniteNumber(value.end) &&
  value.end > value.start &&
  (value.mode === 'repeat' || value.mode === 'ping-pong');

/** The time within the track. Before the loop begins nothing is repeated. */
export function mapAnimationTime(time: number, loop?: unknown): number {
  if (!isAnimationLoop(loop) || time < loop.start) return time;
  const { start, end, mode } = loop;
  const length = end - start;
  const passed = time - start;
  if (mode === 'repeat') return start + (passed % length);
  const there = passed % (2 * length);
  return start + (there <= length ? there : 2 * length - there);
}
