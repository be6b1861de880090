// How a change runs between two keyframes: by a name, or along a curve of one's own.
import { isFiniteNumber, isObject } from '../../../config/contracts/json-values.ts';

export type BezierCurve = readonly [x1: number, y1: number, x2: number, y2: number];
export type ParameterEasing = string | BezierCurve | { x1: number; y1: number; x2: number; y2: number };

type Ease = (progress: number) => number;

/**
 * Stays at 0 all the way and jumps when progress is exactly 1, so 0.999 still gives 0.
 */
const atEnd: Ease = (t) => (t === 1 ? 1 : 0);

const FORMULAS: Readonly<Record<string, Ease>> = {
  linear: (t) => t,
  hold: atEnd,
  step: atEnd,
  'step-end': atEnd,
  'step-start': () => 1,
  smooth: (t) => t ** 2 * (3 - 2 * t),
  'quad-in': (t) => t ** 2,
  'quad-out': (t) => t * (2 - t),
  'sine-in-out': (t) => (1 - Math.cos(Math.PI * t)) / 2,
  'power2-in-out': (t) => (t < 0.5 ? 2 * t ** 2 : 1 - 2 * (1 - t) ** 2),
  'power4-out': (t) => 1 - (1 - t) ** 4,
  'power4-in-out': (t) => (t < 0.5 ? 8 * t ** 4 : 1 - 8 * (1 - t) ** 4),
  'expo-in-out'(t) {
    // The formula misses its ends slightly: at 0 it would give 2 ** -10 / 2, about 0.0005. So both
    // ends are returned as they are.
    if (t === 0 || t === 1) return t;
    return t < 0.5 ? 2 ** (20 * t - 10) / 2 : 1 - 2 ** (10 - 20 * t) / 2;
  },
};

const CURVES: Readonly<Record<string, BezierCurve>> = {
  ease: [0.25, 0.1, 0.25, 1],
  'ease-in': [0.42, 0, 1, 1],
  'ease-out': [0, 0, 0.58, 1],
  'ease-in-out': [0.42, 0, 0.58, 1],
};

/**
 * Built from the keys of both tables, so an entry added to either is accepted by isParameterEasing
 * as well.
 */
export const NAMED_EASINGS: readonly string[] = Object.freeze([
  ...Object.keys(FORMULAS),
  ...Object.keys(CURVES),
]);

export const cubicBezier = (x1: number, y1: number, x2: number, y2: number): BezierCurve => [x1, y1, x2, y2];

/** Whether a keyframe may carry it. */
export const isParameterEasing = (easing: unknown): easing is ParameterEasing =>
  NAMED_EASINGS.includes(easing as string) || ownCurve(easing) !== undefined;

/** What is no easing runs evenly. */
export function evaluateEasing(easing: unknown, progress: number): number {
  const t = Math.min(1, Math.max(0, progress));
  // Own keys only, or a name like 'constructor' would find an inherited member instead of running
  // evenly.
  const curve =
    typeof easing === 'string' && Object.hasOwn(CURVES, easing) ? CURVES[easing] : ownCurve(easing);
  if (curve) return alongCurve(curve, t);
  return typeof easing === 'string' && Object.hasOwn(FORMULAS, easing) ? FORMULAS[easing]!(t) : t;
}

function ownCurve(easing: unknown): BezierCurve | undefined {
  const points = isObject(easing) ? [easing.x1, easing.y1, easing.x2, easing.y2] : easing;
  return Array.isArray(points) && points.length === 4 && points.every(isFiniteNumber)
    ? (points as unknown as BezierCurve)
    : undefined;
}

const HALVINGS = 16;

function alongCurve([x1, y1, x2, y2]: BezierCurve, t: number): number {
  if (t === 0 || t === 1) return t;
  let low = 0;
  let high = 1;
  // Halves the range in which the curve parameter can lie until x meets t; 16 rounds narrow it to
  // 1/65536. This relies on x rising with the parameter, as it does while x1 and x2 lie from 0 to
  // 1.
  for (let step = 0; step < HALVINGS; step += 1) {
    const middle = (low + high) / 2;
    if (bezier(middle, x1, x2) < t) low = middle;
    else high = middle;
  }
  return bezier((low + high) / 2, y1, y2);
}

/**
 * One coordinate of a cubic curve from 0 to 1: the first point's term vanishes, and the last one
 * leaves c ** 3.
 */
const bezier = (c: number, p1: number, p2: number): number =>
  3 * c * (1 - c) ** 2 * p1 + 3 * c ** 2 * (1 - c) * p2 + c ** 3;
