// What the comparing program answers, checked to the last member: a page shows it, and an agent builds on it.
import {
  hasOnly,
  isObject,
  isText,
  isWholeNumber,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { DirectorComparisonMetrics } from '../../../config/contracts/media/director-snapshots.ts';
import { isRounded, isShare } from '../../../config/contracts/plugins/director/comparison.ts';
import { DirectorCompareError } from './compare-error.ts';

const MEMBERS = [
  'ok',
  'silhouette_iou',
  'color_similarity',
  'composite_score',
  'aspect_ratio',
  'grid_diff_4x4_row_major',
  'worst_cell',
  'verdict',
  'caveat',
];
/**
 * Four rows of four cells, listed row by row.
 */
const CELLS = 16;
const VERDICTS: readonly unknown[] = ['strong', 'moderate', 'weak'];

/**
 * hasOnly refuses a name too many, and the second half a name too few. Object.hasOwn counts only
 * members of the object itself, not inherited ones.
 */
const hasExactly = (value: JsonObject, names: readonly string[]): boolean =>
  hasOnly(value, names) && names.every((name) => Object.hasOwn(value, name));

const isPositive = (value: unknown): boolean => isRounded(value) && value > 0;
/**
 * Rows and columns count from 0 to 3.
 */
const isPlace = (value: unknown): value is number => isWholeNumber(value) && value >= 0 && value <= 3;

/**
 * Returns the value it was given, unchanged, or throws at the first part that fails. The order of
 * the checks therefore decides which part the message names when several are wrong.
 */
export function validateMetrics(value: unknown): DirectorComparisonMetrics {
  const ensure = (holds: boolean, part: string) => {
    if (holds) return;
    throw new DirectorCompareError('WORKER_PROTOCOL_INVALID', 'protocol', `worker returned invalid ${part}`);
  };
  const metrics = objectOf(value);
  const { silhouette_iou, color_similarity, composite_score, grid_diff_4x4_row_major: grid } = metrics;
  const areShares = [silhouette_iou, color_similarity, composite_score].every(isShare);
  // isObject is asked of the value itself, because metrics has already been through objectOf.
  ensure(
    isObject(value) && hasExactly(metrics, MEMBERS) && metrics.ok === true && areShares,
    'scalar metrics',
  );
  const aspect = objectOf(metrics.aspect_ratio);
  const isAspect = hasExactly(aspect, ['delta_ratio', 'reference', 'render']) && isShare(aspect.delta_ratio);
  ensure(isAspect && isPositive(aspect.render) && isPositive(aspect.reference), 'aspect metrics');
  ensure(Array.isArray(grid) && grid.length === CELLS && grid.every(isShare), 'grid metrics');
  const worst = objectOf(metrics.worst_cell);
  const { row, col, diff } = worst;
  // The cast holds because the grid check above has thrown for anything but 16 numbers, so
  // Math.max below has never an empty list.
  const cells = grid as number[];
  const largest = Math.max(...cells);
  // With a tie the first cell counts: for a grid that starts 0, 0.5, 0.5 and is 0 after that,
  // indexOf gives 1, so row 0 and col 1 pass (0 * 4 + 1), while row 0 and col 2 fail although that
  // cell holds 0.5 too.
  const isWorst =
    hasExactly(worst, ['col', 'diff', 'row']) &&
    isPlace(row) &&
    isPlace(col) &&
    row * 4 + col === cells.indexOf(largest) &&
    diff === largest;
  ensure(isWorst, 'worst-cell metrics');
  const { verdict, caveat } = metrics;
  ensure(
    VERDICTS.includes(verdict) && isText(caveat) && caveat.includes('final acceptance'),
    'verdict/caveat',
  );
  return value as DirectorComparisonMetrics;
}
