// The sheet of a storyboard in pixels, with the camera of each cell.
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, isWholeNumber, type JsonObject } from '../../../config/contracts/json-values.ts';
import { sidesOfRatio } from '../../../config/contracts/values/aspect-ratio.ts';
import {
  type StoryboardSettings,
  storyboardConfiguration,
  storyboardGridLayout,
  USUAL_CELL_WIDTH,
} from './storyboard-grid.ts';
import { resizeStoryboardShots, type StoryboardShot, storyboardShotPlan } from './storyboard-shots.ts';

export interface StoryboardPlan {
  readonly id: 'storyboard-plan-v1';
  /** In pixels. */
  readonly cell: { readonly width: number; readonly height: number };
  readonly columns: number;
  /** Row by row. */
  readonly cameras: readonly StoryboardCamera[];
}

/**
 * A shot whose angle has moved to offsetDegrees, with a label that counts from 1.
 */
export interface StoryboardCamera extends Omit<StoryboardShot, 'angle'> {
  readonly label: string;
  readonly offsetDegrees: number;
}

/**
 * Both limits are allowed values, and they apply to the cell width in the settings, not to a cell
 * that results from the sheet size.
 */
const NARROWEST_CELL = 64;
const WIDEST_CELL = 4096;
/** Whole pixels can't keep every ratio exactly. */
const RATIO_TOLERANCE = 0.02;

/**
 * Throws on the first thing that doesn't fit and returns no partial plan. Other code relies on
 * this and builds a plan merely to learn whether the settings will do.
 */
export function buildStoryboardPlan(settings: StoryboardSettings): StoryboardPlan {
  const { columns, rows, ratio } = storyboardGridLayout(settings);
  const shots = storyboardShotPlan(settings);
  const { across, down } = sidesOfRatio(ratio)!;
  const sheet = sheetSize(settings, columns, rows);
  // Checked even when a sheet size is given and decides the width, so a stored width of 63 fails
  // in either case.
  const cellWidth = settings.storyboardCellWidth ?? USUAL_CELL_WIDTH;
  if (!isWhole(cellWidth) || cellWidth < NARROWEST_CELL || cellWidth > WIDEST_CELL) {
    throw failure('storyboard_cell_width_invalid');
  }
  const width = sheet ? sheet.width / columns : cellWidth;
  // Without a sheet size the height follows from the ratio. For 2:1 with 2 columns, 1 row and a
  // width of 512 it is 512 × 2 × 1 / 2 / 1 = 512.
  const height = sheet
    ? sheet.height / rows
    : Math.max(1, Math.round((width * columns * down) / across / rows));
  // Compares quotients, not pixels. 1000 × 562 is about 1.779 against 1.778 for 16:9 and passes;
  // 1000 × 500 is 2 and fails.
  if (Math.abs((width * columns) / (height * rows) - across / down) > RATIO_TOLERANCE) {
    throw failure('storyboard_size_off_ratio');
  }
  const cameras = shots.map(({ angle, ...shot }, index) => ({
    ...shot,
    label: `镜头${index + 1}`,
    offsetDegrees: angle,
  }));
  return { id: 'storyboard-plan-v1', cell: { width, height }, columns, cameras };
}

/**
 * The plan keeps no row count, so the rows are counted back from the cameras: 6 cameras in 3
 * columns make 2 rows.
 */
export const storyboardSheetSize = ({ cell, columns, cameras }: StoryboardPlan) => ({
  width: cell.width * columns,
  height: cell.height * Math.ceil(cameras.length / columns),
});

/**
 * A picture's tools share its settings. A grid or a size that another tool, or a run of another grid, has left there gives way
 * when no storyboard can be made with it.
 */
export function ownStoryboardSettings(given: JsonObject, isSizedByModel: boolean): JsonObject {
  // When the model sets the size, stored pixels are dropped even if they would fit.
  const settings = isSizedByModel ? unsized(given) : given;
  const own = withOwnGrid(settings);
  // Ordered from the least change to the most: as they are, without the size, with a repaired
  // grid, and with both. The first that yields a plan wins, so settings that already work come
  // back as the same object. If none works they are returned unrepaired, and the failure appears
  // when the plan is built.
  return [settings, unsized(settings), own, unsized(own)].find(isSound) ?? settings;
}

/**
 * Drops both sides together, since a single one left behind counts as an incomplete size.
 */
function unsized({
  storyboardOutputWidth: _,
  storyboardOutputHeight: __,
  ...others
}: JsonObject): JsonObject {
  return others;
}

/**
 * Repairs each count by itself: 8 columns too many give way to the default while valid rows stay.
 * Resizing also fills cells that have no stored shot, which would otherwise fail the plan.
 */
function withOwnGrid({ columns, rows, ...others }: JsonObject): JsonObject {
  const { defaultColumns, maximumColumns, defaultRows, maximumRows } = storyboardConfiguration;
  const count = (value: unknown, usual: number, most: number) =>
    isWholeNumber(value) && value >= 1 && value <= most ? value : usual;
  try {
    return {
      ...resizeStoryboardShots(
        others,
        count(columns, defaultColumns, maximumColumns),
        count(rows, defaultRows, maximumRows),
      ),
    };
  } catch {
    // Resizing throws on stored shots or a ratio that it can't read. The grid is put back as it
    // was, and the caller's check then decides.
    return { ...others, columns, rows };
  }
}

/**
 * Turns the failures of the plan into an answer, so that candidates can be tried in turn.
 */
function isSound(settings: JsonObject): boolean {
  try {
    buildStoryboardPlan(settings);
    return true;
  } catch {
    return false;
  }
}

function sheetSize(settings: StoryboardSettings, columns: number, rows: number) {
  const { storyboardOutputWidth: width, storyboardOutputHeight: height } = settings;
  // Only undefined counts as absent here; a null that stands for one side goes on to fail the
  // check for whole numbers.
  if ((width === undefined) !== (height === undefined)) throw failure('storyboard_size_incomplete');
  if (width === undefined) return undefined;
  // Each cell must have whole pixels: 1001 across 2 columns leaves 1 over and is refused.
  const fits = isWhole(width) && isWhole(height) && width % columns === 0 && height % rows === 0;
  // Zero divides evenly by any count, so it passes the test above and has to be caught here.
  if (!fits || width < 1 || height < 1) throw failure('storyboard_size_off_grid');
  return { width, height };
}

/**
 * Beyond the safe integers the remainder above could no longer be relied on.
 */
const isWhole = (value: unknown): value is number => isFiniteNumber(value) && Number.isSafeInteger(value);
