/*
 * Keeps the limits of a film's size, frame rate and length in one frozen table, and checks unknown
 * input against that same table, so a changed limit applies to both the schema and the check.
 */
import { failure } from '../failure.ts';
import { isFiniteNumber } from '../json-values.ts';

export interface MotionGeometry {
  width: number;
  height: number;
  fps: number;
  /** In seconds. */
  duration: number;
}

/** The limits of films made from scripts, as schemas tell them. */
export const motionRenderGeometry = Object.freeze({
  width: { type: 'integer', minimum: 64, maximum: 1920, multipleOf: 2 },
  height: { type: 'integer', minimum: 64, maximum: 1080, multipleOf: 2 },
  fps: { type: 'integer', minimum: 1, maximum: 60 },
  duration: { type: 'number', minimum: 0.1, maximum: 60 },
} as const);

export function renderGeometry(source: unknown): MotionGeometry {
  // Object() makes an empty object of null or undefined, so these end in the failure below and not
  // in a TypeError.
  const given = Object(source) as Record<string, unknown>;
  const entries = Object.entries(motionRenderGeometry).map(([name, rule]) => {
    const value = given[name];
    // A width of 1279 is in range but odd, so it fails; a duration of 0.5 passes, as only integer
    // rules ask for whole numbers.
    const isFitting =
      isFiniteNumber(value) &&
      value >= rule.minimum &&
      value <= rule.maximum &&
      (rule.type === 'number' || Number.isInteger(value)) &&
      !('multipleOf' in rule && value % rule.multipleOf !== 0);
    if (!isFitting) throw failure('motion_geometry');
    return [name, value];
  });
  return Object.fromEntries(entries);
}
