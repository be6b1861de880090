// What the colour settings do to a picture, near enough to follow the hand: the exact result takes a moment to be made.
// Each step is one that the browser's own filters know. Details such as grain are left to the exact result.
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { shownLook } from './color-settings.ts';

/** A matrix of three rows for red, green and blue, each with its constant; or one curve for each of them. */
export type ColorStep = { matrix: readonly number[][] } | { curves: readonly number[][] };

interface Luma {
  contrast?: number;
  brightness?: number;
  saturation?: number;
  gamma?: number;
  /** In degrees. */
  hue?: number;
}

const POINTS = 33;
const LUMA = [0.299, 0.587, 0.114] as const;
/** Films leave room below black and above white. */
const MIDDLE = 0.509;
const FULL_RANGE = 1.164;
/** Of brightness and colour as films store them, back to red, green and blue. */
const FROM_CHROMA = [
  [0, 1.402],
  [-0.344, -0.714],
  [1.772, 0],
] as const;

const LOOKS: Readonly<Record<string, (strength: number) => ColorStep[]>> = {
  warm: (strength) => [balance({ shadows: [0.06, 0, -0.04] }, strength)],
  cool: (strength) => [balance({ shadows: [-0.04, 0, 0.06] }, strength)],
  cinematic: (strength) => luma({ contrast: 1.12, saturation: 0.92, gamma: 0.96 }, strength),
  soft: (strength) => luma({ contrast: 0.94, saturation: 0.9, gamma: 1.06 }, strength),
  vivid: (strength) => luma({ contrast: 1.08, saturation: 1.28 }, strength),
  film: (strength) => luma({ contrast: 1.06, saturation: 0.9 }, strength),
  bw: (strength) => luma({ saturation: 0 }, strength),
};

/** Nothing where the look is a table of its own, which only the exact result applies. */
export function quickColorSteps(settings: JsonObject): ColorStep[] | undefined {
  const share = (key: string): number => {
    const value = settings[key];
    return isFiniteNumber(value) ? value / 100 : 0;
  };
  const look = shownLook(settings);
  const paintLook = Object.hasOwn(LOOKS, look) ? LOOKS[look]! : undefined;
  const strength = isFiniteNumber(settings.lutIntensity) ? share('lutIntensity') : 1;
  if (look && !paintLook && strength > 0) return undefined;

  const [exposure, vibrance, glamour] = [share('exposure') * 4, share('vibrance'), share('glamour')];
  const [warmth, tint] = [share('temperature'), share('tint')];
  const [bloom, dehaze] = [share('bloom'), share('dehaze')];
  const gain = 2 ** Math.max(-3, Math.min(3, exposure));
  const steps = [
    ...luma({
      brightness: share('brightness'),
      contrast: 1 + share('contrast'),
      saturation: Math.min(3, Math.max(0, 1 + share('saturation')) + 0.12 * glamour),
      gamma: 1 + 0.12 * glamour,
    }),
    curves((value) => value * gain),
    ...luma({ saturation: 1 + vibrance * (vibrance > 0 ? 0.6 : 1) }),
    balance({
      midtones: [0.16 * warmth + 0.04 * tint, 0.12 * tint, -0.16 * warmth + 0.04 * tint],
    }),
    ...luma({ hue: share('hue') * 180 }),
    curves(toneCurve(share)),
    ...luma({ brightness: 0.035 * bloom, gamma: 1 + 0.08 * bloom }),
    ...luma({ contrast: 1 + 0.32 * dehaze, saturation: 1 + 0.12 * dehaze }),
    ...(paintLook?.(strength) ?? []),
  ];
  return steps.filter((step) => !isNeutral(step));
}

/** Brightness changes apart from colour. */
function luma(
  { contrast = 1, brightness = 0, saturation = 1, gamma = 1, hue = 0 }: Luma,
  strength = 1,
): ColorStep[] {
  const mixed = (value: number) => 1 + (value - 1) * strength;
  const [most, least] = [mixed(contrast), mixed(saturation)];
  const angle = (hue * Math.PI) / 180;
  const [along, across] = [Math.cos(angle) * least, Math.sin(angle) * least];
  const offset = (1 - most) * MIDDLE + brightness * FULL_RANGE;
  const matrix = FROM_CHROMA.map(([blue, red]) => {
    // What each of the two colour parts, turned, adds to this one of the three.
    const ofBlue = blue * along + red * across;
    const ofRed = red * along - blue * across;
    const row = LUMA.map(
      (part, index) =>
        part * most +
        (ofBlue * ((index === 2 ? 1 : 0) - part)) / 1.772 +
        (ofRed * ((index === 0 ? 1 : 0) - part)) / 1.402,
    );
    return [...row, offset];
  });
  return [{ matrix }, curves((value) => value ** (1 / mixed(gamma)))];
}

interface Balance {
  shadows?: readonly number[];
  midtones?: readonly number[];
}

function balance({ shadows = [0, 0, 0], midtones = [0, 0, 0] }: Balance, strength = 1): ColorStep {
  const within = (value: number) => Math.max(0, Math.min(1, value));
  const curve = (index: number) =>
    sampled((value) => {
      const light = 2 * value;
      const dark = within((0.333 - light) * 4 + 0.5);
      const middle = within((light - 0.333) * 4 + 0.5) * within((0.667 - light) * 4 + 0.5);
      return value + 0.7 * strength * (shadows[index]! * dark + midtones[index]! * middle);
    });
  return { curves: [0, 1, 2].map(curve) };
}

function toneCurve(share: (key: string) => number): (value: number) => number {
  const inner = ['blacks', 'shadows', 'highlights', 'whites'].map(share);
  const xs = [0, 0.08, 0.25, 0.75, 0.92, 1];
  const ys = xs.map((x, index) => x + (inner[index - 1] ?? 0) / 5);
  for (let index = 1; index < 5; index += 1) {
    ys[index] = Math.max(ys[index - 1]! + 0.001, Math.min(0.999, ys[index]!));
  }
  return (value) => {
    const at = Math.max(
      1,
      xs.findIndex((x) => x >= value),
    );
    const part = (value - xs[at - 1]!) / (xs[at]! - xs[at - 1]!);
    return ys[at - 1]! + part * (ys[at]! - ys[at - 1]!);
  };
}

const sampled = (curve: (value: number) => number): number[] =>
  Array.from({ length: POINTS }, (_, index) => Math.max(0, Math.min(1, curve(index / (POINTS - 1)))));

function curves(curve: (value: number) => number): ColorStep {
  const points = sampled(curve);
  return { curves: [points, points, points] };
}

const NEAR = 0.002;

function isNeutral(step: ColorStep): boolean {
  const isNear = (value: number, other: number) => Math.abs(value - other) < NEAR;
  if ('matrix' in step) {
    return step.matrix.every((row, at) => row.every((value, index) => isNear(value, index === at ? 1 : 0)));
  }
  return step.curves.every((points) => points.every((value, at) => isNear(value, at / (POINTS - 1))));
}
