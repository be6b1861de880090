// What a drawing is refused for. All faults share one code, by which callers know them; the reason says which it is.
import { type Failure, type FailureValues, failure, finding } from '../failure.ts';
import { isFiniteNumber } from '../json-values.ts';
import type { DRAWING_RULE_MESSAGES } from '../messages/drawing-rules.ts';

type DrawingFault = keyof typeof DRAWING_RULE_MESSAGES;

export const drawingFault = (fault: DrawingFault, values?: FailureValues): Error & Failure =>
  failure('DRAWING_SCENE_INVALID', { reason: finding(fault, values) });

export type Range = readonly [least: number, most: number];

export const isInRange = (value: unknown, [least, most]: Range): value is number =>
  isFiniteNumber(value) && value >= least && value <= most;

export function inRange(value: unknown, fault: DrawingFault, range: Range): number {
  if (!isInRange(value, range)) throw drawingFault(fault);
  return value;
}
