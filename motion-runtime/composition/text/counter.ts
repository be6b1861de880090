// Numbers that count up or down.
import { evaluateEasing } from '../timing/easing.ts';

export interface CounterRange {
  from?: number;
  to: number;
  easing?: unknown;
}

/**
 * An eased 0.25 from 100 to 20 gives 80; an eased value outside 0 to 1 runs past the ends.
 */
export const counterValue = (progress: number, { from = 0, to, easing }: CounterRange): number =>
  from + (to - from) * evaluateEasing(easing, progress);

export interface CounterFormat {
  decimals?: number;
  /** Between the thousands. */
  separator?: string;
  prefix?: string;
  suffix?: string;
}

export function formatCounter(
  value: number,
  { decimals = 0, separator = ',', prefix = '', suffix = '' }: CounterFormat = {},
): string {
  const [whole = '', fraction] = Math.abs(value).toFixed(decimals).split('.');
  // 1234567 becomes 1,234,567: a break goes where a multiple of three digits is left, and \B keeps
  // one from the front. The separator comes from a function so that a $ in it stays a plain
  // character.
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, () => separator);
  const digits = fraction === undefined ? grouped : `${grouped}.${fraction}`;
  // What is rounded to nothing has no sign.
  const sign = value < 0 && /[1-9]/.test(digits) ? '-' : '';
  return `${prefix}${sign}${digits}${suffix}`;
}
