// The cells into which a picture is cut, and the one cell that another picture may replace. The size always comes from the
// picture itself.
import { failure, finding } from '../failure.ts';
import { IDENTIFIER } from '../identifiers.ts';
import { isObject, isWholeNumber } from '../json-values.ts';
import {
  nativeImageActionSettingsDefinition,
  normalizeNativeImageActionSettings,
  type SliceRegion,
} from './image-action-settings.ts';
import type { Rectangle } from './image-crop.ts';

/**
 * A cell in whole pixels of the picture, not of its section. A plain grid leaves `section` out
 * altogether.
 */
export interface ImageGridCell extends Rectangle {
  /** Of a split in several regions, counted from 1; like row and column. */
  section?: number;
  row: number;
  column: number;
}

export interface GridReplacementSettings {
  annotationMode: 'replace-asset';
  replacementAssetId: string;
  replacementColumns: number;
  replacementRows: number;
  replacementRow: number;
  replacementColumn: number;
}

const SPLIT = 'image.grid-split';
const control = (id: string) =>
  nativeImageActionSettingsDefinition(SPLIT)?.controls.find((each) => each.id === id);

/**
 * Read once, when the module is loaded. Where a control or its bound is absent, 1 takes its place.
 */
export const imageGridSplitPolicy = Object.freeze({
  maximumColumns: control('columns')?.maximum ?? 1,
  maximumRows: control('rows')?.maximum ?? 1,
  coordinateScale: control('sliceRegions')?.coordinateScale ?? 1,
});

/**
 * Cells come row by row, and with regions one section after another in the order given. Faulty
 * settings are reported before a faulty size, because they are normalised first.
 */
export function imageGridSplitRegions(width: number, height: number, given: unknown): ImageGridCell[] {
  const settings = normalizeNativeImageActionSettings(SPLIT, given);
  if (![width, height].every((side) => isWholeNumber(side) && side >= 1)) throw tooSmall();
  const regions = settings.sliceRegions as SliceRegion[] | undefined;
  // A plan of regions takes precedence over a plain grid. Each region has its own columns and
  // rows, so row and column start again at 1 in each section and only `section` tells such cells
  // apart.
  if (regions) {
    return regions.flatMap((region, index) =>
      cellsOf(sectionOf(region, width, height), region).map((cell) => ({ section: index + 1, ...cell })),
    );
  }
  const grid = settings as { columns: number; rows: number };
  return cellsOf({ x: 0, y: 0, width, height }, grid);
}

/** `project` leaves out what other tools keep in an editor's settings, where it is a fault otherwise. */
export function normalizeImageGridReplacementSettings(
  settings: unknown,
  project = false,
): GridReplacementSettings {
  if (!isObject(settings)) throw replacementInvalid();
  const { annotationMode, replacementAssetId, replacementColumns, replacementRows, ...others } = settings;
  // What is left in `foreign` after both steps is no setting of a replacement. It is either
  // refused or, with `project`, left out of the result.
  const { replacementRow, replacementColumn, ...foreign } = others;
  const isReplacement =
    (project || Object.keys(foreign).length === 0) &&
    annotationMode === 'replace-asset' &&
    typeof replacementAssetId === 'string' &&
    IDENTIFIER.test(replacementAssetId);
  if (!isReplacement) throw replacementInvalid();
  const grid = { columns: replacementColumns, rows: replacementRows };
  // Called only for what it throws: the result is dropped, and the counts are checked again below.
  normalizeNativeImageActionSettings(SPLIT, grid);
  // The maximum is checked as well, because a row is measured against a count that itself came in
  // as unknown.
  const isUpTo = (value: unknown, maximum: unknown): value is number =>
    isWholeNumber(value) && value >= 1 && isWholeNumber(maximum) && value <= maximum;
  const { maximumColumns, maximumRows } = imageGridSplitPolicy;
  // The counts go first, since the next check uses them as limits: row 3 of 2 is refused there,
  // row 2 of 2 passes.
  if (!isUpTo(replacementColumns, maximumColumns) || !isUpTo(replacementRows, maximumRows)) {
    throw replacementInvalid();
  }
  if (!isUpTo(replacementRow, replacementRows) || !isUpTo(replacementColumn, replacementColumns)) {
    throw replacementInvalid();
  }
  return {
    annotationMode,
    replacementAssetId,
    replacementColumns,
    replacementRows,
    replacementRow,
    replacementColumn,
  };
}

/**
 * Takes the cell from the same split that a cut would use, so both agree to the pixel. `project`
 * isn't passed on, so foreign settings are refused here.
 */
export function imageGridReplacementRegion(width: number, height: number, given: unknown): ImageGridCell {
  const settings = normalizeImageGridReplacementSettings(given);
  const grid = { columns: settings.replacementColumns, rows: settings.replacementRows };
  const cell = imageGridSplitRegions(width, height, grid).find(
    ({ row, column }) => row === settings.replacementRow && column === settings.replacementColumn,
  );
  // Row and column were held against their counts already; this also keeps `undefined` out of the
  // return type.
  if (!cell) throw replacementInvalid();
  return cell;
}

const tooSmall = (): Error => new Error('IMAGE_GRID_SPLIT_DIMENSIONS_INVALID');

const replacementInvalid = (): Error =>
  failure('NATIVE_IMAGE_ACTION_SETTINGS_INVALID', { reason: finding('grid_replacement_invalid') });

/** Neighbours share their boundary, so that the sections cover the picture. */
function sectionOf(region: SliceRegion, width: number, height: number): Rectangle {
  const { coordinateScale } = imageGridSplitPolicy;
  // Start and end go through the same rounding, and the length is their difference. Rounding the
  // length itself could lose a pixel: at a width of 101 and a scale of 10000, two halves would
  // each get 50, but the ends 50 and 101 give 50 and 51.
  const across = (place: number) => Math.floor((place * width) / coordinateScale);
  const down = (place: number) => Math.floor((place * height) / coordinateScale);
  const [x, y] = [across(region.x), down(region.y)];
  return {
    x,
    y,
    width: across(region.x + region.width) - x,
    height: down(region.y + region.height) - y,
  };
}

function cellsOf(section: Rectangle, { columns, rows }: { columns: number; rows: number }): ImageGridCell[] {
  // With at least one pixel for each column and row, no cell can come out empty. This is checked
  // for each section, so a picture that is large enough can still fail on a narrow region.
  if (section.width < columns || section.height < rows) throw tooSmall();
  // Also called with `columns`, one past the last: that gives the section's far edge, so the last
  // cell ends exactly there.
  const left = (column: number) => section.x + Math.floor((column * section.width) / columns);
  const top = (row: number) => section.y + Math.floor((row * section.height) / rows);
  return Array.from({ length: columns * rows }, (_, index) => {
    // With 3 columns, index 4 is row 1 and column 1 counted from 0, and is given out as row 2,
    // column 2.
    const row = Math.floor(index / columns);
    const column = index % columns;
    const [x, y] = [left(column), top(row)];
    return {
      row: row + 1,
      column: column + 1,
      x,
      y,
      width: left(column + 1) - x,
      height: top(row + 1) - y,
    };
  });
}
