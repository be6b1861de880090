// Functions from 0 … 1 to 0 … 1, and what turns one of them around.
import { evaluateEasing } from '../timing/easing.ts';

export type EasingFunction = (t: number) => number;

/** Each time it hits the ground: when, and from where the next arc is measured. */
const BOUNCES = [
  { until: 1, middle: 0, height: 0 },
  { until: 2, middle: 1.5, height: 0.75 },
  { until: 2.5, middle: 2.25, height: 0.9375 },
  { until: Number.POSITIVE_INFINITY, middle: 2.625, height: 0.984375 },
];

const poly =
  (power: number): EasingFunction =>
  (t) =>
    t ** power;
const bezier =
  (x1: number, y1: number, x2: number, y2: number): EasingFunction =>
  (t) =>
    evaluateEasing([x1, y1, x2, y2], t);

export const Easing = Object.freeze({
  linear: (t: number) => t,
  ease: bezier(0.42, 0, 1, 1),
  quad: poly(2),
  cubic: poly(3),
  poly,
  sin: (t: number) => 1 - Math.cos((t * Math.PI) / 2),
  circle: (t: number) => 1 - Math.sqrt(1 - t * t),
  exp: (t: number) => 2 ** (10 * (t - 1)),
  /** Swings so many times before it arrives. */
  elastic:
    (swings = 1): EasingFunction =>
    (t) =>
      1 - Math.cos((t * Math.PI) / 2) ** 3 * Math.cos(t * swings * Math.PI),
  /** Goes back a little before it sets off. */
  back:
    (far = 1.70158): EasingFunction =>
    (t) =>
      t * t * ((far + 1) * t - far),
  bounce(t: number): number {
    const { middle, height } = BOUNCES.find(({ until }) => t < until / 2.75)!;
    return 7.5625 * (t - middle / 2.75) ** 2 + height;
  },
  bezier,
  step0: (t: number) => (t > 0 ? 1 : 0),
  step1: (t: number) => (t >= 1 ? 1 : 0),
  in: (easing: EasingFunction): EasingFunction => easing,
  out:
    (easing: EasingFunction): EasingFunction =>
    (t) =>
      1 - easing(1 - t),
  inOut:
    (easing: EasingFunction): EasingFunction =>
    (t) =>
      t < 0.5 ? easing(t * 2) / 2 : 1 - easing((1 - t) * 2) / 2,
});
