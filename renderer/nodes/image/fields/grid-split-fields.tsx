/*
 * Renders the size choice for splitting a picture into a grid, with a way back to equal cells once
 * lines were moved. The settings are read through splitGridOf, which gives a usable grid whatever
 * is stored. Picking a size and restoring equal cells both drop the moved lines.
 */
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  normalizeNativeImageActionSettings,
  type SliceRegion,
} from '../../../../config/contracts/media/image-action-settings.ts';
import { imageGridSplitPolicy } from '../../../../config/contracts/media/image-grid-split.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import type { ToolFieldsProps } from './declared-fields.tsx';
import { GridSizePicker } from './grid-size-picker.tsx';

const { maximumColumns, maximumRows } = imageGridSplitPolicy;

export interface SplitGrid {
  columns: number;
  rows: number;
  /** With lines that were moved. */
  sliceRegions?: SliceRegion[];
}

/**
 * Takes just the three grid values out of the settings, so other tools' settings cannot make the
 * grid fail.
 */
export function splitGridOf({ columns, rows, sliceRegions }: JsonObject): SplitGrid {
  // The key is left out when there are no regions, not passed along as undefined.
  const given = { columns, rows, ...(sliceRegions !== undefined && { sliceRegions }) };
  try {
    return normalizeNativeImageActionSettings('image.grid-split', given) as unknown as SplitGrid;
  } catch {
    // Settings that normalisation refuses fall back to the usual grid, so rendering does not
    // throw.
    return normalizeNativeImageActionSettings('image.grid-split', {}) as unknown as SplitGrid;
  }
}

export function GridSplitFields({ settings, disabled, onChange }: ToolFieldsProps) {
  const t = useTranslate();
  // The regions belong to one grid size. A new size therefore has to clear them in the same patch,
  // or the old cells would stand beside the new counts. The button to restore equal cells shows
  // while there are regions.
  const { columns, rows, sliceRegions } = splitGridOf(settings);
  return (
    <div className="image-tool-group">
      <GridSizePicker
        columns={columns}
        rows={rows}
        maximumColumns={maximumColumns}
        maximumRows={maximumRows}
        disabled={disabled}
        actionPrefix="canvas.image-tool.grid-split"
        onChange={(nextColumns, nextRows) =>
          onChange({ columns: nextColumns, rows: nextRows, sliceRegions: undefined })
        }
      />
      <p role="status">{t('在图片上拖动分割线，可调整各格大小。每格成为一张新图，原图保留。')}</p>
      {sliceRegions && (
        <Button size="s" disabled={disabled} onClick={() => onChange({ sliceRegions: undefined })}>
          {t('恢复均分')}
        </Button>
      )}
    </div>
  );
}
