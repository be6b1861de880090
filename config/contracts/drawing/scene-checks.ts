// What the rules of a drawing say when it breaks them. People and agents read these texts as they stand.
import { type Failure, failure } from '../failure.ts';
import { isFiniteNumber } from '../json-values.ts';

export const drawingFailure = (code: string, text: string): Error & Failure =>
  failure(code, { text: `绘图动画：${text}` });

export const drawingFault = (text: string): Error & Failure => drawingFailure('DRAWING_SCENE_INVALID', text);

export type Range = readonly [least: number, most: number];

export const isInRange = (value: unknown, [least, most]: Range): value is number =>
  isFiniteNumber(value) && value >= least && value <= most;

export function inRange(value: unknown, label: string, range: Range): number {
  if (!isInRange(value, range)) throw drawingFault(`${label}超出范围。`);
  return value;
}
