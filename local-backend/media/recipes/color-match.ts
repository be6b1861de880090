// Gives a picture the colour character of another one: both are measured in a space whose three channels are independent
// (after Reinhard and others, 2001), and a colour table carries the difference over.
import { failure } from '../../../config/contracts/failure.ts';

/**
 * Measures pictures and writes the difference between two of them as a table. colorStatistics
 * takes the mean and spread of each channel after toLab; createColorMatchCube sends every grid
 * colour through transferColor, which shifts and stretches it from the source's statistics to the
 * reference's and turns it back into RGB. Channels are matched by index throughout, so their order
 * must stay the same in both directions.
 */
type Triple = readonly [number, number, number];

export interface ColorStatistics {
  mean: Triple;
  std: Triple;
}

export const COLOR_MATCH_ALGORITHM = 'reinhard-log-lms-v1';

const MOST_BYTES = 1024 ** 2;
const LARGEST_CUBE = 33;
/**
 * Black would have the logarithm minus infinity and spoil every mean; with this floor it becomes
 * -6.
 */
const DARKEST = 1e-6;
const FLATTEST = 1e-6;
const [ROOT_2, ROOT_3, ROOT_6] = [Math.sqrt(2), Math.sqrt(3), Math.sqrt(6)];

const TO_LMS: readonly Triple[] = [
  [0.3811, 0.5783, 0.0402],
  [0.1967, 0.7244, 0.0782],
  [0.0241, 0.1288, 0.8444],
];
/** The exact inverse, not a rounded one. */
const TO_RGB: readonly Triple[] = [
  [4.468669863496255, -3.588675903472126, 0.11960436657860118],
  [-1.2197166276177631, 2.3830879129554567, -0.16263011175140052],
  [0.05850847693854588, -0.2610784390276936, 1.205665908525623],
];

/** Of the packed red, green and blue bytes of one frame. */
export function colorStatistics(bytes: Uint8Array): ColorStatistics {
  // An empty frame would divide by zero further down, and a length that 3 doesn't divide would end
  // within a pixel.
  if (bytes.length === 0 || bytes.length % 3 !== 0 || bytes.length > MOST_BYTES) {
    throw failure('color_reference_unreadable');
  }
  const mean = [0, 0, 0];
  const squares = [0, 0, 0];
  const count = bytes.length / 3;
  for (let pixel = 0; pixel < count; pixel += 1) {
    const at = pixel * 3;
    const color = toLab([bytes[at]! / 255, bytes[at + 1]! / 255, bytes[at + 2]! / 255]);
    for (let channel = 0; channel < 3; channel += 1) {
      const distance = color[channel]! - mean[channel]!;
      mean[channel]! += distance / (pixel + 1);
      // The mean has already moved here, and the sum needs the distance from both the old and the
      // new one. For the values 1 and 3 the mean goes from 1 to 2 and the sum becomes 2 * 1 = 2, a
      // deviation of 1.
      squares[channel]! += distance * (color[channel]! - mean[channel]!);
    }
  }
  const std = squares.map((sum) => Math.sqrt(Math.max(0, sum / count)));
  return { mean: mean as unknown as Triple, std: std as unknown as Triple };
}

/** From 0 to 1, like the answer. */
export function transferColor(rgb: Triple, source: ColorStatistics, reference: ColorStatistics): Triple {
  // The way there and back would leave black a trace above 0.
  return isSame(source, reference) ? rgb : transferred(rgb, source, reference);
}

/** The text of a colour table; red runs fastest. */
export function createColorMatchCube(
  source: ColorStatistics,
  reference: ColorStatistics,
  size = LARGEST_CUBE,
): string {
  if (!Number.isInteger(size) || size < 2 || size > LARGEST_CUBE) {
    throw new Error('COLOR_MATCH_CUBE_SIZE_INVALID');
  }
  const lines = [
    'TITLE "Fabrio reference color match"',
    `LUT_3D_SIZE ${size}`,
    'DOMAIN_MIN 0 0 0',
    'DOMAIN_MAX 1 1 1',
  ];
  // Both ends are included: size 33 steps by 1/32 from 0 to 1. Size 1 would divide by zero.
  const steps = Array.from({ length: size }, (_, index) => index / (size - 1));
  for (const blue of steps) {
    for (const green of steps) {
      // Readers take the place of a line as its colour, so the nesting is part of the format. Size
      // 33 gives 35,937 lines.
      for (const red of steps) {
        const color = transferColor([red, green, blue], source, reference);
        lines.push(color.map((channel) => channel.toFixed(7)).join(' '));
      }
    }
  }
  return `${lines.join('\n')}\n`;
}

function transferred(rgb: Triple, source: ColorStatistics, reference: ColorStatistics): Triple {
  const [l, a, b] = toLab(rgb).map((value, channel) => {
    const spread = source.std[channel]!;
    // A channel that hardly varies is only shifted, since dividing by its spread would blow up
    // noise or divide by zero. Spreads of 0.2 and 0.1 give the factor 0.5.
    const factor = spread <= FLATTEST ? 1 : reference.std[channel]! / spread;
    return (value - source.mean[channel]!) * factor + reference.mean[channel]!;
  }) as unknown as Triple;
  const [x, y, z] = [l / ROOT_3, a / ROOT_6, b / ROOT_2];
  // Undoes toLab: the three sums give back the logarithms of l, m and s, so a change to one needs
  // the same change in the other.
  const lms: Triple = [10 ** (x + y + z), 10 ** (x + y - z), 10 ** (x - 2 * y)];
  // Shifted colours can fall outside what RGB can hold, and are cut off at 0 and 1.
  return multiplied(TO_RGB, lms).map((value) => Math.min(1, Math.max(0, value))) as unknown as Triple;
}

function toLab(rgb: Triple): Triple {
  const [l, m, s] = multiplied(TO_LMS, rgb).map((value) =>
    Math.log10(Math.max(DARKEST, value)),
  ) as unknown as Triple;
  return [(l + m + s) / ROOT_3, (l + m - 2 * s) / ROOT_6, (l - m) / ROOT_2];
}

const multiplied = (matrix: readonly Triple[], [x, y, z]: Triple): Triple =>
  matrix.map(([a, b, c]) => a * x + b * y + c * z) as unknown as Triple;

const isSame = (one: ColorStatistics, other: ColorStatistics): boolean =>
  one.mean.every((value, channel) => value === other.mean[channel]) &&
  one.std.every((value, channel) => value === other.std[channel]);
