// The items of a list, one after another within one progress.
import { isFiniteNumber, isObject } from '../../../config/contracts/json-values.ts';
import { evaluateEasing, isParameterEasing } from './easing.ts';

export interface SequenceTiming {
  /** 0: all together; 1: each begins when the one before has ended. */
  stagger?: number;
  easing?: unknown;
}

export function validateSequenceTiming(timing: unknown): SequenceTiming {
  const given = timing === undefined ? {} : timing;
  const { stagger = 0, easing = 'linear' } = isObject(given) ? given : { stagger: Number.NaN };
  if (!isFiniteNumber(stagger) || stagger < 0 || stagger > 1 || !isParameterEasing(easing)) {
    throw new Error('控件序列的时间设置无效。');
  }
  return { stagger, easing };
}

/** From 0 to 1 for the item, while all of them go from 0 to 1 together. */
export function sequenceItemProgress(
  progress: number,
  index: number,
  count: number,
  timing?: SequenceTiming,
): number {
  const { stagger = 0, easing } = validateSequenceTiming(timing);
  const length = 1 / (1 + stagger * Math.max(0, count - 1));
  return evaluateEasing(easing, (progress - index * stagger * length) / length);
}
