// One cell of a picture is replaced by another picture of the project.
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { isPositiveWhole, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import { normalizeNativeImageActionSettings } from '../../../../config/contracts/media/image-action-settings.ts';
import {
  imageGridReplacementRegion,
  imageGridSplitPolicy,
  normalizeImageGridReplacementSettings,
} from '../../../../config/contracts/media/image-grid-split.ts';

export interface CellReplacement {
  /** Goes along with every change. */
  base: Readonly<Record<(typeof FIELDS)[number], number>>;
  /**
   * Judged apart from the picture: a grid can be valid while no replacement is chosen yet, and the
   * cell list needs just the grid.
   */
  isGridValid: boolean;
  /** What the other picture has to measure. */
  region?: Size;
  /**
   * True when the settings pass normalisation and the chosen asset is among the listed ones.
   */
  isValid: boolean;
}

const FIELDS = [
  ...(['replacementColumns', 'replacementRows'] as const),
  ...(['replacementRow', 'replacementColumn'] as const),
];

const isUpTo = (value: unknown, maximum: number): value is number =>
  isPositiveWhole(value) && Number(value) <= maximum;

export function cellReplacement(
  settings: JsonObject,
  listed: readonly string[],
  image?: Size,
): CellReplacement {
  const usual = normalizeNativeImageActionSettings('image.grid-split', {});
  // The replacement's own grid goes first, then the grid of the split tool, then the usual one.
  const columns = Number(settings.replacementColumns ?? settings.columns ?? usual.columns);
  const rows = Number(settings.replacementRows ?? settings.rows ?? usual.rows);
  const { maximumColumns, maximumRows } = imageGridSplitPolicy;
  // The cell is pulled into the grid: row 5 of a grid with 3 rows becomes row 3. A missing cell
  // means row 1, column 1.
  const base = {
    replacementColumns: columns,
    replacementRows: rows,
    replacementRow: Math.min(Number(settings.replacementRow ?? 1), rows),
    replacementColumn: Math.min(Number(settings.replacementColumn ?? 1), columns),
  };
  // Worked out before the try, so the answer is there even when normalisation throws.
  const isGridValid = isUpTo(columns, maximumColumns) && isUpTo(rows, maximumRows);
  try {
    // The base is spread last so that the clamped numbers win over the stored ones.
    const replacement = normalizeImageGridReplacementSettings({ ...settings, ...base }, true);
    const isValid = listed.includes(replacement.replacementAssetId);
    // Without the measured picture there is no region, though the replacement can still be valid.
    const region =
      isValid && image ? imageGridReplacementRegion(image.width, image.height, replacement) : undefined;
    return { base, isGridValid, isValid, ...(region && { region }) };
  } catch {
    // Incomplete settings end here as an invalid result, not as an error, so the fields can still
    // be drawn from the base.
    return { base, isGridValid, isValid: false };
  }
}

/** The patch for a grid of another size: the chosen cell stays inside it. */
export function resizedReplacement(
  { base }: CellReplacement,
  side: 'columns' | 'rows',
  count: number,
): JsonObject {
  // Going from 4 columns to 2 with column 4 chosen gives column 2, and the row stays. The whole
  // base goes along, so the patch stores the full grid and cell together.
  return side === 'columns'
    ? {
        ...base,
        replacementColumns: count,
        replacementColumn: Math.min(base.replacementColumn, count),
      }
    : { ...base, replacementRows: count, replacementRow: Math.min(base.replacementRow, count) };
}

export const replacesCell = (tool: string, settings: JsonObject): boolean =>
  tool === 'annotate' && textOf(settings.annotationMode) === 'replace-asset';
