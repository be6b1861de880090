// The parameters of a workflow travel as texts; which control edits one follows from its hint and from what it was.
import { isBoolean, isWholeNumber, parsedJson } from '../../../config/contracts/json-values.ts';
import type { ParamHint } from '../../agent/controller/question-settings.ts';

export type ParamControl =
  | { readonly kind: 'array' | 'array-enum'; readonly elements: readonly string[] }
  | { readonly kind: 'enum'; readonly values: readonly string[] }
  | {
      readonly kind: 'range';
      readonly min: number;
      readonly max: number;
      readonly step: number;
      readonly value: number;
    }
  | { readonly kind: 'boolean'; readonly checked: boolean }
  | { readonly kind: 'text'; readonly isLong: boolean };

const LONG_TEXT = 40;

/**
 * Elements become texts whatever they were, and a text that holds no array counts as its own
 * single element.
 */
export function paramElements(value: string): string[] {
  const given = parsedJson(value);
  return Array.isArray(given) ? given.map(String) : [value];
}

/**
 * The index must come from paramElements of the same value, since with() throws a RangeError for a
 * place that isn't there.
 */
export const withParamElement = (value: string, index: number, element: string): string =>
  JSON.stringify(paramElements(value).with(index, element));

export const isLongParam = (key: string, element: string): boolean =>
  key === 'prompt' || key === 'prompts' || element.length >= LONG_TEXT;

/**
 * The order of the checks matters: an original array wins over any hint, which then only picks the
 * kind of its elements, and an enum or range hint wins over an original boolean.
 */
export function paramControl(value: string, originalValue: unknown, hint?: ParamHint): ParamControl {
  if (Array.isArray(originalValue)) {
    return { kind: hint?.type === 'enum' ? 'array-enum' : 'array', elements: paramElements(value) };
  }
  if (hint?.type === 'enum') return { kind: 'enum', values: hint.values ?? [] };
  if (hint?.type === 'range') {
    const { min = 0, max = 1 } = hint;
    // One end with a fraction is enough for tenths: 0.5 to 1 moves by 0.1, 0 to 10 by 1.
    const step = isWholeNumber(min) && isWholeNumber(max) ? 1 : 0.1;
    // Number gives NaN for a text such as 'x', which a slider can't show, so it becomes 0.
    return { kind: 'range', min, max, step, value: Number(value) || 0 };
  }
  if (hint?.type === 'boolean' || isBoolean(originalValue))
    return { kind: 'boolean', checked: value === 'true' };
  return { kind: 'text', isLong: hint?.multiline === true };
}

/** How much of its track a slider fills. */
export const filledShare = (value: number, min: number, max: number): number =>
  min === max ? 0 : Math.min(1, Math.max(0, (value - min) / (max - min)));
