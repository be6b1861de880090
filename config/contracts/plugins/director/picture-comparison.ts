// How alike two small pictures of a thing are: by its outline, its colour and its shape, wherever it stands in them.
import { failure } from '../../failure.ts';
import type { DirectorComparisonMetrics } from '../../media/director-snapshots.ts';

/** Each side of a picture, in pixels of three bytes. */
export const COMPARED_SIDE = 64;
export const COMPARED_BYTES = COMPARED_SIDE * COMPARED_SIDE * 3;

/**
 * This is a sum over the three channels, so a difference of 18 in each is just enough.
 */
const LEAST_CONTRAST = 54;
const GRID = 4;
const CELL = COMPARED_SIDE / GRID;
/**
 * They add up to 1, which keeps the composite score between 0 and 1.
 */
const WEIGHTS = { silhouette: 0.65, colour: 0.25, aspect: 0.1 };
const CAVEAT = 'Metrics are advisory only; visual inspection remains required for final acceptance.';

/**
 * The mask holds 1 for a pixel of the thing and 0 for the rest. The box is the smallest that takes
 * in those pixels, and the colour is their mean.
 */
interface Foreground {
  readonly mask: Uint8Array;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly colour: readonly number[];
}

const rounded = (value: number): number => Math.round(value * 1000) / 1000;
const share = (value: number): number => rounded(Math.min(1, Math.max(0, value)));

/** What differs from the corners. */
function foregroundOf(pixels: Uint8Array): Foreground {
  if (pixels.length !== COMPARED_BYTES) throw failure('COMPARE_DECODE_INVALID');
  const last = COMPARED_SIDE - 1;
  const corners = [0, last, last * COMPARED_SIDE, COMPARED_SIDE * COMPARED_SIDE - 1];
  const channels = [0, 1, 2];
  // The mean of the four corner pixels stands for the background, so a thing that reaches into a
  // corner shifts it.
  const background = channels.map((channel) =>
    corners.reduce((sum, pixel) => sum + pixels[pixel * 3 + channel]! / corners.length, 0),
  );
  const mask = new Uint8Array(COMPARED_SIDE * COMPARED_SIDE);
  const colour = [0, 0, 0];
  let count = 0;
  // These start the wrong way round, so that the first pixel found sets all four sides.
  let [left, top, right, bottom] = [COMPARED_SIDE, COMPARED_SIDE, -1, -1];
  for (let pixel = 0; pixel < mask.length; pixel += 1) {
    const values = channels.map((channel) => pixels[pixel * 3 + channel]!);
    const contrast = values.reduce((sum, value, channel) => sum + Math.abs(value - background[channel]!), 0);
    if (contrast < LEAST_CONTRAST) continue;
    mask[pixel] = 1;
    count += 1;
    for (const channel of channels) colour[channel]! += values[channel]!;
    const [x, y] = [pixel % COMPARED_SIDE, Math.floor(pixel / COMPARED_SIDE)];
    [left, top, right, bottom] = [
      Math.min(left, x),
      Math.min(top, y),
      Math.max(right, x),
      Math.max(bottom, y),
    ];
  }
  // With no pixel found, the box would have no true size and the mean colour would divide by zero.
  if (count === 0) throw failure('COMPARE_FOREGROUND_EMPTY');
  const size = { width: right - left + 1, height: bottom - top + 1 };
  return { mask, left, top, ...size, colour: colour.map((sum) => sum / count) };
}

/** As large as the whole picture. */
function stretched({ mask, left, top, width, height }: Foreground): Uint8Array {
  return Uint8Array.from(mask, (_, pixel) => {
    const x = left + Math.floor(((pixel % COMPARED_SIDE) / COMPARED_SIDE) * width);
    const y = top + Math.floor((Math.floor(pixel / COMPARED_SIDE) / COMPARED_SIDE) * height);
    return mask[y * COMPARED_SIDE + x]!;
  });
}

export function comparePixels(render: Uint8Array, reference: Uint8Array): DirectorComparisonMetrics {
  const [one, other] = [foregroundOf(render), foregroundOf(reference)];
  const [mine, theirs] = [stretched(one), stretched(other)];
  const differing = Array.from({ length: GRID * GRID }, () => 0);
  let [common, either] = [0, 0];
  for (let pixel = 0; pixel < mine.length; pixel += 1) {
    const [a, b] = [mine[pixel]!, theirs[pixel]!];
    // The masks hold just 0 and 1, so the bitwise results can be added up as counts.
    common += a & b;
    either += a | b;
    // A cell is 16 pixels wide and high, so pixel row 20 falls in grid row 1.
    const row = Math.floor(pixel / COMPARED_SIDE / CELL);
    differing[row * GRID + Math.floor((pixel % COMPARED_SIDE) / CELL)]! += a ^ b;
  }
  const distance = Math.hypot(...one.colour.map((value, channel) => value - other.colour[channel]!));
  const aspects = [one.width / one.height, other.width / other.height] as const;
  const silhouette = share(either > 0 ? common / either : 0);
  // The divisor is the distance from black to white, the longest there can be.
  const colour = share(1 - distance / (255 * Math.sqrt(3)));
  // Dividing by the larger ratio makes the order of the pictures irrelevant: 2 against 1 gives 0.5
  // either way.
  const delta = share(Math.abs(aspects[0] - aspects[1]) / Math.max(...aspects));
  // A silhouette of 0.8, a colour of 0.9 and a delta of 0.2 give 0.52 + 0.225 + 0.08 = 0.825,
  // which is strong.
  const score = share(
    WEIGHTS.silhouette * silhouette + WEIGHTS.colour * colour + WEIGHTS.aspect * (1 - delta),
  );
  const grid = differing.map((count) => share(count / (CELL * CELL)));
  const diff = Math.max(...grid);
  // Of equally bad cells the first in row order is named. Index 6 is row 1, column 2.
  const worst = grid.indexOf(diff);
  return {
    ok: true,
    silhouette_iou: silhouette,
    aspect_ratio: { render: rounded(aspects[0]), reference: rounded(aspects[1]), delta_ratio: delta },
    color_similarity: colour,
    grid_diff_4x4_row_major: grid,
    worst_cell: { row: Math.floor(worst / GRID), col: worst % GRID, diff },
    composite_score: score,
    verdict: score >= 0.8 ? 'strong' : score >= 0.58 ? 'moderate' : 'weak',
    caveat: CAVEAT,
  };
}
