// How a layer gets from one keyframe to the next.

type Curve = (progress: number) => number;

/**
 * With this value back-in dips to about -0.1 and back-out rises to about 1.1.
 */
const OVERSHOOT = 1.70158;

/**
 * The keys are the names that keyframes hold, and their order is that of the options.
 */
const EASINGS = {
  linear: { label: '匀速', curve: (u) => u },
  smooth: { label: '缓入缓出', curve: (u) => u ** 2 * (3 - 2 * u) },
  'ease-in': { label: '加速', curve: (u) => u ** 3 },
  'ease-out': { label: '减速', curve: (u) => 1 - (1 - u) ** 3 },
  'back-in': { label: '蓄力', curve: (u) => (OVERSHOOT + 1) * u ** 3 - OVERSHOOT * u ** 2 },
  'back-out': {
    label: '超冲回弹',
    curve: (u) => 1 + (OVERSHOOT + 1) * (u - 1) ** 3 + OVERSHOOT * (u - 1) ** 2,
  },
  'bounce-out': { label: '落地弹跳', curve: bounceOut },
  'elastic-out': { label: '弹性回摆', curve: elasticOut },
  hold: { label: '保持至下一帧', curve: () => 0 },
} satisfies Record<string, { label: string; curve: Curve }>;

export type DrawingEasing = keyof typeof EASINGS;

/** In the order in which they are offered. */
export const DRAWING_EASING_OPTIONS: readonly Readonly<{ value: DrawingEasing; label: string }>[] =
  Object.freeze(
    Object.entries(EASINGS).map(([name, { label }]) =>
      Object.freeze({ value: name as DrawingEasing, label }),
    ),
  );

/**
 * Asks for own keys, so an inherited name such as 'toString' is no easing.
 */
export const isDrawingEasing = (value: unknown): value is DrawingEasing =>
  typeof value === 'string' && Object.hasOwn(EASINGS, value);

/** Unknown easings are even. */
export const sampleDrawingEasing = (name: unknown, progress: number): number =>
  isDrawingEasing(name) ? EASINGS[name].curve(progress) : progress;

/**
 * Four arcs of one parabola that meet at 1. That works because steepness is width squared: at u =
 * 2/2.75 the second arc gives 0.25 + 0.75. Changing one number alone opens gaps.
 */
function bounceOut(u: number): number {
  const steepness = 7.5625;
  const width = 2.75;
  if (u < 1 / width) return steepness * u ** 2;
  if (u < 2 / width) return steepness * (u - 1.5 / width) ** 2 + 0.75;
  if (u < 2.5 / width) return steepness * (u - 2.25 / width) ** 2 + 0.9375;
  return steepness * (u - 2.625 / width) ** 2 + 0.984375;
}

function elasticOut(u: number): number {
  // Without this the curve would end at about 1.0005 instead of 1.
  if (u === 0 || u === 1) return u;
  return 1 + 2 ** (-10 * u) * Math.sin(((10 * u - 0.75) * 2 * Math.PI) / 3);
}
