// From where a number stands in one range to where that is in another.
import type { EasingFunction } from './library-easing.ts';

type Beyond = 'extend' | 'clamp' | 'identity' | 'wrap';

export interface InterpolateOptions {
  easing?: EasingFunction;
  /** What becomes of a number below the range; "extend" goes on as the range began. */
  extrapolateLeft?: Beyond;
  extrapolateRight?: Beyond;
}

export function interpolate(
  input: number,
  inputRange: readonly number[],
  outputRange: readonly number[],
  { easing = (t) => t, extrapolateLeft = 'extend', extrapolateRight = 'extend' }: InterpolateOptions = {},
): number {
  checkRanges(inputRange, outputRange);
  if (!Number.isFinite(input)) throw new Error('插值需要有限的数值。');
  const first = inputRange[0]!;
  const last = inputRange.at(-1)!;
  const beyond = input < first ? extrapolateLeft : input > last ? extrapolateRight : 'extend';
  if (beyond === 'identity') return input;
  const length = last - first;
  const place =
    beyond === 'clamp'
      ? Math.min(last, Math.max(first, input))
      : beyond === 'wrap'
        ? first + ((((input - first) % length) + length) % length)
        : input;
  const after = Math.max(
    1,
    inputRange.findIndex((edge, index) => index > 0 && place <= edge),
  );
  const index = place > last ? inputRange.length - 1 : after;
  const [from, to] = [inputRange[index - 1]!, inputRange[index]!];
  const [low, high] = [outputRange[index - 1]!, outputRange[index]!];
  const progress = (place - from) / (to - from);
  // An easing is only told of what lies within its part.
  const eased = progress < 0 || progress > 1 ? progress : easing(progress);
  return low + (high - low) * eased;
}

export function checkRanges(input: readonly number[], output: readonly unknown[]): void {
  const isRising = input.every((edge, index) => index === 0 || edge > input[index - 1]!);
  if (input.length < 2 || input.length !== output.length || !isRising || input.some(Number.isNaN)) {
    throw new Error('插值需要两个长度相同的区间，输入区间须严格递增。');
  }
}
