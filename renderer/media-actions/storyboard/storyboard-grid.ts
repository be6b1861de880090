// The grid of a storyboard: how many cells, and what shape the sheet and its cells have.

import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, isWholeNumber, textOf } from '../../../config/contracts/json-values.ts';
import { mediaAspectRatio, sidesOfRatio } from '../../../config/contracts/values/aspect-ratio.ts';
import recipes from '../../../config/image-action-recipes.json' with { type: 'json' };

/** The `editorSettings` of a node whose action is the storyboard: whatever was stored there. */
export type StoryboardSettings = Readonly<Record<string, unknown>>;

export interface StoryboardGridLayout {
  readonly columns: number;
  readonly rows: number;
  /** Of the whole sheet. */
  readonly ratio: string;
  /**
   * Present only when the settings name a cell ratio, from which the sheet ratio was then worked
   * out.
   */
  readonly cellRatio?: string;
}

export const storyboardConfiguration = recipes.storyboard;
/**
 * In pixels, for settings that give neither a sheet size nor a cell width.
 */
export const USUAL_CELL_WIDTH = 512;

/**
 * Refuses a bad count instead of clamping it, so a stored grid that is too large fails for its
 * caller to handle.
 */
export function gridCount(value: unknown, maximum: number): number {
  if (!isWholeNumber(value) || value < 1 || value > maximum) {
    throw failure('storyboard_grid_count_invalid', { maximum });
  }
  return value;
}

export function storyboardGridLayout(settings: StoryboardSettings = {}): StoryboardGridLayout {
  const { defaultColumns, maximumColumns, defaultRows, maximumRows, defaultRatio } = storyboardConfiguration;
  // A missing or null count takes the default; a count that is present but wrong throws.
  const columns = gridCount(settings.columns ?? defaultColumns, maximumColumns);
  const rows = gridCount(settings.rows ?? defaultRows, maximumRows);
  const cellRatio = settings.storyboardCellRatio;
  // A cell ratio outranks a stored sheet ratio, which is then ignored.
  const ratio = cellRatio ?? settings.storyboardRatio ?? defaultRatio;
  const sides = sidesOfRatio(ratio);
  if (!sides || !Number.isFinite(sides.across) || !Number.isFinite(sides.down)) {
    throw failure('storyboard_ratio_invalid');
  }
  if (cellRatio === undefined || cellRatio === null) return { columns, rows, ratio: textOf(ratio) };
  // Scales decimals to whole numbers before the grid is multiplied in. For "1.5:1" in 3 columns
  // and 1 row the scale is 10, giving 45:10, which is 9:2. The rounding below removes what
  // floating point leaves over.
  const scale = 10 ** Math.max(...textOf(ratio).split(':').map(decimals));
  const sheetRatio = mediaAspectRatio(
    Math.round(sides.across * scale) * columns,
    Math.round(sides.down * scale) * rows,
  );
  if (!sheetRatio) throw failure('storyboard_cell_ratio_invalid');
  return { columns, rows, ratio: sheetRatio, cellRatio: textOf(cellRatio) };
}

/**
 * Digits after the point: 1 for "1.5" and 0 for "16".
 */
const decimals = (side: string): number => side.split('.')[1]?.length ?? 0;

/** Keeps the cells about as large as they were. */
export function setStoryboardCellRatio(
  settings: StoryboardSettings,
  cellRatio: string,
  isSizeEditable = true,
): StoryboardSettings {
  // Run with the new ratio in place, so a ratio that can't be used throws before any setting is
  // changed.
  const { columns, rows, ratio } = storyboardGridLayout({ ...settings, storyboardCellRatio: cellRatio });
  const next = { ...settings, storyboardCellRatio: cellRatio, storyboardRatio: ratio };
  if (!isSizeEditable) return next;
  const { storyboardOutputWidth: width, storyboardOutputHeight: height, storyboardCellWidth } = settings;
  // The longer edge of the present cell when a sheet size is stored, otherwise the stored cell
  // width or the usual one.
  const edge =
    isFiniteNumber(width) && isFiniteNumber(height)
      ? Math.max(width / columns, height / rows)
      : Number(storyboardCellWidth ?? USUAL_CELL_WIDTH);
  const { across, down } = sidesOfRatio(cellRatio)!;
  // The cell becomes a whole multiple of its ratio, which keeps the ratio exact. With 16:9 and an
  // edge of 512 the unit is 32, so a cell is 512 × 288 and a sheet of 2 × 2 is 1024 × 576. At
  // least 1, so that a tiny edge doesn't give a size of zero.
  const unit = Math.max(1, Math.round(edge / Math.max(across, down)));
  return {
    ...next,
    storyboardOutputWidth: across * unit * columns,
    storyboardOutputHeight: down * unit * rows,
  };
}
